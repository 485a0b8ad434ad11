// Image layers in streams.
#include <array>
#include <new>
#include <tuple>

#include "bitmap/color_profile/icc.h"
#include "bitmap/pxxBitmaps.h"
#include "foundation/storage/zlib_streams.h"
#include "foundation/tasks/occupancy.h"
#include "layers/pxxLayers.h"
#include "layers/records/layer_record.h"
#include "params/format_table.h"
#include "params/io_params.h"
#include "params/shifted_stream.h"
#include "platform/text/text.h"

namespace pixolan {

namespace {

// Formats besides the file types: the bitmap's raw form, after the count of its bytes.
constexpr TIOFileType RawDeflated = -1;
constexpr TIOFileType RawPlain = -2;

// A request of 10000 + a format asks for JPEG where nothing is transparent, and for that format elsewhere.
constexpr TIOFileType JpegOr = 10000;

// Alpha that lies within the pixels is examined on a temporary copy, which leaves the bitmap's own
// layout alone. Otherwise a bitmap without an alpha channel counts as opaque, and the order of the
// test keeps the missing channel from being used.
bool IsOpaque(TPXBitmap& bitmap) {
    if (bitmap.AlphaLocation() == iaRGBA)
        return TPXBitmap(bitmap).AlphaChannel()->SyncFull();
    return !bitmap.HasAlphaChannel() || bitmap.AlphaChannelOpt()->SyncFull();
}

// Turns a request into the format that is really stored. The result goes into the record, so the
// reader needn't know what was asked for.
TIOFileType StorageFormat(TIOFileType asked, TPXBitmap& bitmap) {
    if (asked == ioTIFF || asked == JpegOr + ioTIFF)
        return RawDeflated;
    const bool isOpaque = IsOpaque(bitmap);
    // The raw formats are negative, so the smallest combined request is 10000 - 2 = 9998. For an
    // opaque bitmap it becomes ioJPEG, otherwise 9998 - 10000 = -2, which is RawPlain again.
    if (asked >= JpegOr + RawPlain)
        asked = isOpaque ? ioJPEG : asked - JpegOr;
    // Excludes formats that the reader would refuse, that have no writer, or that would lose the
    // transparency.
    const TFormatRow& row = FormatRow(asked);
    const bool isHeld =
        IsEmbeddablePictureType(asked) && !row.Pixels.IsEmpty() && (isOpaque || row.Alpha == TAlphaKept::All);
    // RawPlain passes without being an embeddable file type. Whatever else isn't held ends up as
    // RawDeflated, which keeps the transparency.
    return asked == RawPlain || isHeld ? asked : RawDeflated;
}

// Returns the colour profile that the pixels need, or nothing if none is known.
QByteArray ProfileOf(const TPXBitmap& bitmap) {
    const TPXICC* const profile = bitmap.ColorProfileOpt();
    return profile && !profile->IsApplied() ? profile->Raw() : QByteArray();
}

// The defaults also serve records without a picture, where the format is still written. Compresses
// isn't stored: the pixels pass through the deflating stream either way, and the reader inflates
// them in both cases.
struct TStorage {
    TIOFileType Format = RawDeflated;
    bool Compresses = true;
    // Stored after the deflated pixels, where readers that don't know it skip it. There is no place for it
    // after plain pixels, which end the record.
    QByteArray Profile = {};
};

TStorage StorageOf(TPXBitmap& bitmap, TIOFileType asked) {
    TStorage storage{StorageFormat(asked, bitmap)};
    // A bitmap whose inks were converted to colours when it was read still has the profile of the press.
    const TPXICC* const profile = bitmap.ColorProfileOpt();
    // Compares two truth values: the profile is kept if both it and the pixels are CMYK, or
    // neither is. A CMYK profile on RGB pixels gives true == false and is dropped.
    if (profile && (profile->InputColorSpace() == "CMYK") == (bitmap.PixelFormat() == pxCMYK))
        storage.Profile = ProfileOf(bitmap);
    // Plain pixels leave no place for a profile, so they move into the deflated form, but without
    // the effort of compressing.
    if (storage.Format == RawPlain && !storage.Profile.isEmpty()) {
        storage.Format = RawDeflated;
        storage.Compresses = false;
    }
    return storage;
}

// Writes one of two layouts. An encoded file simply runs to the end of the record, while raw
// pixels are preceded by a count of four bytes. The caller must have written the format before,
// and must end the record afterwards.
void WritePicture(TStream& stream, TPXBitmap& bitmap, const TStorage& storage,
                  std::optional<int> jpegQuality) {
    const TIOFileType format = storage.Format;
    if (format != RawDeflated && format != RawPlain) {
        TIOParams params;
        params.JPEG_Quality = jpegQuality.value_or(params.JPEG_Quality);
        // The picture starts in the middle of the stream, but its writer needs positions that
        // count from the start of the picture.
        TShiftedStream file(stream, stream.Position());
        if (!bitmap.Write(file, format, &params))
            throw EPXException(FormatPXError(pxerWrite));
        return;
    }
    const int64_t start = stream.Position();
    // Holds the place of the count, which is known only after the pixels have been written. The
    // stream must therefore allow going back.
    stream.WriteValue(int32_t(0));
    if (format == RawPlain) {
        bitmap.SaveRawToStream(stream);
    } else {
        TDeflatingStream deflated(stream, storage.Compresses);
        bitmap.SaveRawToStream(deflated);
        // Flushes what the deflater still holds. Without this, the end of the pixels would come
        // after the profile.
        deflated.Finish();
        stream.WriteBytes(storage.Profile);
    }
    const int64_t end = stream.Position();
    stream.SetPosition(start);
    // The count leaves out its own four bytes but includes the profile. From 100 to 1104, it is
    // 1104 - 100 - 4 = 1000.
    stream.WriteValue(int32_t(end - start - 4)); // EndWriting refuses longer records
    // Without going back to the end, whatever is written next would overwrite the pixels.
    stream.SetPosition(end);
}

// Stores the matrix row by row as one block, in the order in which the constructor of QTransform
// takes the parts. It is put together again when writing, too, with the same values.
void TransferWay(TPXLayerRecord& record, QTransform& way) {
    std::array parts{way.m11(), way.m12(), way.m13(), way.m21(), way.m22(),
                     way.m23(), way.m31(), way.m32(), way.m33()};
    record.Plain(parts);
    way = std::apply([](auto... each) { return QTransform(each...); }, parts);
}

// The attributes of a picture that its raw form doesn't have. Only undo steps store them; a picture from a
// file starts without them.
struct TAttributes {
    TPXTurns Turns;
    QByteArray Profile, ColorMap;

    // Does nothing for files, in both directions, so callers needn't ask for the version. In an
    // undo step, the attributes stand between the format and the end of the record.
    void Transfer(TPXLayerRecord& record) {
        if (!IsMemoryVersion(record.Version()))
            return;
        record.Field(Turns.IsMirrored);
        record.Plain(Turns.Picture);
        record.Plain(Turns.Quarters);
        record.Plain(Turns.Growth);
        record.Plain(Turns.DpiGrowth);
        TransferWay(record, Turns.Place);
        int canvases = int(Turns.Canvases.size());
        record.Field(canvases);
        for (int i = 0; i < canvases; ++i) {
            // Reading appends, so the list must be empty at first, as it is in a new TAttributes.
            TPXPlace& canvas = record.IsReading() ? Turns.Canvases.emplace_back() : Turns.Canvases[size_t(i)];
            TransferWay(record, canvas.Way);
            record.Plain(canvas.Size);
        }
        record.Field(Profile);
        record.Field(ColorMap);
    }
};

TAttributes AttributesOf(TPXBitmap& bitmap) {
    const TPXArrayOfTRGB& map = bitmap.ColorMap();
    // The colour map becomes a copy of its bytes, so the attributes don't depend on the bitmap
    // afterwards. Apply divides by the size of an entry to get the count back.
    return {bitmap.Turns(), ProfileOf(bitmap),
            QByteArray(reinterpret_cast<const char*>(map.data()), qsizetype(map.size() * sizeof(TRGB)))};
}

void Apply(const TAttributes& attributes, TPXBitmap& bitmap) {
    bitmap.SetTurns(attributes.Turns);
    // The attributes of a picture from a file are empty, but ReadPicture may have given it a
    // profile already. That one must stay.
    if (!attributes.Profile.isEmpty())
        bitmap.ColorProfile().LoadFromBuffer(attributes.Profile);
    const auto* colors = reinterpret_cast<const TRGB*>(attributes.ColorMap.constData());
    bitmap.AssignColorMap({colors, colors + size_t(attributes.ColorMap.size()) / sizeof(TRGB)});
}

// `behind` is the stream after the record.
std::unique_ptr<TPXBitmap> ReadPicture(TPXLayerRecord& record, TStream& behind, TIOFileType format,
                                       bool isMask) {
    auto picture = std::make_unique<TPXBitmap>();
    TStream& stream = record.Stream();
    bool complete = false;
    // For undo steps, the pixels come after the record, not in it, so they are read from `behind`,
    // and the format has no meaning.
    if (IsMemoryVersion(record.Version())) {
        complete = picture->LoadRawFromStream(behind);
    } else if (format == RawDeflated || format == RawPlain) {
        int count = 0;
        record.Field(count);
        // A negative count, or one beyond the rest of the record, is refused before any pixels are
        // read.
        if (count < 0 || count > stream.Size() - stream.Position())
            TPXLayerRecord::RaiseCorrupt();
        if (format == RawPlain) {
            complete = picture->LoadRawFromStream(stream);
        } else {
            // Has to be computed before inflating, which moves the position.
            const int64_t end = stream.Position() + count;
            TInflatingStream inflated(stream, count);
            complete = picture->LoadRawFromStream(inflated);
            // What lies between the end of the deflated data and `end` is the profile. Without
            // one, the position has reached `end` and nothing is loaded. If Finish fails, the
            // picture is still used, only without a profile.
            if (complete && inflated.Finish() && stream.Position() < end)
                picture->ColorProfile().LoadFromBuffer(stream.ReadBytes(end - stream.Position()));
        }
    } else if (IsEmbeddablePictureType(format)) {
        TIOParams params;
        params.NativePixelFormat = isMask;
        // An encoded picture has no count, so it takes the whole rest of the record. Nothing can
        // follow it there.
        TMemoryStream file(stream.ReadBytes(stream.Size() - stream.Position()));
        complete = picture->Read(file, format, &params);
    }
    // An unknown format also ends here, since no branch has set `complete`.
    if (!complete)
        TPXLayerRecord::RaiseCorrupt();
    return picture;
}

}

void TPXImageLayer::TransferFields(TPXLayerRecord& record) {
    record.Field(Magnify.Enabled);
    // These bytes hold no field but have to keep their place, as do the six further down.
    record.Unused(7);
    record.Field(Magnify.Rate, LargestDetail);
    record.Ordinal(Magnify.Style, pxmRectangle);
    record.Ordinal(Magnify.Source, pxmCanvas);
    record.Unused(6);
    record.Ordinal(fResampleFilter, rfFastLinear);
    record.Field(fUseResampleFilter);
    if (IsMemoryVersion(record.Version()))
        record.Field(fApplySmoothing);
}

void TPXImageLayer::SaveToStream(TStream& stream, bool metaOnly, TIOFileType compressionFormat, int version,
                                 std::optional<int> jpegQuality) {
    // The owner may still be working on the image, so this waits before it looks at the bitmap.
    if (fOwner)
        fOwner->WaitForImageReady();
    // Handlers that are told about the progress must not change the bitmap that is being written.
    const TPXUse use = IsFree(fBitmap) ? Occupy(fBitmap) : nullptr;
    TPXLayerRecord record(stream, fKind, version);
    TransferBaseFields(record);
    TransferFields(record);
    const bool isInMemory = IsMemoryVersion(version);
    // Undo steps store even an empty picture, because LoadFromStream would otherwise keep the
    // pixels of the bitmap. Files leave it out.
    bool hasPicture = !metaOnly && (!fBitmap->IsEmpty() || isInMemory);
    TStorage storage;
    if (hasPicture && !isInMemory)
        storage = StorageOf(*fBitmap, compressionFormat);
    // Both fields are written even without a picture, because the reader takes both before it
    // decides.
    record.Field(hasPicture);
    record.Field(storage.Format);
    if (hasPicture)
        AttributesOf(*fBitmap).Transfer(record);
    if (hasPicture && !isInMemory)
        WritePicture(stream, *fBitmap, storage, jpegQuality);
    record.EndWriting();
    // Must follow EndWriting, since ReadPicture looks for these pixels after the record.
    if (hasPicture && isInMemory)
        fBitmap->SaveRawToStream(stream);
    fLayerSize = record.Size();
}

void TPXImageLayer::LoadFromStream(TStream& stream) {
    TPXLayerRecord record(stream, fKind);
    // This layer is changed only after the whole record has been read without errors.
    TPXImageLayer trial(nullptr);
    // Besides checking the fields, this brings the record to the picture, which follows them.
    trial.ReadRecord(record);
    bool hasPicture = false;
    TIOFileType format = 0;
    record.Field(hasPicture);
    record.Field(format);
    if (hasPicture) {
        TAttributes attributes;
        attributes.Transfer(record);
        // Asks the trial layer whether this is a mask, since this layer still has its old fields.
        const std::unique_ptr<TPXBitmap> picture = ReadPicture(record, stream, format, trial.fIsMask);
        Apply(attributes, *picture);
        if (fOwner)
            fOwner->WaitForImageReady();
        if (fBitmap->ExchangeImage(*picture)) // needs no room for another copy
            fBitmap->Changed();
        else
            fBitmap->AssignEx(*picture, false);
    } else if (fBitmap->IsEmpty() && !IsMemoryVersion(record.Version())) {
        // Reached only if the bitmap is empty; otherwise a record without a picture leaves the
        // pixels as they are.
        fBitmap->Allocate(1, 1, clWhite); // older files leave out a blank picture
    } else if (trial.fMaskInverted != fMaskInverted) {
        // Without a picture in the record, the pixels must follow the flag. The comparison needs
        // the old fMaskInverted, so it has to come before ReadRecord replaces it.
        fBitmap->Negative(); // inverting the mask has done that, too
    }
    // Reads the fields again from the start, now into this layer, as nothing in the record can
    // fail any more that the trial hasn't met.
    ReadRecord(record);
}

// Reads into a separate layer and assigns it at the end, so that an error leaves this one as it
// was. The fields lie directly in the stream, so each version must take exactly its own bytes.
void TPXImageLayer::LoadFromStreamLegacy(TStream& stream, int version, TIOFileType compressionFormat) {
    auto record = TPXLayerRecord::Unframed(stream, version);
    TPXImageLayer read(nullptr);
    record.Field(read.fVisible);
    record.Field(read.fVisibleBox);
    record.Field(read.fTransparency, 255);
    if (version >= 7)
        record.Field(read.fOpacity, 1);
    record.Whole(read.fPosX, 0);
    record.Whole(read.fPosY, 0);
    record.Field(read.fCropped);
    record.Field(read.fLocked);
    record.Unused(version >= 3 ? 11 : 10);
    record.Ordinal(read.fOperation, pxlNormal);
    record.Whole(read.fResizedWidth, 0);
    record.Whole(read.fResizedHeight, 0);
    record.CheckSize(read.fResizedWidth, read.fResizedHeight);
    if (version >= 3) {
        record.Unused(2);
        QByteArray name;
        record.Field(name);
        read.fName = AnsiToText(name);
        record.Field(read.fUserData);
        record.Field(read.fIsMask);
    }
    if (version >= 4)
        record.Field(read.fSelectable);
    if (version >= 6)
        record.Field(read.fDrawOuter);
    if (version >= 8)
        record.Field(read.fAlphaEdgeFeathering, 1000);
    if (version >= 9) {
        record.Field(read.fRotateCenterX, 1000);
        record.Field(read.fRotateCenterY, 1000);
        record.Field(read.fRotate);
        record.Field(read.fGroupIndex);
        record.Field(read.fSelected);
    }

    // The pictures follow after all records.
    int64_t picturePosition = 0;
    record.Plain(picturePosition);
    // The position comes from the file and counts from the start of the stream, so it is checked
    // before going there.
    if (picturePosition < 0 || picturePosition > stream.Size())
        TPXLayerRecord::RaiseCorrupt();
    const int64_t next = stream.Position();
    stream.SetPosition(picturePosition);
    read.fBitmap->Swap(*ReadPicture(record, stream, compressionFormat, read.fIsMask));
    // Returns to the end of the fields, where the caller finds the next record.
    stream.SetPosition(next);

    Assign(read);
    fUserData = read.fUserData;
    SetModified(false);
}

}
