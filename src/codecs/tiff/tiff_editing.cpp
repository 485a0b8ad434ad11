// Changes a file and leaves its other pages as they are.
#include <algorithm>
#include <numeric>

#include "bitmap/metadata/meta_lists.h"
#include "codecs/exif/exif_block.h"
#include "codecs/failure_reasons.h"
#include "codecs/guard.h"
#include "codecs/jpeg/jpeg_resources.h"
#include "codecs/metadata_blocks.h"
#include "codecs/rewriting.h"
#include "codecs/tiff/tiff.h"
#include "codecs/tiff/tiff_description.h"
#include "codecs/tiff/tiff_imagej.h"
#include "codecs/tiff/tiff_stack.h"
#include "codecs/tiff/tiff_tree.h"
#include "params/io_params.h"
#include "params/shifted_stream.h"

namespace pixolan {

// The stream must exist, unchanged, as long as the tree does. Returns nothing for a file that is too large
// for a classic one, or has more than the tree can hold.
static std::optional<TTIFFTree> ReadTreeHere(TStream& stream) {
    if (stream.Size() > UINT32_MAX || HasMoreThanTIFFPages(stream))
        return {};
    return ReadTIFFTree(std::make_shared<TShiftedStream>(stream, stream.Position()));
}

// `toCome` is the number of pages that the tree is going to get instead.
static void RemovePages(TTIFFTree& tree, std::span<const int> indexes, int toCome) {
    TTIFFChain pages = std::exchange(tree.Pages, {});
    const TTIFFDirectory first = pages.empty() ? TTIFFDirectory() : pages[0];
    std::vector<int> places;
    for (size_t i = 0; i < pages.size(); ++i)
        if (std::ranges::count(indexes, int(i)) == 0) {
            tree.Pages.push_back(std::move(pages[i]));
            places.push_back(int(i));
        }
    TTIFFWrittenParts file;
    file.PagesInAll = int(tree.Pages.size()) + toCome;
    if (!tree.Pages.empty() && (toCome == 0 || IsOfStackOfImageJ(first)))
        TakeImageJItems(tree.Pages[0], first);
    if (toCome == 0) // a page that replaces another one keeps its label
        file.OldPlaces = [&] { return places; };
    for (TTIFFDirectory& page : tree.Pages) {
        TakeDescriptionOfStack(page, first, toCome == 0 && &page == &tree.Pages[0]);
        FitDescription(page, tree.LittleEndian, file);
        FitLabelsOfImageJ(page, file);
    }
    if (toCome > 0 || tree.Pages.empty())
        return; // the page that is to come may be the first one
    const bool hasStack = std::ranges::count_if(tree.Pages, IsOfStackOfImageJ) > 1; // not just a picture
    if (hasStack && !IsOfStackOfImageJ(tree.Pages[0]))
        LeadStackOfImageJ(tree);
    DivideUnlikePages(tree);
}

static std::optional<TTIFFTree> TreeWithoutPages(TStream& source, std::span<const int> indexes,
                                                 TTiffCopyOrder order, int toCome) {
    const auto refuse = [](const char* reason) {
        ReportFailureReason(reason);
        return std::nullopt;
    };
    std::optional<TTIFFTree> tree = ReadTreeHere(source);
    if (tree)
        RemovePages(*tree, indexes, toCome);
    if (!tree || !tree->IsWhole())
        return refuse("TIFF: it has more than 4 GB, is damaged, or holds more than its pages");
    TTIFFTurnedValues turned;
    if (order == tcoLittleEndian && !std::exchange(tree->LittleEndian, true) &&
        !std::ranges::all_of(tree->Pages, [&](auto& page) { return MakeLittleEndian(page, turned); }))
        return refuse("TIFF: a new page needs another byte order, which an old page can't take on");
    return tree;
}

std::optional<int> CopyTIFFWithoutPages(TStream& source, TStream& target, std::span<const int> indexes,
                                        TTiffCopyOrder order) {
    const std::optional<TTIFFTree> tree = TreeWithoutPages(source, indexes, order, 0);
    if (!tree)
        return {};
    WriteTIFFTree(target, *tree, tree->Pages);
    return int(tree->Pages.size());
}

namespace {

struct TPageForm {
    int64_t Width, Height;
    bool IsReduced, IsMask;

    // Slide scanners also store the slide's label as a reduced page, but it has other proportions. Sides may
    // have been rounded.
    bool IsCopyOf(const TPageForm& page) const {
        return IsReduced && !page.IsReduced && Width < page.Width && Height <= page.Height &&
               std::abs(Width * page.Height - Height * page.Width) <= page.Width + page.Height;
    }
};

}

static TPageForm FormOf(const TTIFFDirectory& page, bool littleEndian) {
    constexpr int Reduced = 1, Mask = 4;
    const auto number = [&](uint16_t tag) { return page.Integer(tag, littleEndian); };
    return {number(256), number(257), (number(254) & Reduced) != 0, (number(254) & Mask) != 0};
}

void DivideUnlikeTIFFPages(TStream& stream) {
    const auto file = std::make_shared<TShiftedStream>(stream, stream.Position());
    const std::optional<TTIFFLayout> header = ReadTIFFHeader(*file);
    TPXTIFFIFDReader first;
    first.Stream = file.get();
    if (!header || !first.LoadIFD(header->FirstIFD))
        return;
    const QByteArray before = first.ReadString(DescriptionTag, true), divided = WithoutStack(before);
    if (divided == before)
        return;
    const std::optional<TTIFFTree> tree = ReadTIFFTree(file);
    if (!tree || DescribesPages(before, *tree))
        return;
    const int64_t end = file->Size() + file->Size() % 2,
                  entry = header->FirstIFD + 2 + first.FindTAG(DescriptionTag) * int64_t(sizeof(TTIFFTAG));
    file->SetPosition(end);
    file->WriteBytes(divided + '\0');
    file->SetPosition(entry);
    file->WriteValue(TTIFFTAG{DescriptionTag, tdAscii, uint32_t(divided.size() + 1), uint32_t(end)});
}

// ImageJ stops at a page whose pixels don't follow those of the page before.
static bool LieInOrder(TPXTIFFIFDReader page, const TTIFFPageTable& pages) {
    constexpr uint16_t StripOffsets = 273;
    int64_t last = 0;
    return std::ranges::all_of(pages.Offsets, [&](int64_t offset) {
        page.LoadIFD(offset);
        const int64_t before = std::exchange(last, page.ReadInteger(StripOffsets, 0, 0));
        return before < last;
    });
}

// Whether ImageJ would miss something of its stack while the pages lie as they were written: labels, the
// colours of channels, a page that shares its pixels, or all that its first page tells, when that isn't the
// first one of the file
static bool HasScatteredStack(TStream& stream) {
    return PeekStream(stream, false, [&] {
        TShiftedStream file(stream, stream.Position());
        TPXTIFFIFDReader page;
        TTIFFPageTable pages;
        int count = 0;
        if (!OpenTIFFPageIFD(file, count, 0, page, &pages))
            return false;
        for (const int64_t offset : pages.Offsets) {
            page.LoadIFD(offset);
            const QByteArray text = page.ReadString(DescriptionTag, true);
            if (!DescribesStackOfImageJ(text))
                continue;
            if (offset == pages.Offsets[0])
                return page.HasTag(ImageJItemsTag) || text.contains("\nmode=") || !LieInOrder(page, pages);
            return offset != pages.Offsets.back(); // a single picture isn't a stack
        }
        return false;
    });
}

void FinishTIFFPages(TStream& stream) {
    const int64_t start = stream.Position();
    DivideUnlikeTIFFPages(stream);
    stream.SetPosition(start);
    if (HasScatteredStack(stream))
        RewriteStream(stream, [](TStream& source, TStream& target) {
            return CopyTIFFWithoutPages(source, target, {}).has_value();
        });
}

int CopyTIFFWithPage(TStream& source, TStream& target, std::span<const int> indexes,
                     const std::shared_ptr<TStream>& picture, int place) {
    std::optional<TTIFFTree> tree = TreeWithoutPages(source, indexes, tcoLittleEndian, 1);
    const std::optional<TTIFFTree> added = tree ? ReadTIFFTree(picture) : std::nullopt;
    if (!added || !added->IsWhole() || added->Pages.size() != 1)
        return 0;
    const int index = std::clamp(place, 0, int(tree->Pages.size()));
    TTIFFDirectory newPage = added->Pages[0];
    if (indexes.empty()) {
        std::vector<int> places(tree->Pages.size());
        std::iota(places.begin(), places.end(), 0);
        places.insert(places.begin() + index, -1);
        TTIFFWrittenParts file;
        file.OldPlaces = [&] { return places; };
        for (TTIFFDirectory& page : tree->Pages)
            FitLabelsOfImageJ(page, file);
        // The new page may be the first one of another stack, and have the labels of all its pages. ImageJ
        // only looks for labels in the first page of a file.
        places = index == 0 ? std::vector{0} : std::vector<int>();
        FitLabelsOfImageJ(newPage, file);
        FitDescription(newPage, true, {});
    }
    const bool isChangedPage = !indexes.empty() && IsOfStackOfImageJ(newPage);
    tree->Pages.insert(tree->Pages.begin() + index, std::move(newPage));
    if (index == 0 && !isChangedPage)
        LeadStackOfImageJ(*tree);
    else if (index == 0 && tree->Pages.size() > 1)
        RemoveImageJItems(tree->Pages[1]); // the changed page has them
    DivideUnlikePages(*tree);
    WriteTIFFTree(target, *tree, tree->Pages);
    return int(tree->Pages.size());
}

std::vector<int> ReducedCopiesOfTIFFPage(TStream& stream, int index) {
    return PeekStream(stream, std::vector<int>(), [&] {
        std::vector<TPageForm> pages;
        if (const std::optional<TTIFFTree> tree = ReadTreeHere(stream))
            for (const TTIFFDirectory& page : tree->Pages)
                pages.push_back(FormOf(page, tree->LittleEndian));
        std::vector<int> copies;
        for (int next = index + 1; index >= 0 && next < int(pages.size()); ++next)
            if (pages[size_t(next)].IsCopyOf(pages[size_t(index)]))
                copies.push_back(next);
            else if (!pages[size_t(next)].IsMask) // a transparency mask may stand in between
                break;
        return copies;
    });
}

bool CanReplaceTIFFPage(TStream& stream, int index) {
    std::optional<TTIFFTree> tree = ReadTreeHere(stream);
    if (!tree || tree->Version != TiffVersion)
        return false;
    RemovePages(*tree, {&index, 1}, 1);
    return tree->IsWhole() && (tree->LittleEndian || std::ranges::all_of(tree->Pages, CanBeLittleEndian));
}

int DeleteTIFFPages(TStream& stream, std::span<const int> indexes) {
    std::optional<int> pages;
    const bool isDone = RewriteStream(stream, [&](TStream& source, TStream& target) {
        pages = CopyTIFFWithoutPages(source, target, indexes);
        return pages.has_value();
    });
    return isDone ? *pages : 0;
}

int DeleteTIFFPage(TStream& stream, int index) {
    return DeleteTIFFPages(stream, {&index, 1});
}

// ---- Metadata ----

// Parameters that were read with a file have all its fields, so those that they lack were emptied. Parameters
// that a program has made are only added.
static void RemoveEmptiedFields(TTIFFDirectory& page, const TIOParams& params) {
    constexpr uint16_t TextsAndRating[] = {270,   271,   272,   305,   306,   315,  18246,
                                           33432, 40091, 40092, 40093, 40094, 40095};
    if (params.FileType != 0 && params.GetMetaData)
        for (const uint16_t tag : TextsAndRating)
            page.Remove(tag);
}

static void PutEXIFIntoPage(TTIFFDirectory& page, TIOParams& params, bool littleEndian) {
    constexpr uint16_t Orientation = 274, ExifTag = 34665, GPSTag = 34853;
    const auto rating = [&] {
        const TTIFFEntry* const stars = page.Find(18246);
        return stars ? stars->Values : QByteArray();
    };
    const QByteArray oldRating = rating();
    // A position that was cleared must not stay in the file. The usual orientation isn't written.
    for (const uint16_t tag : {Orientation, ExifTag, GPSTag})
        page.Remove(tag);
    RemoveEmptiedFields(page, params);
    for (TTIFFEntry& entry : ExifDirectory(params, littleEndian).Entries)
        if (!IsOfImageJ(entry.Tag)) // the page's own figures lie where they belong
            page.Put(std::move(entry));
    if (rating() != oldRating)
        page.Remove(RatingInPercent);
}

QByteArray IPTCForTIFF(const TPXIPTCInfoList& iptc) {
    const QByteArray records = iptc.Count() > 0 ? iptc.SaveToStandardBuffer(false) : QByteArray();
    return records.leftJustified((records.size() + 3) / 4 * 4, '\0');
}

void PutMetadataIntoPage(TTIFFDirectory& page, TIOParams& params, const TBesideEXIF& beside,
                         bool littleEndian) {
    constexpr uint16_t XMP = 700, IPTC = 33723, EditorsResources = 34377;
    const auto put = [&](uint16_t tag, uint16_t type, const QByteArray& values) {
        page.Remove(tag);
        if (!values.isEmpty())
            page.Put({tag, type, values});
    };
    PutEXIFIntoPage(page, params, littleEndian);
    if (beside.XMP)
        put(XMP, tdByte, WholeXmpPacket(params));
    if (!beside.IPTC)
        return;
    put(IPTC, tdLong, IPTCForTIFF(params.IPTC_Info()));
    if (const TTIFFEntry* resources = page.Find(EditorsResources))
        put(EditorsResources, tdByte, WithoutIPTCResource(resources->Values));
}

// A damaged page without a size must not be written, as readers may still find a JPEG picture in the parts
// that would be left out.
static bool HasSize(const TTIFFDirectory& page) {
    constexpr uint16_t Width = 256, Height = 257, HDPhotoHeight = 48257;
    return (page.Find(Width) && page.Find(Height)) || page.Find(HDPhotoHeight);
}

static bool CopyWithMetadata(TStream& source, TStream& target, TIOParams& params, const TBesideEXIF& beside,
                             int pageIndex) {
    std::optional<TTIFFTree> tree = ReadTreeHere(source);
    if (!tree || !tree->IsWhole() || pageIndex < 0 || pageIndex >= int(tree->Pages.size()) ||
        !HasSize(tree->Pages[size_t(pageIndex)])) {
        ReportFailureReason("TIFF: the file is damaged, has no such page, or holds more than its pages");
        return false;
    }
    params.EXIF_IsOffMap = params.EXIF_IsOffScale = true; // the page's own tags tell its position
    PutMetadataIntoPage(tree->Pages[size_t(pageIndex)], params, beside, tree->LittleEndian);
    std::ranges::for_each(tree->Pages, ForgetPlanes);
    WriteTIFFTree(target, *tree, tree->Pages);
    return true;
}

bool InjectMetadataIntoTIFF(TStream& source, TStream& destination, TIOParams& params,
                            const TBesideEXIF& beside, int pageIndex) {
    return RewriteStream(destination, [&](TStream&, TStream& target) {
        return CopyWithMetadata(source, target, params, beside, pageIndex);
    });
}

bool InjectEXIFIntoTIFF(TStream& source, TStream& destination, TIOParams& params, int pageIndex) {
    return InjectMetadataIntoTIFF(source, destination, params, {}, pageIndex);
}

}
