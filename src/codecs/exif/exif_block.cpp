/*
 * Builds, changes and takes apart EXIF blocks, which are handled as small TIFF files read into a
 * tree of directories. ChangedTree is the centre: it parses the old block, compares its fields
 * with the present parameters, and lays the differences into the tree, so entries without a field
 * of their own survive. BuildExifBlock turns that tree into bytes and stores them in the
 * parameters, BuildExifMarker shortens the result to what a JPEG marker holds, and ExifDirectory
 * returns the first directory of the same tree. The remaining functions move map positions, strip
 * previews and gather metadata from other files.
 */
#include "codecs/exif/exif_block.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <iterator>
#include <map>

#include "bitmap/pixels/pixel_hash.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/exif/exif_writer.h"
#include "codecs/guard.h"
#include "codecs/jpeg/jpeg.h"
#include "codecs/jpeg/jpeg_markers.h"
#include "codecs/metadata_blocks.h"
#include "codecs/tiff/tiff_description.h"
#include "codecs/tiff/tiff_imagej.h"
#include "foundation/definitions/temporarily.h"
#include "foundation/pxsettings.h"
#include "foundation/tasks/progress.h"
#include "foundation/text/numbers.h"
#include "params/exif/maker_note.h"
#include "params/exif/resolution_unit.h"
#include "params/io_params.h"
#include "params/tiff/imagej_unit.h"
#include "platform/text/text.h"

namespace pixolan {

namespace {

enum : uint16_t {
    GPSLatitude = 2,
    GPSAreaInformation = 28,
    GPSPositioningError = 31,
    ImageWidth = 256,
    ImageHeight = 257,
    BitsPerSample = 258,
    Compression = 259,
    Photometric = 262,
    StripStarts = 273,
    Orientation = 274,
    StripSizes = 279,
    XResolution = 282,
    YResolution = 283,
    ResolutionUnit = 296,
    ThumbnailStart = 513,
    ThumbnailLength = 514,
    ExifPointer = 34665,
    GPSPointer = 34853,
    ExifVersion = 36864,
    MakerNote = 37500,
    InteroperabilityPointer = 40965,
};

constexpr qsizetype MarkerHeaderSize = 6;

QByteArray WithMarkerHeader(const QByteArray& block) {
    return QByteArray("Exif\0\0", MarkerHeaderSize) + block;
}

// ---- Entries ----

TTIFFEntry* Find(TTIFFDirectory& directory, uint16_t tag) {
    // The pointer leads into the vector of entries and is void once entries are added or removed.
    const int index = directory.IndexOf(tag);
    return index < 0 ? nullptr : &directory.Entries[size_t(index)];
}

// Returns the directory that an entry points to; nullptr when there is none.
TTIFFDirectory* Target(TTIFFEntry* entry) {
    return entry && !entry->Chains.empty() && !entry->Chains[0].empty() ? &entry->Chains[0][0] : nullptr;
}

// Whether the entry, or the directory that it points to, has any values. A version doesn't count, as it says
// nothing about the picture.
bool HasValues(const TTIFFEntry& entry) {
    // A pointer counts through the directory behind it, so an EXIF pointer whose directory holds
    // nothing but a version has no values.
    if (entry.Chains.empty())
        return entry.Count() > 0 && entry.Tag != ExifVersion;
    return std::ranges::any_of(entry.Chains[0], [](const TTIFFDirectory& directory) {
        return std::ranges::any_of(directory.Entries, HasValues);
    });
}

// Returns the smallest of `next` and of the positions after `position` at which a part of the chain begins.
int64_t NextPart(const TTIFFChain& chain, bool littleEndian, int64_t position, int64_t next) {
    // Starts at or before `position` are ignored, and the running minimum passes through the
    // recursion. With position 1000 and next 5000, the starts 800, 3000 and 4000 give 3000.
    const auto take = [&](int64_t start) { next = start > position ? std::min(next, start) : next; };
    for (const TTIFFDirectory& directory : chain)
        for (const TTIFFEntry& entry : directory.Entries) {
            take(entry.OldPosition);
            for (int64_t i = 0; entry.IsPointer() && i < entry.Count(); ++i)
                take(entry.Integer(i, littleEndian));
            for (const TTIFFChain& inner : entry.Chains)
                next = NextPart(inner, littleEndian, position, next);
        }
    return next;
}

// A block that can't be read gives a tree without pages, which is what callers test for.
TTIFFTree ReadBlock(const QByteArray& block) {
    return ReadTIFFTree(std::make_shared<TMemoryStream>(block)).value_or(TTIFFTree());
}

QByteArray WriteBlock(const TTIFFTree& tree) {
    TMemoryStream block;
    WriteTIFFTree(block, tree, tree.Pages);
    return block.Bytes();
}

// ---- The fields of the parameters ----

// Returns all fields, little-endian.
TTIFFDirectory FieldsOf(const TIOParams& params) {
    // Writes the fields as a complete small TIFF file and reads it back, so that they come in the
    // same form as the entries of a file's block.
    std::atomic<bool> aborting = false;
    TMemoryStream block;
    // The offset of the first directory isn't known yet. This header reserves the place, and the
    // one written after the directory replaces it.
    block.WriteBytes(TiffHeaderBytes(true, TiffVersion, 0));
    const uint32_t first =
        WriteDirectoryAndValues(block, aborting, [&](TPXTIFFIFDWriter& tags, TStream& values) {
            WriteExifFields(tags, values, params, aborting);
        });
    block.SetPosition(0);
    block.WriteBytes(TiffHeaderBytes(true, TiffVersion, first));
    TTIFFTree tree = ReadBlock(block.Bytes());
    if (aborting || tree.Pages.empty())
        throw EImageDataError("EXIF", "the block can't be built");
    return std::move(tree.Pages[0]);
}

// Puts the differences between two states of the fields into the directory of a file.
class TFieldChanges {
public:
    // Both states are brought into the byte order of the file, so entries can be laid into it
    // unchanged and still be compared byte by byte.
    TFieldChanges(const TIOParams& before, const TIOParams& after, bool littleEndian)
        : fBefore(FieldsOf(before)), fAfter(FieldsOf(after)) {
        if (!littleEndian) {
            SwapByteOrder(fBefore);
            SwapByteOrder(fAfter);
        }
        const TPXTagsHandler &old = before.EXIF_MakerNote(), &present = after.EXIF_MakerNote();
        fHasNewNote =
            old.UnparsedData() != present.UnparsedData() || old.Data().Bytes() != present.Data().Bytes();
    }

    // Returns false when there are no differences.
    bool LayInto(TTIFFDirectory& page) { return Lay(fBefore, fAfter, page); }

private:
    bool Lay(TTIFFDirectory& before, TTIFFDirectory& after, TTIFFDirectory& target);
    bool IsSame(const TTIFFEntry& before, const TTIFFEntry& after) const {
        // A maker note contains offsets, which depend on its place.
        return before.Tag == MakerNote ? !fHasNewNote
                                       : before.Type == after.Type && before.Values == after.Values;
    }

    TTIFFDirectory fBefore, fAfter;
    bool fHasNewNote;
};

// Merges three directories: what differs between `before` and `after` goes into `target`, and the
// rest of `target` stays. A field that is equal in both states is left alone even if the file
// writes it differently. Returns whether `target` was touched.
bool TFieldChanges::Lay(TTIFFDirectory& before, TTIFFDirectory& after, TTIFFDirectory& target) {
    bool isChanged = false;
    for (const TTIFFEntry& old : before.Entries)
        if (!after.Find(old.Tag) && target.Find(old.Tag)) {
            target.Remove(old.Tag);
            isChanged = true;
            // The name of the place and the accuracy, for which there are no fields, are removed with the
            // position.
            if (old.Tag == GPSLatitude) {
                target.Remove(GPSAreaInformation);
                target.Remove(GPSPositioningError);
            }
        }
    for (TTIFFEntry& entry : after.Entries) {
        TTIFFEntry* old = Find(before, entry.Tag);
        TTIFFDirectory *oldTarget = Target(old), *newTarget = Target(&entry),
                       *ownTarget = Target(Find(target, entry.Tag));
        // Directories that exist on all three sides are merged entry by entry, which keeps what
        // the file has in them besides the fields.
        if (oldTarget && newTarget && ownTarget) {
            isChanged |= Lay(*oldTarget, *newTarget, *ownTarget);
        } else if (oldTarget && newTarget) {
            // The file lacks this directory. The differences gather in a fresh one, which is hung
            // in if there were some; the four zero bytes hold the place of its offset.
            TTIFFDirectory fresh;
            if (Lay(*oldTarget, *newTarget, fresh)) {
                target.Put({entry.Tag, tdLong, QByteArray(4, 0), 0, {}, {{std::move(fresh)}}});
                isChanged = true;
            }
        } else if (!old || !IsSame(*old, entry)) {
            target.Put(entry);
            isChanged = true;
            // The fields are in inches, whatever unit the file had.
            if (entry.Tag == XResolution || entry.Tag == YResolution)
                for (uint16_t tag : {XResolution, YResolution, ResolutionUnit})
                    if (const TTIFFEntry* whole = after.Find(tag))
                        target.Put(*whole);
        }
    }
    return isChanged;
}

// ---- Thumbnail ----

bool IsSamePicture(const TPXBitmap* one, const TPXBitmap* other) {
    return one && other ? HashOfPixels(*one) == HashOfPixels(*other) : !one && !other;
}

// `old` has the other entries of the thumbnail's directory. It is empty if there was none.
TTIFFDirectory ThumbnailDirectory(const TPXBitmap& upright, int orientation, bool littleEndian,
                                  TTIFFDirectory old) {
    // The thumbnail in the parameters is upright. It is turned back here, so that a reader who
    // applies the orientation sees it right.
    TPXBitmap stored(upright);
    UndoExifOrientation(stored, orientation);
    const auto jpeg = std::make_shared<TMemoryStream>(ThumbnailAsJpeg(stored));
    auto word = [=](int value) { return TiffBytes(uint16_t(value), littleEndian); };
    auto number = [=](int64_t value) { return TiffBytes(uint32_t(value), littleEndian); };
    constexpr int JPEG = 6;
    // The layout of the former thumbnail goes, its start and length included, as both lie in the
    // ranges of BelongsToPicture. Orientation and resolution aren't in them and stay.
    std::erase_if(old.Entries, [](const TTIFFEntry& entry) { return BelongsToPicture(entry.Tag); });
    if (old.Find(Orientation))
        old.Put({Orientation, tdShort, word(orientation)});
    if (!old.Find(XResolution) || !old.Find(YResolution)) {
        const QByteArray resolution = number(72) + number(1);
        old.Put({XResolution, tdRational, resolution});
        old.Put({YResolution, tdRational, resolution});
        old.Put({ResolutionUnit, tdShort, word(ruInch)});
    }
    old.Put({Compression, tdShort, word(JPEG)});
    // The value is zero for now, as the position depends on where the attached JPEG bytes end up
    // in the block.
    old.Put({ThumbnailStart, tdLong, number(0), 0, {{jpeg, 0, jpeg->Size()}}});
    old.Put({ThumbnailLength, tdLong, number(jpeg->Size())});
    return old;
}

// ---- Blocks ----

// Exchanges the resolutions after a quarter turn, so that they keep their unit. Returns whether there was
// one.
bool TurnResolutions(TTIFFDirectory& page, TIOParams& before, const TIOParams& after) {
    // Applies when the new resolutions are exactly the old ones exchanged, such as 300 by 72 after
    // 72 by 300. Swapping the raw values keeps the file's unit and fractions, and swapping them in
    // `before` as well keeps TFieldChanges from finding a difference and writing inches. Values of
    // different types can't be exchanged on their own.
    TTIFFEntry *const x = Find(page, XResolution), *const y = Find(page, YResolution);
    const double oldX = before.EXIF_XResolution(), oldY = before.EXIF_YResolution();
    if (!x || !y || x->Type != y->Type || oldX == oldY || after.EXIF_XResolution() != oldY ||
        after.EXIF_YResolution() != oldX)
        return false;
    std::swap(x->Values, y->Values);
    before.SwapResolutions();
    return true;
}

// The fields always have a resolution, even if nobody has set one.
void RemoveResolution(TTIFFDirectory& page) {
    for (const uint16_t tag : {XResolution, YResolution, ResolutionUnit})
        page.Remove(tag);
}

// ImageJ reads the resolution in the unit that the description names. The fields have it in inches.
void TellUnitsOfImageJ(TTIFFDirectory& page, const TIOParams& params, bool littleEndian) {
    const double perInch = ImageJUnitsPerInch(params.EXIF_ImageDescription);
    // A page that isn't in inches is left alone, which also prevents dividing twice when the old
    // block already has ImageJ's unit.
    const bool isInInches = page.Integer(ResolutionUnit, littleEndian) == ruInch;
    if (!isInInches || params.EXIF_ResolutionUnit == ruNone || perInch == 0 || perInch == 1)
        return;
    for (const auto& [tag, dpi] :
         {std::pair(uint16_t(XResolution), params.ExactDpiX()), {YResolution, params.ExactDpiY()}}) {
        // With millimetres, 25.4 to the inch, 254 dpi become 10 pixels per unit.
        const TPXFraction units = FloatToFraction(dpi / perInch, 5e-9);
        page.Put({tag, tdRational,
                  TiffBytes(uint32_t(units.Numerator), littleEndian) +
                      TiffBytes(uint32_t(units.Denominator), littleEndian)});
    }
    page.Put({ResolutionUnit, tdShort, TiffBytes(uint16_t(TagForImageJ(perInch)), littleEndian)});
}

// Returns the old block with the changes; `isChanged` tells whether there are any.
TTIFFTree ChangedTree(const TIOParams& params, const QByteArray& oldBlock, bool& isChanged) {
    TTIFFTree tree = ReadBlock(oldBlock);
    TIOParams before;
    isChanged = tree.Pages.empty();
    if (isChanged) {
        tree = {};
        tree.Pages = {FieldsOf(params)};
        TTIFFDirectory& page = tree.Pages[0];
        if (params.EXIF_ResolutionUnit == ruNone)
            RemoveResolution(page);
        // If only a few words about the picture were set, they need neither the usual orientation nor an
        // empty directory.
        if (!params.EXIF_HasEXIFData) {
            if (OrientationToWrite(params) == 1)
                page.Remove(Orientation);
            if (const TTIFFEntry* exif = page.Find(ExifPointer); exif && !HasValues(*exif))
                page.Remove(ExifPointer);
        }
    } else {
        // From here on `before` holds what the old block says, and the comparison with `params`
        // decides what is written.
        ParseExifBlock(oldBlock, before, false);
        // If the old block has no resolution, or has it in another unit, the new one must be written even if
        // both numbers are equal.
        const bool hasOtherUnit = ImageJUnitsPerInch(before.EXIF_ImageDescription) !=
                                  ImageJUnitsPerInch(params.EXIF_ImageDescription);
        if ((before.EXIF_ResolutionUnit == ruNone || hasOtherUnit) && params.EXIF_ResolutionUnit == ruInch)
            before.SetExactDpi(0, 0);
        // This must precede TFieldChanges, which copies the fields of `before`. `hasOther` is
        // taken after the exchange too, so a mere turn doesn't count as a new resolution, and a
        // file without a unit keeps its values.
        const bool isTurned = TurnResolutions(tree.Pages[0], before, params);
        const bool hasOther = before.EXIF_XResolution() != params.EXIF_XResolution() ||
                              before.EXIF_YResolution() != params.EXIF_YResolution();
        isChanged = TFieldChanges(before, params, tree.LittleEndian).LayInto(tree.Pages[0]) || isTurned;
        if (hasOther && params.EXIF_ResolutionUnit == ruNone)
            RemoveResolution(tree.Pages[0]);
        if (before.EXIF_ExifImageWidth() != params.EXIF_ExifImageWidth() ||
            before.EXIF_ExifImageHeight() != params.EXIF_ExifImageHeight())
            for (const auto& [tag, side] : {std::pair(ImageWidth, params.EXIF_ExifImageWidth()),
                                            std::pair(ImageHeight, params.EXIF_ExifImageHeight())})
                if (tree.Pages[0].Find(tag))
                    tree.Pages[0].Put({tag, tdLong, TiffBytes(uint32_t(side), tree.LittleEndian)});
        if (before.EXIF_XPRating != params.EXIF_XPRating)
            tree.Pages[0].Remove(RatingInPercent);
    }
    TellUnitsOfImageJ(tree.Pages[0], params, tree.LittleEndian);
    if (PXGlobalSettings().EXIFMakerNotesHandling() == pxmhDiscard)
        if (TTIFFDirectory* exif = Target(Find(tree.Pages[0], ExifPointer)); exif && exif->Find(MakerNote)) {
            exif->Remove(MakerNote);
            isChanged = true;
        }
    const TPXBitmap* thumbnail = params.EXIF_Bitmap();
    const int orientation = OrientationToWrite(params);
    // A new orientation alone is reason enough to write the thumbnail again, since its pixels are
    // stored turned to match.
    if (!IsSamePicture(before.EXIF_Bitmap(), thumbnail) ||
        (thumbnail && OrientationToWrite(before) != orientation)) {
        // Page 1 is the thumbnail. The resizing makes an empty one if it was missing, for
        // ThumbnailDirectory to start from, and drops further pages.
        tree.Pages.resize(2);
        if (thumbnail && !thumbnail->IsEmpty())
            tree.Pages[1] = ThumbnailDirectory(*thumbnail, orientation, tree.LittleEndian, tree.Pages[1]);
        else
            tree.Pages.resize(1);
        isChanged = true;
    }
    // Offsets inside a maker note depend on its place, so the writer is told to leave it there.
    tree.NotesStay = true;
    return tree;
}

// Removes the longest values of the page and its EXIF directory, as many as take up `excess` bytes together.
// They don't go one by one, as the block is written again after each call. Returns false when there is none
// left.
bool RemoveLongestValues(TTIFFDirectory& page, int64_t excess) {
    // An empty directory stands in when there is no EXIF directory, which spares the code below a
    // second case. `excess` must be above 0: with 0 nothing is counted, and values[count - 1]
    // would lie before the start.
    TTIFFDirectory none;
    TTIFFDirectory* const target = Target(Find(page, ExifPointer));
    TTIFFDirectory& exif = target ? *target : none;
    // Sorts by length, with values that share their bytes side by side: these bytes are only saved with the
    // last of them.
    const auto valuesOf = [](const TTIFFEntry& entry) {
        return std::pair(entry.Values.size(), entry.Values.constData());
    };
    std::vector<std::pair<qsizetype, const char*>> values;
    for (const TTIFFDirectory* directory : {&page, &exif})
        std::ranges::transform(directory->Entries, std::back_inserter(values), valuesOf);
    if (page.Entries.empty())
        return false;
    std::ranges::sort(values, std::greater());
    constexpr int MostBeside = sizeof(TTIFFTAG) + 1; // the entry itself, and a padding byte
    size_t count = 0;
    for (; count < values.size() && excess > 0; ++count) {
        // Take an excess of 5000 with values of 4000 and 3000 bytes: the first leaves somewhat
        // less than 1000, the second brings it below 0, so both go. A value whose twin comes next
        // saves just its entry.
        const bool isShared = count + 1 < values.size() && values[count + 1] == values[count];
        excess -= MostBeside + (isShared ? 0 : values[count].first);
    }
    const auto last = values[count - 1];
    // Several entries may equal the last one chosen, of which `ofLast` are to go. The counter is
    // captured by reference, so it runs on from one call of erase_if to the next.
    auto ofLast = std::count(values.begin(), values.begin() + ptrdiff_t(count), last);
    const auto isTooMuch = [&](const TTIFFEntry& entry) {
        return valuesOf(entry) > last || (valuesOf(entry) == last && ofLast-- > 0);
    };
    // The EXIF directory comes first, because erasing from the page may destroy the entry that
    // owns it.
    std::erase_if(exif.Entries, isTooMuch);
    std::erase_if(page.Entries, isTooMuch);
    return true;
}

bool RemoveMapPosition(TTIFFDirectory& page) {
    return std::erase_if(page.Entries, [](const TTIFFEntry& entry) { return IsMapPosition(entry.Tag); }) > 0;
}

// Removes what isn't valid for the written picture. Returns whether there was anything.
bool RemoveOutdated(TTIFFDirectory& page, const TIOParams& params) {
    // The map tags and the figures are removed before the return, as a short-circuited || would
    // skip the later ones.
    const bool hadPosition = params.EXIF_IsOffMap && RemoveMapPosition(page),
               hadFigures = params.EXIF_IsOffMap && RemoveImageJFigures(page);
    const auto isScale = [](const TTIFFEntry& entry) { return IsMicroscopeScale(entry.Tag); };
    return (params.EXIF_IsOffScale && std::erase_if(page.Entries, isScale) > 0) || hadPosition || hadFigures;
}

// The resolution of a TIFF page may have no unit, but that in the EXIF data of other files needs one. Returns
// whether it was added.
bool TellUnit(TTIFFTree& tree, const TIOParams& params) {
    TTIFFDirectory& page = tree.Pages[0];
    if (params.FileTypeAsRead() != ioTIFF || params.EXIF_ResolutionUnit != ruInch ||
        page.Integer(ResolutionUnit, tree.LittleEndian) != ruNone)
        return false;
    page.Put({ResolutionUnit, tdShort, TiffBytes(uint16_t(ruInch), tree.LittleEndian)});
    return true;
}

// Returns the old block without the header that it may have.
QByteArray OldBlock(const TIOParams& params) {
    return IsExifMarker(params.EXIF_Block) ? params.EXIF_Block.mid(MarkerHeaderSize) : params.EXIF_Block;
}

}

bool HasExifToWrite(const TIOParams& params) {
    // If the flag was cleared after data was read or written, the data is to be removed.
    if (params.EXIF_HasEXIFData || !params.EXIF_Block.isEmpty())
        return params.EXIF_HasEXIFData;
    // Resolution and orientation alone don't count as EXIF data, nor does a directory without values.
    return std::ranges::any_of(FieldsOf(params).Entries, [](const TTIFFEntry& entry) {
        constexpr uint16_t OfAnyPicture[] = {Orientation, XResolution, YResolution, ResolutionUnit};
        return HasValues(entry) && std::ranges::count(OfAnyPicture, entry.Tag) == 0;
    });
}

// Lengthens the entry of a maker note whose count stops short of its data. If the note starts at
// 1000 with a count of 500 and the next part begins at 3000, the count becomes 2000. Blocks
// without such a note come back unchanged.
QByteArray WithWholeMakerNote(QByteArray block) {
    constexpr QByteArrayView olympus = "OLYMP";
    if (!block.contains(olympus)) // faster than taking the block apart
        return block;
    int64_t lastPage = 0;
    std::optional<TTIFFTree> tree =
        ReadTIFFTree(std::make_shared<TMemoryStream>(block), [&](int64_t offset) { lastPage = offset; });
    TTIFFDirectory* const exif =
        tree && !tree->Pages.empty() ? Target(Find(tree->Pages[0], ExifPointer)) : nullptr;
    const TTIFFEntry* const note = exif ? exif->Find(MakerNote) : nullptr;
    if (!note || !note->Values.startsWith(olympus))
        return block;
    const int64_t start = note->OldPosition, size = note->Values.size();
    // The search starts from the end of the block, or from the last reported offset if that lies
    // behind the start of the note.
    const int64_t next =
        NextPart(tree->Pages, tree->LittleEndian, start, lastPage > start ? lastPage : block.size());
    constexpr int SmallestDirectory = 2 + sizeof(TTIFFTAG) + 4;
    // A gap too small for a directory with one entry is taken for padding, and the count stays.
    if (next - start - size < SmallestDirectory)
        return block;
    const auto entryWith = [&](int64_t count) {
        return TiffBytes(uint16_t(MakerNote), tree->LittleEndian) +
               TiffBytes(note->Type, tree->LittleEndian) + TiffBytes(uint32_t(count), tree->LittleEndian) +
               TiffBytes(uint32_t(start), tree->LittleEndian);
    };
    // Old and new entry are equally long, so nothing in the block moves and the other offsets stay
    // right. If the old bytes aren't found, the block stays as it is.
    return block.replace(entryWith(size), entryWith(next - start));
}

QByteArray BuildExifBlock(TIOParams& params, bool withHeader) {
    // Other formats have no stack to describe, and their resolution has a unit of its own.
    const TTemporarily description(params.EXIF_ImageDescription, QByteArray(),
                                   DescribesStack(params.EXIF_ImageDescription));
    const QByteArray old = OldBlock(params);
    bool isChanged = false;
    TTIFFTree tree = ChangedTree(params, old, isChanged);
    // An unchanged block is kept byte for byte instead of being written anew. It is stored before
    // the outdated tags are removed and the unit is added, so these two affect the returned bytes
    // alone.
    params.EXIF_Block = isChanged ? WriteBlock(tree) : old;
    params.EXIF_HasEXIFData = true;
    const bool isOutdated = RemoveOutdated(tree.Pages[0], params), lacksUnit = TellUnit(tree, params);
    const QByteArray block = isOutdated || lacksUnit ? WriteBlock(tree) : params.EXIF_Block;
    return withHeader ? WithMarkerHeader(block) : block;
}

// Shortens in steps: the block as it is, then without the thumbnail, then without its longest
// values, and at last an exception. `old` is taken first because BuildExifBlock replaces
// EXIF_Block.
QByteArray BuildExifMarker(TIOParams& params) {
    const QByteArray old = OldBlock(params);
    const QByteArray marker = BuildExifBlock(params, true);
    if (marker.size() <= LongestMarkerData)
        return marker;
    const auto withoutThumbnail = [](const QByteArray& block) {
        TTIFFTree tree = ReadBlock(block);
        tree.NotesStay = true;
        tree.Pages.resize(1);
        return tree;
    };
    TTIFFTree tree = withoutThumbnail(marker.mid(MarkerHeaderSize));
    QByteArray shorter = WithMarkerHeader(WriteBlock(tree));
    // Other formats have room for longer values than a marker: maker notes, the points of a map, the
    // description of a microscope's picture. These are dropped rather than not saving the picture.
    const bool isFromMarker =
        old.isEmpty() ? params.FileTypeAsRead() == ioJPEG || params.FileTypeAsRead() == 0
                      : WriteBlock(withoutThumbnail(old)).size() + MarkerHeaderSize <= LongestMarkerData;
    // If the old data fitted a marker without its thumbnail, the excess comes from newer values,
    // which aren't dropped silently but lead to the exception. The size is measured after each
    // round, as RemoveLongestValues works with an estimate; it removes at least one entry whenever
    // it returns true, so the loop ends.
    while (shorter.size() > LongestMarkerData && !isFromMarker &&
           RemoveLongestValues(tree.Pages[0], shorter.size() - LongestMarkerData))
        shorter = WithMarkerHeader(WriteBlock(tree));
    if (shorter.size() > LongestMarkerData)
        throw EImageDataError("EXIF", FormatTextDot("%d bytes are too many for a JPEG marker, which holds %d",
                                                    shorter.size(), LongestMarkerData));
    return shorter;
}

QByteArray ThumbnailAsJpeg(const TPXBitmap& thumbnail) {
    TPXBitmap picture(thumbnail);
    TMemoryStream jpeg;
    TIOParams params;
    TSilentProgress progress;
    JpegWriteStream(jpeg, picture, params, progress);
    if (progress.HasFailed)
        throw EImageDataError("EXIF", "the thumbnail can't be written");
    return jpeg.Bytes();
}

namespace {

// Thousands of entries can share their bytes. Such bytes are searched only once, and stay shared.
class TJpegRemover {
public:
    void RemoveFrom(TTIFFDirectory& directory) {
        for (TTIFFEntry& entry : directory.Entries) {
            auto& [old, rest] = fKnown[{entry.Values.constData(), entry.Values.size()}];
            if (old.isEmpty()) {
                old = entry.Values; // keeps the address valid
                rest = WithoutJpegs(old);
            }
            entry.Values = rest;
            for (TTIFFChain& chain : entry.Chains)
                for (TTIFFDirectory& child : chain)
                    RemoveFrom(child);
        }
    }

private:
    // The key is address and length, the value the old bytes and what is left of them. Holding the
    // old bytes matters: if they were freed, another array could get their address and be taken
    // for them.
    std::map<std::pair<const char*, qsizetype>, std::pair<QByteArray, QByteArray>> fKnown;
};

}

// Searches the directories under the first page; a thumbnail's page stays. The result has no
// marker header even if `block` had one, while an unreadable block comes back as it was.
QByteArray WithoutPreviews(const QByteArray& block) {
    TTIFFTree tree = ReadBlock(IsExifMarker(block) ? block.mid(MarkerHeaderSize) : block);
    if (tree.Pages.empty())
        return block;
    TJpegRemover().RemoveFrom(tree.Pages[0]);
    tree.NotesStay = true;
    return WriteBlock(tree);
}

// ---- Directories of TIFF files ----

bool BelongsToPicture(uint16_t tag) {
    // The gaps matter as much as the ranges: 274, 282, 283 and 296 keep orientation and
    // resolution, 34665 and 34853 the pointers to EXIF and GPS data, and 34118 or 33550 the scales
    // and map positions tested below.
    constexpr std::pair<uint16_t, uint16_t> Ranges[] = {
        {254, 268},     {273, 273},     {277, 281},     {284, 284},     {286, 293},     {297, 301},
        {317, 317},     {320, 336},     {338, 528},     {530, 530},     {559, 700},     {32781, 33431},
        {33445, 33449}, {33628, 33631}, {33723, 33723}, {33923, 34117}, {34119, 34263}, {34265, 34377},
        {34412, 34412}, {34675, 34679}, {34683, 34734}, {34738, 34750}, {37724, 37724}, {42112, 42113},
        {48129, 48327}, {50674, 50837}, {50840, 52600}};
    return std::ranges::any_of(
               Ranges, [=](const auto& range) { return tag >= range.first && tag <= range.second; }) ||
           tag == PXGlobalSettings().ObjectsTIFFTag();
}

bool IsMicroscopeScale(uint16_t tag) {
    // Zeiss and FEI write a text that has all settings, Gatan a number in each tag.
    return tag == 34118 || tag == 34680 || tag == 34682 || (tag >= 65003 && tag <= 65026);
}

bool IsMapPosition(uint16_t tag) {
    // Scale, points, matrix, and three tags for the kind of map.
    constexpr uint16_t MapTags[] = {33550, 33922, 34264, 34735, 34736, 34737};
    return std::ranges::count(MapTags, tag) > 0;
}

// Compares the first directories by tag and raw value, whatever the order of entries. `marker`
// must have its header, as six bytes are cut off untested; the old block may lack it. Two blocks
// without such tags are the same.
bool HasSameTags(const TIOParams& params, const QByteArray& marker, bool (*areThese)(uint16_t tag)) {
    const auto tagsIn = [&](const QByteArray& block) {
        std::map<uint16_t, QByteArray> tags;
        if (const TTIFFTree tree = ReadBlock(block); !tree.Pages.empty())
            for (const TTIFFEntry& entry : tree.Pages[0].Entries)
                if (areThese(entry.Tag))
                    tags[entry.Tag] = entry.Values;
        return tags;
    };
    return tagsIn(OldBlock(params)) == tagsIn(marker.mid(MarkerHeaderSize));
}

// Takes the map tags from the first page of `file` and puts them into `block`. If there are none,
// `block` comes back untouched, header included; otherwise the result has no header.
QByteArray WithMapPosition(const QByteArray& block, const QByteArray& file) {
    TTIFFTree position = ReadBlock(file),
              tree = ReadBlock(IsExifMarker(block) ? block.mid(MarkerHeaderSize) : block);
    if (position.Pages.empty())
        return block;
    TTIFFDirectory& found = position.Pages[0];
    std::erase_if(found.Entries, [](const TTIFFEntry& entry) { return !IsMapPosition(entry.Tag); });
    if (found.Entries.empty())
        return block;
    if (position.LittleEndian != tree.LittleEndian)
        SwapByteOrder(found);
    tree.NotesStay = true;
    tree.Pages.resize(std::max(tree.Pages.size(), size_t(1)));
    for (const TTIFFEntry& entry : found.Entries)
        tree.Pages[0].Put(entry);
    return WriteBlock(tree);
}

// Moves the map tags out of `block` into a TIFF file of their own, which WithMapPosition can read
// again. `block` becomes empty if nothing else was in it, and stays untouched if there was no
// position.
QByteArray TakeOutMapPosition(QByteArray& block) {
    TTIFFTree tree = ReadBlock(block);
    TTIFFDirectory position;
    if (!tree.Pages.empty())
        std::ranges::copy_if(tree.Pages[0].Entries, std::back_inserter(position.Entries), IsMapPosition,
                             &TTIFFEntry::Tag);
    if (position.Entries.empty())
        return {};
    RemoveMapPosition(tree.Pages[0]);
    tree.NotesStay = true;
    block = tree.Pages.size() == 1 && tree.Pages[0].Entries.empty() ? QByteArray() : WriteBlock(tree);

    // A TIFF file needs a picture, so the position gets one grey pixel of 8 bits, uncompressed, in
    // a strip of one byte.
    constexpr std::pair<uint16_t, uint16_t> OnePixel[] = {{ImageWidth, 1},    {ImageHeight, 1},
                                                          {BitsPerSample, 8}, {Compression, 1},
                                                          {Photometric, 1},   {StripSizes, 1}};
    for (const auto& [tag, value] : OnePixel)
        position.Put({tag, tdShort, TiffBytes(value, tree.LittleEndian)});
    const auto pixel = std::make_shared<TMemoryStream>(QByteArray(1, 0));
    position.Put({StripStarts, tdLong, QByteArray(4, 0), 0, {{pixel, 0, 1}}});
    tree.Pages = {std::move(position)};
    return WriteBlock(tree);
}

// Pages[0] is there even without an old block, since ChangedTree then builds it from the fields.
// Tags that describe the stored pixels are taken out, because they could contradict the picture
// that the directory is written with.
TTIFFDirectory ExifDirectory(TIOParams& params, bool littleEndian) {
    bool isChanged = false;
    TTIFFTree tree = ChangedTree(params, OldBlock(params), isChanged);
    if (tree.LittleEndian != littleEndian)
        SwapByteOrder(tree.Pages[0]);
    RemoveOutdated(tree.Pages[0], params);
    std::erase_if(tree.Pages[0].Entries, [](const TTIFFEntry& entry) { return BelongsToPicture(entry.Tag); });
    return std::move(tree.Pages[0]);
}

// Copies the plain entries of a directory. Pointers are left out, as their offsets belong to the
// old file; ExifBlockOfPage hangs the directories in itself. Entries that don't fit the remaining
// `room` are skipped rather than ending the copy.
static TTIFFDirectory DirectoryOf(const TPXTIFFIFDReader& reader, int64_t& room) {
    constexpr uint16_t Pointers[] = {ExifPointer, GPSPointer, InteroperabilityPointer};
    TTIFFDirectory directory;
    for (int i = 0; i < reader.NumTags(); ++i) {
        const uint16_t tag = reader.GetTagID(i), type = reader.GetDataType(i);
        const int64_t size = reader.GetDataLengthInBytes(i);
        const bool isOffsetOrUnknown = type >= tdIFD && type != tdLong8 && type != tdSLong8;
        if (isOffsetOrUnknown || size > room || BelongsToPicture(tag) ||
            std::ranges::count(Pointers, tag) > 0)
            continue;
        const QByteArray values = reader.GetRawValues(i);
        if (values.size() != size)
            continue;
        room -= size;
        directory.Entries.push_back({tag, type, values, reader.GetDataPos(i)});
        MakeClassic(directory.Entries.back(), reader.LittleEndian);
    }
    return directory;
}

// `room` limits the bytes of the four directories together to 16 MiB or the size of the file,
// whichever is less, and is used up in the order of the calls: EXIF, interoperability, page, GPS.
QByteArray ExifBlockOfPage(const TPXTIFFIFDReader& page, const TPXTIFFIFDReader& exif,
                           const TPXTIFFIFDReader& gps, const TPXTIFFIFDReader& interoperability) {
    // Values may overlap, but not again and again.
    int64_t room = std::min<int64_t>(16 << 20, page.Stream->Size());
    auto directoryOf = [&](const TPXTIFFIFDReader& reader) { return DirectoryOf(reader, room); };
    auto hang = [&](TTIFFDirectory& parent, uint16_t pointer, TTIFFDirectory directory) {
        if (!directory.Entries.empty())
            parent.Put({pointer, tdLong, QByteArray(4, 0), 0, {}, {{std::move(directory)}}});
    };
    TTIFFDirectory fields = directoryOf(exif);
    hang(fields, InteroperabilityPointer, directoryOf(interoperability));
    TTIFFTree tree;
    tree.LittleEndian = page.LittleEndian;
    tree.Pages.resize(1);
    tree.Pages[0] = directoryOf(page);
    hang(tree.Pages[0], ExifPointer, std::move(fields));
    hang(tree.Pages[0], GPSPointer, directoryOf(gps));
    return WriteBlock(tree);
}

TMetadataBlocks MetadataOfFile(const QByteArray& file) {
    constexpr uint16_t XmpTag = 700;
    TTIFFTree tree = ReadBlock(file);
    if (tree.Pages.empty())
        return {};
    tree.Pages.resize(1);
    TTIFFDirectory& page = tree.Pages[0];
    // XMP is copied out before the entries are erased, since tag 700 lies in the ranges of
    // BelongsToPicture and `xmp` is void afterwards.
    const TTIFFEntry* xmp = page.Find(XmpTag);
    TMetadataBlocks blocks{.Xmp = xmp ? xmp->Values : QByteArray()};
    std::erase_if(page.Entries, [](const TTIFFEntry& entry) { return BelongsToPicture(entry.Tag); });
    if (!page.Entries.empty())
        blocks.Exif = WriteBlock(tree);
    return blocks;
}

TExifPictureFacts PictureFactsOfExif(const QByteArray& block) {
    const TTIFFTree tree = ReadBlock(IsExifMarker(block) ? block.mid(MarkerHeaderSize) : block);
    if (tree.Pages.empty())
        return {};
    const TTIFFDirectory& page = tree.Pages[0];
    // A missing orientation counts as 1, the upright one. A second page is taken for the thumbnail
    // without looking into it.
    return {.Orientation = int(page.Integer(Orientation, tree.LittleEndian, 1)),
            .HasSize = page.Find(ImageWidth) != nullptr,
            .HasThumbnail = tree.Pages.size() > 1};
}

}
