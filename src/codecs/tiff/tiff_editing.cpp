// Changes of a file that leave its other pages as they are.
#include <algorithm>

#include "codecs/guard.h"
#include "codecs/metadata_blocks.h"
#include "codecs/rewriting.h"
#include "codecs/tiff/tiff.h"
#include "codecs/tiff/tiff_tree.h"
#include "params/exif/maker_note.h"
#include "params/shifted_stream.h"

namespace pixolan {

// The stream must live, unchanged, as long as the tree does.
static std::optional<TTIFFTree> ReadTreeHere(TStream& stream) {
    return ReadTIFFTree(std::make_shared<TShiftedStream>(stream, stream.Position()));
}

std::optional<int> CopyTIFFWithoutPages(TStream& source, TStream& target, std::span<const int> indexes) {
    std::optional<TTIFFTree> tree = ReadTreeHere(source);
    if (!tree)
        return {};
    TTIFFChain pages = std::exchange(tree->Pages, {});
    for (size_t i = 0; i < pages.size(); ++i)
        if (std::ranges::count(indexes, int(i)) == 0)
            tree->Pages.push_back(std::move(pages[i]));
    if (!tree->IsWhole())
        return {};
    WriteTIFFTree(target, *tree, tree->Pages);
    return int(tree->Pages.size());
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

// ---- EXIF ----

static void MakeBigEndian(TTIFFEntry& entry) {
    constexpr uint16_t MakerNoteTag = 37500, UserCommentTag = 37510;
    entry.Values = SwapTiffValues(entry.Type, entry.Values);
    for (TTIFFChain& chain : entry.Chains)
        for (TTIFFDirectory& directory : chain)
            std::ranges::for_each(directory.Entries, MakeBigEndian);
    if (entry.Tag == UserCommentTag && entry.Values.startsWith("UNICODE"))
        entry.Values = entry.Values.left(8) + SwapTiffValues(tdShort, entry.Values.mid(8));
    if (entry.Tag != MakerNoteTag)
        return;
    TMemoryStream little(entry.Values), big;
    TShiftedStream from(little, -entry.OldPosition), to(big, -entry.OldPosition);
    TPXTagsHandler note;
    note.ReadFromStream(from, little.Size(), true, entry.OldPosition, true);
    if (note.WriteToStream(to, 0, false) > 0)
        entry.Values = big.Bytes();
}

static bool CopyWithEXIF(TStream& source, TStream& target, TIOParams& params, int pageIndex) {
    constexpr uint16_t ExifTag = 34665, GPSTag = 34853;
    constexpr uint16_t Tags[] = {271,   272,   306,   274,   282,   283,     296,   305,
                                 315,   318,   531,   319,   529,   532,     33432, 18246,
                                 40091, 40092, 40093, 40094, 40095, ExifTag, GPSTag};
    std::optional<TTIFFTree> tree = ReadTreeHere(source);
    if (!tree || !tree->IsWhole() || pageIndex < 0 || pageIndex >= int(tree->Pages.size()))
        return false;
    TMemoryStream block(BuildExifBlock(params, false));
    const TTIFFDirectory fields = ReadTreeHere(block).value().Pages.at(0);

    TTIFFDirectory& page = tree->Pages[size_t(pageIndex)];
    // A position that was cleared must not stay in the file.
    if (fields.Find(ExifTag))
        page.Remove(GPSTag);
    for (TTIFFEntry entry : fields.Entries)
        if (std::ranges::count(Tags, entry.Tag) > 0) {
            if (!tree->LittleEndian)
                MakeBigEndian(entry);
            page.Put(std::move(entry));
        }
    WriteTIFFTree(target, *tree, tree->Pages);
    return true;
}

bool InjectEXIFIntoTIFF(TStream& source, TStream& destination, TIOParams& params, int pageIndex) {
    return RewriteStream(destination, [&](TStream&, TStream& target) {
        return CopyWithEXIF(source, target, params, pageIndex);
    });
}

}
