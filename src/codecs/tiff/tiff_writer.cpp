// Writes the tags of a page, and puts the page into the file.
#include <functional>
#include <span>
#include <unordered_set>

#include "bitmap/metadata/imaging_annot.h"
#include "bitmap/metadata/meta_lists.h"
#include "bitmap/metadata/pixolan_annot.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/color_conversion.h"
#include "codecs/exif/exif_block.h"
#include "codecs/exif/exif_writer.h"
#include "codecs/guard.h"
#include "codecs/jpeg/jpeg_resources.h"
#include "codecs/metadata_blocks.h"
#include "codecs/tiff/tiff.h"
#include "codecs/tiff/tiff_description.h"
#include "codecs/tiff/tiff_imagej.h"
#include "codecs/tiff/tiff_page.h"
#include "codecs/tiff/tiff_tree.h"
#include "foundation/definitions/temporarily.h"
#include "foundation/pxsettings.h"
#include "params/exif/resolution_unit.h"
#include "params/io_params.h"
#include "params/shifted_stream.h"
#include "params/tiff/imagej_unit.h"
#include "params/tiff/tiff_bytes.h"
#include "processing/resample/resampling.h"
#include "processing/rows/allocation.h"

namespace pixolan {

namespace {

constexpr int FirstLink = 4; // in the header
constexpr uint16_t CopiesTag = 330;

void WriteResolution(TPXTIFFIFDWriter& directory, TStream& stream, const TIOParams& params) {
    if (!HasDpiToWrite(params))
        return;
    const double x = params.ExactDpiX(), y = params.ExactDpiY();
    // Without a unit, only the ratio of the two values has a meaning, so both are divided by the
    // smaller one: 72 and 144 become 1 and 2. If the smaller one is below 1, both stay as they
    // are.
    const bool isOnlyShape = params.EXIF_ResolutionUnit == ruNone; // of the pixels
    // A unit from the description of ImageJ replaces the inch: at 2.54 units per inch, 254 dpi is
    // written as 100.
    const double ofImageJ = isOnlyShape ? 0 : ImageJUnitsPerInch(params.EXIF_ImageDescription),
                 unit = isOnlyShape    ? std::max(std::min(x, y), 1.0)
                        : ofImageJ > 0 ? ofImageJ
                                       : 1;
    directory.WriteSingleRational(stream, 282, x / unit);
    directory.WriteSingleRational(stream, 283, y / unit);
    directory.WriteSingleShort(296, uint16_t(isOnlyShape ? ruNone : TagForImageJ(unit)));
}

// Writes values that pages may have in common.
void WriteShared(TPXTIFFIFDWriter& directory, TStream& stream, TTIFFWrittenParts& written,
                 const TTIFFEntry& entry) {
    // Longer values go through WriteTIFFValues, which returns the offset of an earlier copy if
    // `written` knows one. The same `written` must therefore not serve two files.
    constexpr int MostInEntry = 4;
    if (entry.Values.size() <= MostInEntry)
        directory.WriteValues(stream, entry.Tag, entry.Type, entry.Values);
    else
        directory.AddTag(entry.Tag, entry.Type, uint32_t(entry.Count()),
                         WriteTIFFValues(stream, entry, written));
}

// Writes a resolution that isn't meant for paper, and takes it out of `exif`. Such a resolution counts pixels
// per unknown unit, or is too low for paper, as in maps. It therefore follows the size of the picture.
void WriteGrownScale(TPXTIFFIFDWriter& directory, TStream& stream, TTIFFDirectory& exif,
                     const TIOParams& params, const TPXTurns& turns) {
    if (params.EXIF_ResolutionUnit != ruNone)
        return;
    // If the width doubled and the resolution didn't change, growth is 2 / 1, and 100 pixels per
    // unit become 200. If both doubled, growth is 1, and the entry stays in `exif` for WriteExif
    // to write.
    for (const auto& [tag, growth] : {std::pair(uint16_t(282), turns.Growth.X / turns.DpiGrowth.X),
                                      {uint16_t(283), turns.Growth.Y / turns.DpiGrowth.Y}}) {
        const TTIFFEntry* const entry = exif.Find(tag);
        if (growth == 1 || !entry || entry->Type != tdRational || entry->Count() != 1)
            continue;
        const char* const value = entry->Values.constData();
        const double pixels = TiffNumber<uint32_t>(value, true),
                     units = TiffNumber<uint32_t>(value + 4, true);
        // Both numbers must be read before this, as Remove invalidates `entry` and `value`. With a
        // denominator of 0, the tag is dropped without a replacement.
        exif.Remove(tag);
        if (units > 0)
            directory.WriteSingleRational(stream, tag, pixels / units * growth);
    }
}

void WriteExif(TPXTIFFIFDWriter& directory, TStream& stream, TIOParams& params, const TPXTurns& turns,
               TTIFFWrittenParts& written) {
    if (params.EXIF_ResolutionUnit != ruNone)
        params.PutDpiIntoExif();
    TTIFFDirectory exif = ExifDirectory(params, true);
    // WriteResolution writes its own unit, so the one from the EXIF data has to go, or the tag
    // could appear twice.
    if (!exif.Find(282)) {
        exif.Remove(296);
        WriteResolution(directory, stream, params);
    }
    WriteGrownScale(directory, stream, exif, params, turns);
    FitLabelsOfImageJ(exif, written);
    // A sub-directory is written before the entry that holds its offset. Only the first directory
    // of the first chain is taken, so a pointer entry needs at least that one.
    for (const TTIFFEntry& entry : exif.Entries)
        if (entry.IsPointer())
            directory.WriteSingleLong(entry.Tag,
                                      WriteTIFFSubdirectory(stream, entry.Chains.at(0).at(0), true, written));
        else
            WriteShared(directory, stream, written, entry);
}

// Writes resolution and description, with the EXIF data if there is any.
void WriteLeadingTags(TPXTIFFIFDWriter& directory, TStream& stream, TIOParams& params, const TPXTurns& turns,
                      TTIFFWrittenParts& written) {
    if (HasExifToWrite(params))
        return WriteExif(directory, stream, params, turns, written);
    WriteText(directory, stream, 269, params.TIFF_DocumentName);
    WriteText(directory, stream, 285, params.TIFF_PageName);
    // TIFF counts the closing zero as part of a text, so it is added to the value.
    if (const QByteArray& text = params.EXIF_ImageDescription; !text.isEmpty())
        WriteShared(directory, stream, written, {270, tdAscii, text + '\0'});
    WriteResolution(directory, stream, params);
    if (const uint16_t orientation = OrientationToWrite(params); orientation != 1)
        directory.WriteSingleShort(274, orientation);
}

// All reds, then all greens, then all blues.
std::vector<uint16_t> ColorMapValues(const std::vector<TRGB>& palette) {
    // The factor 257 spreads 8 bits over the full 16: 255 becomes 65,535, and 128 becomes 32,896.
    // A palette of 256 colours gives 768 values.
    std::vector<uint16_t> values;
    for (uint8_t TRGB::*channel : {&TRGB::r, &TRGB::g, &TRGB::b})
        for (const TRGB& color : palette)
            values.push_back(uint16_t(color.*channel * 257));
    return values;
}

// Writes which values of greys with a fraction are black and white. Without that, readers use the darkest and
// the lightest grey.
void WriteGreyRange(TPXTIFFIFDWriter& directory, TStream& stream, const TPXBitmap& greys,
                    const TIOParams& params) {
    // The greys of a file were brought into this range when it was read. Some may have left it since, when
    // the picture was resized.
    const bool wereThere = params.FileTypeAsRead() == ioTIFF && params.TIFF_Normalize32fImages;
    // A single grey outside 0 to 1 ends the function without tags, since the fixed range would be
    // wrong for the picture.
    for (int y = 0; y < greys.Height() && !wereThere; ++y)
        for (const float grey : std::span(greys.Row<float>(y), size_t(greys.Width())))
            if (grey < 0 || grey > 1) // neither is true for NaN, which marks places without a value
                return;
    directory.WriteValues(stream, 340, tdFloat, TiffBytes(0.0f, true));
    directory.WriteValues(stream, 341, tdFloat, TiffBytes(1.0f, true));
}

void WriteSampleTags(TPXTIFFIFDWriter& directory, TStream& stream, const TTIFFWriterContext& page,
                     const TIOParams& params) {
    directory.WriteSingleLong(256, uint32_t(page.Image().Width()));
    directory.WriteSingleLong(257, uint32_t(page.Image().Height()));
    directory.WriteMultiShort(stream, 258,
                              std::vector(size_t(page.SamplesPerPixel), uint16_t(page.BitsPerSample)));
    directory.WriteSingleShort(259, uint16_t(page.Compression));
    directory.WriteSingleShort(262, uint16_t(page.Photometric));
    directory.WriteSingleShort(277, uint16_t(page.SamplesPerPixel));
    if (page.HasAlpha())
        directory.WriteSingleShort(338, teUnassociatedAlpha);
    // Samples of 32 bits are floats here. They need the format tag because TIFF takes samples for
    // unsigned integers by default.
    if (page.BitsPerSample == 32) {
        directory.WriteSingleShort(339, tsFloat);
        WriteGreyRange(directory, stream, page.Image(), params);
    }
    if (page.Predictor != 1)
        directory.WriteSingleShort(317, uint16_t(page.Predictor));
    if (page.Photometric == tpPalette)
        directory.WriteMultiShort(stream, 320, ColorMapValues(page.Palette));
    if (page.IsFax()) {
        directory.WriteSingleShort(266, uint16_t(page.FillOrder));
        directory.WriteSingleShort(284, 1);
        directory.WriteSingleShort(327, 0);
    }
    if (page.Compression == tcGroup3)
        directory.WriteSingleLong(292, uint32_t(page.T4Options));
    if (page.Compression == tcGroup4)
        directory.WriteSingleLong(293, 0);
}

void WriteDocumentTags(TPXTIFFIFDWriter& directory, TStream& stream, const TIOParams& params) {
    directory.WriteSingleLong(254, uint32_t(params.TIFF_NewSubfileType));
    if (params.TIFF_XPos != 0)
        directory.WriteSingleRational(stream, 286, params.TIFF_XPos);
    if (params.TIFF_YPos != 0)
        directory.WriteSingleRational(stream, 287, params.TIFF_YPos);
    // One known number is enough to write both, and an unknown one, which is negative, becomes 0:
    // page 2 with count -1 gives 2 and 0. In TIFF, a total of 0 means that it isn't known.
    if (params.TIFF_PageNumber >= 0 || params.TIFF_PageCount >= 0)
        directory.WriteMultiShort(stream, 297,
                                  std::array{uint16_t(std::max(params.TIFF_PageNumber, 0)),
                                             uint16_t(std::max(params.TIFF_PageCount, 0))});
}

void WriteContainers(TPXTIFFIFDWriter& directory, TStream& stream, const TTIFFWriterContext& page,
                     TIOParams& params, TTIFFWrittenParts& written) {
    const auto write = [&](uint16_t tag, uint16_t type, const QByteArray& bytes) {
        if (!bytes.isEmpty())
            WriteShared(directory, stream, written, {tag, type, bytes});
    };
    // The type is LONG, so the count is in units of 4 bytes, and the block must consist of whole
    // units.
    write(33723, tdLong, IPTCForTIFF(params.IPTC_Info()));
    write(700, tdByte, WholeXmpPacket(params));
    if (params.ImagingAnnot().ObjectsCount() > 0)
        write(ImagingAnnotTIFFTag, tdByte, params.ImagingAnnot().SaveToStandardBuffer());
    if (!params.PixolanAnnot().IsEmpty())
        write(uint16_t(PXGlobalSettings().ObjectsTIFFTag()), tdByte, params.PixolanAnnot().SaveToBuffer());
    // These are the four-character colour space signatures of ICC profiles, hence the blanks. Both
    // kinds of grey lie at or below tpBlackIsZero, and palettes count as RGB.
    const char* colors = page.Photometric == tpCMYK          ? "CMYK"
                         : page.Photometric == tpCIELab      ? "Lab "
                         : page.Photometric <= tpBlackIsZero ? "GRAY"
                                                             : "RGB ";
    write(34675, tdUndefined, ProfileToWrite(params, colors));
    // The IPTC data has its own tag above, so it is taken out here. Rights are written separately
    // only if no other resources remain.
    const QByteArray resources = WithoutIPTCResource(params.TIFF_PhotoshopImageResources);
    write(34377, tdByte, resources.isEmpty() ? RightsToWrite(params) : resources);
    directory.WriteStream(stream, 37724, tdUndefined, params.TIFF_PhotoshopImageSourceData());
}

// Declared early because WritePage and WriteSmallerCopy call each other. The recursion ends after
// one level, as a copy is written without further copies.
uint32_t WriteSmallerCopy(TStream& stream, const TPXBitmap& bitmap, TDPoint scale, const TIOParams& params,
                          TProgressRec& progress, const std::vector<TTIFFPlaneForm>& forms);

// Writes a page at the stream's position, as if it were the last one, and returns the offset of its
// directory.
uint32_t WritePage(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress,
                   TTIFFWrittenParts& written, std::span<const TDPoint> smallerCopies = {}) {
    if (bitmap.IsEmpty())
        throw EImageDataError("TIFF", "there is no picture to write");
    constexpr int64_t Most = 4'000'000'000; // the rest is for metadata
    TTIFFWriterContext page(bitmap, params);
    // The page gets the smaller of the room left and an equal share of the file. At position
    // 1,000,000,000 with 500,000,000 bytes to come, 2,500,000,000 are left. With 4 pages in all,
    // the share is 1,000,000,000, and that decides. PagesInAll must not be 0.
    page.FitInto(std::min(Most - stream.Position() - written.BytesToCome, Most / written.PagesInAll), params);
    TPXTIFFIFDWriter directory(*progress.Aborting);
    written.Values.clear(); // the values of the page before may no longer exist
    const TSize size{page.Image().Width(), page.Image().Height()};
    // The description of a stack also speaks of its other pages.
    const bool isAlone = written.PagesInAll == 1 && written.BytesToCome == 0;
    const bool isOfStack = !isAlone || written.OldPlaces;
    // An uncompressed page of a stack becomes a single strip, so that its rows lie in one run.
    if (isOfStack && page.Compression == tcNone)
        page.RowsPerStrip = size.Height;
    // A strip count set in the parameters takes precedence over the forms of other pages.
    if (params.TIFF_StripCount == 0)
        page.StoreLike(written.Forms);
    const QByteArray& text = params.EXIF_ImageDescription;
    // The new text is worked out before the field is replaced. `text` refers to that same field,
    // so after this line it no longer stands for the original.
    const TTemporarily description(
        params.EXIF_ImageDescription,
        FittingDescription(isAlone ? OmeDescriptionAfter(text, bitmap.Turns(), size) : text, size,
                           page.SamplesPerPixel, written));
    WriteLeadingTags(directory, stream, params, bitmap.Turns(), written);
    WriteTIFFPixels(page, params, directory, stream, progress);
    // 0 means that there is no directory. InsertPage then doesn't try to link it to the next page.
    if (*progress.Aborting)
        return 0;
    WriteSampleTags(directory, stream, page, params);
    WriteDocumentTags(directory, stream, params);
    WriteContainers(directory, stream, page, params, written);
    // The copies must be finished before the directory of this page, which lists their offsets.
    std::vector<uint32_t> copies;
    for (const TDPoint scale : smallerCopies)
        copies.push_back(WriteSmallerCopy(stream, bitmap, scale, params, progress, written.Forms));
    if (!copies.empty())
        directory.WriteMultiLong(stream, CopiesTag, copies);
    return directory.WriteDirectory(stream);
}

uint32_t WriteSmallerCopy(TStream& stream, const TPXBitmap& bitmap, TDPoint scale, const TIOParams& params,
                          TProgressRec& progress, const std::vector<TTIFFPlaneForm>& forms) {
    constexpr int Reduced = 1;
    // For a picture of 100 x 400, a scale of 0.5 and 0.25 is swapped to 0.25 and 0.5, which gives
    // 25 x 200.
    if (bitmap.Height() > bitmap.Width()) // the scale of the longer side comes first
        std::swap(scale.X, scale.Y);
    TPXBitmap copy;
    // Rounding can give 0 for a narrow picture, so each side keeps at least one pixel.
    AllocateBitmap(copy, std::max(RoundCoordinate(bitmap.Width() * scale.X), 1),
                   std::max(RoundCoordinate(bitmap.Height() * scale.Y), 1), bitmap.PixelFormat());
    ResampleBitmap(bitmap, copy, rfTriangle);
    TIOParams own;
    // Assigns just the TIOPixelCoding part of the parameters. The rest of `own` keeps its defaults
    // instead of repeating what the full page says.
    static_cast<TIOPixelCoding&>(own) = params;
    own.TIFF_NewSubfileType = Reduced;
    // The resolution shrinks with the pixels, so the copy measures the same as the full page: 300
    // dpi at half scale become 150.
    const TDPoint dpi = params.MeasuringDpi({1, 1});
    own.SetFileDpi(dpi.X * scale.X, dpi.Y * scale.Y);
    // A fresh record, so that the page counts and shared values of the surrounding file don't
    // apply to the copy. Only the forms are handed on.
    TTIFFWrittenParts written;
    written.Forms = forms;
    return WritePage(stream, copy, own, progress, written);
}

void WriteLink(TStream& stream, int64_t link, uint32_t directory) {
    const int64_t end = stream.Position();
    stream.SetPosition(link);
    stream.WriteValue(directory);
    stream.SetPosition(end);
}

// Writes a page as WritePage does.
using TPageWriter = std::function<uint32_t(TStream& stream)>;

void WriteFile(TStream& stream, const TPageWriter& writePage) {
    // The header starts with a link of 0. The page is written before WriteLink runs, as its offset
    // is an argument, so until then the header refers to no page.
    const int64_t start = stream.Position();
    stream.WriteBytes(TiffHeaderBytes(true, TiffVersion, 0));
    WriteLink(stream, start + FirstLink, writePage(stream));
}

// Returns where the directory at `offset` refers to the next one.
int64_t LinkOf(TStream& stream, int64_t offset) {
    // Skips the count and the entries: a directory at 8 with 10 entries of 12 bytes has its link
    // at 8 + 2 + 120 = 130. The position of the stream is changed.
    stream.SetPosition(offset);
    return offset + 2 + stream.ReadValue<uint16_t>() * int64_t(sizeof(TTIFFTAG));
}

uint32_t ReadLink(TStream& stream, int64_t link) {
    stream.SetPosition(link);
    return stream.ReadValue<uint32_t>();
}

// Whether the table belongs to this file. That saves going through all pages for each one that is appended.
bool EndsAsKnown(TStream& stream, const TTIFFPageTable& pages, int64_t firstLink) {
    const std::vector<int64_t>& known = pages.Offsets;
    return PeekStream(stream, false, [&] {
        // Compares the size and the two ends of the chain, so the cost doesn't grow with the
        // number of pages. At least two pages must be known, because the last but one is looked
        // up.
        return pages.StreamSize == stream.Size() && known.size() > 1 &&
               ReadLink(stream, firstLink) == known[0] &&
               ReadLink(stream, LinkOf(stream, known.end()[-2])) == known.back() &&
               ReadLink(stream, LinkOf(stream, known.back())) == 0;
    });
}

// Raises EImageDataError for a chain that leaves the file or forms a loop: with one more page, it would be
// read differently.
std::vector<int64_t> FindPages(TStream& stream, int64_t firstLink) {
    const int64_t size = stream.Size();
    std::vector<int64_t> pages;
    std::unordered_set<uint32_t> visited;
    for (uint32_t page = ReadLink(stream, firstLink); page != 0;
         page = ReadLink(stream, LinkOf(stream, page))) {
        // A page must start behind the header, lie inside the file and occur once. `visited` also
        // makes sure that the walk ends.
        if (page < sizeof(TTIFFHeader) || page >= size || !visited.insert(page).second)
            throw EImageDataError("TIFF", "the chain of the pages is damaged");
        pages.push_back(page);
    }
    return pages;
}

// The page is written after everything else, and becomes part of the file only with the last four bytes.
int InsertPage(TStream& stream, TIOParams& params, TProgressRec& progress, const TPageWriter& writePage) {
    const int64_t firstLink = stream.Position() + FirstLink, size = stream.Size();
    // Expects the stream at the header. Only byte order and version are compared, as the link
    // after them differs between files.
    if (stream.ReadBytes(FirstLink) != TiffHeaderBytes(true, TiffVersion, 0).left(FirstLink))
        throw EImageDataError("TIFF", "pages can only be put into a classic, little-endian file");
    std::vector<int64_t>& pages = params.TIFF_Pages.Offsets;
    // The stored table serves only for appending; for an index inside it, the chain is walked
    // again. `pages` refers to the member itself, so it shows the new offsets after this
    // assignment.
    if (params.TIFF_ImageIndex() < int(pages.size()) || !EndsAsKnown(stream, params.TIFF_Pages, firstLink))
        params.TIFF_Pages = {size, 0, FindPages(stream, firstLink)};
    // A negative index puts the page first, and one beyond the end appends it.
    const int index = std::clamp(params.TIFF_ImageIndex(), 0, int(pages.size()));
    const int64_t link = index == 0 ? firstLink : LinkOf(stream, pages[size_t(index) - 1]);
    // With pages A and B and index 1, `link` belongs to A and `next` is B. The new directory is
    // linked to B first, and only then is A linked to the new directory.
    const uint32_t next = ReadLink(stream, link);

    stream.SetPosition(size);
    uint32_t directory = 0;
    const bool isWritten = RunCodec(progress, [&] {
        directory = writePage(stream);
        if (next != 0 && directory != 0)
            WriteLink(stream, LinkOf(stream, directory), next);
    });
    // The old links are still untouched at this point, so cutting off what was appended brings
    // back the file as it was.
    if (!isWritten) {
        stream.SetSize(size);
        return 0;
    }
    WriteLink(stream, link, directory);
    // The table follows the change, and with the new size EndsAsKnown can accept it at the next
    // call.
    pages.insert(pages.begin() + index, directory);
    params.TIFF_Pages.StreamSize = stream.Size();
    return int(pages.size());
}

int WriteOrInsert(TStream& stream, bool insert, TIOParams& params, TProgressRec& progress,
                  TTiffOffsets offsets, const std::function<uint32_t(TStream&, TProgressRec&)>& writePage) {
    // WritePage reads the flag through its pointer, so callers without one get this local flag. It
    // must outlive the writing below.
    std::atomic<bool> aborting = false;
    TProgressRec flagged = progress;
    if (!flagged.Aborting)
        flagged.Aborting = &aborting;
    int pages = 1;
    const bool isWritten = RunCodec(flagged, [&] {
        // With toFromHeader, offsets count from the place of the header, which may lie further
        // inside the stream. Otherwise they count from the stream's beginning.
        TShiftedStream file(stream, offsets == toFromHeader ? stream.Position() : 0);
        const TPageWriter write = [&](TStream& target) { return writePage(target, flagged); };
        if (insert)
            pages = InsertPage(file, params, flagged, write);
        else
            WriteFile(file, write);
    });
    return isWritten ? pages : 0;
}

}

int TiffWriteStream(TStream& stream, bool insert, TPXBitmap& bitmap, TIOParams& params,
                    TProgressRec& progress, TTiffOffsets offsets, std::span<const TDPoint> smallerCopies,
                    TTIFFWrittenParts* pagesBefore) {
    TTIFFWrittenParts none;
    TTIFFWrittenParts& written = pagesBefore ? *pagesBefore : none;
    // An inserted page follows the forms of those already in the file. A record from the caller
    // keeps them, so that they needn't be looked up for each page.
    if (insert && written.Forms.empty())
        written.Forms = FormsOfTIFFPages(stream, 0, params.TIFF_Pages);
    return WriteOrInsert(stream, insert, params, progress, offsets,
                         [&](TStream& file, TProgressRec& flagged) {
                             return WritePage(file, bitmap, params, flagged, written, smallerCopies);
                         });
}

int TiffCopyPage(TStream& stream, bool insert, const TTIFFDirectory& page, TTIFFWrittenParts& written,
                 TIOParams& params, TProgressRec& progress) {
    // Description and labels are fitted to the new file, so this works on a copy and leaves `page`
    // unchanged.
    TTIFFDirectory own = page;
    FitDescription(own, true, written);
    FitLabelsOfImageJ(own, written);
    return WriteOrInsert(stream, insert, params, progress, toFromHeader, [&](TStream& file, TProgressRec&) {
        // Values are written as they stand, so `page` must already hold them in little-endian
        // order.
        return WriteTIFFSubdirectory(file, own, true, written);
    });
}

int TiffRepeatPage(TStream& stream, TIOParams& params, TProgressRec& progress) {
    return WriteOrInsert(stream, true, params, progress, toFromHeader, [&](TStream& file, TProgressRec&) {
        // InsertPage has brought the table up to date before this runs. The page before
        // TIFF_ImageIndex is repeated, so the index must lie between 1 and the number of pages.
        const std::vector<int64_t>& pages = params.TIFF_Pages.Offsets;
        // Moves to an even offset, as TIFF wants for directories: 101 becomes 102, and 100 stays.
        const int64_t end = file.Position() + file.Position() % 2,
                      before = pages.at(size_t(params.TIFF_ImageIndex()) - 1), link = LinkOf(file, before);
        file.SetPosition(before);
        // Takes only the count and the entries. Their offsets remain valid in the same file, so
        // both pages share pixels and values, and the file grows by little more than one
        // directory.
        const QByteArray entries = file.ReadBytes(link - before);
        file.SetPosition(end);
        // The link starts as 0, and InsertPage replaces it if another page follows.
        file.WriteBytes(entries + QByteArray(sizeof(uint32_t), '\0'));
        return uint32_t(end);
    });
}

}
