/*
 * Unpacks the two tags of a page into a list of items with their kinds, and packs such a list
 * again. To change labels or figures, the code reads the items, edits the list and writes both
 * tags anew, so that the kinds, lengths and bytes agree. Moving or dropping items touches only the
 * raw entries. The byte order comes from the mark of the items themselves, not from the directory,
 * and stays the same on writing.
 */
#include "codecs/tiff/tiff_imagej.h"

#include <algorithm>

#include "codecs/tiff/tiff_tree.h"

namespace pixolan {

static constexpr uint16_t LengthsTag = 50838, ItemsTag = ImageJItemsTag;

// The letters "IJIJ", "info" and so on. A little-endian file has them in reverse.
static constexpr uint32_t ItemsMark = 0x494A494A, InfoKind = 0x696E666F, LabelsKind = 0x6C61626C,
                          PropertiesKind = 0x70726F70, RangesKind = 0x72616E67, SelectionKind = 0x726F6920,
                          OverlayKind = 0x6F766572;

bool IsOfImageJ(uint16_t tag) {
    return tag == LengthsTag || tag == ItemsTag;
}

std::optional<TImageJItems> ReadImageJItems(const TTIFFDirectory& page) {
    const TTIFFEntry *const lengths = page.Find(LengthsTag), *const all = page.Find(ItemsTag);
    if (!lengths || !all || !(all->Values.startsWith("IJIJ") || all->Values.startsWith("JIJI")))
        return {};
    const QByteArray& bytes = all->Values;
    TImageJItems found{.LittleEndian = bytes[0] == 'J'};
    const int64_t list = lengths->Integer(0, found.LittleEndian);
    // The first length is that of the list of kinds, mark included. This check keeps the reads in
    // the loop below within the bytes.
    if (list > bytes.size())
        return {};
    int64_t place = list, next = 1;
    // After the mark of 4 bytes, each kind takes 8 bytes: its letters and a count. A list of 20
    // bytes thus has two kinds, at 4 and 12.
    for (int64_t at = 4; at + 8 <= list; at += 8) {
        const auto kind = TiffNumber<uint32_t>(bytes.constData() + at, found.LittleEndian),
                   count = TiffNumber<uint32_t>(bytes.constData() + at + 4, found.LittleEndian);
        for (uint32_t i = 0; i < count; ++i, ++next) {
            const int64_t length = lengths->Integer(next, found.LittleEndian);
            // A damaged count can't run on, as the loop ends when the lengths or the bytes do.
            if (next >= lengths->Count() || length < 0 || length > bytes.size() - place)
                return {};
            found.Items.emplace_back(kind, bytes.mid(place, length));
            place += length;
        }
    }
    return found;
}

void RemoveImageJItems(TTIFFDirectory& page) {
    page.Remove(LengthsTag);
    page.Remove(ItemsTag);
}

void PutImageJItems(TTIFFDirectory& page, const TImageJItems& items) {
    RemoveImageJItems(page);
    if (items.Items.empty())
        return;
    const auto number = [&](int64_t value) { return TiffBytes(uint32_t(value), items.LittleEndian); };
    QByteArray list = number(ItemsMark), lengths, bytes;
    // Neighbours of one kind share an entry. One note and two labels give a list of 4 + 8 + 8 = 20
    // bytes, and the lengths tag gets four numbers: 20 and those of the three items.
    for (auto item = items.Items.begin(); item != items.Items.end();) {
        const uint32_t kind = item->first;
        const auto next =
            std::find_if(item, items.Items.end(), [=](const auto& other) { return other.first != kind; });
        list += number(kind) + number(next - item);
        for (; item != next; ++item) {
            lengths += number(item->second.size());
            bytes += item->second;
        }
    }
    page.Put({LengthsTag, tdLong, number(list.size()) + lengths});
    page.Put({ItemsTag, tdByte, list + bytes});
}

void SwapByteOrder(TImageJItems& items) {
    items.LittleEndian = !items.LittleEndian;
    // The mark and the kinds are turned when the items are written. Here only texts, as 16-bit
    // units, and ranges, as doubles, change; the bytes of other kinds stay as they are.
    for (auto& [kind, bytes] : items.Items)
        if (kind == InfoKind || kind == LabelsKind || kind == PropertiesKind)
            bytes = SwapTiffValues(tdShort, bytes);
        else if (kind == RangesKind)
            bytes = SwapTiffValues(tdDouble, bytes);
}

void TakeImageJItems(TTIFFDirectory& page, const TTIFFDirectory& first) {
    const TTIFFEntry *const lengths = first.Find(LengthsTag), *const all = first.Find(ItemsTag);
    // A page with items of its own keeps them, which also covers a first page that has stayed the
    // first.
    if (!lengths || !all || page.Find(ItemsTag))
        return;
    page.Put(*lengths);
    page.Put(*all);
}

void FitLabelsOfImageJ(TTIFFDirectory& page, const TTIFFWrittenParts& file) {
    std::optional<TImageJItems> items = file.OldPlaces ? ReadImageJItems(page) : std::nullopt;
    if (!items)
        return;
    const auto isLabel = [](const auto& item) { return item.first == LabelsKind; };
    const auto first = std::ranges::find_if(items->Items, isLabel),
               end = std::find_if_not(first, items->Items.end(), isLabel);
    // A copy, because the items are erased before the new labels go in.
    const std::vector<std::pair<uint32_t, QByteArray>> old(first, end);
    if (old.empty())
        return;
    std::vector<std::pair<uint32_t, QByteArray>> labels;
    // The places {0, -1, 1} turn the labels A, B into A, an empty one, B. A page without an old
    // label gets an empty one, so that later labels don't move up.
    for (const int place : file.OldPlaces())
        labels.emplace_back(LabelsKind,
                            place >= 0 && place < std::ssize(old) ? old[size_t(place)].second : QByteArray());
    items->Items.insert(items->Items.erase(first, end), labels.begin(), labels.end());
    PutImageJItems(page, *items);
}

static bool IsFigure(const std::pair<uint32_t, QByteArray>& item) {
    return item.first == SelectionKind || item.first == OverlayKind;
}

bool HasImageJFigures(const std::shared_ptr<TStream>& file) {
    const std::optional<TTIFFTree> tree = ReadTIFFTree(file);
    const auto items = tree && !tree->Pages.empty() ? ReadImageJItems(tree->Pages[0]) : std::nullopt;
    return items && std::ranges::any_of(items->Items, IsFigure);
}

bool RemoveImageJFigures(TTIFFDirectory& page) {
    std::optional<TImageJItems> items = ReadImageJItems(page);
    // If no figure is found, the entries aren't written again.
    if (!items || std::erase_if(items->Items, IsFigure) == 0)
        return false;
    PutImageJItems(page, *items);
    return true;
}

}
