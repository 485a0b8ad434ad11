// A dictionary of typed values that nests, and its text forms.
#pragma once

#include <concepts>
#include <cstdint>
#include <map>
#include <memory>
#include <variant>
#include <vector>

#include <QString>

namespace pixolan {

class TPXDictionaryValue;
struct TPXDictionaryEntry;
using TPXDictionaryList = std::vector<TPXDictionaryValue>;

// Returns the number of the chain that holds a key, below `bucketCount`.
using TPXStrHashFunction = int (*)(const QString& key, int bucketCount);
int ElfHashString(const QString& key, int bucketCount);

// Returns a 32-bit hash of a text. It ignores the last two of each four characters, and stored hashes rely on
// that: equal hashes don't mean equal texts.
uint32_t MurmurHashString(const QString& text, uint32_t seed);

enum TPXDictionaryParserLang : uint8_t {
    pxplJSON,
    pxplXML,
    pxplStructure // an indented listing for people; written only
};

// Whether a key is also searched for in nested dictionaries, including those in lists. The search goes depth
// first and ends at the first match.
enum class TPXKeySearch : uint8_t { Here, Recursive };

// Entries are kept in the order of their chains, not of insertion. Every text form uses this order too.
class TPXDictionary {
public:
    // Unless `caseSensitive`, keys match without regard to the case of the letters a to z.
    explicit TPXDictionary(int buckets = 103, bool caseSensitive = false,
                           TPXStrHashFunction hashFunction = ElfHashString);
    TPXDictionary(const TPXDictionary& other);
    TPXDictionary(TPXDictionary&& other) noexcept;
    TPXDictionary& operator=(const TPXDictionary& other);
    TPXDictionary& operator=(TPXDictionary&& other) noexcept;
    ~TPXDictionary();

    int Count() const { return fCount; }
    bool IsEmpty() const { return fCount == 0; }
    void Clear();
    // Copies the entries and the case rule of `source`, but keeps the number of chains.
    void Assign(const TPXDictionary& source);

    // Adds an entry, or replaces the value of an existing key. References to values are valid until the next
    // change of the dictionary.
    void Insert(const QString& key, TPXDictionaryValue value);
    // Adds an entry. The value of an existing key becomes a list of its old values and the new one.
    void Append(const QString& key, TPXDictionaryValue value);
    bool Erase(const QString& key);

    // Returns nullptr when the key is missing.
    const TPXDictionaryValue* Find(const QString& key, TPXKeySearch search = TPXKeySearch::Here) const;
    TPXDictionaryValue* Find(const QString& key, TPXKeySearch search = TPXKeySearch::Here);
    // Raises EPXException for a missing key, as do all getters without a default.
    const TPXDictionaryValue& Get(const QString& key, TPXKeySearch search = TPXKeySearch::Here) const;
    bool HasKey(const QString& key, TPXKeySearch search = TPXKeySearch::Here) const;

    // These convert: numbers from texts and back, and a dictionary counts as its "#text". Raise EPXException
    // for a value of another kind, and GetInteger also for a text that is no integer; other unreadable texts
    // count as 0 or false. GetBoolean with a default never raises, but returns the default.
    QString GetString(const QString& key, TPXKeySearch search = TPXKeySearch::Here) const;
    QString GetString(const QString& key, const QString& def, TPXKeySearch search = TPXKeySearch::Here) const;
    int GetInteger(const QString& key, TPXKeySearch search = TPXKeySearch::Here) const;
    int GetInteger(const QString& key, int def, TPXKeySearch search = TPXKeySearch::Here) const;
    double GetDouble(const QString& key, TPXKeySearch search = TPXKeySearch::Here) const;
    double GetDouble(const QString& key, double def, TPXKeySearch search = TPXKeySearch::Here) const;
    bool GetBoolean(const QString& key, TPXKeySearch search = TPXKeySearch::Here) const;
    bool GetBoolean(const QString& key, bool def, TPXKeySearch search = TPXKeySearch::Here) const;
    // Raise EPXException for a value of another kind.
    const TPXDictionary& GetDictionary(const QString& key, TPXKeySearch search = TPXKeySearch::Here) const;
    TPXDictionary& GetDictionary(const QString& key, TPXKeySearch search = TPXKeySearch::Here);
    const TPXDictionaryList& GetList(const QString& key, TPXKeySearch search = TPXKeySearch::Here) const;

    QString Dump(TPXDictionaryParserLang language) const;
    // Adds the contents of a JSON or XML text; repeated keys and elements become lists. Escapes such as \n
    // and \u00e9 stay as they are written, since stored texts need that. Returns false at a syntax error;
    // what was read before it is then in the dictionary.
    bool Parse(const QString& text);

    // Calls `visit(key, value)` for each entry.
    template <typename Visit>
    void ForEach(Visit visit) const;

private:
    struct TChain {
        std::vector<TPXDictionaryEntry> Entries;
        // Finds entries by their hashed keys. Filled only for long chains, as a file can put all its keys in
        // one chain.
        std::map<QString, size_t> Places;
    };
    // Only chains that hold something, by their number: files can make millions of small dictionaries.
    using TChains = std::map<int, TChain>;

    // Returns the number of entries when the chain doesn't hold the key.
    size_t PlaceIn(const TChain& chain, const QString& hashedKey) const;
    void IndexNewEntries(TChain& chain) const;
    QString HashedKey(const QString& key) const;

    std::unique_ptr<TChains> fChains; // null while empty
    TPXStrHashFunction fHashFunction;
    int fBucketCount;
    int fCount = 0;
    bool fCaseSensitive;
};

// A text, a number, a truth value, a dictionary or a list. Copies are deep.
class TPXDictionaryValue {
public:
    TPXDictionaryValue(const QString& text) : fValue(text) {}
    TPXDictionaryValue(const char* utf8) : fValue(QString::fromUtf8(utf8)) {}
    TPXDictionaryValue(int number) : fValue(int32_t(number)) {}
    TPXDictionaryValue(double number) : fValue(number) {}
    TPXDictionaryValue(std::same_as<bool> auto truth) : fValue(truth) {}
    TPXDictionaryValue(TPXDictionary dictionary) : fValue(std::move(dictionary)) {}
    TPXDictionaryValue(TPXDictionaryList list) : fValue(std::move(list)) {}

    // Return nullptr when the value is of another kind.
    const QString* AsText() const { return std::get_if<QString>(&fValue); }
    const int32_t* AsInteger() const { return std::get_if<int32_t>(&fValue); }
    const double* AsDouble() const { return std::get_if<double>(&fValue); }
    const bool* AsBoolean() const { return std::get_if<bool>(&fValue); }
    const TPXDictionary* AsDictionary() const { return std::get_if<TPXDictionary>(&fValue); }
    TPXDictionary* AsDictionary() { return std::get_if<TPXDictionary>(&fValue); }
    const TPXDictionaryList* AsList() const { return std::get_if<TPXDictionaryList>(&fValue); }
    TPXDictionaryList* AsList() { return std::get_if<TPXDictionaryList>(&fValue); }

    // These convert like the getters of the dictionary.
    QString ToText() const;
    int ToInteger() const;
    double ToDouble() const;
    bool ToBoolean() const;

private:
    std::variant<QString, int32_t, double, bool, TPXDictionary, TPXDictionaryList> fValue;
};

struct TPXDictionaryEntry {
    QString Key;
    TPXDictionaryValue Value;
};

template <typename Visit>
void TPXDictionary::ForEach(Visit visit) const {
    if (fChains)
        for (const auto& [number, chain] : *fChains)
            for (const TPXDictionaryEntry& entry : chain.Entries)
                visit(entry.Key, entry.Value);
}

}
