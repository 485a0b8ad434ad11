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

// The number of the chain, below `bucketCount`, that holds a key.
using TPXStrHashFunction = int (*)(const QString& key, int bucketCount);
int ElfHashString(const QString& key, int bucketCount);

// 32 bits for a text. Of each four characters the last two are not looked at, and stored hashes rely on that:
// equal hashes don't mean equal texts.
uint32_t MurmurHashString(const QString& text, uint32_t seed);

enum TPXDictionaryParserLang : uint8_t {
    pxplJSON,
    pxplXML,
    pxplStructure // an indented listing for people; written only
};

// Whether a key is also looked for in the dictionaries inside, lists of dictionaries included. The first one
// found counts, depth first.
enum class TPXKeySearch : uint8_t { Here, Recursive };

// Entries come in the order of their chains, not in that of their insertion; every text form uses this order
// too.
class TPXDictionary {
public:
    // Keys match in any case of the letters a to z unless `caseSensitive`.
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
    // Takes over the entries and the case rule, but keeps its own number of chains.
    void Assign(const TPXDictionary& source);

    // Replaces the value of a key that is there. References to values hold until the next change of the
    // dictionary.
    void Insert(const QString& key, TPXDictionaryValue value);
    // The same, but a key that is there gets a list of its old values and the new one.
    void Append(const QString& key, TPXDictionaryValue value);
    bool Erase(const QString& key);

    // nullptr when there is none.
    const TPXDictionaryValue* Find(const QString& key, TPXKeySearch search = TPXKeySearch::Here) const;
    TPXDictionaryValue* Find(const QString& key, TPXKeySearch search = TPXKeySearch::Here);
    // Raises EPXException for a missing key, as all getters without a default do.
    const TPXDictionaryValue& Get(const QString& key, TPXKeySearch search = TPXKeySearch::Here) const;
    bool HasKey(const QString& key, TPXKeySearch search = TPXKeySearch::Here) const;

    // They convert: numbers from texts and back, and a dictionary counts as its "#text". What can't be
    // converted raises EPXException, except for GetBoolean with a default, which then answers that.
    QString GetString(const QString& key, TPXKeySearch search = TPXKeySearch::Here) const;
    QString GetString(const QString& key, const QString& def, TPXKeySearch search = TPXKeySearch::Here) const;
    int GetInteger(const QString& key, TPXKeySearch search = TPXKeySearch::Here) const;
    int GetInteger(const QString& key, int def, TPXKeySearch search = TPXKeySearch::Here) const;
    double GetDouble(const QString& key, TPXKeySearch search = TPXKeySearch::Here) const;
    double GetDouble(const QString& key, double def, TPXKeySearch search = TPXKeySearch::Here) const;
    bool GetBoolean(const QString& key, TPXKeySearch search = TPXKeySearch::Here) const;
    bool GetBoolean(const QString& key, bool def, TPXKeySearch search = TPXKeySearch::Here) const;
    // Raise for a value of another kind.
    const TPXDictionary& GetDictionary(const QString& key, TPXKeySearch search = TPXKeySearch::Here) const;
    TPXDictionary& GetDictionary(const QString& key, TPXKeySearch search = TPXKeySearch::Here);
    const TPXDictionaryList& GetList(const QString& key, TPXKeySearch search = TPXKeySearch::Here) const;

    QString Dump(TPXDictionaryParserLang language) const;
    // Adds what a JSON or XML text holds; repeated keys and elements become lists. Escapes such as \n and
    // \u00e9 stay as they are written, since stored texts need that. False when the text breaks a rule; what
    // stood before the fault is then in the dictionary.
    bool Parse(const QString& text);

    // Calls `visit(key, value)` for each entry.
    template <typename Visit>
    void ForEach(Visit visit) const;

private:
    struct TChain {
        std::vector<TPXDictionaryEntry> Entries;
        // Of the entries by their hashed keys, once the chain is long: a file can put all its keys in one.
        std::map<QString, size_t> Places;
    };
    // By chain number, only those that hold something: files can make millions of small dictionaries.
    using TChains = std::map<int, TChain>;

    // The number of its entries when the chain doesn't hold the key.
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

    // nullptr when it is of another kind.
    const QString* AsText() const { return std::get_if<QString>(&fValue); }
    const int32_t* AsInteger() const { return std::get_if<int32_t>(&fValue); }
    const double* AsDouble() const { return std::get_if<double>(&fValue); }
    const bool* AsBoolean() const { return std::get_if<bool>(&fValue); }
    const TPXDictionary* AsDictionary() const { return std::get_if<TPXDictionary>(&fValue); }
    TPXDictionary* AsDictionary() { return std::get_if<TPXDictionary>(&fValue); }
    const TPXDictionaryList* AsList() const { return std::get_if<TPXDictionaryList>(&fValue); }
    TPXDictionaryList* AsList() { return std::get_if<TPXDictionaryList>(&fValue); }

    // The conversions of the dictionary's getters.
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
