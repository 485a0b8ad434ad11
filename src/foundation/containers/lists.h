// Lists that describe what a device can do, sets of integers and colours, and two small streams.
#pragma once

#include <algorithm>
#include <bit>
#include <functional>
#include <vector>

#include "foundation/definitions/errors.h"
#include "foundation/definitions/records.h"
#include "platform/events.h"
#include "platform/files/streams.h"
#include "platform/set.h"

namespace pixolan {

enum TPXListChange : uint8_t { pxlItems, pxlRange, pxlCurrentValue };
using TPXListChanges = TSet<TPXListChange, uint8_t>;

// The allowed values of a setting, as a list or as a range, and its current value. `Changed` says which of
// these were given.
template <typename T>
class TPXNumberList : public TEventSource {
public:
    // Called before the current value is read, and after it has changed. Both handlers may be empty.
    using TCurrentValueEvent = std::function<void(TPXNumberList& sender, T& value)>;

    TPXNumberList() = default;
    TPXNumberList(TCurrentValueEvent onGet, TCurrentValueEvent onSet)
        : fOnGetCurrentValue(std::move(onGet)), fOnSetCurrentValue(std::move(onSet)) {}

    int Count() const { return int(fItems.size()); }
    void SetCount(int count);
    // Raises EPXException for an index outside the list.
    T Item(int index) const { return fItems[Checked(index)]; }
    void SetItem(int index, T value);
    const std::vector<T>& Items() const { return fItems; }
    // Returns the index of the new item.
    int Add(T value);
    // Adds the item at the end when the list is shorter than `index`.
    void Insert(int index, T value);
    // Does nothing when there is no such item.
    void Delete(int index);
    void Clear();
    void ExchangeItems(int index1, int index2);
    void Sort() { std::sort(fItems.begin(), fItems.end()); }
    // Returns the index of the first item with exactly the bytes of `value` (-0.0 is not 0.0), or -1.
    int IndexOf(T value) const;
    // Copies everything but the events.
    void Assign(const TPXNumberList& source);

    T RangeMin() const { return fRangeMin; }
    void SetRangeMin(T value) { SetRangePart(fRangeMin, value); }
    T RangeMax() const { return fRangeMax; }
    void SetRangeMax(T value) { SetRangePart(fRangeMax, value); }
    T RangeStep() const { return fRangeStep; }
    void SetRangeStep(T value) { SetRangePart(fRangeStep, value); }
    T CurrentValue();
    void SetCurrentValue(T value);

    TPXListChanges Changed() const { return fChanged; }
    void SetChanged(TPXListChanges changed) { fChanged = changed; }

    // Returns a text for people: "2.5 (0 - 10, Step: 0.5)", "4 (1, 2, 4)" or one of the two parts alone.
    QString AsString();

private:
    size_t Checked(int index) const;
    void SetRangePart(T& part, T value);

    TCurrentValueEvent fOnGetCurrentValue;
    TCurrentValueEvent fOnSetCurrentValue;
    std::vector<T> fItems;
    TPXListChanges fChanged;
    T fRangeMin = 0;
    T fRangeMax = 0;
    T fRangeStep = 0;
    T fCurrentValue = 0;
};

extern template class TPXNumberList<int32_t>;
extern template class TPXNumberList<double>;
using TPXIntegerList = TPXNumberList<int32_t>;
using TPXDoubleList = TPXNumberList<double>;

// Maps integers to values. The order of iteration is fixed, since palettes are made in it: by |key mod
// (buckets - 1)|, and within a bucket the latest first.
class TPXIntegerMap {
public:
    static constexpr int UsualBucketCount = 262144;
    explicit TPXIntegerMap(int bucketCount = UsualBucketCount);

    int KeysCount() const { return int(fItems.size()); }
    void Clear();

    struct TInserted {
        int32_t& Value; // valid until the next Insert; 0 for a new key
        bool IsNew;
    };
    TInserted Insert(int32_t key);
    bool KeyExists(int32_t key) const { return Find(key) >= 0; }
    // Returns nullptr when the key is absent.
    const int32_t* Value(int32_t key) const;

    // for (bool more = map.IterateBegin(); more; more = map.IterateNext())
    bool IterateBegin();
    bool IterateNext();
    int32_t IterateGetKey() const { return fItems[size_t(fCurrent)].Key; }
    int32_t IterateGetValue() const { return fItems[size_t(fCurrent)].Value; }

private:
    struct TItem {
        int32_t Key;
        int32_t Value;
        int32_t Next;
    };
    size_t BucketOf(int32_t key) const;
    int32_t Find(int32_t key) const;

    std::vector<int32_t> fBuckets; // the index of each chain's first item, -1 for none
    std::vector<TItem> fItems;
    size_t fCurrentBucket = 0;
    int32_t fCurrent = -1;
};

// Maps colours to values, in the order of TPXIntegerMap.
class TPXRGBMap : private TPXIntegerMap {
public:
    using TPXIntegerMap::Clear;
    using TPXIntegerMap::IterateBegin;
    using TPXIntegerMap::IterateGetValue;
    using TPXIntegerMap::IterateNext;
    using TPXIntegerMap::KeysCount;
    using TPXIntegerMap::TPXIntegerMap;

    // Returns true when the colour is new.
    bool Insert(TRGB key) { return TPXIntegerMap::Insert(ToKey(key)).IsNew; }
    // Sets the value of a new or an existing colour.
    bool Insert(TRGB key, int32_t value) {
        TInserted inserted = TPXIntegerMap::Insert(ToKey(key));
        inserted.Value = value;
        return inserted.IsNew;
    }
    bool KeyExists(TRGB key) const { return TPXIntegerMap::KeyExists(ToKey(key)); }
    const int32_t* Value(TRGB key) const { return TPXIntegerMap::Value(ToKey(key)); }
    TRGB IterateGetKey() const {
        int32_t key = TPXIntegerMap::IterateGetKey();
        return {uint8_t(key), uint8_t(key >> 8), uint8_t(key >> 16)};
    }

private:
    static int32_t ToKey(TRGB color) { return color.b | color.g << 8 | color.r << 16; }
};

// Discards all data and only counts it, to find out how much a writer would write.
class TNullStream : public TStream {
public:
    int64_t Read(void* buffer, int64_t count) override;
    int64_t Write(const void* buffer, int64_t count) override;
    int64_t Position() const override { return fPosition; }
    void SetPosition(int64_t position) override;
    int64_t Size() const override { return fSize; }
    // With soEnd the offset counts backwards, whatever its sign.
    int64_t Seek(int64_t offset, TSeekOrigin origin) override;

private:
    int64_t fPosition = 0;
    int64_t fSize = 0;
};

// Reads memory that the caller owns and keeps alive. Write does nothing and returns 0.
class TPXMemStream : public TStream {
public:
    TPXMemStream(const void* memory, int64_t size)
        : fMemory(static_cast<const uint8_t*>(memory)), fSize(size) {}

    int64_t Read(void* buffer, int64_t count) override;
    int64_t Write(const void*, int64_t) override { return 0; }
    int64_t Position() const override { return fPosition; }
    void SetPosition(int64_t position) override;
    int64_t Size() const override { return fSize; }
    void SetSize(int64_t) override {}
    const uint8_t* Memory() const { return fMemory; }

private:
    const uint8_t* fMemory;
    int64_t fSize;
    int64_t fPosition = 0;
};

// A growable byte buffer whose memory can be passed to C-like code.
class TPXByteArray {
public:
    uint8_t* Data() { return fBytes.data(); }
    const uint8_t* Data() const { return fBytes.data(); }
    int64_t Size() const { return int64_t(fBytes.size()); }
    void SetSize(int64_t size) { fBytes.resize(size_t(size)); }
    void Clear() { fBytes = {}; }
    void AddByte(uint8_t value) { fBytes.push_back(value); }
    // Returns the number of bytes that were read: `count` or fewer.
    int64_t AppendFromStream(TStream& stream, int64_t count);

private:
    std::vector<uint8_t> fBytes;
};

}
