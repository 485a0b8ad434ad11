#include <climits>
#include <optional>
#include <span>

#include "bitmap/color_profile/color_matching.h"
#include "bitmap/color_profile/icc.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/psd/psd.h"
#include "codecs/psd/psd_channels.h"
#include "codecs/psd/psd_layers.h"
#include "codecs/psd/psd_resources.h"
#include "foundation/pxsettings.h"
#include "layers/pxxLayers.h"
#include "params/exif/resolution_unit.h"
#include "params/io_params.h"
#include "platform/budget.h"
#include "platform/memory.h"
#include "platform/text/text.h"

namespace pixolan {

namespace {

struct TChannelRecord {
    int Id;
    int64_t Length;
};

struct TLayerRecord {
    TRect Bounds;
    std::vector<TChannelRecord> Channels;
    TPXRenderOperation Operation = pxlNormal;
    uint8_t Opacity = 255;
    uint8_t Clipping = 0;
    uint8_t Flags = 0;
    TRect MaskBounds;
    uint8_t MaskOutside = 0; // value of the mask outside its rectangle
    QByteArray ShortName;
    QString Name;
    uint32_t GroupPart = 0;
    double GroupOpacity = 1; // of all groups around the layer
};

// A group is stored as its layers between two empty ones. The second of these has the group's properties.
enum : uint32_t { PsdOpenGroup = 1, PsdClosedGroup = 2, PsdGroupEnd = 3 };

// The last unclipped layer, for the layers that are clipped to it. Facts that depend on all of its pixels are
// determined only once.
struct TClippingBase {
    size_t Index;
    std::optional<bool> Fades = {}, IsOpaque = {};
};

struct TLayerPictures {
    std::unique_ptr<TPXBitmap> Image;
    std::unique_ptr<TPXBitmap> Mask;
};

class TPSDReaderContext {
public:
    TPSDReaderContext(TStream& stream, TIOParams& params, TProgressRec& progress)
        : fStream(stream), fParams(params), fProgress(progress) {}
    void Read(TPXBitmap* merged, TPsdLayers* layers, bool loadLayers);

private:
    void ReadHeader();
    void ReadPalette();
    bool FindLayerCount(int64_t end);
    bool ReadLayers(int count, TPsdLayers& layers, bool isForAlpha);
    bool ReadLayerSection(TPsdLayers* layers, bool loadLayers);
    void ReadNamedBlocks(TLayerRecord& record, int64_t end);
    TLayerRecord ReadLayerRecord();
    bool IsSelected(const TLayerRecord& record) const;
    void CheckLayers(const std::vector<TLayerRecord>& records) const;
    bool ReadLayer(const TLayerRecord& record, TPsdLayers& layers, bool isForAlpha, TRowProgress& progress);
    bool ReadLayerChannel(const TLayerRecord& record, const TChannelRecord& channel, TLayerPictures& pictures,
                          TRowProgress& progress);
    void ClipLayer(TPsdLayers& layers, size_t index);
    void PlaceStack(std::span<std::unique_ptr<TPXLayer>> layers);
    void ReadMergedImage(TPXBitmap& bitmap, TPXLayer* onlyLayer);
    void FinishPicture(TPXBitmap& bitmap);

    TPXPixelFormat PixelFormat() const;
    int ColorChannels() const { return PixelFormatChannelCount(PixelFormat()); }
    bool IsAlpha(int channel) const;
    // Reads the length of a block at the position, and returns where the block ends.
    int64_t ReadBlockEnd(int lengthSize);

    TStream& fStream;
    TIOParams& fParams;
    TProgressRec& fProgress;
    TPSDHeader fHeader;
    std::array<TRGB, 256> fPalette = {};
    TPsdResources fResources;
    bool fUsesProfile = false;
    bool fIsOpaque = false;                     // the number of layers tells that there is no alpha
    std::optional<TClippingBase> fClippingBase; // if it has pixels
};

}

TPXPixelFormat TPSDReaderContext::PixelFormat() const {
    if (fHeader.PixelFormat() == pxNull)
        throw EImageDataError(
            "PSD", FormatTextDot("colour mode %d with %d bits isn't supported", fHeader.Mode, fHeader.Depth));
    return fHeader.PixelFormat();
}

// The first channel after those of the colours counts as transparency, whatever the document calls it.
bool TPSDReaderContext::IsAlpha(int channel) const {
    if (fHeader.Mode == psdBitmap)
        return false;
    return channel == PsdAlphaChannel || (channel == ColorChannels() && fHeader.Mode != psdIndexed);
}

int64_t TPSDReaderContext::ReadBlockEnd(int lengthSize) {
    const int64_t length = ReadPsdLength(fStream, lengthSize);
    if (length > BytesLeft(fStream))
        throw EImageDataError("PSD", FormatTextDot("the file ends inside a block of %d bytes", length));
    return fStream.Position() + length;
}

void TPSDReaderContext::ReadHeader() {
    fHeader = TPSDHeader::Read(fStream);
    if (fHeader.Version == 0 || std::max(fHeader.Columns, fHeader.Rows) > INT_MAX)
        throw EImageDataError("PSD", "the file doesn't begin with a valid header");
    fParams.SetImageCount(1);
    fParams.Width = fParams.OriginalWidth = int(fHeader.Columns);
    fParams.Height = fParams.OriginalHeight = int(fHeader.Rows);
    fParams.BitsPerSample = fHeader.Depth;
    fParams.SamplesPerPixel = fHeader.Channels;
    fParams.SetDpi(96);
    fParams.EXIF_ResolutionUnit = ruNone; // the file may tell no resolution
    fParams.PSD_HasMergedImage = true;
    fParams.PSD_HasPremultipliedAlpha = false;
}

void TPSDReaderContext::ReadPalette() {
    const int64_t end = ReadBlockEnd(4);
    if (end - fStream.Position() == int64_t(sizeof fPalette))
        for (uint8_t TRGB::*channel : {&TRGB::r, &TRGB::g, &TRGB::b})
            for (TRGB& color : fPalette)
                color.*channel = fStream.ReadValue<uint8_t>();
    fStream.SetPosition(end);
}

// Sets the palette, the transparent colour and the pixel format when all channels have been read.
void TPSDReaderContext::FinishPicture(TPXBitmap& bitmap) {
    if (bitmap.PixelFormat() == px8p) {
        bitmap.SetPaletteEntries(fPalette);
        if (fResources.TransparentIndex >= 0 && !bitmap.HasAlphaChannel()) {
            TPXBitmap& alpha = *bitmap.AlphaChannel();
            alpha.SetFull(false);
            for (int y = 0; y < bitmap.Height(); ++y)
                std::transform(
                    bitmap.Scanline(y), bitmap.Scanline(y) + bitmap.Width(), alpha.Scanline(y),
                    [this](uint8_t index) { return index == fResources.TransparentIndex ? 0 : 255; });
        }
    }
    if (bitmap.PixelFormat() == px1g)
        return;
    if (fParams.NativePixelFormat) {
        if (fResources.HasProfile)
            bitmap.ColorProfile().Assign(fParams.InputICCProfile());
        return;
    }
    if (bitmap.PixelFormat() == px8p)
        bitmap.SetPixelFormat(px24RGB);
    if (fUsesProfile)
        fParams.InputICCProfile().ConvertBitmap(bitmap, px24RGB, fParams.OutputICCProfile());
    bitmap.SetPixelFormat(px24RGB);
    if (fResources.HasProfile && !fUsesProfile && DescribesScreenColors(fParams.InputICCProfile()))
        bitmap.ColorProfile().Assign(fParams.InputICCProfile());
}

static TPXBitmap& AlphaToFill(TPXBitmap& bitmap) {
    bitmap.AlphaChannel()->SetFull(false);
    return *bitmap.AlphaChannel();
}

// ---- Layers ----

// Whether the length field of this named block is larger in large documents.
static bool IsLongPsdBlock(const QByteArray& name) {
    static constexpr const char* Names[] = {"LMsk", "Lr16", "Lr32", "Layr", "Mt16", "Mt32", "Mtrn",
                                            "Alph", "FMsk", "lnk2", "FEid", "FXid", "PxSD"};
    return std::ranges::any_of(Names, [&](const char* each) { return name.endsWith(each); });
}

// Returns an empty rectangle when it lies too far away for a picture.
static TRect ReadRectangle(TStream& stream) {
    constexpr int Farthest = 1 << 29;
    int sides[4];
    for (int& side : sides)
        side = std::clamp(ReadBigEndian<int32_t>(stream), -Farthest, Farthest);
    const auto [top, left, bottom, right] = sides;
    return right > left && bottom > top ? TRect{left, top, right, bottom} : TRect{};
}

// Reads the layer's full name and its part in a group from the end of its record.
void TPSDReaderContext::ReadNamedBlocks(TLayerRecord& record, int64_t end) {
    constexpr int SmallestBlock = 12;
    while (end - fStream.Position() >= SmallestBlock) {
        const QByteArray name = fStream.ReadBytes(8);
        if (!name.startsWith("8B"))
            break;
        const int64_t length = ReadPsdLength(fStream, IsLongPsdBlock(name) ? fHeader.LengthSize() : 4);
        const int64_t next = fStream.Position() + length;
        if (next > end)
            break;
        if (name.endsWith("lsct") && length >= 4)
            record.GroupPart = ReadBigEndian<uint32_t>(fStream);
        if (name.endsWith("luni") && length >= 4) {
            const int64_t count = std::min<int64_t>(ReadBigEndian<uint32_t>(fStream), (length - 4) / 2);
            QString text;
            for (int64_t i = 0; i < count; ++i)
                text += QChar(ReadBigEndian<uint16_t>(fStream));
            record.Name = text.left(text.indexOf(QChar::Null));
        }
        fStream.SetPosition(next);
    }
}

TLayerRecord TPSDReaderContext::ReadLayerRecord() {
    TLayerRecord record;
    record.Bounds = ReadRectangle(fStream);
    for (int count = ReadBigEndian<uint16_t>(fStream); count > 0; --count) {
        const int id = ReadBigEndian<int16_t>(fStream);
        record.Channels.push_back({id, ReadPsdLength(fStream, fHeader.LengthSize())});
    }
    record.Operation = PsdBlendKeyToOperation(fStream.ReadBytes(8).mid(4));
    record.Opacity = fStream.ReadValue<uint8_t>();
    record.Clipping = fStream.ReadValue<uint8_t>();
    record.Flags = fStream.ReadValue<uint8_t>();
    fStream.ReadValue<uint8_t>();

    const int64_t end = ReadBlockEnd(4);
    if (end > fStream.Position()) {
        const int64_t maskEnd = ReadBlockEnd(4);
        if (maskEnd - fStream.Position() > 16) {
            record.MaskBounds = ReadRectangle(fStream);
            record.MaskOutside = fStream.ReadValue<uint8_t>();
        }
        fStream.SetPosition(maskEnd);
        fStream.SetPosition(ReadBlockEnd(4)); // blending ranges
        const int nameLength = fStream.ReadValue<uint8_t>();
        record.ShortName = fStream.ReadBytes(nameLength);
        fStream.ReadBytes(-(nameLength + 1) & 3);
        record.Name = AnsiToText(record.ShortName);
        ReadNamedBlocks(record, end);
    }
    fStream.SetPosition(end);
    return record;
}

bool TPSDReaderContext::IsSelected(const TLayerRecord& record) const {
    return fParams.PSD_SelectLayer.isEmpty() || fParams.PSD_SelectLayer == record.ShortName ||
           AnsiToText(fParams.PSD_SelectLayer) == record.Name;
}

static const TRect& BoundsOf(const TLayerRecord& record, const TChannelRecord& channel) {
    return channel.Id == PsdMaskChannel ? record.MaskBounds : record.Bounds;
}

bool TPSDReaderContext::ReadLayerChannel(const TLayerRecord& record, const TChannelRecord& channel,
                                         TLayerPictures& pictures, TRowProgress& progress) {
    const TRect& bounds = BoundsOf(record, channel);
    const bool isMask = channel.Id == PsdMaskChannel && fHeader.Mode != psdBitmap;
    const bool isColor = channel.Id >= 0 && channel.Id < ColorChannels();
    if (bounds.Width() == 0 || channel.Length <= 2 || !(isMask || isColor || IsAlpha(channel.Id)))
        return true;

    // Thousands of layers may each claim a picture, so none gets more memory than its own data can account
    // for.
    TPsdChannelReader reader(fStream, fHeader, channel.Length, bounds.Width(), bounds.Height());
    if (!reader.IsLongEnough())
        throw EImageDataError("PSD", FormatTextDot("%d bytes can't hold a layer of %d x %d pixels",
                                                   channel.Length, bounds.Width(), bounds.Height()));
    std::unique_ptr<TPXBitmap>& bitmap = isMask ? pictures.Mask : pictures.Image;
    if (!bitmap) {
        bitmap = std::make_unique<TPXBitmap>();
        AllocateImage(*bitmap, "PSD", bounds.Width(), bounds.Height(), isMask ? px8g : PixelFormat(),
                      reader.Data(1), 0);
    }
    return reader.ReadChannel(isMask || isColor ? *bitmap : AlphaToFill(*bitmap), isColor ? channel.Id : 0,
                              progress);
}

static std::unique_ptr<TPXLayer> MakeLayer(std::unique_ptr<TPXBitmap> bitmap, const TRect& bounds) {
    auto layer = std::make_unique<TPXImageLayer>(nullptr, std::move(bitmap));
    layer->SetPosX(bounds.Left);
    layer->SetPosY(bounds.Top);
    return layer;
}

static std::unique_ptr<TPXLayer> AsMask(std::unique_ptr<TPXLayer> layer) {
    layer->SetIsMask(true);
    layer->SetVisible(false);
    return layer;
}

// Our masks hide what lies outside them. If a mask in the file doesn't, it is widened to its layer's size.
static std::unique_ptr<TPXLayer> MakeMaskLayer(std::unique_ptr<TPXBitmap> mask, const TLayerRecord& record) {
    const TRect &own = record.MaskBounds, &layer = record.Bounds;
    const bool widens = record.MaskOutside != 0 && (own.Left > layer.Left || own.Top > layer.Top ||
                                                    own.Right < layer.Right || own.Bottom < layer.Bottom);
    if (widens) {
        auto wide = std::make_unique<TPXBitmap>(layer.Width(), layer.Height(), px8g, record.MaskOutside);
        mask->CopyRectTo(*wide, 0, 0, own.Left - layer.Left, own.Top - layer.Top, own.Width(), own.Height());
        mask = std::move(wide);
    }
    return AsMask(MakeLayer(std::move(mask), widens ? layer : own));
}

static TPXLayer* MaskOf(const TPsdLayers& layers, size_t index) {
    return index + 1 < layers.size() && layers[index + 1]->IsMask() ? layers[index + 1].get() : nullptr;
}

// A document shows a clipped layer only on the next unclipped one below it, with which it fades and
// disappears. We crop layers to the background. Where that looks different, the clipped layer gets a mask;
// and if the lower layer would shine through, both are merged into one.
void TPSDReaderContext::ClipLayer(TPsdLayers& layers, size_t index) {
    TPXLayer& layer = *layers[index];
    if (!fClippingBase)
        return layer.SetCropped(true);
    const size_t baseIndex = fClippingBase->Index;
    TPXLayer &base = *layers[baseIndex], *mask = MaskOf(layers, index);
    TPXLayer* baseMask = MaskOf(layers, baseIndex);
    const auto once = [](std::optional<bool>& answer, auto&& findOut) {
        return answer ? *answer : answer.emplace(findOut());
    };
    if (layer.Visible() && base.Visible() && base.Bitmap()->PixelFormat() == px24RGB &&
        once(fClippingBase->Fades, [&] { return FadesWithBase(base, baseMask); })) {
        MergeIntoBase(layer, mask, base);
        layers.erase(layers.begin() + ptrdiff_t(index), layers.end());
        return;
    }
    layer.SetCropped(baseIndex == 0);
    layer.SetVisible(layer.Visible() && base.Visible());
    layer.SetOpacity(layer.Opacity() * base.Opacity());
    const TRect canvas{0, 0, int(fHeader.Columns), int(fHeader.Rows)};
    const bool isOnCanvas =
        layer.Cropped() && !baseMask && base.LayerRect() == canvas &&
        once(fClippingBase->IsOpaque, [&] { return base.Bitmap()->AlphaChannel()->SyncFull(); });
    auto seen = isOnCanvas ? nullptr : ClippingMask(layer, mask, base, baseMask);
    if (!seen)
        return;
    if (mask)
        layers.pop_back();
    layers.push_back(AsMask(MakeLayer(std::move(seen), layer.LayerRect())));
}

// Layers without pixels (groups, adjustments) are left out, with their masks. A layer that is read only for
// its alpha keeps the document's colour mode.
bool TPSDReaderContext::ReadLayer(const TLayerRecord& record, TPsdLayers& layers, bool isForAlpha,
                                  TRowProgress& progress) {
    const bool isClipped = record.Clipping != 0;
    if (!isClipped)
        fClippingBase.reset();
    TLayerPictures pictures;
    for (const TChannelRecord& channel : record.Channels) {
        const int64_t end = fStream.Position() + channel.Length;
        if (IsSelected(record) && !ReadLayerChannel(record, channel, pictures, progress))
            return false;
        fStream.SetPosition(std::min(end, fStream.Size()));
    }
    if (!pictures.Image)
        return true;
    if (!isForAlpha)
        FinishPicture(*pictures.Image);
    const size_t index = layers.size();
    TPXLayer& layer = *layers.emplace_back(MakeLayer(std::move(pictures.Image), record.Bounds));
    layer.SetOperation(record.Operation);
    const bool fadesWithBase = isClipped && fClippingBase;
    layer.SetOpacity(record.Opacity / 255.0 * (fadesWithBase ? 1 : record.GroupOpacity));
    layer.SetName(record.Name);
    layer.SetVisible(!(record.Flags & PsdHiddenFlag));
    if (pictures.Mask)
        layers.push_back(MakeMaskLayer(std::move(pictures.Mask), record));
    if (isClipped)
        ClipLayer(layers, index);
    else
        fClippingBase = {index};
    return true;
}

// Moves the stream to the number of layers. Documents of 16 and 32 bits may leave the usual place empty, and
// have their layers in one of the named blocks that end the section. Returns false when there are no layers.
bool TPSDReaderContext::FindLayerCount(int64_t end) {
    constexpr int SmallestBlock = 12;
    if (end <= fStream.Position())
        return false;
    if (ReadPsdLength(fStream, fHeader.LengthSize()) > 0)
        return true;
    if (fHeader.Depth <= 8 || end - fStream.Position() < SmallestBlock)
        return false;
    int64_t length = ReadPsdLength(fStream, 4); // of the whole document's mask
    while (fStream.Position() + length + SmallestBlock <= end) {
        fStream.SetPosition(fStream.Position() + length);
        const QByteArray name = fStream.ReadBytes(8);
        if (!name.startsWith("8B"))
            return false;
        if (name.endsWith("Lr16") || name.endsWith("Lr32"))
            return ReadPsdLength(fStream, fHeader.LengthSize()) > 0;
        length = (ReadPsdLength(fStream, IsLongPsdBlock(name) ? fHeader.LengthSize() : 4) + 3) & ~3;
    }
    return false;
}

// Thousands of layers may each claim a modest picture. Their total size is limited like that of a single
// picture: by what their data can stand for, and by the available memory.
void TPSDReaderContext::CheckLayers(const std::vector<TLayerRecord>& records) const {
    constexpr size_t MostLayers = 8000; // more than other programs can make
    constexpr int64_t Ordinary = 1 << 30;
    if (records.size() > MostLayers && fParams.PSD_SelectLayer.isEmpty())
        throw EImageDataError(
            "PSD", FormatTextDot("%d layers are more than a document can have", int64_t(records.size())));
    int64_t data = 0;
    for (const TLayerRecord& record : records)
        for (const TChannelRecord& channel : record.Channels)
            data += IsSelected(record) ? std::min(channel.Length, fStream.Size()) : 0;
    TBudget memory(
        std::min(AvailableMemory(), std::max(Ordinary, std::min(data, fStream.Size()) * ExpansionDeflate)));
    for (const TLayerRecord& record : records) {
        const auto sizeOf = [](const TRect& bounds, int bits) {
            return (int64_t(bounds.Width()) * bits + 7) / 8 * bounds.Height();
        };
        const bool hasPixels = std::ranges::any_of(
            record.Channels, [](const TChannelRecord& channel) { return channel.Length > 2; });
        if (hasPixels && IsSelected(record) &&
            (!memory.Take(
                 sizeOf(record.Bounds, PixelFormatBitCount(PixelFormat()) + (record.Clipping ? 16 : 8))) ||
             !memory.Take(sizeOf(record.MaskBounds, 8))))
            throw EImageDataError("PSD",
                                  FormatTextDot("%d layers with %d bytes of data would take too much memory",
                                                int64_t(records.size()), data));
    }
}

// Groups aren't read, but their layers fade and disappear with them, and so do the layers that are clipped to
// a group.
static void ApplyGroups(std::vector<TLayerRecord>& records) {
    std::vector<const TLayerRecord*> groups;
    for (auto record = records.rbegin(); record != records.rend(); ++record) {
        if (record->GroupPart == PsdGroupEnd && !groups.empty())
            groups.pop_back();
        if (!groups.empty()) {
            record->Flags |= groups.back()->Flags & PsdHiddenFlag;
            record->GroupOpacity = groups.back()->GroupOpacity * groups.back()->Opacity / 255.0;
        }
        if (record->GroupPart != PsdOpenGroup && record->GroupPart != PsdClosedGroup)
            continue;
        groups.push_back(&*record);
        for (auto clipped = record.base(); clipped != records.end() && clipped->Clipping; ++clipped) {
            clipped->Flags |= record->Flags & PsdHiddenFlag;
            clipped->GroupOpacity *= record->Opacity / 255.0;
        }
    }
}

// Returns false when the caller wants to stop.
bool TPSDReaderContext::ReadLayers(int count, TPsdLayers& layers, bool isForAlpha) {
    std::vector<TLayerRecord> records;
    int64_t rowCount = 0;
    for (int i = 0; i < count; ++i) {
        const TLayerRecord& record = records.emplace_back(ReadLayerRecord());
        for (const TChannelRecord& channel : record.Channels)
            rowCount += IsSelected(record) ? BoundsOf(record, channel).Height() : 0;
    }
    CheckLayers(records);
    if (fParams.PSD_SelectLayer.isEmpty()) // a layer that the caller picks is seen as it is
        ApplyGroups(records);
    // Reading a layer only for its transparency reports no progress: the merged picture, which follows, does.
    TProgressRec silent = InitProgressRecNoEventPtr(fProgress.Aborting, false);
    TRowProgress progress(isForAlpha ? silent : fProgress, rowCount);
    return std::ranges::all_of(
        records, [&](const TLayerRecord& record) { return ReadLayer(record, layers, isForAlpha, progress); });
}

// Returns false when the caller wants to stop.
bool TPSDReaderContext::ReadLayerSection(TPsdLayers* layers, bool loadLayers) {
    const int64_t end = ReadBlockEnd(fHeader.LengthSize());
    const int count = FindLayerCount(end) ? ReadBigEndian<int16_t>(fStream) : 0;
    fParams.PSD_HasPremultipliedAlpha = count < 0;
    fIsOpaque = count > 0;
    bool goesOn = true;
    if (layers && (loadLayers || std::abs(count) == 1)) {
        const size_t countBefore = layers->size();
        try {
            goesOn = ReadLayers(std::abs(count), *layers, !loadLayers);
        } catch (const EFileError&) {
            throw; // the device has failed
        } catch (const EPlatformError&) {
            if (!fParams.PSD_HasMergedImage || !fParams.PSD_SelectLayer.isEmpty())
                throw;
            // The merged picture may still be intact.
            layers->resize(countBefore);
            fParams.JPEG_WarningTot = 1;
        }
    }
    fStream.SetPosition(end);
    return goesOn;
}

// ---- The document ----

void TPSDReaderContext::ReadMergedImage(TPXBitmap& bitmap, TPXLayer* onlyLayer) {
    if (fHeader.Channels < ColorChannels())
        throw EImageDataError("PSD", FormatTextDot("%d channels are too few for colour mode %d",
                                                   fHeader.Channels, fHeader.Mode));
    const int channels = ColorChannels() + (fHeader.Channels > ColorChannels() && IsAlpha(ColorChannels()));
    TPsdChannelReader reader(fStream, fHeader, BytesLeft(fStream), int(fHeader.Columns),
                             fHeader.Rows * fHeader.Channels);
    // The caller's bitmap may not support the format of the file.
    TPXBitmap picture;
    AllocateImage(picture, "PSD", fHeader.Columns, fHeader.Rows, PixelFormat(), reader.Data(channels), 0);
    RunCodec(fProgress, [&] {
        TRowProgress progress(fProgress, fHeader.Rows * channels);
        for (int channel = 0; channel < ColorChannels(); ++channel)
            if (!reader.ReadChannel(picture, channel, progress))
                return;
        if (channels > ColorChannels())
            reader.ReadChannel(AlphaToFill(picture), 0, progress);
    });
    if (fIsOpaque) // then the channel is a stored selection
        picture.RemoveAlphaChannel();
    if (fHeader.Mode != psdIndexed && (onlyLayer || fParams.PSD_HasPremultipliedAlpha))
        RestoreTransparency(picture, onlyLayer);
    FinishPicture(picture);
    if (bitmap.EncapsulatedFromTBitmap())
        bitmap.AssignEx(picture, false);
    else
        picture.SwitchTo(bitmap);
}

// Moves the layers back to their place if the writer had to move them, as they reached beyond the background.
void TPSDReaderContext::PlaceStack(std::span<std::unique_ptr<TPXLayer>> layers) {
    const TPoint ground{layers.front()->PosX(), layers.front()->PosY()};
    if (fResources.Ground != ground)
        return; // another program has changed the document
    for (const auto& layer : layers) {
        layer->SetPosX(layer->PosX() - ground.X);
        layer->SetPosY(layer->PosY() - ground.Y);
    }
}

static bool TellsTransparency(const TPsdLayers& layers) {
    return layers.size() == 1 && layers[0]->Visible() && layers[0]->Bitmap()->HasAlphaChannel();
}

void TPSDReaderContext::Read(TPXBitmap* merged, TPsdLayers* layers, bool loadLayers) {
    ReadHeader();
    ReadPalette();
    fResources = ReadPsdResources(fStream, fParams);
    if (merged && fParams.GetThumbnail() && fResources.HasThumbnail) {
        merged->AssignEx(*fParams.EXIF_Bitmap(), false);
        return;
    }
    // Decided only once, as the first picture that is converted marks the profile as applied.
    const TPXGlobalSettings& settings = PXGlobalSettings();
    const bool isInk = fResources.HasProfile && fParams.InputICCProfile().InputColorSpace() == "CMYK";
    fUsesProfile = fResources.HasProfile && (settings.EnableCMS() || (isInk && settings.UseCMYKProfile())) &&
                   fParams.InputICCProfile().IsValid() && !fParams.InputICCProfile().IsApplied() &&
                   fParams.OutputICCProfile().IsValid() &&
                   !fParams.InputICCProfile().LooksLike(fParams.OutputICCProfile());

    const bool selectsLayer = !fParams.PSD_SelectLayer.isEmpty(), asStack = loadLayers;
    loadLayers = loadLayers || selectsLayer || !fParams.PSD_HasMergedImage;
    if (layers) // they may be laid out on a picture of this size
        CheckImageSize("PSD", fHeader.Columns, fHeader.Rows, px32RGB,
                       {BytesLeft(fStream), fHeader.Depth * fHeader.Channels, ExpansionDeflate});
    const size_t countBefore = layers ? layers->size() : 0;
    TPsdLayers forAlpha;
    if (!ReadLayerSection(layers && !loadLayers ? &forAlpha : layers, loadLayers))
        return;
    const bool hasLayers = layers && layers->size() > countBefore;
    if (asStack && hasLayers) {
        PlaceStack({layers->data() + countBefore, layers->size() - countBefore});
        for (size_t i = countBefore; i < layers->size(); ++i)
            if (TPXLayer* mask = MaskOf(*layers, i))
                FitMaskToView(*mask, *(*layers)[i]);
    }
    if (layers && selectsLayer && !hasLayers)
        throw EImageDataError("PSD", FormatTextDot("there is no layer \"%s\"", fParams.PSD_SelectLayer));
    if (merged && !selectsLayer && !(loadLayers && hasLayers))
        ReadMergedImage(*merged, TellsTransparency(forAlpha) ? forAlpha[0].get() : nullptr);
}

bool IsOwnPSD(const QString& fileName) {
    TFileStream file(fileName, fmOpenRead);
    const TPSDHeader header = TPSDHeader::Read(file);
    if (header.Version == 0 || header.Mode == psdCMYK || header.Mode == psdLab)
        return false;
    file.Seek(ReadPsdLength(file, 4), soCurrent); // the palette
    file.Seek(ReadPsdLength(file, 4) - PsdOwnMark.size() - 8, soCurrent);
    const bool isMarked = file.ReadBytes(PsdOwnMark.size()) == PsdOwnMark;
    const int64_t rest = ReadPsdLength(file, 8);
    return isMarked && rest == BytesLeft(file);
}

void PsdReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress,
                   TPsdLayers* layers, bool loadLayers) {
    RunCodec(progress, [&] {
        NotifyProgress(progress, 0);
        TPSDReaderContext(stream, params, progress).Read(bitmap, layers, loadLayers);
    });
}

}
