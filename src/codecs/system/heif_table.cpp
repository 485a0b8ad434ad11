#include "codecs/system/heif_table.h"

#include <algorithm>
#include <functional>
#include <optional>
#include <set>
#include <vector>

#include "bitmap/pixels/turns.h"
#include "codecs/guard.h"

namespace pixolan {

namespace {

// Numbers of any length, the highest byte first.
class TNumbers {
public:
    explicit TNumbers(QByteArrayView data) : fRest(data) {}

    bool AtEnd() const { return fRest.isEmpty(); }
    QByteArrayView Bytes(uint64_t count) {
        if (count > uint64_t(fRest.size()))
            throw EImageDataError("HEIF", "the table of contents is damaged");
        const QByteArrayView bytes = fRest.first(qsizetype(count));
        fRest = fRest.sliced(qsizetype(count));
        return bytes;
    }
    uint64_t Take(int bytes) {
        uint64_t number = 0;
        for (char byte : Bytes(uint64_t(bytes)))
            number = number << 8 | uint8_t(byte);
        return number;
    }

private:
    QByteArrayView fRest;
};

QByteArray Number(uint64_t number, int bytes) {
    QByteArray text(bytes, 0);
    for (int i = bytes; i-- > 0; number >>= 8)
        text[i] = char(number);
    if (number != 0)
        throw EImageDataError("HEIF", "the table of contents has no room for the change");
    return text;
}

struct TBox {
    QByteArray Type;
    QByteArray Content;

    friend bool operator==(const TBox&, const TBox&) = default;
};

// Those within another, all of which have a size.
std::vector<TBox> BoxesIn(QByteArrayView content) {
    std::vector<TBox> boxes;
    for (TNumbers rest(content); !rest.AtEnd();) {
        const uint64_t size = rest.Take(4);
        const QByteArrayView type = rest.Bytes(4);
        boxes.push_back({type.toByteArray(), rest.Bytes(size - 8).toByteArray()});
    }
    return boxes;
}

QByteArray Joined(const std::vector<TBox>& boxes) {
    QByteArray content;
    for (const TBox& box : boxes)
        content += Number(uint64_t(box.Content.size()) + 8, 4) + box.Type + box.Content;
    return content;
}

QByteArray& ContentOf(std::vector<TBox>& boxes, const QByteArray& type) {
    const auto found = std::ranges::find(boxes, type, &TBox::Type);
    if (found == boxes.end())
        throw EImageDataError("HEIF", "the table of contents isn't whole");
    return found->Content;
}

// Version and flags stand before the boxes within these.
constexpr int FullBoxHeader = 4;

// The table's place in the file.
struct TPlace {
    qsizetype Start = 0, End = 0;

    qsizetype Size() const { return End - Start; }
};

TPlace PlaceOfTable(const QByteArray& file) {
    TPlace table;
    for (qsizetype start = 0; start < file.size();) {
        TNumbers header(QByteArrayView(file).sliced(start));
        uint64_t size = header.Take(4);
        const QByteArrayView type = header.Bytes(4);
        if (size == 1)
            size = header.Take(8);
        const qsizetype left = file.size() - start;
        if (size == 0 || size > uint64_t(left)) // to the end, or as far as it has come
            size = uint64_t(left);
        if (type == "moov") // which counts from the start of the file, too
            throw EImageDataError("HEIF", "the file is a film");
        if (type == "meta")
            table = {start, start + qsizetype(size)};
        start += std::max(qsizetype(size), qsizetype(8));
    }
    if (table.Size() < 8 + FullBoxHeader)
        throw EImageDataError("HEIF", "there is no table of contents");
    return table;
}

// The items that others are put together from, such as the tiles of a larger picture. Only that one is
// turned. A picture and the gain map that brightens it are seen for themselves, too.
std::vector<uint64_t> PartsOf(std::vector<TBox>& table, std::optional<uint64_t> whole) {
    std::set<uint64_t> brightened;
    TNumbers items(ContentOf(table, "iinf"));
    items.Bytes(items.Take(1) == 0 ? 3 + 2 : 3 + 4);
    while (!items.AtEnd()) {
        TNumbers item(items.Bytes(items.Take(4) - 4));
        item.Bytes(4);
        const uint64_t version = item.Take(1);
        item.Bytes(3);
        const uint64_t id = item.Take(version < 3 ? 2 : 4);
        item.Bytes(2);
        if (version >= 2 && item.Bytes(4) == "tmap")
            brightened.insert(id);
    }
    std::vector<uint64_t> parts;
    for (const TBox& references : table) {
        if (references.Type != "iref")
            continue;
        const int idBytes = TNumbers(references.Content).Take(1) == 0 ? 2 : 4;
        for (const TBox& each : BoxesIn(references.Content.mid(FullBoxHeader))) {
            TNumbers ids(each.Content);
            const uint64_t from = ids.Take(idBytes);
            if (each.Type != "dimg" || brightened.contains(from) || from != whole.value_or(from))
                continue;
            for (uint64_t count = ids.Take(2); count > 0; --count)
                parts.push_back(ids.Take(idBytes));
        }
    }
    return parts;
}

// A property's place in the list, from 1. The highest bit says that nobody may pass it over.
using TLink = uint16_t;
constexpr TLink Essential = 0x8000;

TBox PropertyOf(const std::vector<TBox>& properties, TLink link) {
    const size_t place = link & ~Essential;
    return place > 0 && place <= properties.size() ? properties[place - 1] : TBox();
}

TLink LinkTo(const TBox& property, std::vector<TBox>& properties) {
    const auto found = std::ranges::find(properties, property);
    const size_t place = size_t(found - properties.begin()) + 1;
    if (found == properties.end())
        properties.push_back(property);
    if (place >= Essential)
        throw EImageDataError("HEIF", "the table of contents has no room for the change");
    return TLink(Essential | place);
}

void TurnItem(std::vector<TLink>& links, std::vector<TBox>& properties, const TPXTurns& turn) {
    const auto typeOf = [&](TLink link) { return PropertyOf(properties, link).Type; };
    if (std::ranges::find(links, QByteArray("ispe"), typeOf) == links.end())
        return; // no picture
    TPXTurns place;
    std::erase_if(links, [&](TLink link) {
        const TBox property = PropertyOf(properties, link);
        const uint64_t value = property.Content.isEmpty() ? 0 : TNumbers(property.Content).Take(1);
        if (property.Type == "irot")
            place.Turn(int(value & 3));
        else if (property.Type == "imir")
            place.Mirror(value & 1 ? fdHorizontal : fdVertical);
        else
            return false;
        return true;
    });
    if (turn.IsMirrored)
        place.Mirror(fdHorizontal);
    place.Turn(turn.Quarters);
    // Readers turn first, and mirror then.
    if (const int quarters = (place.IsMirrored ? -place.Quarters : place.Quarters) & 3)
        links.push_back(LinkTo({"irot", Number(uint64_t(quarters), 1)}, properties));
    if (place.IsMirrored)
        links.push_back(LinkTo({"imir", Number(1, 1)}, properties));
}

// `content` tells which properties each item has; `change` may give it others.
void VisitLinks(QByteArray& content,
                const std::function<void(uint64_t item, std::vector<TLink>& links)>& change) {
    constexpr int longLinks = 1;
    TNumbers from(content);
    const uint64_t version = from.Take(1), flags = from.Take(3), count = from.Take(4);
    const int idBytes = version < 1 ? 2 : 4;
    QByteArray to = Number(version, 1) + Number(flags | longLinks, 3) + Number(count, 4);
    for (uint64_t i = 0; i < count; ++i) {
        const uint64_t id = from.Take(idBytes);
        std::vector<TLink> links(from.Take(1));
        for (TLink& link : links) {
            link = TLink(from.Take(flags & longLinks ? 2 : 1));
            if (!(flags & longLinks))
                link = TLink((link & 0x80) << 8 | (link & 0x7F));
        }
        change(id, links);
        to += Number(id, idBytes) + Number(links.size(), 1);
        for (TLink link : links)
            to += Number(link, 2);
    }
    content = to;
}

// `content` tells where in the file each item lies; `move` answers by how much it goes on.
void VisitPlaces(QByteArray& content, const std::function<int64_t(uint64_t item, uint64_t place)>& move) {
    struct TExtent {
        uint64_t Index, Offset, Length;
    };
    TNumbers from(content);
    QByteArray to;
    const auto copy = [&](int bytes) {
        const uint64_t number = from.Take(bytes);
        to += Number(number, bytes);
        return number;
    };
    const uint64_t version = copy(1);
    copy(3);
    const uint64_t sizes = copy(2);
    const int offsetBytes = int(sizes >> 12), lengthBytes = int(sizes >> 8 & 15),
              baseBytes = int(sizes >> 4 & 15), indexBytes = version > 0 ? int(sizes & 15) : 0,
              idBytes = version < 2 ? 2 : 4;
    for (uint64_t count = copy(idBytes); count > 0; --count) {
        const uint64_t id = copy(idBytes), method = version > 0 ? copy(2) & 15 : 0, otherFile = copy(2),
                       base = from.Take(baseBytes);
        std::vector<TExtent> extents(from.Take(2));
        for (TExtent& extent : extents)
            extent = {from.Take(indexBytes), from.Take(offsetBytes), from.Take(lengthBytes)};
        const bool isInFile = method == 0 && otherFile == 0 && !extents.empty();
        const uint64_t further = isInFile ? uint64_t(move(id, base + extents[0].Offset)) : 0;
        to += Number(baseBytes > 0 ? base + further : 0, baseBytes) + Number(extents.size(), 2);
        for (const TExtent& extent : extents)
            to += Number(extent.Index, indexBytes) +
                  Number(extent.Offset + (baseBytes > 0 ? 0 : further), offsetBytes) +
                  Number(extent.Length, lengthBytes);
    }
    content = to;
}

// `content` is what a decoder of HEVC is told before it begins.
void ReadParameters(const QByteArray& content, THeifCoding& coding) {
    enum { Sequence = 33, Picture = 34 };
    TNumbers numbers(content);
    numbers.Bytes(22);
    for (uint64_t kinds = numbers.Take(1); kinds > 0; --kinds) {
        const uint64_t kind = numbers.Take(1) & 63;
        for (uint64_t count = numbers.Take(2); count > 0; --count) {
            const QByteArray unit = numbers.Bytes(numbers.Take(2)).toByteArray();
            if (kind == Sequence || kind == Picture)
                (kind == Sequence ? coding.Sequence : coding.Picture) = unit;
        }
    }
}

}

QByteArray TurnHeif(const QByteArray& file, const TPXTurns& turn) {
    const TPlace place = PlaceOfTable(file);
    std::vector<TBox> table =
        BoxesIn(file.mid(place.Start + 8 + FullBoxHeader, place.Size() - 8 - FullBoxHeader));
    const std::vector<uint64_t> parts = PartsOf(table, {});

    QByteArray& described = ContentOf(table, "iprp");
    std::vector<TBox> descriptions = BoxesIn(described);
    std::vector<TBox> properties = BoxesIn(ContentOf(descriptions, "ipco"));
    for (TBox& box : descriptions)
        if (box.Type == "ipma")
            VisitLinks(box.Content, [&](uint64_t item, std::vector<TLink>& links) {
                if (std::ranges::find(parts, item) == parts.end())
                    TurnItem(links, properties, turn);
            });
    ContentOf(descriptions, "ipco") = Joined(properties);
    described = Joined(descriptions);

    const qsizetype size = 8 + FullBoxHeader + Joined(table).size();
    VisitPlaces(ContentOf(table, "iloc"), [&](uint64_t, uint64_t at) {
        return at >= uint64_t(place.End) ? size - place.Size() : 0; // what stands behind the table
    });
    return file.first(place.Start) + Number(uint64_t(size), 4) +
           file.mid(place.Start + 4, 4 + FullBoxHeader) + Joined(table) + file.mid(place.End);
}

THeifCoding CodingOfHeif(const QByteArray& start) {
    const TPlace place = PlaceOfTable(start);
    std::vector<TBox> table =
        BoxesIn(start.mid(place.Start + 8 + FullBoxHeader, place.Size() - 8 - FullBoxHeader));
    TNumbers primary(ContentOf(table, "pitm"));
    const uint64_t version = primary.Take(1);
    primary.Bytes(3);
    uint64_t coded = primary.Take(version == 0 ? 2 : 4);
    if (const std::vector<uint64_t> parts = PartsOf(table, coded); !parts.empty())
        coded = parts.front();

    THeifCoding coding;
    std::vector<TBox> descriptions = BoxesIn(ContentOf(table, "iprp"));
    const std::vector<TBox> properties = BoxesIn(ContentOf(descriptions, "ipco"));
    VisitLinks(ContentOf(descriptions, "ipma"), [&](uint64_t item, const std::vector<TLink>& links) {
        for (TLink link : links)
            if (const TBox property = PropertyOf(properties, link); item == coded && property.Type == "hvcC")
                ReadParameters(property.Content, coding);
    });
    VisitPlaces(ContentOf(table, "iloc"), [&](uint64_t item, uint64_t at) {
        if (item == coded)
            coding.Place = int64_t(at);
        return 0;
    });
    return coding;
}

}
