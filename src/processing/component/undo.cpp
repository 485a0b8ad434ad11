#include "processing/component/undo.h"

#include <algorithm>

#include "bitmap/pxxBitmaps.h"
#include "platform/files/streams.h"

namespace pixolan {

TPXUndoEntry::TPXUndoEntry() = default;
TPXUndoEntry::TPXUndoEntry(TPXUndoEntry&&) noexcept = default;
TPXUndoEntry& TPXUndoEntry::operator=(TPXUndoEntry&&) noexcept = default;
TPXUndoEntry::~TPXUndoEntry() = default;

void TPXUndoStore::Add(TPXUndoEntry entry, int limit) {
    while (!fEntries.empty() && Count() >= limit)
        fEntries.erase(fEntries.begin());
    fEntries.push_back(std::move(entry));
}

TPXUndoEntry TPXUndoStore::Take(int index) {
    TPXUndoEntry entry = std::move(fEntries[size_t(index)]);
    fEntries.erase(fEntries.begin() + index);
    return entry;
}

void TPXUndoStore::ClearAt(int index) {
    if (index >= 0 && index < Count())
        fEntries.erase(fEntries.begin() + index);
}

void TPXUndoStore::Clear(const std::function<bool(const TPXUndoInfo&)>& which) {
    std::erase_if(fEntries, [&](const TPXUndoEntry& entry) { return which(entry.Info); });
}

}
