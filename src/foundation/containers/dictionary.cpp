/*
 * Stores entries in numbered chains and converts their values on request. A key is first brought
 * to its hashed form, which picks the chain and is then compared within it, so Insert, Erase and
 * Find must all use the same case rule and hash function. Short chains are scanned, long ones are
 * looked up through an index that has to follow each change of the entries. Recursive searches go
 * from Find through FindInside into the Find of nested dictionaries, and the conversions of values
 * use such a search to read a dictionary as a plain value.
 */
#include "foundation/containers/dictionary.h"

#include <algorithm>
#include <cmath>

#include "foundation/definitions/errors.h"
#include "foundation/text/numbers.h"

namespace pixolan {

namespace {

const QString Text = QStringLiteral("#text");
// From this number of entries on, a chain has an index.
constexpr size_t LongChain = 8;

// Returns `wanted` or the next suitable number above it. Numbers with odd factors would leave chains unused.
int ChainCount(int wanted) {
    // Tries odd divisors up to the square root. The factor 2 isn't tested, so 64 passes as it is.
    auto hasOddFactor = [](int number) {
        for (int64_t f = 3; f * f <= number; f += 2)
            if (number % f == 0)
                return true;
        return false;
    };
    // Zero and negative wishes become one chain, as the hash functions divide by the count. The
    // upper limit leaves room for counting up within an int.
    wanted = std::clamp(wanted, 1, 1 << 30);
    if (!hasOddFactor(wanted))
        return wanted;
    // Moves to the next odd number, so that steps of two suffice: 99 and 100 both lead to 101.
    wanted += wanted % 2 + 1;
    while (hasOddFactor(wanted))
        wanted += 2;
    return wanted;
}

// Returns the first value under the key in the dictionaries inside `value`, or nullptr.
const TPXDictionaryValue* FindInside(const TPXDictionaryValue& value, const QString& key) {
    // Calls back into Find, which comes here again for deeper levels. Within a list, only items
    // that are dictionaries themselves are searched.
    if (const TPXDictionary* dictionary = value.AsDictionary())
        return dictionary->Find(key, TPXKeySearch::Recursive);
    if (const TPXDictionaryList* list = value.AsList())
        for (const TPXDictionaryValue& item : *list)
            if (const TPXDictionary* dictionary = item.AsDictionary())
                if (const TPXDictionaryValue* found = dictionary->Find(key, TPXKeySearch::Recursive))
                    return found;
    return nullptr;
}

}

int ElfHashString(const QString& key, int bucketCount) {
    uint32_t h = 0;
    for (const QChar c : key) {
        h = (h << 4) + c.unicode();
        // The top four bits are folded back into the lower ones and cleared, so `h` stays below
        // 2^28 after each character. "AB" gives 0x41, then 0x452 = 1106, and so chain 76 of 103.
        const uint32_t top = h & 0xF0000000;
        h = (h ^ (top >> 24)) & ~top;
    }
    return int(h % uint32_t(bucketCount));
}

uint32_t MurmurHashString(const QString& text, uint32_t seed) {
    constexpr uint32_t m = 0x5BD1E995;
    const char16_t* unit = reinterpret_cast<const char16_t*>(text.utf16());
    qsizetype left = text.size();
    uint32_t h = seed ^ uint32_t(left);
    for (; left >= 4; left -= 4, unit += 4) {
        uint32_t k = (unit[0] | uint32_t(unit[1]) << 16) * m;
        k = (k ^ (k >> 24)) * m;
        h = (h * m) ^ k;
    }
    // The one to three characters left over are combined without a break between the cases: three
    // left take all three steps. They are whole 16-bit units moved by 8 bits each, so they can
    // overlap. Stored hashes depend on this exact arithmetic.
    if (left == 3)
        h ^= uint32_t(unit[2]) << 16;
    if (left >= 2)
        h ^= uint32_t(unit[1]) << 8;
    if (left >= 1)
        h = (h ^ unit[0]) * m;
    h = (h ^ (h >> 13)) * m;
    return h ^ (h >> 15);
}

// Allocates no chains; the first Insert does. The default of 103 already has no odd factor, so the
// search for a number is skipped for it.
TPXDictionary::TPXDictionary(int buckets, bool caseSensitive, TPXStrHashFunction hashFunction)
    : fHashFunction(hashFunction), fBucketCount(buckets == 103 ? 103 : ChainCount(buckets)),
      fCaseSensitive(caseSensitive) {}

TPXDictionary::TPXDictionary(const TPXDictionary& other)
    : fChains(other.fChains ? std::make_unique<TChains>(*other.fChains) : nullptr),
      fHashFunction(other.fHashFunction), fBucketCount(other.fBucketCount), fCount(other.fCount),
      fCaseSensitive(other.fCaseSensitive) {}

// The count of `other` is set to 0 along with the loss of its chains, so it is a consistent empty
// dictionary afterwards.
TPXDictionary::TPXDictionary(TPXDictionary&& other) noexcept
    : fChains(std::move(other.fChains)), fHashFunction(other.fHashFunction), fBucketCount(other.fBucketCount),
      fCount(std::exchange(other.fCount, 0)), fCaseSensitive(other.fCaseSensitive) {}

TPXDictionary& TPXDictionary::operator=(const TPXDictionary& other) {
    // The copy is complete before anything here changes. This makes it possible to assign a
    // dictionary to itself or one nested in it, and a failed copy leaves the old entries in place.
    return *this = TPXDictionary(other);
}

TPXDictionary& TPXDictionary::operator=(TPXDictionary&& other) noexcept {
    // The old entries are deleted last, because `other` may be one of them.
    const std::unique_ptr<TChains> old = std::move(fChains);
    fChains = std::move(other.fChains);
    fHashFunction = other.fHashFunction;
    fBucketCount = other.fBucketCount;
    fCount = std::exchange(other.fCount, 0);
    fCaseSensitive = other.fCaseSensitive;
    return *this;
}

TPXDictionary::~TPXDictionary() = default;

void TPXDictionary::Clear() {
    fChains.reset();
    fCount = 0;
}

void TPXDictionary::Assign(const TPXDictionary& source) {
    // `source` may be this dictionary or lie inside it, and would then be lost in Clear.
    const TPXDictionary copy = source;
    Clear();
    if (copy.IsEmpty())
        return;
    // Has to precede the insertions, because the case rule decides the chain of each key. Insert
    // then distributes the entries by the chain count and hash function of this dictionary, which
    // may differ from those of the source.
    fCaseSensitive = copy.fCaseSensitive;
    copy.ForEach([this](const QString& key, const TPXDictionaryValue& value) { Insert(key, value); });
}

// Returns the form that all matching keys have in common.
QString TPXDictionary::HashedKey(const QString& key) const {
    if (fCaseSensitive)
        return key;
    QString upper = key;
    for (QChar& c : upper)
        if (c >= 'a' && c <= 'z')
            c = QChar(c.unicode() - 32);
    return upper;
}

// Expects a key that has been through HashedKey. An index, if there is one, covers the whole
// chain, so a key missing from it is missing from the chain. Otherwise the entries are scanned;
// comparing lengths first avoids converting most keys, and HashedKey never changes a length.
size_t TPXDictionary::PlaceIn(const TChain& chain, const QString& hashedKey) const {
    if (!chain.Places.empty()) {
        const auto found = chain.Places.find(hashedKey);
        return found == chain.Places.end() ? chain.Entries.size() : found->second;
    }
    const auto found = std::ranges::find_if(chain.Entries, [&](const TPXDictionaryEntry& entry) {
        return entry.Key.size() == hashedKey.size() && HashedKey(entry.Key) == hashedKey;
    });
    return size_t(found - chain.Entries.begin());
}

void TPXDictionary::IndexNewEntries(TChain& chain) const {
    // The keys in a chain are distinct, so the size of the index is also the place of the first
    // entry not yet in it. The eighth entry causes all eight to be indexed, and each later one
    // just itself.
    if (chain.Entries.size() >= LongChain)
        for (size_t place = chain.Places.size(); place < chain.Entries.size(); ++place)
            chain.Places.emplace(HashedKey(chain.Entries[place].Key), place);
}

void TPXDictionary::Insert(const QString& key, TPXDictionaryValue value) {
    // A replaced value keeps its place and the spelling under which its key was first inserted.
    if (TPXDictionaryValue* present = Find(key)) {
        *present = std::move(value);
        return;
    }
    if (!fChains)
        fChains = std::make_unique<TChains>();
    // Creates the chain if its number isn't in use yet.
    TChain& chain = (*fChains)[fHashFunction(HashedKey(key), fBucketCount)];
    chain.Entries.push_back({key, std::move(value)});
    IndexNewEntries(chain);
    ++fCount;
}

// Appending 1, 2 and 3 under one key gives 1, then [1, 2], then [1, 2, 3]. The count of entries
// grows only with the first. A value that was inserted as a list is extended in the same way.
void TPXDictionary::Append(const QString& key, TPXDictionaryValue value) {
    TPXDictionaryValue* present = Find(key);
    if (!present) {
        Insert(key, std::move(value));
    } else if (TPXDictionaryList* list = present->AsList()) {
        list->push_back(std::move(value));
    } else {
        TPXDictionaryList both;
        // The old value is moved out before the list takes its place in the same entry.
        both.push_back(std::move(*present));
        both.push_back(std::move(value));
        *present = std::move(both);
    }
}

bool TPXDictionary::Erase(const QString& key) {
    if (!fChains)
        return false;
    const QString hashed = HashedKey(key);
    const auto found = fChains->find(fHashFunction(hashed, fBucketCount));
    if (found == fChains->end())
        return false;
    TChain& chain = found->second;
    const size_t place = PlaceIn(chain, hashed);
    if (place == chain.Entries.size())
        return false;
    chain.Entries.erase(chain.Entries.begin() + ptrdiff_t(place));
    chain.Places.erase(hashed);
    // The entries behind the erased one have moved up by one, so their places must follow. The
    // comparison counts as 1 for them and 0 for the others.
    for (auto& [other, otherPlace] : chain.Places)
        otherPlace -= otherPlace > place;
    // Without the index PlaceIn scans again. When the chain grows back to eight entries,
    // IndexNewEntries starts from an empty index.
    if (chain.Entries.size() < LongChain)
        chain.Places.clear();
    // The map holds no chains without entries, so this has to go last: `chain` is a reference into
    // the erased element.
    if (chain.Entries.empty())
        fChains->erase(found);
    --fCount;
    return true;
}

const TPXDictionaryValue* TPXDictionary::Find(const QString& key, TPXKeySearch search) const {
    if (!fChains)
        return nullptr;
    const QString hashed = HashedKey(key);
    if (const auto chain = fChains->find(fHashFunction(hashed, fBucketCount)); chain != fChains->end())
        if (const size_t place = PlaceIn(chain->second, hashed); place < chain->second.Entries.size())
            return &chain->second.Entries[place].Value;
    // All entries at this level take precedence over nested ones. The key is passed on in its
    // original form, since a nested dictionary applies its own case rule and chain count.
    if (search == TPXKeySearch::Recursive)
        for (const auto& [number, chain] : *fChains)
            for (const TPXDictionaryEntry& entry : chain.Entries)
                if (const TPXDictionaryValue* found = FindInside(entry.Value, key))
                    return found;
    return nullptr;
}

TPXDictionaryValue* TPXDictionary::Find(const QString& key, TPXKeySearch search) {
    // Dropping const is allowed because this overload is called on a dictionary that may be
    // changed.
    return const_cast<TPXDictionaryValue*>(std::as_const(*this).Find(key, search));
}

const TPXDictionaryValue& TPXDictionary::Get(const QString& key, TPXKeySearch search) const {
    if (const TPXDictionaryValue* found = Find(key, search))
        return *found;
    throw EPXException(QStringLiteral("Key \"%1\" not found").arg(key));
}

bool TPXDictionary::HasKey(const QString& key, TPXKeySearch search) const {
    return Find(key, search) != nullptr;
}

QString TPXDictionary::GetString(const QString& key, TPXKeySearch search) const {
    return Get(key, search).ToText();
}

QString TPXDictionary::GetString(const QString& key, const QString& def, TPXKeySearch search) const {
    const TPXDictionaryValue* found = Find(key, search);
    return found ? found->ToText() : def;
}

int TPXDictionary::GetInteger(const QString& key, TPXKeySearch search) const {
    return Get(key, search).ToInteger();
}

int TPXDictionary::GetInteger(const QString& key, int def, TPXKeySearch search) const {
    const TPXDictionaryValue* found = Find(key, search);
    return found ? found->ToInteger() : def;
}

double TPXDictionary::GetDouble(const QString& key, TPXKeySearch search) const {
    return Get(key, search).ToDouble();
}

double TPXDictionary::GetDouble(const QString& key, double def, TPXKeySearch search) const {
    const TPXDictionaryValue* found = Find(key, search);
    return found ? found->ToDouble() : def;
}

bool TPXDictionary::GetBoolean(const QString& key, TPXKeySearch search) const {
    return Get(key, search).ToBoolean();
}

bool TPXDictionary::GetBoolean(const QString& key, bool def, TPXKeySearch search) const {
    // Catches failed conversions as well as missing keys. The other getters with a default use it
    // for a missing key only and let conversion errors through.
    try {
        return GetBoolean(key, search);
    } catch (const EPXException&) {
        return def;
    }
}

const TPXDictionary& TPXDictionary::GetDictionary(const QString& key, TPXKeySearch search) const {
    if (const TPXDictionary* dictionary = Get(key, search).AsDictionary())
        return *dictionary;
    throw EPXException(QStringLiteral("Value is no dictionary"));
}

TPXDictionary& TPXDictionary::GetDictionary(const QString& key, TPXKeySearch search) {
    return const_cast<TPXDictionary&>(std::as_const(*this).GetDictionary(key, search));
}

const TPXDictionaryList& TPXDictionary::GetList(const QString& key, TPXKeySearch search) const {
    if (const TPXDictionaryList* list = Get(key, search).AsList())
        return *list;
    throw EPXException(QStringLiteral("Value is no list"));
}

QString TPXDictionaryValue::ToText() const {
    if (const QString* text = AsText())
        return *text;
    if (const int32_t* number = AsInteger())
        return QString::number(*number);
    if (const double* number = AsDouble())
        return FloatToStrDot(*number);
    if (const bool* truth = AsBoolean())
        return BoolToText(*truth, false);
    // Finds "#text" at any depth. Without one, the error is that of a missing key.
    if (const TPXDictionary* dictionary = AsDictionary())
        return dictionary->GetString(Text, TPXKeySearch::Recursive);
    throw EPXException(QStringLiteral("Value not text"));
}

int TPXDictionaryValue::ToInteger() const {
    if (const int32_t* number = AsInteger())
        return *number;
    // The fraction is cut off towards zero first, so -2.7 is passed on as -2.
    if (const double* number = AsDouble())
        return RoundCoordinate(std::trunc(*number));
    if (const QString* text = AsText()) {
        bool ok = false;
        // Blanks around the number are accepted, but "1.5" or a number beyond 32 bits isn't and
        // raises the exception below.
        const int number = text->trimmed().toInt(&ok);
        if (ok)
            return number;
        throw EPXException(QStringLiteral("'%1' is not a valid integer value").arg(*text));
    }
    if (const TPXDictionary* dictionary = AsDictionary())
        return dictionary->GetInteger(Text, TPXKeySearch::Recursive);
    throw EPXException(QStringLiteral("Value not integer"));
}

double TPXDictionaryValue::ToDouble() const {
    if (const double* number = AsDouble())
        return *number;
    if (const int32_t* number = AsInteger())
        return *number;
    if (const QString* text = AsText())
        return StrToFloatAnySepDef(*text, 0);
    if (const TPXDictionary* dictionary = AsDictionary())
        return dictionary->GetDouble(Text, TPXKeySearch::Recursive);
    throw EPXException(QStringLiteral("Value not float"));
}

// Numbers other than zero count as true. Only lists have no conversion at all.
bool TPXDictionaryValue::ToBoolean() const {
    if (const bool* truth = AsBoolean())
        return *truth;
    if (const QString* text = AsText())
        return TextToBoolDef(*text, false);
    if (const int32_t* number = AsInteger())
        return *number != 0;
    if (const double* number = AsDouble())
        return *number != 0;
    if (const TPXDictionary* dictionary = AsDictionary())
        return dictionary->GetBoolean(Text, TPXKeySearch::Recursive);
    throw EPXException(QStringLiteral("Value not boolean"));
}

}
