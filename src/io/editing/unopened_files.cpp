#include "io/editing/unopened_files.h"

#include <algorithm>
#include <map>
#include <span>

#include "bitmap/pixels/turns.h"
#include "codecs/failure_reasons.h"
#include "codecs/rewriting.h"
#include "codecs/tiff/tiff.h"
#include "codecs/tiff/tiff_description.h"
#include "codecs/tiff/tiff_tree.h"
#include "foundation/desktop/file_names.h"
#include "foundation/pxsettings.h"
#include "foundation/tasks/progress.h"
#include "io/editing/fineness.h"
#include "io/editing/lossless_turns.h"
#include "io/editing/way_back.h"
#include "io/formats/detection.h"
#include "io/formats/file_formats.h"
#include "io/pixolanio.h"
#include "params/watched_stream.h"
#include "platform/files/files.h"
#include "platform/text/text.h"
#include "processing/pixolanproc.h"

namespace pixolan {

namespace {

void Require(bool holds, const QString& reason) {
    if (!holds)
        throw EPXException(reason);
}

// Raises with the reason that the codecs give.
void RequireSaved(const std::function<bool()>& save,
                  const char* otherwise = "The picture could not be written.") {
    const TFailureReasons reasons;
    if (!save())
        throw EPXException(reasons.Texts.isEmpty() ? QString(otherwise) : reasons.Texts.last());
}

QString AsSentence(const QString& part) {
    return part.isEmpty() ? QString() : part[0].toUpper() + part.mid(1) + '.';
}

void Watch(TPixolanIO& io, const TGoesOn& goesOn) {
    if (goesOn)
        io.OnProgress = [&](void*, int percent) {
            if (!goesOn(percent))
                io.SetAborting(true);
        };
}

TWayBack OpenToChange(TPixolanIO& io, const QString& fileName, bool mayKeepFormat,
                      const std::function<void(TPixolanIO&)>& change) {
    // Checked first, as drawing a metafile takes seconds.
    const TIOFileType named = GetBuiltinFileTypeByExtension(fileName, elWithRegistry);
    Require(named == 0 || !CanOnlyBeRead(named), "Files of this type can only be read.");
    // Turning leaves all samples as they are, so it can be done in the pixel format of the file. This is also
    // much quicker for greys. Everything else needs 8 bits per sample, as in a view.
    QString obstacle;
    for (const bool isNative : {mayKeepFormat, false}) {
        io.Params().NativePixelFormat = isNative;
        Require(io.LoadFromFile(fileName, true), "The file is damaged.");
        change(io);
        const TFoundWayBack way = WayBackInto(fileName, io);
        if (way != TWayBack::None)
            return way;
        if (obstacle.isEmpty())
            obstacle = AsSentence(way.Obstacle);
        Require(isNative, obstacle);
    }
    return TWayBack::None;
}

void SaveChanged(const QString& fileName, TPixolanIO& io, TWayBack way, int jpegQuality) {
    if (!TakesWholeFile(way))
        RefuseToChange(fileName);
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
    return [turn](TPixolanIO& io) {
        TPixolanProc proc(*io.PXBitmap());
        TurnKnowingly(proc, turn);
    };
}

// Values that pages share in the old file, such as a profile, are also shared in the new one, unless they
// differ now. Other values are not, since programs that change a single page wouldn't expect that.
class TSharedValues {
public:
    void Share(const TTIFFDirectory& page, TTIFFDirectory& changed) {
        for (TTIFFEntry& entry : changed.Entries) {
            const TTIFFEntry* before = page.Find(entry.Tag);
            const bool wasShared = before && !before->Values.isDetached();
            if (!wasShared || entry.IsPointer())
                continue;
            QByteArray& known = fValues[before->Values.constData()];
            if (known != entry.Values)
                known = entry.Values;
            entry.Values = known;
        }
    }

private:
    std::map<const char*, QByteArray> fValues; // by the address of the old value
};

// Turns the page as if it were a file of its own.
std::shared_ptr<TStream> TurnedPage(const TTIFFTree& tree, int index, const TPXTurns& turn,
                                    const TGoesOn& goesOn) {
    TTemporaryFile page(PXGlobalSettings().TempPath(), "page", ".tif");
    WriteTIFFTree(page, tree, std::span(tree.Pages).subspan(size_t(index), 1));
    TPixolanIO io;
    Watch(io, goesOn);
    Require(TakesWholeFile(OpenToChange(io, page.FileName(), true, Turning(turn))),
            "The file holds more than its pages.");
    KeepQualityOfFile(page.FileName(), io.Params());
    const auto turned = std::make_shared<TTemporaryFile>(PXGlobalSettings().TempPath());
    RequireSaved([&] {
        io.SaveToStreamTIFF(*turned);
        return !io.Aborting();
    });
    return turned;
}

void TurnPages(const QString& fileName, const TPXTurns& turn, const TGoesOn& goesOn) {
    const TWayBack way = [&] { // a large picture must be freed before the pages are turned
        TPixolanIO first;
        Watch(first, goesOn);
        return OpenToChange(first, fileName, true, [](TPixolanIO&) {});
    }();
    std::optional<TTIFFTree> tree = ReadTIFFTree(std::make_shared<TFileStream>(fileName, fmOpenRead));
    Require(way == TWayBack::TiffPage && tree, AsSentence(ObstacleOfMore(fileName)));
    std::ranges::for_each(tree->Pages, ForgetPlanes); // a page alone would seem to lack the others
    TFileReplacement file(fileName);
    TSharedValues shared;
    TTIFFWrittenParts written;
    written.PagesInAll = int(tree->Pages.size());
    TIOParams place;
    TSilentProgress progress;
    const TGoesOn pageGoesOn = [&](int) {
        return !goesOn || goesOn(place.ImageIndex() * 100 / int(tree->Pages.size()));
    };
    for (int i = 0; i < std::ssize(tree->Pages); ++i) {
        place.SetImageIndex(i);
        const TTIFFDirectory& page = tree->Pages[size_t(i)];
        // A small file can refer to the same page a thousand times.
        if (i > 0 && page == tree->Pages[size_t(i) - 1]) {
            file.Stream().SetPosition(0);
            RequireSaved([&] { return TiffRepeatPage(file.Stream(), place, progress) > 0; });
            continue;
        }
        std::optional<TTIFFTree> turned = ReadTIFFTree(TurnedPage(*tree, i, turn, pageGoesOn));
        Require(turned && turned->Pages.size() == 1, "The pages could not be written.");
        KeepDescriptionOfStack(turned->Pages[0], page, turn);
        shared.Share(page, turned->Pages[0]);
        file.Stream().SetPosition(0);
        RequireSaved([&] {
            return TiffCopyPage(file.Stream(), i > 0, turned->Pages[0], written, place, progress) > 0;
        });
    }
    file.Stream().SetPosition(0);
    FinishTIFFPages(file.Stream());
    file.Commit();
}

void TurnByCodingAnew(const QString& fileName, const TPXTurns& turn, const TGoesOn& goesOn) {
    TPixolanIO io;
    Watch(io, goesOn);
    const TWayBack way = OpenToChange(io, fileName, true, Turning(turn));
    SaveChanged(fileName, io, way, 0);
}

// Returns False, and leaves the file unchanged, when this isn't possible or usual readers couldn't show the
// result.
bool TurnWithoutLoss(const QString& fileName, TIOFileType type, const TPXTurns& turn, bool isShownUpright,
                     const TGoesOn& goesOn) {
    if (type != ioJPEG && type != ioHEIF && type != ioGIF)
        return false;
    return RewriteFile(fileName, [&](TStream& input, TStream& output) {
        // As many bytes are written as are read.
        const double all = 2 * double(input.Size());
        double done = 0;
        const auto count = [&](int64_t bytes) {
            done += double(bytes);
            return !goesOn || goesOn(int(std::min(done / all, 1.0) * 100));
        };
        TWatchedStream from(input, count), to(output, count);
        return TurnStream(type, from, to, turn, isShownUpright, [&] { return count(0); });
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
    const TIOFileType type = ServingType(DetectFileFormat(fileName, dmContent));
    return (type == ioTIFF || type == ioHEIF || type == ioGIF) && GetFileImageCount(fileName) > 1;
}

void ChangeFile(const QString& fileName, const std::function<void(TPixolanIO&)>& change, int jpegQuality,
                const TGoesOn& goesOn) {
    TPixolanIO io;
    Watch(io, goesOn);
    TWayBack way = TWayBack::WholeFile;
    if (CheckFileExists(fileName))
        way = OpenToChange(io, fileName, false, change);
    else
        change(io);
    SaveChanged(fileName, io, way, jpegQuality);
}

void TurnKnowingly(TPixolanProc& proc, const TPXTurns& turn) {
    if (turn.IsMirrored && turn.Quarters % 2 == 0)
        return proc.Flip(turn.Quarters == 0 ? fdHorizontal : fdVertical);
    if (turn.IsMirrored)
        proc.Flip(fdHorizontal);
    if (turn.Quarters != 0)
        proc.Rotate(90 * turn.Quarters);
}

bool TurnFile(const QString& fileName, const TPXTurns& turn, bool isShownUpright, const TGoesOn& goesOn) {
    const TIOFileType type = ServingType(DetectFileFormat(fileName, dmContent));
    const bool hasPages = HoldsPagesToTurn(fileName);
    if (hasPages && type == ioTIFF) {
        TurnPages(fileName, turn, goesOn);
        return false;
    }
    const auto turnIt = [&] { return TurnWithoutLoss(fileName, type, turn, isShownUpright, goesOn); };
    if (type == ioJPEG || hasPages) {
        RequireSaved(turnIt, "Error performing lossless transformation");
        return true;
    }
    const bool isTurned = turnIt();
    if (!isTurned)
        TurnByCodingAnew(fileName, turn, goesOn);
    return isTurned;
}

}
