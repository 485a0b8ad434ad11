#include "bitmap/pxxBitmaps.h"
#include "codecs/picture_form.h"
#include "codecs/psd/psd.h"
#include "codecs/psd/psd_channels.h"
#include "codecs/psd/psd_layers.h"
#include "codecs/psd/psd_resources.h"
#include "foundation/geometry/rectangles.h"
#include "foundation/storage/file_buffer.h"
#include "layers/model/layer_look.h"
#include "layers/pxxLayers.h"
#include "params/io_params.h"
#include "platform/memory.h"
#include "platform/text/text.h"

namespace pixolan {

namespace {

constexpr int LongestShortName = 255;

// The contents of a layer's record.
struct TWrittenLayer {
    struct TChannel {
        int Number;
        int64_t Length;
    };

    const TPXLayer* Source;
    TRect Place;
    std::optional<TRect> Mask;
    std::vector<TChannel> Channels = {};
};

class TPsdWriter {
public:
    // `alpha` belongs to the merged picture, which lies on white where it is transparent.
    TPsdWriter(TStream& stream, TPXBitmap& merged, const TPXBitmap* alpha, TIOParams& params);
    void Write(const std::vector<TPXLayer*>& layers, TPoint corner, TProgressRec& progress);

private:
    bool PackLayers(const std::vector<TPXLayer*>& layers, TPoint corner, TProgressRec& progress);
    bool PackLayer(const TPXLayer& layer, const TPsdPicture& image, const TPsdPicture& mask,
                   TRowProgress rows);
    TPoint PlaceOfGround() const;
    void WritePalette();
    bool WriteLayerSection(TRowProgress& progress);
    bool IsClipped(const TWrittenLayer& layer) const;
    void WriteLayerRecord(const TWrittenLayer& layer);
    void WriteRectangle(const TRect& bounds);
    void WriteMergedImage(TRowProgress& progress);

    TStream& fStream;
    TPXBitmap& fMerged;
    const TPXBitmap* fAlpha;
    TIOParams& fParams;
    TPSDHeader fHeader;
    std::vector<TWrittenLayer> fLayers;
    std::unique_ptr<TStream> fPixels; // packed pixels of all layers
    bool fShowsWholeBox = false;      // whether the background is opaque in its whole box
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

// Returns the progress after `count` layers. The merged picture comes last, and counts as another layer.
static int PercentPacked(const std::vector<TPXLayer*>& layers, size_t count) {
    return int(count * 100 / (layers.size() + 1));
}

// Returns a stream in memory, or a temporary file when there is too little memory.
static std::unique_ptr<TStream> PlaceForPixels(const std::vector<TPXLayer*>& layers, int bytesPerPixel) {
    double bytes = 0;
    for (const TPXLayer* layer : layers)
        bytes += double(CoveredRect(*layer).Area()) * bytesPerPixel;
    if (IsMemoryAvailable(int64_t(std::min(bytes, 1e18))))
        return std::make_unique<TMemoryStream>();
    return std::make_unique<TTemporaryFile>(TemporaryFolder());
}

// Renders and packs one layer after the other, as the pixels of all layers need many times the memory of the
// packed ones. Returns false when the caller wants to stop.
bool TPsdWriter::PackLayers(const std::vector<TPXLayer*>& layers, TPoint corner, TProgressRec& progress) {
    const TRect canvas = Bounds(corner.X, corner.Y, fMerged.Width(), fMerged.Height());
    const TRect ground = layers.empty() ? canvas : layers.front()->LayerRect();
    fPixels = PlaceForPixels(layers, (fMerged.ChannelCount() + 1) * std::max(fHeader.Depth / 8, 1));
    for (size_t i = 0; i < layers.size(); ++i) {
        TPXLayer& layer = *layers[i];
        if (layer.IsMask())
            continue;
        if (!NotifyProgress(progress, PercentPacked(layers, i)))
            return false;
        TPXLayer* mask = i + 1 < layers.size() && layers[i + 1]->IsMask() ? layers[i + 1] : nullptr;
        const bool isApart = mask && IsMaskedApart(layer);
        TPsdPicture image = RenderPsdLayer(layer, isApart ? nullptr : mask, fMerged);
        if (!image.Bitmap)
            continue;
        if (!fLayers.empty() && ground != canvas) {
            // Cuts off what doesn't show, as layers that reach beyond the canvas, even by a shadow, would be
            // laid out differently when the document is read.
            const TPoint place = image.Position;
            const TRect room = IsCropped(layer) ? ground : BoxAround(canvas, CoveredRect(layer));
            const TRect shown = Intersection(image.Bounds(), room);
            if (shown.IsEmpty())
                continue;
            image.Bitmap->Crop(shown.Left - place.X, shown.Top - place.Y, shown.Right - place.X - 1,
                               shown.Bottom - place.Y - 1);
            image.Position = {shown.Left, shown.Top};
        }
        TPsdPicture values = isApart ? RenderPsdMask(*mask, layer, image) : TPsdPicture();
        for (TPoint* place : {&image.Position, &values.Position})
            *place = {place->X - corner.X, place->Y - corner.Y};
        const int64_t rows =
            int64_t(image.Bitmap->Height()) * (image.Bitmap->ChannelCount() + 1) + values.Bounds().Height();
        if (!PackLayer(layer, image, values,
                       {progress, rows, PercentPacked(layers, i), PercentPacked(layers, i + 1)}))
            return false;
    }
    if (fLayers.size() > INT16_MAX)
        throw EImageDataError("PSD", FormatTextDot("a document holds at most %d layers", INT16_MAX));
    return true;
}

bool TPsdWriter::PackLayer(const TPXLayer& layer, const TPsdPicture& image, const TPsdPicture& mask,
                           TRowProgress rows) {
    TPXBitmap& bitmap = *image.Bitmap;
    if (fLayers.empty())
        fShowsWholeBox = layer.Visible() && !mask.Bitmap && CoveredRect(layer) == layer.LayerRect() &&
                         layer.CombinedOpacity() >= 1 && bitmap.AlphaChannel()->SyncFull();
    TWrittenLayer& written = fLayers.emplace_back(TWrittenLayer{&layer, image.Bounds()});
    if (mask.Bitmap)
        written.Mask = mask.Bounds();
    const auto pack = [&](int number, const TPXBitmap& plane) {
        const int64_t start = fPixels->Position();
        const TPsdChannel channel{&plane, std::max(number, 0)};
        const bool goesOn = WritePsdChannels(*fPixels, fHeader, {&channel, 1}, rows);
        written.Channels.push_back({number, fPixels->Position() - start});
        return goesOn;
    };
    bool goesOn = pack(PsdAlphaChannel, *bitmap.AlphaChannel());
    for (int channel = 0; channel < bitmap.ChannelCount() && goesOn; ++channel)
        goesOn = pack(channel, bitmap);
    return goesOn && (!mask.Bitmap || pack(PsdMaskChannel, *mask.Bitmap));
}

// If the canvas just holds all layers and the background doesn't fill it, this place lets the reader find the
// background again.
TPoint TPsdWriter::PlaceOfGround() const {
    TRect all;
    for (const TWrittenLayer& layer : fLayers)
        all = BoxAround(all, layer.Place);
    const bool isCanvas = all == Bounds(0, 0, fMerged.Width(), fMerged.Height());
    return isCanvas ? TPoint{fLayers.front().Place.Left, fLayers.front().Place.Top} : TPoint{};
}

void TPsdWriter::WriteRectangle(const TRect& bounds) {
    for (int side : {bounds.Top, bounds.Left, bounds.Bottom, bounds.Right})
        WriteBigEndian<int32_t>(fStream, side);
}

// Returns the block with the full name, or nothing if the short name can be read everywhere. GIMP reports an
// error when a document without names has no such block, or no zero at the end of the name.
static QByteArray UnicodeName(const QString& name) {
    if (!name.isEmpty() && std::ranges::all_of(name, [](QChar c) { return c.unicode() < 128; }) &&
        name.size() <= LongestShortName)
        return {};
    TMemoryStream text;
    WriteBigEndian<uint32_t>(text, uint32_t(name.size() + 1));
    for (const QChar character : name + QChar::Null)
        WriteBigEndian<uint16_t>(text, character.unicode());
    const QByteArray bytes = text.Bytes() + QByteArray(-text.Size() & 3, '\0');
    TMemoryStream block;
    block.WriteBytes("8BIMluni");
    WritePsdLength(block, 4, bytes.size());
    return block.Bytes() + bytes;
}

// Returns the length in one byte, then the text.
static QByteArray ShortName(const QString& name) {
    const QByteArray text = TextToAnsiField(name, LongestShortName).left(TextToAnsi(name).size());
    return char(text.size()) + text;
}

// Whether the layer is clipped in the document. A document clips it to what the next unclipped layer below it
// shows, while we crop it to the background's box, whatever that shows and however it is turned.
bool TPsdWriter::IsClipped(const TWrittenLayer& layer) const {
    const TWrittenLayer &background = fLayers.front(), *base = &layer;
    while (base != &background && IsCropped(*base->Source) && IsCroppedInFiles(*base->Source))
        --base;
    return base != &layer && base == &background && fShowsWholeBox;
}

void TPsdWriter::WriteLayerRecord(const TWrittenLayer& layer) {
    const TPXLayer& source = *layer.Source;
    WriteRectangle(layer.Place);
    WriteBigEndian<uint16_t>(fStream, uint16_t(layer.Channels.size()));
    for (const TWrittenLayer::TChannel& channel : layer.Channels) {
        WriteBigEndian<int16_t>(fStream, int16_t(channel.Number));
        WritePsdLength(fStream, fHeader.LengthSize(), channel.Length);
    }
    fStream.WriteBytes("8BIM" + OperationToPsdBlendKey(source.Operation()));
    fStream.WriteValue(uint8_t(std::clamp(source.CombinedOpacity(), 0.0, 1.0) * 255 + 1e-9));
    fStream.WriteValue(uint8_t(IsClipped(layer)));
    fStream.WriteValue(uint8_t(source.Visible() ? 0 : PsdHiddenFlag));
    fStream.WriteValue(uint8_t(0));

    TPsdLengthField extraLength(fStream, 4), maskLength(fStream, 4);
    if (layer.Mask) {
        WriteRectangle(*layer.Mask);
        fStream.WriteValue(uint32_t(0)); // hides what lies outside; no flags
        maskLength.Fill();
    }
    WritePsdLength(fStream, 4, 0); // blending ranges
    fStream.WriteBytes(ShortName(source.Name()));
    fStream.WriteBytes(QByteArray(-extraLength.Counted() & 3, '\1'));
    fStream.WriteBytes(UnicodeName(source.Name()));
    extraLength.Fill();
}

// Returns false when the caller wants to stop.
bool TPsdWriter::WriteLayerSection(TRowProgress& progress) {
    TPsdLengthField sectionLength(fStream, fHeader.LengthSize());
    if (fLayers.empty())
        return true;
    TPsdLengthField layersLength(fStream, fHeader.LengthSize());
    // A negative number tells that the channel after the colours is alpha.
    WriteBigEndian<int16_t>(fStream, int16_t(fAlpha ? -int(fLayers.size()) : int(fLayers.size())));
    for (const TWrittenLayer& layer : fLayers)
        WriteLayerRecord(layer);
    fPixels->SetPosition(0);
    for (const TWrittenLayer& layer : fLayers)
        for (const TWrittenLayer::TChannel& channel : layer.Channels) {
            fStream.CopyFrom(*fPixels, channel.Length);
            if (!progress.GoesOn())
                return false;
        }
    fPixels.reset();
    fStream.WriteBytes(QByteArray(layersLength.Counted() % 2, '\0'));
    layersLength.Fill();
    WritePsdLength(fStream, 4, 0); // no mask of the whole document
    sectionLength.Fill();
    return true;
}

// ---- The document ----

void TPsdWriter::WritePalette() {
    TPsdLengthField length(fStream, 4);
    for (uint8_t TRGB::*channel : {&TRGB::r, &TRGB::g, &TRGB::b})
        for (int i = 0; i < fMerged.PaletteLength(); ++i)
            fStream.WriteValue(fMerged.Palette(i).*channel);
    length.Fill();
}

// The section is required even when the document is to have no merged picture: then it is white.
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
    if (!PackLayers(layers, corner, progress))
        return;
    if (fLayers.empty())
        fParams.PSD_HasMergedImage = true;
    fHeader.Write(fStream);
    WritePalette();
    WritePsdResources(fStream, fParams, fMerged, PlaceOfGround());
    fStream.Seek(-8, soCurrent);
    TPsdLengthField rest(fStream, 8);
    TRowProgress rows(progress, fHeader.Rows * fHeader.Channels, PercentPacked(layers, layers.size()));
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
        // Only colours and greys can have layers, so LayOverWhite converts palettes.
        TPXBitmap merged(bitmap);
        // Inks are written without alpha: no reader would remove the white from them again, so they would
        // look pale.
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
