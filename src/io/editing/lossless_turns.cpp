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

// What lets a picture lie again as it did before the turn.
TPXTurns Inverse(TPXTurns turn) {
    if (!turn.IsMirrored)
        turn.Quarters = uint8_t(-turn.Quarters & 3);
    return turn;
}

// Both as one.
TPXTurns Then(TPXTurns turn, const TPXTurns& next) {
    if (next.IsMirrored)
        turn.Mirror(fdHorizontal);
    turn.Turn(next.Quarters);
    return turn;
}

// By IsMirrored and Quarters.
constexpr std::array<std::array<TJpegTransform, 4>, 2> Transforms{
    {{jtNone, jtRotate270, jtRotate180, jtRotate90},
     {jtFlipHorizontal, jtTranspose, jtFlipVertical, jtTransverse}}};

TJpegTransform TransformOf(const TPXTurns& turn) {
    return Transforms[turn.IsMirrored][turn.Quarters];
}

// What makes a picture with that tag upright.
TPXTurns TurnsOfOrientation(int orientation) {
    for (const bool isMirrored : {false, true})
        for (uint8_t quarters = 0; quarters < 4; ++quarters)
            if (const TPXTurns turn{isMirrored, quarters}; OrientationOf(TransformOf(turn)) == orientation)
                return turn;
    return {};
}

// The picture doesn't know of it.
void TurnPixels(TPXBitmap& picture, const TPXTurns& turn) {
    ApplyExifOrientation(picture, OrientationOf(TransformOf(turn)));
}

// The frames around faces count from the picture as its EXIF data describe it, which don't know of the turn.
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
    // Usual readers can't mirror a picture of more than 8 bits a sample.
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

// `stored` is what the file says. Its thumbnail lies upright there.
bool TurnByTag(TStream& input, TStream& output, TIOParams& stored, const TPXTurns& turn) {
    const int orientation =
        OrientationOf(TransformOf(Then(TurnsOfOrientation(stored.EXIF_Orientation()), turn)));
    if (TPXBitmap* const thumbnail = stored.EXIF_Bitmap())
        TurnPixels(*thumbnail, turn);
    const TSize size{stored.OriginalWidth, stored.OriginalHeight};
    // Frames that count from the upright picture don't know of the turn.
    stored.MoveFrames({{{}, size}}, {{{}, size}});
    stored.EXIF_HasEXIFData = true;
    stored.SetEXIF_Orientation(orientation);
    stored.SetXMP_Info(FitXmpPacket(stored.XMP_Info(), size, orientation));
    std::atomic<bool> failed = false;
    TProgressRec progress = InitProgressRecNoEvent(failed, true);
    return InjectMetadataIntoJpeg(input, output, stored, {.XMP = !stored.XMP_Info().isEmpty()}, progress);
}

// Its tag becomes 1. But what is less than a block, at the far edges, can't be moved, and would lose a little
// with each turn. For a reader that turns pictures upright, the tag is enough there.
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

// Apart from the turn.
bool IsPictureOfFile(TPixolanIO& io, const TPXTurns& turn) {
    TPixolanIO::TPictureSource& source = io.PictureSource;
    if (source.HeldLook == 0) { // it has come from a list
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

// What was set since the file was read, or isn't as that says since the picture was turned.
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
    now.Assign(params); // may be put in order for that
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
    return type != ioWEBP || file.EXIF_Orientation() <= 1; // the picture was turned upright when it was read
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
            params.EXIF_OrientationIsOpen = true; // what it was counts no more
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
        params.Read(fileName, type);       // what it says of the picture is true of that as it lies now
        before.GiveColorProfileTo(params); // by which the pixels may have been converted
        if (type == ioJPEG && params.JPEG_EnableAdjustOrientation)
            TellUpright(params, {io.PXBitmap()->Width(), io.PXBitmap()->Height()});
        const size_t look = TieMetadataToPicture(params, *io.PXBitmap());
        io.TakeNameOfSaved(fileName, type);
        io.PictureSource.HeldLook = look;
    });
}

}
