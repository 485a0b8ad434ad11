#include "io/editing/lossless_turns.h"

#include <array>

#include "bitmap/metadata/meta_lists.h"
#include "bitmap/metadata/pixolan_annot.h"
#include "bitmap/pixels/turns.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/gif/gif.h"
#include "codecs/guard.h"
#include "codecs/jpeg/jpeg.h"
#include "codecs/jpeg/jpeg_markers.h"
#include "codecs/jpeg/jpeg_resources.h"
#include "codecs/metadata_blocks.h"
#include "codecs/rewriting.h"
#include "codecs/system/heif_table.h"
#include "foundation/tasks/progress.h"
#include "io/editing/jpeg_transforms.h"
#include "io/editing/metadata_injection.h"
#include "io/editing/way_back.h"
#include "io/formats/detection.h"
#include "io/formats/file_formats.h"
#include "io/picture/picture_facts.h"
#include "io/picture/picture_metadata.h"
#include "io/picture/picture_number.h"
#include "io/pixolanio.h"
#include "platform/files/streams.h"
#include "processing/geometry/exif_orientation.h"

namespace pixolan {

namespace {

// Returns the turn that takes back `turn`.
TPXTurns Inverse(TPXTurns turn) {
    if (!turn.IsMirrored)
        turn.Quarters = uint8_t(-turn.Quarters & 3);
    return turn;
}

// Combines two turns into one.
TPXTurns Then(TPXTurns turn, const TPXTurns& next) {
    if (next.IsMirrored)
        turn.Mirror(fdHorizontal);
    turn.Turn(next.Quarters);
    return turn;
}

// Indexed by IsMirrored and Quarters
constexpr std::array<std::array<TJpegTransform, 4>, 2> Transforms{
    {{jtNone, jtRotate270, jtRotate180, jtRotate90},
     {jtFlipHorizontal, jtTranspose, jtFlipVertical, jtTransverse}}};

TJpegTransform TransformOf(const TPXTurns& turn) {
    return Transforms[turn.IsMirrored][turn.Quarters];
}

// Returns the turn that makes a picture with this orientation tag upright.
TPXTurns TurnsOfOrientation(int orientation) {
    for (const bool isMirrored : {false, true})
        for (uint8_t quarters = 0; quarters < 4; ++quarters)
            if (const TPXTurns turn{isMirrored, quarters}; OrientationOf(TransformOf(turn)) == orientation)
                return turn;
    return {};
}

// Turns the pixels, but doesn't record the turn in the picture.
void TurnPixels(TPXBitmap& picture, const TPXTurns& turn) {
    ApplyExifOrientation(picture, OrientationOf(TransformOf(turn)));
}

// Turns the frames around faces as well. They refer to the picture as its EXIF data describe it, which don't
// include the turn.
QByteArray WithFramesTurned(const QByteArray& turned, const QByteArray& original, const TPXTurns& turn) {
    TMemoryStream file(original);
    TIOParams params;
    if (!params.Read(file, ioHEIF))
        return turned;
    const QByteArray packet = params.XMP_Info();
    params.FollowOrientation(OrientationOf(TransformOf(turn)), {params.OriginalWidth, params.OriginalHeight});
    if (params.XMP_Info() == packet)
        return turned;
    const TMetadataBlocks blocks = MetadataToWrite(params, "RGB ");
    return WithHeifMetadata(turned, blocks.Exif, blocks.Xmp);
}

bool TurnHeifStream(TStream& input, TStream& output, const TPXTurns& turn) try {
    const QByteArray original = input.ReadBytes(BytesLeft(input)),
                     turned = WithFramesTurned(TurnHeif(original, turn), original, turn);
    // Usual readers can't mirror a picture of more than 8 bits per sample.
    TMemoryStream trial(turned);
    if (turn.IsMirrored && !TPXBitmap().Read(trial, ioHEIF))
        return false;
    output.WriteBytes(turned);
    return true;
} catch (const EImageDataError&) {
    return false;
}

bool CanTurnHeif(const QString& fileName, const TPXTurns& turn) {
    TFileStream file(fileName, fmOpenRead);
    TMemoryStream turned;
    return TurnHeifStream(file, turned, turn);
}

// Changes only the orientation tag. `stored` are the parameters of the file, with the thumbnail upright.
bool TurnByTag(TStream& input, TStream& output, TIOParams& stored, const TPXTurns& turn) {
    const int orientation =
        OrientationOf(TransformOf(Then(TurnsOfOrientation(stored.EXIF_Orientation()), turn)));
    if (TPXBitmap* const thumbnail = stored.EXIF_Bitmap())
        TurnPixels(*thumbnail, turn);
    const TSize size{stored.OriginalWidth, stored.OriginalHeight};
    // Frames that refer to the upright picture wouldn't follow the turn, so they are made to refer to the
    // stored one.
    stored.MoveFrames({{{}, size}}, {{{}, size}});
    stored.EXIF_HasEXIFData = true;
    stored.SetEXIF_Orientation(orientation);
    stored.SetXMP_Info(FitXmpPacket(stored.XMP_Info(), size, orientation));
    TSilentProgress progress;
    return InjectMetadataIntoJpeg(input, output, stored, {.XMP = !stored.XMP_Info().isEmpty()}, progress);
}

// Turns the pixels and sets the orientation tag to 1. Incomplete blocks at the far edges can't be moved, and
// would lose a little with each turn. If such a picture is shown upright, only its tag is changed.
bool TurnJpegStream(TStream& input, TStream& output, TPXTurns turn, bool isShownUpright) {
    constexpr int largestBlock = 16;
    TIOParams stored;
    if (isShownUpright && PeekStream(input, false, [&] { return stored.Read(input, ioJPEG); })) {
        if (stored.OriginalWidth % largestBlock != 0 || stored.OriginalHeight % largestBlock != 0)
            return TurnByTag(input, output, stored, turn);
        turn = Then(TurnsOfOrientation(stored.EXIF_Orientation()), turn);
    }
    return JpegTransformStream(input, output, {.Transform = TransformOf(turn), .KeepsWholePicture = true},
                               true);
}

}

TPXTurns TurnBetween(int before, int now) {
    return Then(Inverse(TurnsOfPicture(before)), TurnsOfPicture(now));
}

bool DiffersByTurn(const TPXBitmap& picture, const TPXTurns& turn, size_t look) {
    if (turn.IsAsLoaded())
        return HashOfLook(picture) == look;
    TPXBitmap before(picture);
    TurnPixels(before, Inverse(turn));
    return HashOfLook(before) == look;
}

bool TurnStream(TIOFileType type, TStream& input, TStream& output, const TPXTurns& turn, bool isShownUpright,
                const std::function<bool()>& goesOn) {
    if (type == ioJPEG)
        return TurnJpegStream(input, output, turn, isShownUpright);
    if (type == ioHEIF)
        return TurnHeifStream(input, output, turn);
    TurnGIF(input, output, turn, goesOn);
    return true;
}

// ---- The component's picture ----

namespace {

TPXTurns TurnSinceHeld(TPixolanIO& io) {
    return TurnBetween(io.PictureSource.HeldPicture, io.ShownPicture());
}

// Whether the component's picture is that of the file, apart from the turn
bool IsPictureOfFile(TPixolanIO& io, const TPXTurns& turn) {
    TPixolanIO::TPictureSource& source = io.PictureSource;
    if (source.HeldLook == 0) { // the picture comes from a list
        TPixolanIO reader;
        reader.Params().NativePixelFormat = io.Params().NativePixelFormat;
        reader.Params().SetEnableAdjustOrientation(io.Params().EnableAdjustOrientation());
        if (!reader.LoadFromFile(source.Holder.Name, true))
            return false;
        source.HeldLook = HashOfLook(*reader.PXBitmap());
    }
    return DiffersByTurn(*io.PXBitmap(), turn, source.HeldLook);
}

QByteArray ProfileOf(TIOParams& params) {
    return params.InputICCProfile_Assigned() ? params.InputICCProfile().Raw() : QByteArray();
}

// Whether metadata were set since the file was read, or don't match it any more since the picture was turned
bool SaysMore(TPixolanIO& io, TIOParams& file, const TPXTurns& turn) {
    TIOParams& params = io.Params();
    if (file.FileType == ioJPEG && params.JPEG_EnableAdjustOrientation)
        TellUpright(file, {});
    if (turn.Quarters % 2 != 0)
        file.SwapResolutions();
    params.FollowTurns(*io.PXBitmap());
    if (HasDpiToWrite(params) != HasDpiToWrite(file) || params.ExactDpiX() != file.ExactDpiX() ||
        params.ExactDpiY() != file.ExactDpiY() ||
        ReplaceIPTCResource({}, params.IPTC_Info()) != ReplaceIPTCResource({}, file.IPTC_Info()) ||
        !params.PixolanAnnot().SaveToBuffer().isEmpty() ||
        params.JPEG_MarkerList().DataOfAll(jmCOM) != file.JPEG_MarkerList().DataOfAll(jmCOM))
        return true;
    TIOParams now;
    now.Assign(params); // a copy, as the next calls may change it
    now.FitFramesTo(file);
    const TMetadataBlocks wanted = MetadataToWrite(now, "RGB "), found = MetadataToWrite(file, "RGB ");
    return wanted.Exif != found.Exif || wanted.Xmp != found.Xmp;
}

}

bool IsOnlyTurned(const QString& fileName, TPixolanIO& io) {
    const TPixolanIO::TPictureSource& source = io.PictureSource;
    const auto hasLook = [&] {
        TPXBitmap look;
        return io.AttachedPixolan() && io.AttachedPixolan()->GetLookOfOnlyLayer(look);
    };
    if (fileName != source.Holder.Name || !io.PXBitmap() ||
        (io.AttachedPixolan() && io.AttachedPixolan()->LayersCount() > 1) || hasLook())
        return false;
    const TIOFileType type = ServingType(DetectFileFormat(fileName, dmContent));
    const TPXTurns turn = TurnSinceHeld(io);
    const bool canFollow = type == ioJPEG || type == ioHEIF || (type == ioWEBP && turn.IsAsLoaded());
    if (!canFollow || type != TypeToWrite(fileName, io) || !IsPictureOfFile(io, turn))
        return false;
    if (type == ioHEIF && !CanTurnHeif(fileName, turn))
        return false;
    TIOParams file;
    if (!file.Read(fileName, type) || file.ImageCount() > 1 || ProfileOf(io.Params()) != ProfileOf(file))
        return false;
    // Otherwise the picture was turned upright when it was read.
    return type != ioWEBP || file.EXIF_Orientation() <= 1;
}

bool IsAnimationTurned(TPixolanIO& io) {
    const TPXTurns turn = TurnSinceHeld(io);
    TIOParams file;
    return !turn.IsAsLoaded() && io.PXBitmap() && IsPictureOfFile(io, turn) &&
           file.Read(io.PictureSource.Holder.Name, ioGIF) && !SaysMore(io, file, turn);
}

void SaveByTurning(const QString& fileName, TPixolanIO& io) {
    if (io.QueuedSave([=, &io] { SaveByTurning(fileName, io); }))
        return;
    io.RunWork(pxftBeforeSave, [&] {
        TIOParams &params = io.Params(), file;
        const TIOFileType type = TypeToWrite(fileName, io);
        const TPXTurns turn = TurnSinceHeld(io);
        const bool isTurned = !turn.IsAsLoaded(),
                   saysMore = file.Read(fileName, type) && SaysMore(io, file, turn);
        if (isTurned)
            params.EXIF_OrientationIsOpen = true; // the former orientation doesn't count any more
        const auto write = [&](TStream& input, TStream& output) {
            TMemoryStream turned;
            if (isTurned && !TurnStream(type, input, turned, turn, params.EnableAdjustOrientation()))
                return false;
            turned.SetPosition(0);
            TStream& picture = isTurned ? turned : input;
            if (saysMore)
                return InjectAll(picture, output, type, params);
            output.CopyFrom(picture);
            return true;
        };
        if ((isTurned || saysMore) && !RewriteFile(fileName, write))
            return io.SetAborting(true);
        TPictureFacts before(io);
        params.Read(fileName, type);       // describes the picture as it lies now
        before.GiveColorProfileTo(params); // the pixels may have been converted to it
        if (type == ioJPEG && params.JPEG_EnableAdjustOrientation)
            TellUpright(params, {io.PXBitmap()->Width(), io.PXBitmap()->Height()});
        const size_t look = TieMetadataToPicture(params, *io.PXBitmap());
        io.TakeNameOfSaved(fileName, type);
        io.PictureSource.HeldLook = look;
    });
}

}
