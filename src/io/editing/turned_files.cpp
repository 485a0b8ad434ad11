/*
 * Turns and mirrors picture files, where possible without coding the pixels again, and saves
 * opened pictures that were only turned. TurnFile chooses the way: TIFF files with several pages
 * go through TurnPages, JPEG, HEIF and GIF through TurnWithoutLoss, and the rest is loaded, turned
 * and saved. IsOnlyTurned compares an opened picture with its file, and SaveByTurning relies on
 * that answer when it turns the file and injects the metadata. A TPXTurns value describes each
 * turn: an optional mirroring first, then quarter turns.
 */
#include "io/editing/turned_files.h"

#include <algorithm>
#include <array>
#include <map>
#include <span>

#include "bitmap/metadata/meta_lists.h"
#include "bitmap/metadata/pixolan_annot.h"
#include "bitmap/pixels/turns.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/failure_reasons.h"
#include "codecs/gif/gif.h"
#include "codecs/guard.h"
#include "codecs/jpeg/jpeg.h"
#include "codecs/jpeg/jpeg_markers.h"
#include "codecs/jpeg/jpeg_resources.h"
#include "codecs/metadata_blocks.h"
#include "codecs/rewriting.h"
#include "codecs/system/heif_table.h"
#include "codecs/tiff/tiff.h"
#include "codecs/tiff/tiff_tree.h"
#include "foundation/desktop/file_names.h"
#include "foundation/pxsettings.h"
#include "foundation/tasks/progress.h"
#include "foundation/text/texts.h"
#include "io/editing/fineness.h"
#include "io/editing/jpeg_transforms.h"
#include "io/editing/metadata_injection.h"
#include "io/editing/way_back.h"
#include "io/formats/detection.h"
#include "io/formats/file_formats.h"
#include "io/picture/picture_facts.h"
#include "io/picture/picture_metadata.h"
#include "io/picture/picture_number.h"
#include "io/pixolanio.h"
#include "params/watched_stream.h"
#include "platform/files/files.h"
#include "platform/text/text.h"
#include "processing/geometry/exif_orientation.h"
#include "processing/pixolanproc.h"

namespace pixolan {

namespace {

// By IsMirrored and Quarters.
constexpr std::array<std::array<TJpegTransform, 4>, 2> Transforms{
    {{jtNone, jtRotate270, jtRotate180, jtRotate90},
     {jtFlipHorizontal, jtTranspose, jtFlipVertical, jtTransverse}}};

// Quarters must be 0 to 3, as it is an index here. One quarter gives jtRotate270 and three give
// jtRotate90, so quarters run against the direction in the names of the transforms.
TJpegTransform TransformOf(const TPXTurns& turn) {
    return Transforms[turn.IsMirrored][turn.Quarters];
}

// What makes a picture with that tag upright.
TPXTurns TurnsOfOrientation(int orientation) {
    // Tries the eight possible turns until one belongs to the tag. Orientation 6 needs jtRotate90,
    // which is three quarters. A number outside 1 to 8 matches none and counts as not turned.
    for (const bool isMirrored : {false, true})
        for (uint8_t quarters = 0; quarters < 4; ++quarters)
            if (const TPXTurns turn{isMirrored, quarters}; OrientationOf(TransformOf(turn)) == orientation)
                return turn;
    return {};
}

// Takes back the turns that the picture had when it was held, then adds those it has now. Held
// with one quarter and shown with three, it was turned by two since.
TPXTurns TurnSinceHeld(TPixolanIO& io) {
    return Then(Inverse(TurnsOfPicture(io.PictureSource.HeldPicture)), TurnsOfPicture(io.ShownPicture()));
}

// The picture doesn't know of it.
void TurnPixels(TPXBitmap& picture, const TPXTurns& turn) {
    ApplyExifOrientation(picture, OrientationOf(TransformOf(turn)));
}

// False means that another way must be found, be it for damaged data or a mirrored result that
// can't be decoded. The output is written last, so it gets nothing in those cases.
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

// Does the whole work and drops the result, so that the answer rests on the same checks as the
// real turn.
bool CanTurnHeif(const QString& fileName, const TPXTurns& turn) {
    TFileStream file(fileName, fmOpenRead);
    TMemoryStream turned;
    return TurnHeifStream(file, turned, turn);
}

// `stored` is what the file says. Its thumbnail lies upright there.
bool TurnByTag(TStream& input, TStream& output, TIOParams& stored, const TPXTurns& turn) {
    // The turn that the old tag asks for comes first, then the new one. Tag 6 stands for three
    // quarters; one more makes a full circle, and the tag becomes 1.
    const int orientation =
        OrientationOf(TransformOf(Then(TurnsOfOrientation(stored.EXIF_Orientation()), turn)));
    if (TPXBitmap* const thumbnail = stored.EXIF_Bitmap())
        TurnPixels(*thumbnail, turn);
    // A file without EXIF data needs some now, or there would be no place for the orientation.
    stored.EXIF_HasEXIFData = true;
    stored.SetEXIF_Orientation(orientation);
    // XMP can state the orientation as well, and would contradict the tag if it kept the old one.
    // The size is that of the stored pixels, which don't move here.
    stored.SetXMP_Info(
        FitXmpPacket(stored.XMP_Info(), {stored.OriginalWidth, stored.OriginalHeight}, orientation));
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
        // 4032 x 3024 is a multiple of 16 both ways, so its blocks are moved. With 4000 x 3000, 8
        // rows are left over, so only the tag changes.
        if (stored.OriginalWidth % largestBlock != 0 || stored.OriginalHeight % largestBlock != 0)
            return TurnByTag(input, output, stored, turn);
        // The tag will be 1 after the transformation, so the turn that it asked for has to go into
        // the pixels together with the new one.
        turn = Then(TurnsOfOrientation(stored.EXIF_Orientation()), turn);
    }
    return JpegTransformStream(input, output, {.Transform = TransformOf(turn), .KeepsWholePicture = true},
                               true);
}

bool TurnStream(TIOFileType type, TStream& input, TStream& output, const TPXTurns& turn,
                bool isShownUpright) {
    if (type == ioJPEG)
        return TurnJpegStream(input, output, turn, isShownUpright);
    if (type == ioHEIF)
        return TurnHeifStream(input, output, turn);
    // Any other type would end up here, so callers must pass JPEG, HEIF or GIF only. An unturned
    // WebP in SaveByTurning doesn't get this far.
    TurnGIF(input, output, turn);
    return true;
}

// Apart from the turn.
bool IsPictureOfFile(TPixolanIO& io, const TPXTurns& turn) {
    TPixolanIO::TPictureSource& source = io.PictureSource;
    if (source.HeldLook == 0) { // it has come from a list
        TPixolanIO reader;
        // Both settings change the pixels that loading yields. With other values, the hash would
        // differ although the picture is the same.
        reader.Params().NativePixelFormat = io.Params().NativePixelFormat;
        reader.Params().SetEnableAdjustOrientation(io.Params().EnableAdjustOrientation());
        if (!reader.LoadFromFile(source.Holder.Name, true))
            return false;
        source.HeldLook = HashOfLook(*reader.PXBitmap());
    }
    return DiffersByTurn(*io.PXBitmap(), turn, source.HeldLook);
}

// Empty without a profile, so that two pictures without one compare as equal.
QByteArray ProfileOf(TIOParams& params) {
    return params.InputICCProfile_Assigned() ? params.InputICCProfile().Raw() : QByteArray();
}

// What was set since the file was read, or isn't as that says since the picture was turned.
bool SaysMore(TPixolanIO& io, TIOParams& file, const TPXTurns& turn) {
    // `file` is brought into the state that the turned file would have, and only then compared. It
    // is changed by this, so the caller can't use it afterwards as what the file says.
    TIOParams& params = io.Params();
    if (file.FileType == ioJPEG && params.JPEG_EnableAdjustOrientation)
        TellUpright(file, {});
    // An odd number of quarters exchanges the axes: 300 x 600 dpi in the file has to be compared
    // as 600 x 300.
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
    const TMetadataBlocks wanted = MetadataToWrite(now, "RGB "), found = MetadataToWrite(file, "RGB ");
    return wanted.Exif != found.Exif || wanted.Xmp != found.Xmp;
}

}

// ---- As if somebody had opened the file ----

namespace {

void Require(bool holds, const QString& reason) {
    if (!holds)
        throw EPXException(reason);
}

// Says what the codecs tell of it.
void RequireSaved(const std::function<bool()>& save,
                  const char* otherwise = "The picture could not be written.") {
    // Must exist before `save` runs, to collect what the codecs report meanwhile. The last reason
    // is the one shown.
    const TFailureReasons reasons;
    if (!save())
        throw EPXException(reasons.Texts.isEmpty() ? QString(otherwise) : reasons.Texts.last());
}

// "more than one page" becomes "More than one page." An empty part stays empty, as it has no first
// letter.
QString AsSentence(const QString& part) {
    return part.isEmpty() ? QString() : part[0].toUpper() + part.mid(1) + '.';
}

void Watch(TPixolanIO& io, const TGoesOn& goesOn) {
    // The handler keeps references to `io` and `goesOn`, so both must live as long as the work
    // goes on. Returning false from `goesOn` sets Aborting, which the saving functions here check
    // at their end.
    if (goesOn)
        io.OnProgress = [&](void*, int percent) {
            if (!goesOn(percent))
                io.SetAborting(true);
        };
}

// Opens the file, applies the change and finds out how the result can go back into the file.
// `change` can run twice, each time on a freshly loaded picture, so it mustn't carry anything over
// from the first run.
TWayBack OpenToChange(TPixolanIO& io, const QString& fileName, bool mayBeDeep,
                      const std::function<void(TPixolanIO&)>& change) {
    // To draw a metafile once more takes seconds.
    const TIOFileType named = GetBuiltinFileTypeByExtension(fileName, elWithRegistry);
    Require(named == 0 || !CanOnlyBeRead(named), "Such files can only be read.");
    // A view has 8 bits a sample. Only what is turned can be had with more.
    for (const bool isDeep : {false, true}) {
        io.Params().NativePixelFormat = isDeep;
        Require(io.LoadFromFile(fileName, true), "The file is damaged.");
        change(io);
        const TFoundWayBack way = WayBackInto(fileName, io);
        if (way != TWayBack::None)
            return way;
        // Ends the search after the first round unless more bits are allowed, and after the second
        // in any case, with the obstacle of that round as the reason.
        Require(mayBeDeep && !isDeep, AsSentence(way.Obstacle));
    }
    return TWayBack::None;
}

void SaveChanged(const QString& fileName, TPixolanIO& io, TWayBack way, int jpegQuality) {
    if (!TakesWholeFile(way))
        RefuseToChange(fileName);
    // First the quality of the file is taken over, then a quality that the caller asks for
    // replaces it. 0 keeps that of the file.
    KeepQualityOfFile(fileName, io.Params());
    KeepSizeOfFile(fileName, io.Params());
    if (jpegQuality > 0)
        io.Params().JPEG_Quality = jpegQuality;
    RequireSaved([&] {
        way == TWayBack::TurnedFile ? SaveByTurning(fileName, io) : io.SaveToFile(fileName, 0);
        return !io.Aborting();
    });
}

std::function<void(TPixolanIO&)> Turning(const TPXTurns& turn) {
    // Captured by value, because the function is called after the argument of Turning may be gone.
    return [turn](TPixolanIO& io) {
        TPixolanProc proc(*io.PXBitmap());
        TurnKnowingly(proc, turn);
    };
}

// What pages of a file have in common, such as a profile, they have in common in the new one, too, unless it
// isn't the same any more. Nothing else: programs that change one page alone wouldn't expect that.
class TSharedValues {
public:
    void Share(const TTIFFDirectory& page, TTIFFDirectory& changed) {
        for (TTIFFEntry& entry : changed.Entries) {
            const TTIFFEntry* before = page.Find(entry.Tag);
            // Values that aren't detached share their bytes with another copy, which is how pages
            // with a common value are recognised.
            const bool wasShared = before && !before->Values.isDetached();
            if (!wasShared || entry.IsPointer())
                continue;
            // The address of the old bytes is the key, so the tree that was read must stay alive
            // and unchanged meanwhile. If three pages share a profile, the first one stores its
            // new bytes here, and the other two get the same bytes if theirs are equal. A page
            // with a different value replaces what is known for the pages after it.
            QByteArray& known = fValues[before->Values.constData()];
            if (known != entry.Values)
                known = entry.Values;
            entry.Values = known;
        }
    }

private:
    std::map<const char*, QByteArray> fValues; // by the address of what they were
};

// As if it were a file of its own.
std::shared_ptr<TStream> TurnedPage(const TTIFFTree& tree, int index, const TPXTurns& turn,
                                    const TGoesOn& goesOn) {
    // With the page in a file of its own, OpenToChange can judge and load it like any other file,
    // and the quality can be read from it.
    TTemporaryFile page(PXGlobalSettings().TempPath(), "page", ".tif");
    WriteTIFFTree(page, tree, std::span(tree.Pages).subspan(size_t(index), 1));
    TPixolanIO io;
    Watch(io, goesOn);
    Require(TakesWholeFile(OpenToChange(io, page.FileName(), true, Turning(turn))),
            "The file holds more than its pages.");
    KeepQualityOfFile(page.FileName(), io.Params());
    const auto turned = std::make_shared<TTemporaryFile>(PXGlobalSettings().TempPath());
    // An abort through `goesOn` raises here, so an unfinished page doesn't reach TurnPages.
    RequireSaved([&] {
        io.SaveToStreamTIFF(*turned);
        return !io.Aborting();
    });
    return turned;
}

void TurnPages(const QString& fileName, const TPXTurns& turn, const TGoesOn& goesOn) {
    TPixolanIO first;
    Watch(first, goesOn);
    // Turns a picture of the whole file as a trial. What can't be written back page by page is
    // thus refused before the new file is begun.
    const TWayBack way = OpenToChange(first, fileName, true, Turning(turn));
    const std::optional<TTIFFTree> tree = ReadTIFFTree(std::make_shared<TFileStream>(fileName, fmOpenRead));
    Require(way == TWayBack::TiffPage && tree, AsSentence(ObstacleOfMore(fileName)));
    TFileReplacement file(fileName);
    TSharedValues shared;
    TTIFFWrittenParts written;
    TIOParams place;
    std::atomic<bool> failed = false;
    TProgressRec progress = InitProgressRecNoEvent(failed, true);
    const TGoesOn pageGoesOn = [&](int) {
        // Goes by whole pages: index 2 of 8 gives 25. `place` moves on only after a page has been
        // turned. The cast keeps the division signed.
        return !goesOn || goesOn(place.ImageIndex() * 100 / int(tree->Pages.size()));
    };
    for (int i = 0; i < std::ssize(tree->Pages); ++i) {
        std::optional<TTIFFTree> turned = ReadTIFFTree(TurnedPage(*tree, i, turn, pageGoesOn));
        Require(turned && turned->Pages.size() == 1, "The pages could not be written.");
        // Before the page is copied, so that it is written with the shared bytes and not with its
        // own.
        shared.Share(tree->Pages[size_t(i)], turned->Pages[0]);
        place.SetImageIndex(i);
        // Each call starts from the beginning of the new file, wherever the last page has left the
        // position. `written` is kept from page to page for the same file.
        file.Stream().SetPosition(0);
        RequireSaved([&] {
            return TiffCopyPage(file.Stream(), i > 0, turned->Pages[0], written, place, progress) > 0;
        });
    }
    // Reached only when the last page has been written. An exception or an abort before that
    // leaves the old file in place.
    file.Commit();
}

void TurnByCodingAnew(const QString& fileName, const TPXTurns& turn, const TGoesOn& goesOn) {
    TPixolanIO io;
    Watch(io, goesOn);
    const TWayBack way = OpenToChange(io, fileName, true, Turning(turn));
    SaveChanged(fileName, io, way, 0);
}

// False, and an unchanged file, where it can't be done, or readers couldn't follow.
bool TurnWithoutLoss(const QString& fileName, TIOFileType type, const TPXTurns& turn, bool isShownUpright,
                     const TGoesOn& goesOn) {
    // Answered before RewriteFile, so files of other types aren't touched at all.
    if (type != ioJPEG && type != ioHEIF && type != ioGIF)
        return false;
    return RewriteFile(fileName, [&](TStream& input, TStream& output) {
        // As many bytes go out as come in.
        const double all = 2 * double(input.Size());
        double done = 0;
        const auto count = [&](int64_t bytes) {
            // Reading and writing add to the same sum. A file of 5 MB counts as 10 MB, so 50
            // percent is reached after it was read. If the output is larger than the input, the
            // sum exceeds `all`, and the cap keeps it at 100.
            done += double(bytes);
            return !goesOn || goesOn(int(std::min(done / all, 1.0) * 100));
        };
        TWatchedStream from(input, count), to(output, count);
        return TurnStream(type, from, to, turn, isShownUpright);
    });
}
}

void RefuseToChange(const QString& fileName) {
    throw EPXException(HoldsPagesToTurn(fileName)
                           ? FormatText("The file holds %d pictures. Open it to change one of them.",
                                        GetFileImageCount(fileName))
                           : AsSentence(ObstacleOfMore(fileName)));
}

bool HoldsPagesToTurn(const QString& fileName) {
    // Goes by the content, so a wrong extension doesn't matter.
    const TIOFileType type = DetectFileFormat(fileName, dmContent);
    return (type == ioTIFF || type == ioHEIF || type == ioGIF) && GetFileImageCount(fileName) > 1;
}

void ChangeFile(const QString& fileName, const std::function<void(TPixolanIO&)>& change, int jpegQuality,
                const TGoesOn& goesOn) {
    TPixolanIO io;
    Watch(io, goesOn);
    TWayBack way = TWayBack::WholeFile;
    // For a file that doesn't exist yet, `change` gets an empty component and has to supply the
    // picture itself. An existing one is opened with 8 bits a sample only, as `change` may be more
    // than a turn.
    if (CheckFileExists(fileName))
        way = OpenToChange(io, fileName, false, change);
    else
        change(io);
    SaveChanged(fileName, io, way, jpegQuality);
}

void TurnKnowingly(TPixolanProc& proc, const TPXTurns& turn) {
    // Mirroring and half a turn together are one vertical flip, which saves a pass over the
    // pixels.
    if (turn.IsMirrored && turn.Quarters % 2 == 0)
        return proc.Flip(turn.Quarters == 0 ? fdHorizontal : fdVertical);
    // The mirroring has to come first, as in the table of transforms. Mirrored and then turned by
    // one quarter is a transposition; the other order would give jtTransverse.
    if (turn.IsMirrored)
        proc.Flip(fdHorizontal);
    if (turn.Quarters != 0)
        proc.Rotate(90 * turn.Quarters);
}

bool DiffersByTurn(const TPXBitmap& picture, const TPXTurns& turn, size_t look) {
    if (turn.IsAsLoaded())
        return HashOfLook(picture) == look;
    // The turn is taken back on a copy, so the picture of the caller stays as it is, and the
    // hashes then describe the same position.
    TPXBitmap before(picture);
    TurnPixels(before, Inverse(turn));
    return HashOfLook(before) == look;
}

// Returns true when the file was turned without loss, and false when its pixels were coded again.
// Raises when neither works.
bool TurnFile(const QString& fileName, const TPXTurns& turn, bool isShownUpright, const TGoesOn& goesOn) {
    const TIOFileType type = DetectFileFormat(fileName, dmContent);
    const bool hasPages = HoldsPagesToTurn(fileName);
    if (hasPages && type == ioTIFF) {
        TurnPages(fileName, turn, goesOn);
        return false;
    }
    const auto turnIt = [&] { return TurnWithoutLoss(fileName, type, turn, isShownUpright, goesOn); };
    // These are not coded again when the lossless way fails: a JPEG would lose quality, and a file
    // with several pictures can't be saved from a single one. The failure is raised instead.
    if (type == ioJPEG || hasPages) {
        RequireSaved(turnIt, "Error performing lossless transformation");
        return true;
    }
    // False at once for types without a lossless way, and for a single HEIF or GIF picture where
    // it failed. Both are then loaded and saved anew.
    const bool isTurned = turnIt();
    if (!isTurned)
        TurnByCodingAnew(fileName, turn, goesOn);
    return isTurned;
}

bool IsOnlyTurned(const QString& fileName, TPixolanIO& io) {
    const TPixolanIO::TPictureSource& source = io.PictureSource;
    const auto hasLook = [&] {
        TPXBitmap look;
        return io.AttachedPixolan() && io.AttachedPixolan()->GetLookOfOnlyLayer(look);
    };
    // More than one layer, or a look on the only one, makes the result differ from the pixels in
    // the file, even if nothing else was changed. The test for a missing bitmap must precede
    // IsPictureOfFile, which uses it unchecked.
    if (fileName != source.Holder.Name || !io.PXBitmap() ||
        (io.AttachedPixolan() && io.AttachedPixolan()->LayersCount() > 1) || hasLook())
        return false;
    const TIOFileType type = DetectFileFormat(fileName, dmContent);
    const TPXTurns turn = TurnSinceHeld(io);
    // There is no lossless turn for WebP here, so it qualifies only when it wasn't turned and just
    // its metadata may differ.
    const bool canFollow = type == ioJPEG || type == ioHEIF || (type == ioWEBP && turn.IsAsLoaded());
    // IsPictureOfFile stands last, because it may have to load the whole file again.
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
    // A queued save calls this function again later. The name is copied for that, while `io` is
    // only referenced and must still exist then.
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
            // The turned file is finished in memory first, since InjectAll takes a complete file
            // as its input. The metadata thus goes in after the turn and has the last word.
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
        // Without a turn or new metadata, the file isn't rewritten at all. A failure shows as
        // Aborting, which SaveChanged checks.
        if ((isTurned || saysMore) && !RewriteFile(fileName, write))
            return io.SetAborting(true);
        // Taken before Read overwrites the parameters, as the profile that belongs to the pixels
        // in memory would be lost otherwise.
        TPictureFacts before(io);
        params.Read(fileName, type);       // what it says of the picture is true of that as it lies now
        before.GiveColorProfileTo(params); // by which the pixels may have been converted
        if (type == ioJPEG && params.JPEG_EnableAdjustOrientation)
            TellUpright(params, {io.PXBitmap()->Width(), io.PXBitmap()->Height()});
        const size_t look = TieMetadataToPicture(params, *io.PXBitmap());
        io.TakeNameOfSaved(fileName, type);
        // With this hash, the next IsPictureOfFile needn't load the file again to compare.
        io.PictureSource.HeldLook = look;
    });
}

}
