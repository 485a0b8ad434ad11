#include "bitmap/pxxBitmaps.h"
#include "codecs/picture_form.h"
#include "codecs/psd/psd.h"
#include "codecs/psd/psd_channels.h"
#include "codecs/psd/psd_layers.h"
#include "codecs/psd/psd_resources.h"
#include "foundation/geometry/rectangles.h"
#include "layers/model/layer_look.h"
#include "layers/pxxLayers.h"
#include "params/io_params.h"
#include "platform/text/text.h"

namespace pixolan {

namespace {

constexpr int LongestShortName = 255;

struct TWrittenLayer {
    const TPXLayer* Source;
    TPsdPicture Image;
    TPsdPicture Mask = {};
    // In the order of the file, and where the record waits for the length of each.
    std::vector<TPsdChannel> Channels = {};
    std::vector<TPsdLengthField> Lengths = {};
};

class TPsdWriter {
public:
    // `alpha` is that of the merged picture, which lies on white where it is transparent.
    TPsdWriter(TStream& stream, TPXBitmap& merged, const TPXBitmap* alpha, TIOParams& params);
    void Write(const std::vector<TPXLayer*>& layers, TPoint corner, TProgressRec& progress);

private:
    void PrepareLayers(const std::vector<TPXLayer*>& layers, TPoint corner);
    TPoint PlaceOfGround() const;
    int64_t CountRows() const;
    void WritePalette();
    bool WriteLayerSection(TRowProgress& progress);
    bool IsClipped(const TWrittenLayer& layer);
    void WriteLayerRecord(TWrittenLayer& layer);
    void WriteRectangle(const TRect& bounds);
    void WriteMergedImage(TRowProgress& progress);

    TStream& fStream;
    TPXBitmap& fMerged;
    const TPXBitmap* fAlpha;
    TIOParams& fParams;
    TPSDHeader fHeader;
    std::vector<TWrittenLayer> fLayers;
    std::optional<bool> fShowsWholeBox; // the background
};

}

static TPsdMode ModeOf(TPXPixelFormat format) {
    switch (format) {
    case px1g:
        return psdBitmap;
    case px8p:
        return psdIndexed;
    case px8g:
    case px16g:
        return psdGray;
    case px24RGB:
    case px32RGB:
    case px48RGB:
        return psdRGB;
    case pxCMYK:
        return psdCMYK;
    case pxCIELab:
        return psdLab;
    default:
        throw EImageDataError("PSD", "there is no colour mode for this pixel format");
    }
}

TPsdWriter::TPsdWriter(TStream& stream, TPXBitmap& merged, const TPXBitmap* alpha, TIOParams& params)
    : fStream(stream), fMerged(merged), fAlpha(alpha),
      fParams(params), fHeader{.Version = params.PSD_LargeDocumentFormat ? 2 : 1,
                               .Channels = merged.ChannelCount() + (alpha ? 1 : 0),
                               .Rows = merged.Height(),
                               .Columns = merged.Width(),
                               .Depth = merged.BitCount() / merged.ChannelCount(),
                               .Mode = ModeOf(merged.PixelFormat())} {}

// ---- Layers ----

void TPsdWriter::PrepareLayers(const std::vector<TPXLayer*>& layers, TPoint corner) {
    const TRect canvas = Bounds(corner.X, corner.Y, fMerged.Width(), fMerged.Height());
    const TRect ground = layers.empty() ? canvas : layers.front()->LayerRect();
    for (size_t i = 0; i < layers.size(); ++i) {
        if (layers[i]->IsMask())
            continue;
        TPXLayer* mask = i + 1 < layers.size() && layers[i + 1]->IsMask() ? layers[i + 1] : nullptr;
        const bool isApart = mask && IsMaskedApart(*layers[i]);
        TWrittenLayer layer{layers[i], RenderPsdLayer(*layers[i], isApart ? nullptr : mask, fMerged)};
        if (!layer.Image.Bitmap)
            continue;
        if (!fLayers.empty() && ground != canvas) {
            // Its box as well: a stack that is larger than its canvas is laid out otherwise when it is read.
            // So it would be by a shadow.
            const TPoint corner = layer.Image.Position;
            const TRect room = IsCropped(*layers[i]) ? ground : BoxAround(canvas, CoveredRect(*layers[i]));
            const TRect shown = Intersection(layer.Image.Bounds(), room);
            if (shown.IsEmpty())
                continue;
            layer.Image.Bitmap->Crop(shown.Left - corner.X, shown.Top - corner.Y, shown.Right - corner.X - 1,
                                     shown.Bottom - corner.Y - 1);
            layer.Image.Position = {shown.Left, shown.Top};
        }
        if (isApart)
            layer.Mask = RenderPsdMask(*mask, *layers[i], layer.Image);
        for (TPoint* place : {&layer.Image.Position, &layer.Mask.Position})
            *place = {place->X - corner.X, place->Y - corner.Y};
        fLayers.push_back(std::move(layer));
    }
    if (fLayers.size() > INT16_MAX)
        throw EImageDataError("PSD", FormatTextDot("a document holds at most %d layers", INT16_MAX));
}

// A background that leaves room on a canvas of just the size of all layers stays the background by this.
TPoint TPsdWriter::PlaceOfGround() const {
    TRect all;
    for (const TWrittenLayer& layer : fLayers)
        all = BoxAround(all, layer.Image.Bounds());
    return all == Bounds(0, 0, fMerged.Width(), fMerged.Height()) ? fLayers.front().Image.Position : TPoint{};
}

void TPsdWriter::WriteRectangle(const TRect& bounds) {
    for (int side : {bounds.Top, bounds.Left, bounds.Bottom, bounds.Right})
        WriteBigEndian<int32_t>(fStream, side);
}

// In full, where the short one can't be read everywhere.
static QByteArray UnicodeName(const QString& name) {
    if (std::ranges::all_of(name, [](QChar c) { return c.unicode() < 128; }) &&
        name.size() <= LongestShortName)
        return {};
    TMemoryStream text;
    WriteBigEndian<uint32_t>(text, uint32_t(name.size()));
    for (const QChar character : name)
        WriteBigEndian<uint16_t>(text, character.unicode());
    const QByteArray bytes = text.Bytes() + QByteArray(-text.Size() & 3, '\0');
    TMemoryStream block;
    block.WriteBytes("8BIMluni");
    WritePsdLength(block, 4, bytes.size());
    return block.Bytes() + bytes;
}

// One byte of length, then the text.
static QByteArray ShortName(const QString& name) {
    const QByteArray text = TextToAnsiField(name, LongestShortName).left(TextToAnsi(name).size());
    return char(text.size()) + text;
}

// A document clips a layer to what the next unclipped one below it shows, and we crop it to the background's
// box, whatever that shows and however it is turned.
bool TPsdWriter::IsClipped(const TWrittenLayer& layer) {
    const TWrittenLayer &background = fLayers.front(), *base = &layer;
    while (base != &background && IsCropped(*base->Source) && IsCroppedInFiles(*base->Source))
        --base;
    if (base == &layer || base != &background)
        return false;
    if (!fShowsWholeBox) // looks at each of its pixels
        fShowsWholeBox = base->Source->Visible() && !base->Mask.Bitmap &&
                         CoveredRect(*base->Source) == base->Source->LayerRect() &&
                         base->Source->CombinedOpacity() >= 1 &&
                         base->Image.Bitmap->AlphaChannel()->SyncFull();
    return *fShowsWholeBox;
}

void TPsdWriter::WriteLayerRecord(TWrittenLayer& layer) {
    TPXBitmap& bitmap = *layer.Image.Bitmap;
    const TPXLayer& source = *layer.Source;
    WriteRectangle(layer.Image.Bounds());
    WriteBigEndian<uint16_t>(fStream, uint16_t(1 + bitmap.ChannelCount() + (layer.Mask.Bitmap ? 1 : 0)));
    auto addChannel = [&](int id, const TPXBitmap* plane) {
        WriteBigEndian<int16_t>(fStream, int16_t(id));
        layer.Channels.push_back({plane, std::max(id, 0)});
        layer.Lengths.emplace_back(fStream, fHeader.LengthSize());
    };
    addChannel(PsdAlphaChannel, bitmap.AlphaChannel());
    for (int channel = 0; channel < bitmap.ChannelCount(); ++channel)
        addChannel(channel, &bitmap);
    if (layer.Mask.Bitmap)
        addChannel(PsdMaskChannel, layer.Mask.Bitmap.get());

    fStream.WriteBytes("8BIM" + OperationToPsdBlendKey(source.Operation()));
    fStream.WriteValue(uint8_t(std::clamp(source.CombinedOpacity(), 0.0, 1.0) * 255 + 1e-9));
    fStream.WriteValue(uint8_t(IsClipped(layer)));
    fStream.WriteValue(uint8_t(source.Visible() ? 0 : PsdHiddenFlag));
    fStream.WriteValue(uint8_t(0));

    TPsdLengthField extraLength(fStream, 4), maskLength(fStream, 4);
    if (layer.Mask.Bitmap) {
        WriteRectangle(layer.Mask.Bounds());
        fStream.WriteValue(uint32_t(0)); // hides what lies outside; no flags
        maskLength.Fill();
    }
    WritePsdLength(fStream, 4, 0); // blending ranges
    fStream.WriteBytes(ShortName(source.Name()));
    fStream.WriteBytes(QByteArray(-extraLength.Counted() & 3, '\1'));
    fStream.WriteBytes(UnicodeName(source.Name()));
    extraLength.Fill();
}

// False when the caller wants to stop.
bool TPsdWriter::WriteLayerSection(TRowProgress& progress) {
    TPsdLengthField sectionLength(fStream, fHeader.LengthSize());
    if (fLayers.empty())
        return true;
    TPsdLengthField layersLength(fStream, fHeader.LengthSize());
    // A negative number tells that the channel behind the colours is alpha.
    WriteBigEndian<int16_t>(fStream, int16_t(fAlpha ? -int(fLayers.size()) : int(fLayers.size())));
    for (TWrittenLayer& layer : fLayers)
        WriteLayerRecord(layer);
    for (TWrittenLayer& layer : fLayers)
        for (size_t i = 0; i < layer.Channels.size(); ++i) {
            const int64_t start = fStream.Position();
            if (!WritePsdChannels(fStream, fHeader, {&layer.Channels[i], 1}, progress))
                return false;
            layer.Lengths[i].Fill(fStream.Position() - start);
        }
    fStream.WriteBytes(QByteArray(layersLength.Counted() % 2, '\0'));
    layersLength.Fill();
    WritePsdLength(fStream, 4, 0); // no mask of the whole document
    sectionLength.Fill();
    return true;
}

// ---- The document ----

int64_t TPsdWriter::CountRows() const {
    int64_t rows = fHeader.Rows * fHeader.Channels;
    for (const TWrittenLayer& layer : fLayers)
        rows += int64_t(layer.Image.Bitmap->Height()) * (layer.Image.Bitmap->ChannelCount() + 1) +
                layer.Mask.Bounds().Height();
    return rows;
}

void TPsdWriter::WritePalette() {
    TPsdLengthField length(fStream, 4);
    for (uint8_t TRGB::*channel : {&TRGB::r, &TRGB::g, &TRGB::b})
        for (int i = 0; i < fMerged.PaletteLength(); ++i)
            fStream.WriteValue(fMerged.Palette(i).*channel);
    length.Fill();
}

// The section must be there even when the document is to have no merged picture: then it is white.
void TPsdWriter::WriteMergedImage(TRowProgress& progress) {
    TPXBitmap white;
    if (!fParams.PSD_HasMergedImage) {
        if (!white.Allocate(fMerged.Width(), fMerged.Height(), px24RGB, clWhite))
            throw std::bad_alloc();
        white.SetPixelFormat(fMerged.PixelFormat());
    }
    std::vector<TPsdChannel> channels;
    for (int channel = 0; channel < fMerged.ChannelCount(); ++channel)
        channels.push_back({fParams.PSD_HasMergedImage ? &fMerged : &white, channel});
    if (fAlpha)
        channels.push_back({fAlpha, 0});
    WritePsdChannels(fStream, fHeader, channels, progress);
}

void TPsdWriter::Write(const std::vector<TPXLayer*>& layers, TPoint corner, TProgressRec& progress) {
    PrepareLayers(layers, corner);
    if (fLayers.empty())
        fParams.PSD_HasMergedImage = true;
    fHeader.Write(fStream);
    WritePalette();
    WritePsdResources(fStream, fParams, fMerged, PlaceOfGround());
    fStream.Seek(-8, soCurrent);
    TPsdLengthField rest(fStream, 8);
    TRowProgress rows(progress, CountRows());
    if (WriteLayerSection(rows))
        WriteMergedImage(rows);
    rest.Fill();
}

void PsdWriteStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress,
                    const std::vector<TPXLayer*>& layers, TPoint corner) {
    RunCodec(progress, [&] {
        CheckWrittenSize("PSD", bitmap, params.PSD_LargeDocumentFormat ? 300'000 : 30'000);
        if (layers.empty() && !bitmap.HasAlphaChannel())
            return TPsdWriter(stream, bitmap, nullptr, params).Write({}, {}, progress);
        // Only colours and greys can have layers.
        TPXBitmap merged(bitmap);
        // No reader takes the white off inks again, which would be pale on a white ground of their own.
        const bool isOfLight = merged.PixelFormat() != pxCMYK && merged.PixelFormat() != pxCIELab;
        const auto alpha = isOfLight && merged.HasAlphaChannel(true) ? bitmap.FittedAlphaChannel() : nullptr;
        LayOverWhite(merged);
        TPsdWriter writer(stream, merged, alpha.get(), params);
        if (!layers.empty())
            return writer.Write(layers, corner, progress);
        TPXImageLayer only(nullptr, std::make_unique<TPXBitmap>(bitmap));
        params.PSD_HasMergedImage = true;
        writer.Write({&only}, {}, progress);
    });
}

}
