#include "io/editing/turned_files.h"

#include <algorithm>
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
#include "io/editing/jpeg_transforms.h"
#include "io/editing/way_back.h"
#include "io/formats/detection.h"
#include "io/formats/file_formats.h"
#include "io/picture/picture_metadata.h"
#include "io/picture/picture_number.h"
#include "io/pixolanio.h"
#include "platform/files/files.h"
#include "processing/geometry/exif_orientation.h"

namespace pixolan {

namespace {

// By IsMirrored and Quarters.
constexpr std::array<std::array<TJpegTransform, 4>, 2> Transforms{
    {{jtNone, jtRotate270, jtRotate180, jtRotate90},
     {jtFlipHorizontal, jtTranspose, jtFlipVertical, jtTransverse}}};

TJpegTransform TransformOf(const TPXTurns& turn) {
    return Transforms[turn.IsMirrored][turn.Quarters];
}

TPXTurns Then(TPXTurns turn, const TPXTurns& next) {
    if (next.IsMirrored)
        turn.Mirror(fdHorizontal);
    turn.Turn(next.Quarters);
    return turn;
}

// What makes a picture with that tag upright.
TPXTurns TurnsOfOrientation(int orientation) {
    for (const bool isMirrored : {false, true})
        for (uint8_t quarters = 0; quarters < 4; ++quarters)
            if (const TPXTurns turn{isMirrored, quarters}; OrientationOf(TransformOf(turn)) == orientation)
                return turn;
    return {};
}

TPXTurns Inverse(TPXTurns turn) {
    if (!turn.IsMirrored)
        turn.Quarters = uint8_t(-turn.Quarters & 3);
    return turn;
}

TPXTurns TurnSinceHeld(TPixolanIO& io) {
    return Then(Inverse(TurnsOfPicture(io.PictureSource.HeldPicture)), TurnsOfPicture(io.ShownPicture()));
}

void Apply(const TPXTurns& turn, TPXBitmap& picture) {
    ApplyExifOrientation(picture, OrientationOf(TransformOf(turn)));
}

bool TurnHeifStream(TStream& input, TStream& output, const TPXTurns& turn) try {
    const QByteArray turned = TurnHeif(input.ReadBytes(BytesLeft(input)), turn);
    // Usual readers can't mirror a picture of more than 8 bits a sample.
    TMemoryStream trial(turned);
    if (turn.IsMirrored && !TPXBitmap().Read(trial, ioHEIF))
        return false;
    output.WriteBytes(turned);
    return true;
} catch (const EImageDataError&) {
    return false;
}

// Its tag becomes 1.
bool TurnJpegStream(TStream& input, TStream& output, TPXTurns turn, bool isShownUpright) {
    TIOParams stored;
    if (isShownUpright && PeekStream(input, false, [&] { return stored.Read(input, ioJPEG); }))
        turn = Then(TurnsOfOrientation(stored.EXIF_Orientation()), turn);
    return JpegTransformStream(input, output, {.Transform = TransformOf(turn), .KeepsWholePicture = true},
                               true);
}

bool TurnStream(TIOFileType type, TStream& input, TStream& output, const TPXTurns& turn,
                bool isShownUpright) {
    if (type == ioJPEG)
        return TurnJpegStream(input, output, turn, isShownUpright);
    if (type == ioHEIF)
        return TurnHeifStream(input, output, turn);
    TurnGIF(input, output, turn);
    return true;
}

// What was set since the file was read, and a turned file wouldn't have.
bool SaysMore(TIOParams& params, TIOParams& file) {
    if (params.ExactDpiX() != file.ExactDpiX() || params.ExactDpiY() != file.ExactDpiY() ||
        ReplaceIPTCResource({}, params.IPTC_Info()) != ReplaceIPTCResource({}, file.IPTC_Info()) ||
        !params.PixolanAnnot().SaveToBuffer().isEmpty() ||
        params.JPEG_MarkerList().DataOfAll(jmCOM) != file.JPEG_MarkerList().DataOfAll(jmCOM))
        return true;
    TIOParams now;
    now.Assign(params); // may be put in order for that
    const TMetadataBlocks wanted = MetadataToWrite(now, "RGB "), found = MetadataToWrite(file, "RGB ");
    return wanted.Exif != found.Exif || wanted.Xmp != found.Xmp || wanted.Profile != found.Profile;
}

}

bool TurnFile(const QString& fileName, const TPXTurns& turn, bool isShownUpright) {
    const TIOFileType type = DetectFileFormat(fileName, dmContent);
    return (type == ioJPEG || type == ioHEIF || type == ioGIF) &&
           RewriteFile(fileName, [&](TStream& input, TStream& output) {
               return TurnStream(type, input, output, turn, isShownUpright);
           });
}

bool IsOnlyTurned(const QString& fileName, TPixolanIO& io) {
    const TPixolanIO::TPictureSource& source = io.PictureSource;
    const TIOFileType type = DetectFileFormat(fileName, dmContent);
    const auto hasLook = [&] {
        TPXBitmap look;
        return io.AttachedPixolan() && io.AttachedPixolan()->GetLookOfOnlyLayer(look);
    };
    // To compare them takes time.
    if (fileName != source.Holder.Name || TurnSinceHeld(io).IsAsLoaded() || !io.PXBitmap() ||
        (type != ioJPEG && type != ioHEIF) || type != TypeToWrite(fileName, io) ||
        (io.AttachedPixolan() && io.AttachedPixolan()->LayersCount() > 1) || hasLook())
        return false;
    // A JPEG picture that lies otherwise is decoded with other roundings.
    TFileStream stored(fileName, fmOpenRead);
    TMemoryStream asLoaded(stored.ReadBytes(stored.Size())), saved;
    stored.SetPosition(0);
    const TPXTurns held = TurnsOfPicture(source.HeldPicture);
    if (!held.IsAsLoaded()) {
        asLoaded.Clear();
        if (!TurnStream(type, stored, asLoaded, Inverse(held), false))
            return false;
        asLoaded.SetPosition(0);
        stored.SetPosition(0);
    }
    if (type == ioHEIF && !TurnHeifStream(stored, saved, TurnSinceHeld(io)))
        return false;
    TPixolanIO file;
    TIOParams &found = file.Params(), &params = io.Params();
    found.NativePixelFormat = params.NativePixelFormat;
    found.SetEnableAdjustOrientation(params.EnableAdjustOrientation());
    file.LoadFromStream(asLoaded, type);
    if (file.Aborting() || found.ImageCount() > 1)
        return false;
    Apply(TurnsOfPicture(io.ShownPicture()), *file.PXBitmap());
    if (!held.IsAsLoaded())
        found.Read(fileName, type);
    if (TurnSinceHeld(io).Quarters % 2 != 0)
        found.SwapResolutions();
    params.FollowTurns(*io.PXBitmap());
    return file.PXBitmap()->Equals(*io.PXBitmap()) && !SaysMore(params, found);
}

void SaveByTurning(const QString& fileName, TPixolanIO& io) {
    if (io.QueuedSave([=, &io] { SaveByTurning(fileName, io); }))
        return;
    io.RunWork(pxftBeforeSave, [&] {
        TIOParams& params = io.Params();
        if (!TurnFile(fileName, TurnSinceHeld(io), params.EnableAdjustOrientation()))
            return io.SetAborting(true);
        params.Read(fileName, params.FileType); // what it says of the picture is true of that as it lies now
        TieMetadataToPicture(params, *io.PXBitmap());
        io.TakeNameOfSaved(fileName, params.FileType);
    });
}

}
