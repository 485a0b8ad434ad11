#include "codecs/system/heif_table.h"

#include <algorithm>
#include <functional>
#include <map>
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
    QByteArrayView Rest() { return Bytes(uint64_t(fRest.size())); }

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

// Returns the boxes inside another one. Unlike those of the file, all of them have a size.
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
        throw EImageDataError("HEIF", "the table of contents is incomplete");
    return found->Content;
}

// The bytes of version and flags, with which some boxes begin.
constexpr int FullBoxHeader = 4;

// A range of bytes in the file.
struct TPlace {
    qsizetype Start = 0, End = 0;

    qsizetype Size() const { return End - Start; }
};

struct TFileBox {
    QByteArray Type;
    TPlace Place;
};

std::vector<TFileBox> BoxesOfFile(const QByteArray& file) {
    std::vector<TFileBox> boxes;
    for (qsizetype start = 0; start < file.size();) {
        TNumbers header(QByteArrayView(file).sliced(start));
        uint64_t size = header.Take(4);
        const QByteArray type = header.Bytes(4).toByteArray();
        if (size == 1)
            size = header.Take(8);
        const qsizetype left = file.size() - start;
        if (size == 0 || size > uint64_t(left)) // up to the end of the file, which may be cut off
            size = uint64_t(left);
        boxes.push_back({type, {start, start + qsizetype(size)}});
        start += std::max(qsizetype(size), qsizetype(8));
    }
    return boxes;
}

TPlace PlaceOfTable(const QByteArray& file) {
    TPlace table;
    for (const TFileBox& box : BoxesOfFile(file)) {
        if (box.Type == "moov") // it has positions in the file, too
            throw EImageDataError("HEIF", "the file is a film");
        if (box.Type == "meta")
            table = box.Place;
    }
    if (table.Size() < 8 + FullBoxHeader)
        throw EImageDataError("HEIF", "there is no table of contents");
    return table;
}

std::vector<TBox> TableAt(const TPlace& place, const QByteArray& file) {
    return BoxesIn(QByteArrayView(file).sliced(place.Start, place.Size()).sliced(8 + FullBoxHeader));
}

uint64_t PrimaryItem(std::vector<TBox>& table) {
    TNumbers numbers(ContentOf(table, "pitm"));
    const uint64_t version = numbers.Take(1);
    numbers.Bytes(3);
    return numbers.Take(version == 0 ? 2 : 4);
}

struct TItem {
    uint64_t Id = 0;
    QByteArray Type; // with what follows it: a name and, for metadata, its kind
};

TItem ItemOf(const TBox& box) {
    TNumbers numbers(box.Content);
    const uint64_t version = numbers.Take(1);
    numbers.Bytes(3);
    const uint64_t id = numbers.Take(version < 3 ? 2 : 4);
    numbers.Bytes(2);
    return {id, version < 2 ? QByteArray() : numbers.Rest().toByteArray()};
}

// The list of items, which begins with their number.
struct TItems {
    explicit TItems(const QByteArray& content) {
        TNumbers numbers(content);
        Header = numbers.Bytes(FullBoxHeader).toByteArray();
        numbers.Bytes(uint64_t(CountBytes()));
        Boxes = BoxesIn(numbers.Rest());
    }
    int CountBytes() const { return Header[0] == 0 ? 2 : 4; }
    QByteArray Content() const { return Header + Number(Boxes.size(), CountBytes()) + Joined(Boxes); }

    QByteArray Header;
    std::vector<TBox> Boxes;
};

struct TReference {
    uint64_t From = 0;
    std::vector<uint64_t> To;
};

// References between items. The type of a box tells what a reference means.
struct TReferences {
    explicit TReferences(const QByteArray& content) {
        TNumbers numbers(content);
        Header = numbers.Bytes(FullBoxHeader).toByteArray();
        Boxes = BoxesIn(numbers.Rest());
    }
    int IdBytes() const { return Header[0] == 0 ? 2 : 4; }
    QByteArray Content() const { return Header + Joined(Boxes); }
    TReference Read(const TBox& box) const {
        TNumbers ids(box.Content);
        TReference reference{.From = ids.Take(IdBytes())};
        reference.To.resize(ids.Take(2));
        for (uint64_t& id : reference.To)
            id = ids.Take(IdBytes());
        return reference;
    }
    QByteArray Write(const TReference& reference) const {
        QByteArray ids = Number(reference.From, IdBytes()) + Number(reference.To.size(), 2);
        for (const uint64_t id : reference.To)
            ids += Number(id, IdBytes());
        return ids;
    }

    QByteArray Header;
    std::vector<TBox> Boxes;
};

// Returns the items of which others are composed, such as the tiles of a larger picture; with `whole`, only
// those of that item. Only the composed picture is turned. A picture and the gain map that brightens it
// aren't returned, as each is also shown by itself.
std::vector<uint64_t> PartsOf(std::vector<TBox>& table, std::optional<uint64_t> whole) {
    std::set<uint64_t> brightened;
    for (const TBox& box : TItems(ContentOf(table, "iinf")).Boxes)
        if (const TItem item = ItemOf(box); item.Type.startsWith("tmap"))
            brightened.insert(item.Id);
    std::vector<uint64_t> parts;
    for (const TBox& list : table) {
        if (list.Type != "iref")
            continue;
        const TReferences references(list.Content);
        for (const TBox& box : references.Boxes)
            if (const auto [from, to] = references.Read(box);
                box.Type == "dimg" && !brightened.contains(from) && from == whole.value_or(from))
                parts.insert(parts.end(), to.begin(), to.end());
    }
    return parts;
}

// A property's position in the list, from 1. The highest bit marks a property that readers must not ignore.
using TLink = uint16_t;
constexpr TLink Essential = 0x8000;

TBox PropertyOf(const std::vector<TBox>& properties, TLink link) {
    const size_t place = link & ~Essential;
    return place > 0 && place <= properties.size() ? properties[place - 1] : TBox();
}

// Links to the properties that thousands of items may get, by type and content, so that each is searched only
// once.
using TTurnLinks = std::map<QByteArray, TLink>;

TLink LinkTo(const TBox& property, std::vector<TBox>& properties, TTurnLinks& known) {
    const auto [link, isNew] = known.try_emplace(property.Type + property.Content);
    if (!isNew)
        return link->second;
    const auto found = std::ranges::find(properties, property);
    const size_t place = size_t(found - properties.begin()) + 1;
    if (found == properties.end())
        properties.push_back(property);
    if (place >= Essential)
        throw EImageDataError("HEIF", "the table of contents has no room for the change");
    return link->second = TLink(Essential | place);
}

void TurnItem(std::vector<TLink>& links, std::vector<TBox>& properties, TTurnLinks& known,
              const TPXTurns& turn) {
    const auto typeOf = [&](TLink link) { return PropertyOf(properties, link).Type; };
    if (std::ranges::find(links, QByteArray("ispe"), typeOf) == links.end())
        return; // not a picture
    TPXTurns place;
    std::vector<TLink> others;
    for (const TLink link : links) {
        const TBox property = PropertyOf(properties, link);
        const QByteArray& content = property.Content;
        const uint64_t value = content.isEmpty() ? 0 : TNumbers(content).Take(1);
        if (property.Type == "irot") {
            place.Turn(int(value & 3));
        } else if (property.Type == "imir") {
            place.Mirror(value & 1 ? fdHorizontal : fdVertical);
        } else if (property.Type == "ispe" && (place.Quarters & 1) && content.size() == 12) {
            // Properties apply one after the other, so these are width and height of the turned picture.
            const TBox size{"ispe", content.first(4) + content.last(4) + content.sliced(4, 4)};
            others.push_back((link & Essential) | (LinkTo(size, properties, known) & ~Essential));
        } else {
            others.push_back(link);
        }
    }
    links = std::move(others);
    if (turn.IsMirrored)
        place.Mirror(fdHorizontal);
    place.Turn(turn.Quarters);
    // Readers turn the picture first, and mirror it afterwards.
    if (const int quarters = (place.IsMirrored ? -place.Quarters : place.Quarters) & 3)
        links.push_back(LinkTo({"irot", Number(uint64_t(quarters), 1)}, properties, known));
    if (place.IsMirrored)
        links.push_back(LinkTo({"imir", Number(1, 1)}, properties, known));
}

// `content` tells which properties each item has; `change` may change these.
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

// Programs that list all properties would show a turn or a size that no picture has any more.
void RemoveUnusedTurns(std::vector<TBox>& descriptions, std::vector<TBox>& properties) {
    const auto visit = [&](const auto& work) {
        for (TBox& box : descriptions)
            if (box.Type == "ipma")
                VisitLinks(box.Content, [&](uint64_t, std::vector<TLink>& links) {
                    for (TLink& link : links)
                        work(link);
                });
    };
    std::set<size_t> used;
    visit([&](TLink link) { used.insert(link & ~Essential); });
    std::vector<TBox> kept;
    std::vector<TLink> places = {0}; // the new positions
    for (const TBox& property : properties) {
        const bool mayGo = property.Type == "irot" || property.Type == "imir" || property.Type == "ispe";
        if (!mayGo || used.contains(places.size()))
            kept.push_back(property);
        places.push_back(TLink(kept.size()));
    }
    visit([&](TLink& link) {
        if (const size_t place = link & ~Essential; place < places.size())
            link = (link & Essential) | places[place];
    });
    properties = std::move(kept);
}

struct TExtent {
    uint64_t Index = 0, Offset = 0, Length = 0;
};

struct TItemPlace {
    uint64_t Id = 0, Method = 0, OtherFile = 0, Base = 0;
    std::vector<TExtent> Extents;

    // Ignores the number of another file: 1 may mean this file, and readers don't open any other.
    bool IsInFile() const { return (Method & 15) == 0 && !Extents.empty(); }
};

// The positions of all items in the file.
struct TItemPlaces {
    explicit TItemPlaces(const QByteArray& content) {
        TNumbers from(content);
        Version = from.Take(1);
        from.Bytes(3);
        Sizes = from.Take(2);
        if (OffsetBytes() + LengthBytes() == 0) // any number of extents would take no room
            throw EImageDataError("HEIF", "the table of contents is damaged");
        for (uint64_t count = from.Take(IdBytes()); count > 0; --count) {
            TItemPlace& item = Items.emplace_back();
            item.Id = from.Take(IdBytes());
            item.Method = Version > 0 ? from.Take(2) : 0;
            item.OtherFile = from.Take(2);
            item.Base = from.Take(BaseBytes());
            item.Extents.resize(from.Take(2));
            for (TExtent& extent : item.Extents)
                extent = {from.Take(IndexBytes()), from.Take(OffsetBytes()), from.Take(LengthBytes())};
        }
        if (OffsetBytes() == 0) // all offsets are in the bases, but items that are added have none
            Sizes |= 4 << 12;
    }
    QByteArray Content() const {
        QByteArray to =
            Number(Version, 1) + Number(0, 3) + Number(Sizes, 2) + Number(Items.size(), IdBytes());
        for (const TItemPlace& item : Items) {
            to += Number(item.Id, IdBytes()) + Number(item.Method, Version > 0 ? 2 : 0) +
                  Number(item.OtherFile, 2) + Number(item.Base, BaseBytes()) + Number(item.Extents.size(), 2);
            for (const TExtent& extent : item.Extents)
                to += Number(extent.Index, IndexBytes()) + Number(extent.Offset, OffsetBytes()) +
                      Number(extent.Length, LengthBytes());
        }
        return to;
    }
    // Moves all data that begins at `start` or after it.
    void Move(qsizetype start, int64_t distance) {
        for (TItemPlace& item : Items) {
            const auto isMoved = [&](const TExtent& extent) {
                return item.Base + extent.Offset >= uint64_t(start);
            };
            if (!item.IsInFile())
                continue;
            // A base of 0 doesn't change, as programs that write metadata later rely on that.
            if (item.Base > 0 && int64_t(item.Base) + distance >= 0 &&
                std::ranges::all_of(item.Extents, isMoved))
                item.Base += uint64_t(distance);
            else
                for (TExtent& extent : item.Extents)
                    extent.Offset += isMoved(extent) ? uint64_t(distance) : 0;
        }
    }
    bool HasAnyIn(uint64_t start, uint64_t end) const {
        return std::ranges::any_of(Items, [&](const TItemPlace& item) {
            return item.IsInFile() && std::ranges::any_of(item.Extents, [&](const TExtent& extent) {
                       const uint64_t from = item.Base + extent.Offset;
                       return from < end && from + extent.Length > start;
                   });
        });
    }

    int OffsetBytes() const { return int(Sizes >> 12); }
    int LengthBytes() const { return int(Sizes >> 8 & 15); }
    int BaseBytes() const { return int(Sizes >> 4 & 15); }
    int IndexBytes() const { return Version > 0 ? int(Sizes & 15) : 0; }
    int IdBytes() const { return Version < 2 ? 2 : 4; }

    uint64_t Version = 0, Sizes = 0;
    std::vector<TItemPlace> Items;
};

// Returns `file` with another table, and moves the data after it.
QByteArray WithTable(const QByteArray& file, const TPlace& old, std::vector<TBox> table, TItemPlaces places) {
    QByteArray& listed = ContentOf(table, "iloc");
    listed = places.Content(); // already has its final length
    const qsizetype size = 8 + FullBoxHeader + Joined(table).size();
    places.Move(old.End, size - old.Size());
    listed = places.Content();
    return file.first(old.Start) + Number(uint64_t(size), 4) + file.mid(old.Start + 4, 4 + FullBoxHeader) +
           Joined(table) + file.mid(old.End);
}

// Overwrites the old data of an item, so that nobody finds it there, and removes its box if that holds
// nothing else. A damaged table may claim that other items are stored at the same place, which then stays.
void Erase(const TItemPlace& item, qsizetype endOfTable, QByteArray& file, TItemPlaces& others) {
    constexpr size_t MostPieces = 100;
    if (!item.IsInFile() || item.Extents.size() > MostPieces)
        return;
    const std::vector<TFileBox> boxes = BoxesOfFile(file);
    for (const TExtent& extent : item.Extents) {
        const uint64_t start = item.Base + extent.Offset, end = start + extent.Length;
        const auto box = std::ranges::find_if(boxes, [&](const TFileBox& each) {
            return each.Type == "mdat" && start <= end && start >= uint64_t(each.Place.Start) + 8 &&
                   end <= uint64_t(each.Place.End);
        });
        if (box == boxes.end() || others.HasAnyIn(start, end))
            continue;
        std::fill(file.begin() + qsizetype(start), file.begin() + qsizetype(end), '\0');
        const TPlace place = box->Place;
        if (item.Extents.size() == 1 && place.Start >= endOfTable &&
            end - start + 8 == uint64_t(place.Size())) {
            file.remove(place.Start, place.Size());
            others.Move(place.Start, -place.Size());
        }
    }
}

// Replaces a block of metadata. `kind` is its description in the table, from its type on.
QByteArray WithItem(QByteArray file, const QByteArray& kind, const QByteArray& data) {
    constexpr int typeSize = 4;
    const TPlace place = PlaceOfTable(file);
    std::vector<TBox> table = TableAt(place, file);
    if (std::ranges::find(table, QByteArray("iref"), &TBox::Type) == table.end())
        table.push_back({"iref", Number(0, FullBoxHeader)});
    TItems items(ContentOf(table, "iinf"));
    TReferences references(ContentOf(table, "iref"));
    TItemPlaces places(ContentOf(table, "iloc"));

    const uint64_t picture = PrimaryItem(table);
    std::map<uint64_t, TReference> ofPicture;
    for (const TBox& box : references.Boxes)
        if (const TReference each = references.Read(box);
            box.Type == "cdsc" && std::ranges::find(each.To, picture) != each.To.end())
            ofPicture[each.From] = each;
    TReference described{.To = {picture}};
    uint64_t last = 0;
    for (const TBox& box : items.Boxes) {
        const TItem item = ItemOf(box);
        last = std::max(last, item.Id);
        // A name may precede the rest of the description, and the fields after that may be missing.
        if (described.From == 0 && ofPicture.contains(item.Id) &&
            item.Type.startsWith(kind.first(typeSize)) && item.Type.contains(kind.constData() + typeSize + 1))
            described = ofPicture[item.Id];
    }
    const uint64_t old = described.From;
    std::erase_if(items.Boxes, [&](const TBox& box) { return ItemOf(box).Id == old; });
    std::erase_if(references.Boxes, [&](const TBox& box) { return references.Read(box).From == old; });
    if (const auto found = std::ranges::find(places.Items, old, &TItemPlace::Id);
        found != places.Items.end()) {
        const TItemPlace item = *found;
        places.Items.erase(found);
        Erase(item, place.End, file, places);
    }

    if (!data.isEmpty()) {
        described.From = old == 0 ? last + 1 : old;
        items.Boxes.push_back(
            {"infe", Number(2, 1) + Number(0, 3) + Number(described.From, 2) + Number(0, 2) + kind});
        references.Boxes.push_back({"cdsc", references.Write(described)});
        const QByteArray box = Joined({{"mdat", data}});
        places.Move(place.End, box.size());
        const uint64_t start = uint64_t(place.End) + 8;
        places.Items.push_back({.Id = described.From, .Extents = {{0, start, uint64_t(data.size())}}});
        file.insert(place.End, box);
    }
    ContentOf(table, "iinf") = items.Content();
    ContentOf(table, "iref") = references.Content();
    return WithTable(file, place, table, places);
}

// `content` has the parameters for an HEVC decoder.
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
    std::vector<TBox> table = TableAt(place, file);
    const std::vector<uint64_t> listed = PartsOf(table, {});
    std::set<uint64_t> parts(listed.begin(), listed.end());
    parts.erase(PrimaryItem(table)); // other pictures may be composed of it

    QByteArray& described = ContentOf(table, "iprp");
    std::vector<TBox> descriptions = BoxesIn(described);
    std::vector<TBox> properties = BoxesIn(ContentOf(descriptions, "ipco"));
    TTurnLinks known;
    for (TBox& box : descriptions)
        if (box.Type == "ipma")
            VisitLinks(box.Content, [&](uint64_t item, std::vector<TLink>& links) {
                if (!parts.contains(item))
                    TurnItem(links, properties, known, turn);
            });
    RemoveUnusedTurns(descriptions, properties);
    ContentOf(descriptions, "ipco") = Joined(properties);
    described = Joined(descriptions);
    return WithTable(file, place, table, TItemPlaces(ContentOf(table, "iloc")));
}

QByteArray WithHeifMetadata(const QByteArray& file, const QByteArray& exif, const QByteArray& xmp) {
    using namespace Qt::StringLiterals;
    // EXIF data begins with the distance to its header.
    return WithItem(WithItem(file, "Exif\0"_ba, exif.isEmpty() ? exif : Number(0, 4) + exif),
                    "mime\0application/rdf+xml\0\0"_ba, xmp);
}

THeifCoding CodingOfHeif(const QByteArray& start) {
    const TPlace place = PlaceOfTable(start);
    std::vector<TBox> table = TableAt(place, start);
    uint64_t coded = PrimaryItem(table);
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
    for (const TItemPlace& item : TItemPlaces(ContentOf(table, "iloc")).Items)
        if (item.Id == coded && item.IsInFile())
            coding.Place = int64_t(item.Base + item.Extents[0].Offset);
    return coding;
}

}
