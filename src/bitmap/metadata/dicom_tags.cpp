/*
 * Reads, edits, saves and loads a list of DICOM tags, in which a sequence holds further lists as
 * its items. Values are kept as raw bytes: the getters decode them by type, and the setters encode
 * them and hand them to Insert. How a text is decoded depends on the character set named by tag
 * 0008,0005 of its own list or, without one, on fOuterSet, a copy of what applies in the enclosing
 * list. Changes that can affect the set therefore end with PassOnSetOfTexts, which renews these
 * copies at all depths.
 */
#include "bitmap/metadata/dicom_tags.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <optional>

#include "foundation/definitions/errors.h"
#include "platform/files/streams.h"
#include "platform/text/charsets.h"
#include "platform/text/text.h"

namespace pixolan {

// ---- Reading ----

int TPXDicomTags::IndexOf(uint16_t group, uint16_t element) const {
    // Goes through the whole list, since it need not be sorted. Of several tags with the same
    // number, the first is found.
    for (int i = 0; i < Count(); ++i)
        if (fTags[i].Group == group && fTags[i].Element == element)
            return i;
    return -1;
}

// Returns nullptr for any index out of range, including the -1 of IndexOf, so lookups can be
// chained without a check between them. The pointer leads into fTags and must not be kept across
// an insertion or deletion.
const TPXDicomTag* TPXDicomTags::GetTag(int index) const {
    return index >= 0 && index < Count() ? &fTags[index] : nullptr;
}

const TPXDicomTag* TPXDicomTags::GetTag(uint16_t group, uint16_t element) const {
    return GetTag(IndexOf(group, element));
}

// Looks at the tag through constant access first. Only when there are items is fTags accessed for
// writing, which ends its sharing with copies.
TPXDicomItems* TPXDicomTags::GetTagChildren(int index) {
    const TPXDicomTag* tag = GetTag(index);
    return tag && !tag->Children.empty() ? &fTags[index].Children : nullptr;
}

TPXDicomItems* TPXDicomTags::GetTagChildren(uint16_t group, uint16_t element) {
    return GetTagChildren(IndexOf(group, element));
}

template <typename T>
static std::optional<double> FirstAs(const QByteArray& data) {
    T value;
    // A value that is too short for its type has no number. Of a longer one, only the first number
    // is read.
    if (size_t(data.size()) < sizeof value)
        return std::nullopt;
    // The bytes need not be aligned for T, so they are copied and not read through a cast pointer.
    std::memcpy(&value, data.constData(), sizeof value);
    return value;
}

static std::optional<double> FirstNumber(const QByteArray& data, TPXDicomTagType type) {
    switch (type) {
    case dvFD:
        return FirstAs<double>(data);
    case dvFL:
        return FirstAs<float>(data);
    case dvSL:
        return FirstAs<int32_t>(data);
    case dvUL:
        return FirstAs<uint32_t>(data);
    case dvSS:
        return FirstAs<int16_t>(data);
    case dvUS:
        return FirstAs<uint16_t>(data);
    // dvAT and dvUSorSS end up here as well; GetTagString replaces them by types with a number
    // before it asks.
    default:
        return std::nullopt;
    }
}

// ---- Character sets ----

static constexpr uint32_t CharacterSetNumber = 0x00080005;

// Whether texts of this type may have letters outside ASCII.
static bool FollowsCharacterSet(TPXDicomTagType type) {
    constexpr TPXDicomTagType Types[] = {dvSH, dvLO, dvST, dvLT, dvUT, dvPN};
    return std::ranges::count(Types, type) > 0;
}

namespace {

struct TCharacterSet {
    const char* Name;
    const char* SystemName; // nullptr for Latin 1
    QByteArrayView Escape;  // selects the set within a text
};
constexpr TCharacterSet CharacterSets[] = {{"IR 100", nullptr, "-A"},
                                           {"IR 101", "ISO-8859-2", "-B"},
                                           {"IR 109", "ISO-8859-3", "-C"},
                                           {"IR 110", "ISO-8859-4", "-D"},
                                           {"IR 144", "ISO-8859-5", "-L"},
                                           {"IR 127", "ISO-8859-6", "-G"},
                                           {"IR 126", "ISO-8859-7", "-F"},
                                           {"IR 138", "ISO-8859-8", "-H"},
                                           {"IR 148", "ISO-8859-9", "-M"},
                                           {"IR 203", "ISO-8859-15", "-b"},
                                           {"IR 166", "TIS-620", "-T"},
                                           {"IR 13", "SHIFT_JIS", ")I"},
                                           {"IR 149", "EUC-KR", "$)C"},
                                           {"IR 58", "GB2312", "$)A"},
                                           {"IR 87", "ISO-2022-JP", "$B"},
                                           {"IR 159", "ISO-2022-JP-1", "$(D"},
                                           {"IR 192", "UTF-8", {}},
                                           {"GB18030", "GB18030", {}},
                                           {"GBK", "GBK", {}}};

// Whether the set replaces ASCII: two ASCII bytes then make one letter.
bool TakesPlaceOfAscii(const TCharacterSet& set) {
    // Latin 1 has no SystemName. The view of a null pointer is empty, so the answer for it is
    // false.
    return QByteArrayView(set.SystemName).startsWith("ISO-2022");
}

// Returns the sets that a tag names, with nullptr for ASCII and unknown ones.
std::vector<const TCharacterSet*> SetsNamedIn(const QString& characterSet) {
    // Splitting an empty text still gives one empty name, so the result has at least one entry.
    // Callers use front() without a check.
    std::vector<const TCharacterSet*> sets;
    for (const QString& name : characterSet.split('\\')) {
        // Brings both spellings to the form in the table: "ISO_IR 100" and "ISO 2022 IR 100"
        // become "IR 100". The value "\ISO 2022 IR 87" gives nullptr for ASCII, then the entry for
        // IR 87.
        const QString plain = name.trimmed().replace("ISO_IR", "IR").remove("ISO 2022 ");
        const auto found = std::ranges::find_if(
            CharacterSets, [&](const TCharacterSet& set) { return plain == QLatin1String(set.Name); });
        sets.push_back(found == std::end(CharacterSets) ? nullptr : found);
    }
    return sets;
}

// Splits a text where escape sequences change the character set of what follows. A sequence is valid up to
// the end of a line, a value or a part of a name.
class TDicomText {
public:
    // Letters before the first escape sequence belong to the first set. When the first set is ASCII, some
    // programs leave that sequence out, so the last set is used.
    TDicomText(const std::vector<const TCharacterSet*>& sets, bool isName)
        : fFirst(sets.front() ? sets.front() : sets.back()), fEnds(isName ? "\\\r\n\f\t^=" : "\\\r\n\f\t") {
        // Such a set applies only after its escape sequence. Without one the bytes are plain
        // ASCII, so it can't be the first set.
        if (fFirst && TakesPlaceOfAscii(*fFirst))
            fFirst = nullptr;
        fUpper = fFirst;
    }

    // Decodes the text piece by piece. A piece runs up to the next escape sequence or, where IsEnd
    // applies, the next end character, and has a single set throughout. If one piece can't be
    // decoded, there is no result at all.
    std::optional<QString> Decode(QByteArrayView bytes) {
        QString text;
        while (!bytes.isEmpty()) {
            // The end character itself is already read in the first set again.
            if (IsEnd(bytes.front()))
                fUpper = fFirst;
            const qsizetype escape = FollowEscape(bytes);
            bytes = bytes.sliced(escape);
            // An unknown sequence doesn't end the part.
            const auto next = std::find_if(bytes.begin() + (escape > 0 ? 0 : 1), bytes.end(),
                                           [this](char c) { return c == '\x1B' || IsEnd(c); });
            // Without an escape sequence the search starts behind the first byte. That byte may be
            // an end character or an unknown escape, and stopping at it would give a length of 0
            // and an endless loop.
            const qsizetype length = next - bytes.begin();
            const std::optional<QString> part = DecodePart(bytes.first(length).toByteArray());
            if (!part)
                return std::nullopt;
            text += *part;
            bytes = bytes.sliced(length);
        }
        return text;
    }

private:
    // In the first set itself, these characters may be the second half of a letter.
    bool IsEnd(char c) const { return fUpper != fFirst && !fLower && fEnds.contains(c); }

    // Selects the set of an escape sequence. Returns the length of the sequence, 0 when there is none.
    qsizetype FollowEscape(QByteArrayView bytes) {
        if (!bytes.startsWith('\x1B'))
            return 0;
        const QByteArrayView rest = bytes.sliced(1);
        // Both sequences bring back ASCII for the lower bytes. The set for the bytes above ASCII
        // stays selected.
        if (rest.startsWith("(B") || rest.startsWith("(J")) {
            fLower = nullptr;
            return 3;
        }
        // A set that replaces ASCII takes the lower bytes, any other set the upper ones, so one of
        // each can be active together.
        for (const TCharacterSet& set : CharacterSets)
            if (!set.Escape.isEmpty() && rest.startsWith(set.Escape)) {
                (TakesPlaceOfAscii(set) ? fLower : fUpper) = &set;
                return 1 + set.Escape.size();
            }
        // The bytes of an unknown sequence stay in the text.
        return 0;
    }

    std::optional<QString> DecodePart(const QByteArray& part) const {
        // Decode has cut off the escape sequence, but the decoders of the ISO-2022 sets need it to
        // switch from ASCII, so it is put back in front of each piece.
        if (fLower)
            return DecodeText('\x1B' + fLower->Escape.toByteArray() + part, fLower->SystemName);
        return fUpper && fUpper->SystemName ? DecodeText(part, fUpper->SystemName) : AnsiFieldToText(part);
    }

    const TCharacterSet* fFirst;
    QByteArrayView fEnds;
    const TCharacterSet* fUpper;           // for the bytes above ASCII
    const TCharacterSet* fLower = nullptr; // for the other bytes; null when they are ASCII
};

// Returns a set in which a text can be written without adding escape sequences here.
const char* SetToWriteIn(const QString& characterSet) {
    // "\ISO 2022 IR 87" gives "ISO-2022-JP", "ISO_IR 100" gives "ISO-8859-1", and an empty value
    // gives "US-ASCII".
    const std::vector<const TCharacterSet*> sets = SetsNamedIn(characterSet);
    for (const TCharacterSet* set : sets)
        if (set && TakesPlaceOfAscii(*set))
            return set->SystemName; // its encoder adds the escape sequences
    // Any later set would need escape sequences in the text, so only the first one can be used.
    const TCharacterSet* first = sets.front();
    // Latin letters would become two bytes of the Japanese set.
    return !first || first->Escape == ")I" ? "US-ASCII"
           : first->SystemName             ? first->SystemName
                                           : "ISO-8859-1";
}

QString DecodeField(const TPXDicomTag& tag, const QString& characterSet) {
    const QByteArray bytes(tag.Data.constData()); // up to the first zero
    // If a piece doesn't fit its set, the whole value is read by AnsiFieldToText, so the caller
    // gets a text in any case. End characters differ by type: only names are also divided at ^ and
    // =.
    return TDicomText(SetsNamedIn(characterSet), tag.DataType == dvPN)
        .Decode(bytes)
        .value_or(AnsiFieldToText(tag.Data));
}

}

// Rewrites the texts from `set` to UTF-8, in nested items too unless they name a set of their own.
// The tag that names the set isn't changed here, so the caller has to do that next, or the new
// bytes would be read in the old set.
void TPXDicomTags::UseUtf8(const QString& set) {
    for (TPXDicomTag& tag : fTags) {
        if (FollowsCharacterSet(tag.DataType)) {
            tag.Data = DecodeField(tag, set).toUtf8();
            // DICOM values have an even length, so five bytes get a space as the sixth.
            tag.Data += QByteArray(tag.Data.size() % 2, ' ');
        }
        for (TPXDicomTags& item : tag.Children)
            if (item.CharacterSet().isEmpty())
                item.UseUtf8(set);
    }
}

// The list's own tag goes before the set of the enclosing list.
QString TPXDicomTags::SetOfTexts() const {
    const QString own = CharacterSet();
    return own.isEmpty() ? fOuterSet : own;
}

void TPXDicomTags::PassOnSetOfTexts(TPXDicomItems& items, const QString& set) {
    for (TPXDicomTags& item : items) {
        // The item gets the outer set first, because its own call then works out from it what to
        // hand further down. An item that names its own set passes on that one.
        item.fOuterSet = set;
        item.PassOnSetOfTexts();
    }
}

void TPXDicomTags::PassOnSetOfTexts() {
    const QString set = SetOfTexts();
    for (TPXDicomTag& tag : fTags)
        PassOnSetOfTexts(tag.Children, set);
}

QString TPXDicomTags::GetTagString(int index) const {
    const TPXDicomTag* tag = GetTag(index);
    if (!tag)
        return {};
    // The two halves of a dvAT value are read together as one 32-bit number. dvUSorSS is taken as
    // signed, so the bytes FF FF give -1.
    const TPXDicomTagType type = tag->DataType == dvAT       ? dvSL
                                 : tag->DataType == dvUSorSS ? dvSS
                                                             : tag->DataType;
    if (!IsDicomNumberType(type))
        return FollowsCharacterSet(tag->DataType) ? DecodeField(*tag, SetOfTexts())
                                                  : AnsiFieldToText(tag->Data);
    const std::optional<double> number = FirstNumber(tag->Data, type);
    if (!number)
        return {};
    // Whole numbers are shown without decimals: a dvUS value of 512 gives "512", while a dvFD
    // value of 0.5 gives "0.500000".
    return type == dvFD || type == dvFL ? FormatText("%.6f", *number) : QString::number(int64_t(*number));
}

QString TPXDicomTags::GetTagString(uint16_t group, uint16_t element) const {
    return GetTagString(IndexOf(group, element));
}

// The default is returned for a missing tag, for a value that is too short and for a type from
// which FirstNumber reads nothing, such as texts.
double TPXDicomTags::GetTagNumeric(int index, double byDefault) const {
    const TPXDicomTag* tag = GetTag(index);
    return tag ? FirstNumber(tag->Data, tag->DataType).value_or(byDefault) : byDefault;
}

double TPXDicomTags::GetTagNumeric(uint16_t group, uint16_t element, double byDefault) const {
    return GetTagNumeric(IndexOf(group, element), byDefault);
}

static bool AnyHasNestedTag(const TPXDicomItems& items, uint16_t group, uint16_t element) {
    return std::ranges::any_of(items,
                               [=](const TPXDicomTags& item) { return item.HasNestedTag(group, element); });
}

bool TPXDicomTags::HasNestedTag(uint16_t group, uint16_t element) const {
    return std::ranges::any_of(fTags, [=](const TPXDicomTag& tag) {
        return (tag.Group == group && tag.Element == element) ||
               AnyHasNestedTag(tag.Children, group, element);
    });
}

// Only a sequence that has the tag is accessed for writing, because that ends its sharing.
TPXDicomTags::TFound TPXDicomTags::FindNestedTag(uint16_t group, uint16_t element) {
    // The search goes in depth: a match inside an earlier sequence comes before one that stands
    // later in this list. The result names the list that holds the tag along with its index, and
    // is valid only until that list changes.
    for (int i = 0; i < Count(); ++i) {
        const TPXDicomTag& tag = *GetTag(i);
        if (tag.Group == group && tag.Element == element)
            return {this, i};
        if (AnyHasNestedTag(tag.Children, group, element))
            return FindNestedTag(group, element, fTags[i].Children);
    }
    return {};
}

TPXDicomTags::TFound TPXDicomTags::FindNestedTag(uint16_t group, uint16_t element, TPXDicomItems& startFrom) {
    for (TPXDicomTags& item : startFrom)
        if (const TFound found = item.FindNestedTag(group, element); found.Tags)
            return found;
    return {};
}

QString TPXDicomTags::CharacterSet() const {
    return GetTagString(0x0008, 0x0005).trimmed();
}

// ---- Changing ----

void TPXDicomTags::Sort() {
    // The order is tested with constant iterators, so a list that is sorted already isn't copied
    // when it is shared. The stable sort keeps tags with the same number in their order.
    const auto before = [](const TPXDicomTag& a, const TPXDicomTag& b) { return a.Number() < b.Number(); };
    if (!std::is_sorted(fTags.cbegin(), fTags.cend(), before))
        std::stable_sort(fTags.begin(), fTags.end(), before);
}

int TPXDicomTags::Insert(TPXDicomTag tag, bool replaceIfExist) {
    // The number is still needed after the tag has been moved into the list.
    const uint32_t number = tag.Number();
    if (replaceIfExist)
        DeleteTag(tag.Group, tag.Element, true);
    auto place = fTags.end();
    if (fSorted) {
        // The tag goes before the first higher number. If its number is present already, it goes
        // right behind the first tag that has it. A list that isn't kept sorted gets new tags at
        // the end.
        place = std::find_if(fTags.begin(), fTags.end(),
                             [=](const TPXDicomTag& other) { return other.Number() >= number; });
        if (place != fTags.end() && place->Number() == number)
            ++place;
    }
    // Inserting can move the list in memory, so only the returned iterator is used from here on.
    place = fTags.insert(place, std::move(tag));
    const int index = int(place - fTags.begin());
    // A new character set applies to every sequence in the list, while any other tag needs the set
    // only for its own items.
    if (number == CharacterSetNumber) {
        PassOnSetOfTexts();
    } else if (!place->Children.empty()) {
        // The items of the previous sequence know the set already. Searching for its tag each time would go
        // through the whole list.
        const auto before = std::find_if(std::make_reverse_iterator(place), fTags.rend(),
                                         [](const TPXDicomTag& other) { return !other.Children.empty(); });
        PassOnSetOfTexts(place->Children,
                         before == fTags.rend() ? SetOfTexts() : QString(before->Children[0].fOuterSet));
    }
    return index;
}

// Stores type and bytes as they are given, without the dictionary and without padding. A tag with
// the same number stays in the list beside the new one.
int TPXDicomTags::AddTag(uint16_t group, uint16_t element, TPXDicomTagType dataType, const QByteArray& data,
                         TPXDicomItems children) {
    return Insert({group, element, dataType, data, std::move(children)}, false);
}

static EPXException CannotBe(uint16_t group, uint16_t element, const char* what) {
    return EPXException(FormatTextDot("Tag %.4x,%.4x cannot be %s", group, element, what));
}

template <typename T>
static QByteArray NumberBytes(T value) {
    return QByteArray(reinterpret_cast<const char*>(&value), sizeof value);
}

void TPXDicomTags::SetTagNumeric(uint16_t group, uint16_t element, double value, bool replaceIfExist) {
    // Tags that aren't in the dictionary are stored as dvFD, which keeps fractions.
    TPXDicomTagType type = GetDicomDictType(group, element, dvFD);
    // The dictionary allows both types here, so the sign decides: -5 is stored as dvSS and 5 as
    // dvUS.
    if (type == dvUSorSS)
        type = value < 0 ? dvSS : dvUS;
    if (!IsDicomNumberType(type))
        throw CannotBe(group, element, "a number");
    // Converting NaN or a double outside the range of int64_t is undefined, so both cases are
    // dealt with first. The limit of 9e18 lies just below 2^63. Fractions are dropped: 2.7 becomes
    // 2.
    const int64_t whole = std::isnan(value) ? 0 : int64_t(std::clamp(value, -9e18, 9e18));
    // The low bytes come first in memory on a little-endian machine, so the front of the 64-bit
    // number is the shorter one: 300 as dvUS gives 2C 01.
    const QByteArray data = type == dvFD   ? NumberBytes(value)
                            : type == dvFL ? NumberBytes(float(value))
                                           : NumberBytes(whole).left(DicomUnitSize(type));
    Insert({group, element, type, data, {}}, replaceIfExist);
}

void TPXDicomTags::SetTagString(uint16_t group, uint16_t element, const QString& value, bool replaceIfExist) {
    const TPXDicomTagType type = GetDicomDictType(group, element, dvCS);
    if (!IsDicomTextType(type))
        throw CannotBe(group, element, "a string");
    // Used as it is for types that don't follow the character set.
    QByteArray data = TextToAnsi(value);
    if (FollowsCharacterSet(type)) {
        const QString set = SetOfTexts();
        // Other programs reject letters that don't belong to a named set.
        const std::optional<QByteArray> encoded = EncodeText(value, SetToWriteIn(set));
        if (!encoded) {
            // The value has a letter that the current set lacks, such as a Greek one under "ISO_IR
            // 100". The whole list then changes to UTF-8, since one set applies to all its texts.
            // This must happen before the new value is inserted below, because that is in UTF-8
            // already and would be converted twice.
            UseUtf8(set);
            SetCharacterSet("ISO_IR 192");
        }
        data = encoded.value_or(value.toUtf8());
    }
    // Pads to an even length, unique identifiers with a zero and other texts with spaces. An empty
    // value becomes two padding bytes, which sets it apart from the tags without data that CopyTag
    // takes as a deletion.
    while (data.isEmpty() || data.size() % 2)
        data += type == dvUI ? '\0' : ' ';
    Insert({group, element, type, data, {}}, replaceIfExist);
}

void TPXDicomTags::SetTagByteBuffer(uint16_t group, uint16_t element, const QByteArray& bytes,
                                    bool replaceIfExist) {
    // Tags that aren't in the dictionary count as dvOB and are accepted. Those listed with another
    // type are refused.
    if (GetDicomDictType(group, element, dvOB) != dvOB)
        throw CannotBe(group, element, "a byte string");
    Insert({group, element, dvOB, bytes + QByteArray(bytes.size() % 2, '\0'), {}}, replaceIfExist);
}

void TPXDicomTags::SetCharacterSet(const QString& value) {
    SetTagString(0x0008, 0x0005, value);
}

void TPXDicomTags::CopyTag(const TPXDicomTags& sourceTags, int index) {
    // A source tag with neither data nor items means that the tag is to be deleted here. If the
    // source doesn't have the tag, nothing happens. Insert gets a copy of the tag, items included.
    const TPXDicomTag* tag = sourceTags.GetTag(index);
    if (tag && tag->Data.isEmpty() && tag->Children.empty())
        DeleteTag(tag->Group, tag->Element);
    else if (tag)
        Insert(*tag, true);
}

void TPXDicomTags::CopyTag(const TPXDicomTags& sourceTags, uint16_t group, uint16_t element) {
    CopyTag(sourceTags, sourceTags.IndexOf(group, element));
}

void TPXDicomTags::AnonymizeTag(uint16_t group, uint16_t element, const QString& anonymizeStr) {
    const TDicomDictEntry* entry = GetDicomDictEntry(group, element);
    if (!entry)
        return;
    // Numbers become 0 and texts become anonymizeStr; both are also added when the list didn't
    // have the tag. Other types, such as sequences with all their items, are deleted. A tag that
    // isn't in the dictionary is left as it is.
    if (IsDicomNumberType(entry->DataType))
        SetTagNumeric(group, element, 0);
    else if (IsDicomTextType(entry->DataType))
        SetTagString(group, element, anonymizeStr);
    else
        DeleteTag(group, element);
}

void TPXDicomTags::DeleteTag(int index) {
    if (!GetTag(index))
        return;
    fTags.erase(fTags.begin() + index);
    // The deleted tag may have been the one that names the character set, in which case the items
    // fall back to the outer set.
    PassOnSetOfTexts();
}

// With deleteAllInstances, tags that repeat the number go too. Insert relies on this so that one
// tag is left after a replacement.
void TPXDicomTags::DeleteTag(uint16_t group, uint16_t element, bool deleteAllInstances) {
    if (!deleteAllInstances)
        return DeleteTag(IndexOf(group, element));
    fTags.removeIf([=](const TPXDicomTag& tag) { return tag.Group == group && tag.Element == element; });
    PassOnSetOfTexts();
}

void TPXDicomTags::DeleteGroup(uint16_t group) {
    fTags.removeIf([=](const TPXDicomTag& tag) { return tag.Group == group; });
    PassOnSetOfTexts();
}

// ---- The stored form: a version, a count, and for each tag a record, its value and its items ----

namespace {

// The record is written to the stream as it lies in memory. The unused bytes are spelled out so
// that the compiler adds no padding: DataLen starts at 2 + 2 + 1 + 7 = 12, and the record ends at
// 20.
struct TStoredTag {
    uint16_t Group;
    uint16_t Element;
    uint8_t DataType;
    uint8_t Unused[7];
    int32_t DataLen;
    uint8_t UnusedToo[4];
};
static_assert(sizeof(TStoredTag) == 20);

}

void TPXDicomTags::SaveToStream(TStream& stream) const {
    // Load tells the form of the item count from this version, so a change of the layout needs a
    // new number and a branch there.
    stream.WriteValue(uint8_t(3));
    stream.WriteValue(int32_t(Count()));
    for (const TPXDicomTag& tag : fTags) {
        stream.WriteValue(TStoredTag{tag.Group, tag.Element, tag.DataType, {}, tag.DataLen(), {}});
        stream.WriteBytes(tag.Data);
        stream.WriteValue(int32_t(tag.Children.size()));
        // Each item is a complete stored list with its own version and count, which is why Load
        // can call itself for it.
        for (const TPXDicomTags& item : tag.Children)
            item.SaveToStream(stream);
    }
}

void TPXDicomTags::LoadFromStream(TStream& stream) {
    // Reads into a list of its own first, so an exception in the middle leaves the present tags
    // untouched. The loaded tags are added behind them and replace none.
    TPXDicomTags loaded;
    loaded.Load(stream, 0);
    std::move(loaded.fTags.begin(), loaded.fTags.end(), std::back_inserter(fTags));
    // The stream doesn't contain fOuterSet, so the loaded items get it here.
    PassOnSetOfTexts();
}

// The lists grow only as data are read, so a count that is too high fails at the end of the stream.
void TPXDicomTags::Load(TStream& stream, int depth) {
    // Each level of nesting is a nested call, so without a limit a damaged stream could use up the
    // stack.
    if (depth > MaxDicomNesting)
        throw EPXException(FormatPXError(pxerStreamCorrupt));
    const auto version = stream.ReadValue<uint8_t>();
    // Version 0 stands for an empty list, and no count follows it.
    if (version == 0)
        return;
    for (auto count = stream.ReadValue<int32_t>(); count > 0; --count) {
        const auto stored = stream.ReadValue<TStoredTag>();
        // Numbers beyond the enumeration become dvUnknown.
        const auto type = TPXDicomTagType(std::min<uint8_t>(stored.DataType, dvUnknown));
        TPXDicomTag tag{
            stored.Group, stored.Element, type, stream.ReadBytes(std::max(stored.DataLen, 0)), {}};
        // Fewer bytes than announced mean that the stream has ended. A negative length was read as
        // 0 and passes as an empty value.
        if (tag.DataLen() < stored.DataLen)
            throw EPXException(FormatPXError(pxerRead));
        // Version 1 has no items, version 2 counts them in one byte, and later ones use four
        // bytes.
        int items = version == 1   ? 0
                    : version == 2 ? stream.ReadValue<uint8_t>()
                                   : stream.ReadValue<int32_t>();
        for (; items > 0; --items)
            tag.Children.emplace_back().Load(stream, depth + 1);
        fTags.push_back(std::move(tag));
    }
}

}
