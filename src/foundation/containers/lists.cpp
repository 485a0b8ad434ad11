/*
 * Keeps number lists, an integer map and two streams, and appends stream data to a byte array. In
 * a number list, edits such as Add and SetRangeMin mark in fChanged which parts were given, and
 * AsString later chooses by these marks what to print. The map stores its items in one vector and
 * links them by index into chains that start in a bucket table; lookup, insertion and iteration
 * all follow these links. An iteration has its state in the map itself, so one map can serve one
 * loop at a time.
 */
#include "foundation/containers/lists.h"

#include <cstring>

#include "foundation/text/numbers.h"
#include "platform/text/text.h"

namespace pixolan {

template <typename T>
size_t TPXNumberList<T>::Checked(int index) const {
    if (index < 0 || index >= Count())
        throw EPXException(FormatPXError(pxerIndexOutOfBounds, index));
    return size_t(index);
}

template <typename T>
void TPXNumberList<T>::SetCount(int count) {
    // A negative count empties the list; cast to size_t directly, it would ask for a huge size.
    // Added items are 0.
    fItems.resize(size_t(std::max(count, 0)));
    fChanged.Include(pxlItems);
}

template <typename T>
void TPXNumberList<T>::SetItem(int index, T value) {
    fItems[Checked(index)] = value;
    fChanged.Include(pxlItems);
}

template <typename T>
int TPXNumberList<T>::Add(T value) {
    fItems.push_back(value);
    fChanged.Include(pxlItems);
    return Count() - 1;
}

template <typename T>
void TPXNumberList<T>::Insert(int index, T value) {
    // In a list of 3 items, index 9 becomes 3, which is the end, and -1 becomes 0.
    fItems.insert(fItems.begin() + std::clamp(index, 0, Count()), value);
    fChanged.Include(pxlItems);
}

template <typename T>
void TPXNumberList<T>::Delete(int index) {
    if (index < 0 || index >= Count())
        return;
    fItems.erase(fItems.begin() + index);
    fChanged.Include(pxlItems);
}

template <typename T>
void TPXNumberList<T>::Clear() {
    fItems.clear();
    fChanged = {};
    fRangeMin = fRangeMax = fRangeStep = fCurrentValue = 0;
}

template <typename T>
void TPXNumberList<T>::ExchangeItems(int index1, int index2) {
    std::swap(fItems[Checked(index1)], fItems[Checked(index2)]);
}

template <typename T>
int TPXNumberList<T>::IndexOf(T value) const {
    for (size_t i = 0; i < fItems.size(); ++i)
        if (memcmp(&fItems[i], &value, sizeof value) == 0)
            return int(i);
    return -1;
}

template <typename T>
void TPXNumberList<T>::Assign(const TPXNumberList& source) {
    // The fields are copied directly, not through the setters, so the marks match the source
    // exactly and no event is fired.
    fItems = source.fItems;
    fChanged = source.fChanged;
    fRangeMin = source.fRangeMin;
    fRangeMax = source.fRangeMax;
    fRangeStep = source.fRangeStep;
    fCurrentValue = source.fCurrentValue;
}

template <typename T>
void TPXNumberList<T>::SetRangePart(T& part, T value) {
    // Marks the range even if the value stays the same, so a range from 0 to 0 can count as given.
    part = value;
    fChanged.Include(pxlRange);
}

template <typename T>
T TPXNumberList<T>::CurrentValue() {
    Fire(fOnGetCurrentValue, *this, fCurrentValue);
    return fCurrentValue;
}

template <typename T>
void TPXNumberList<T>::SetCurrentValue(T value) {
    // Stops a handler that sets the same value again from calling itself without end.
    if (value == fCurrentValue)
        return;
    fCurrentValue = value;
    fChanged.Include(pxlCurrentValue);
    Fire(fOnSetCurrentValue, *this, fCurrentValue);
}

static QString NumberText(int32_t value) {
    return QString::number(value);
}

static QString NumberText(double value) {
    return FormatFloatPlaces(value, 2, true);
}

template <typename T>
QString TPXNumberList<T>::AsString() {
    QString current = fChanged.Has(pxlCurrentValue) ? NumberText(CurrentValue()) : QString();
    QString range;
    if (fChanged.Has(pxlRange)) {
        range = NumberText(fRangeMin) + " - " + NumberText(fRangeMax);
        if (fRangeStep != 1)
            range += ", Step: " + NumberText(fRangeStep);
    } else if (Count() > 1 || current.isEmpty()) {
        // Reached when no range was given. A single item is left out beside a current value: 4
        // with the one item 4 gives "4", not "4 (4)".
        for (T item : fItems)
            range += (range.isEmpty() ? "" : ", ") + NumberText(item);
    }
    return current.isEmpty() || range.isEmpty() ? current + range : current + " (" + range + ")";
}

// The methods are defined in this file, so a list of another type would not link without a line
// here.
template class TPXNumberList<int32_t>;
template class TPXNumberList<double>;

// At least 2 buckets, since BucketOf divides by the bucket count minus 1.
TPXIntegerMap::TPXIntegerMap(int bucketCount) : fBuckets(size_t(std::max(bucketCount, 2)), -1) {}

size_t TPXIntegerMap::BucketOf(int32_t key) const {
    // The remainder is taken before abs, which therefore can't overflow, even for the smallest
    // key. With 4 buckets, key -7 gives -1 and then bucket 1.
    return size_t(std::abs(key % int32_t(fBuckets.size() - 1)));
}

int32_t TPXIntegerMap::Find(int32_t key) const {
    int32_t at = fBuckets[BucketOf(key)];
    while (at >= 0 && fItems[size_t(at)].Key != key)
        at = fItems[size_t(at)].Next;
    return at;
}

const int32_t* TPXIntegerMap::Value(int32_t key) const {
    int32_t at = Find(key);
    return at < 0 ? nullptr : &fItems[size_t(at)].Value;
}

TPXIntegerMap::TInserted TPXIntegerMap::Insert(int32_t key) {
    if (int32_t at = Find(key); at >= 0)
        return {fItems[size_t(at)].Value, false};
    // This reference stays valid during push_back, because only fItems grows. The new item points
    // to the former first one and takes its place.
    int32_t& first = fBuckets[BucketOf(key)];
    fItems.push_back({key, 0, first});
    first = int32_t(fItems.size()) - 1;
    return {fItems.back().Value, true};
}

void TPXIntegerMap::Clear() {
    std::fill(fBuckets.begin(), fBuckets.end(), -1);
    fItems.clear();
}

bool TPXIntegerMap::IterateBegin() {
    fCurrentBucket = 0;
    fCurrent = fBuckets[0];
    return fCurrent >= 0 || IterateNext();
}

bool TPXIntegerMap::IterateNext() {
    if (fCurrent >= 0)
        fCurrent = fItems[size_t(fCurrent)].Next;
    while (fCurrent < 0 && fCurrentBucket + 1 < fBuckets.size())
        fCurrent = fBuckets[++fCurrentBucket];
    return fCurrent >= 0;
}

int64_t TNullStream::Read(void*, int64_t count) {
    // Reading counts like writing: the position moves, the size grows with it, and the buffer is
    // not touched.
    SetPosition(fPosition + std::max<int64_t>(count, 0));
    return count;
}

int64_t TNullStream::Write(const void*, int64_t count) {
    return Read(nullptr, count);
}

void TNullStream::SetPosition(int64_t position) {
    fPosition = position;
    fSize = std::max(fSize, fPosition);
}

int64_t TNullStream::Seek(int64_t offset, TSeekOrigin origin) {
    if (origin == soEnd)
        fPosition = fSize - std::abs(offset);
    else
        SetPosition(origin == soBeginning ? offset : fPosition + offset);
    return fPosition;
}

int64_t TPXMemStream::Read(void* buffer, int64_t count) {
    // With size 10, position 8 and count 5 this gives 2. Behind the end the difference is negative
    // and becomes 0.
    int64_t got = std::clamp<int64_t>(fSize - fPosition, 0, std::max<int64_t>(count, 0));
    if (got > 0)
        memcpy(buffer, fMemory + fPosition, size_t(got));
    fPosition += got;
    return got;
}

void TPXMemStream::SetPosition(int64_t position) {
    if (position < 0)
        throw EStreamError("Stream position out of range");
    fPosition = position;
}

int64_t TPXByteArray::AppendFromStream(TStream& stream, int64_t count) {
    QByteArray bytes = stream.ReadBytes(count);
    fBytes.insert(fBytes.end(), bytes.cbegin(), bytes.cend());
    return bytes.size();
}

}
