#include "processing/component/undo.h"

#include <algorithm>

#include "bitmap/pxxBitmaps.h"
#include "platform/files/streams.h"
#include "processing/component/image_patch.h"

namespace pixolan {

TPXUndoEntry::TPXUndoEntry() = default;
TPXUndoEntry::TPXUndoEntry(TPXUndoEntry&&) noexcept = default;
TPXUndoEntry& TPXUndoEntry::operator=(TPXUndoEntry&&) noexcept = default;
TPXUndoEntry::~TPXUndoEntry() = default;

std::vector<TPXUndoEntry> TPXUndoStore::Add(TPXUndoEntry entry, int limit) {
    const auto kept = fEntries.begin() + std::clamp(Count() - limit + 1, 0, Count());
    std::vector<TPXUndoEntry> removed(std::make_move_iterator(fEntries.begin()),
                                      std::make_move_iterator(kept));
    fEntries.erase(fEntries.begin(), kept);
    fEntries.push_back(std::move(entry));
    return removed;
}

void TPXUndoStore::AddOldest(std::vector<TPXUndoEntry> entries) {
    fEntries.insert(fEntries.begin(), std::make_move_iterator(entries.begin()),
                    std::make_move_iterator(entries.end()));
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
