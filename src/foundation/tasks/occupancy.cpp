/*
 * Keeps, for each thread, a list of the uses of objects by its operations, each with the handler
 * depth at which it began. Code that runs deeper than a use is refused the object, while code that
 * doesn't run deeper shares the use. An owner can hand its pointer to the uses, and the object
 * then lives until the last of them ends.
 */
#include "foundation/tasks/occupancy.h"

#include <algorithm>
#include <climits>
#include <vector>

#include "foundation/definitions/errors.h"
#include "platform/events.h"

namespace pixolan {

namespace {

struct TUse;

// The uses by the operations on the stack of this thread: a few at most.
std::vector<TUse*>& Uses() {
    static thread_local std::vector<TUse*> uses;
    return uses;
}

struct TUse : std::enable_shared_from_this<TUse> {
    TUse(const void* object, int depth) : Object(object), Depth(depth) { Uses().push_back(this); }
    // Searches the list of the current thread, so a use must end on the thread that began it.
    // `Owned` is released after this body, when the use is already off the list.
    ~TUse() { std::erase(Uses(), this); }
    TUse(const TUse&) = delete;
    TUse& operator=(const TUse&) = delete;

    const void* Object;
    int Depth; // how deep in handlers the operation runs; deeper handlers are refused
    std::shared_ptr<const void> Owned = {};
};

// No handler depth is greater than this, so IsRefused passes over such a use.
constexpr int RefusesNobody = INT_MAX;

template <typename Condition>
TUse* Find(const void* object, Condition condition) {
    const auto found = std::ranges::find_if(
        Uses(), [&](const TUse* use) { return use->Object == object && condition(*use); });
    return found == Uses().end() ? nullptr : *found;
}

TUse* FindOccupant(const void* object) {
    return Find(object, [](const TUse& use) { return use.Depth != RefusesNobody; });
}

}

TPXUse Occupy(const void* object) {
    CheckFree(object);
    if (TUse* use = FindOccupant(object))
        return use->shared_from_this();
    return std::make_shared<TUse>(object, HandlerDepth());
}

void CheckFree(const void* object) {
    if (IsRefused(object))
        throw EPXException("Another operation is still working on this image");
}

bool IsRefused(const void* object) {
    // A use made at depth 0 refuses a handler at depth 1, but not code at depth 0.
    return Find(object, [](const TUse& use) { return HandlerDepth() > use.Depth; });
}

bool IsFree(const void* object) {
    return !FindOccupant(object);
}

TPXUse Keep(const void* object) {
    return std::make_shared<TUse>(object, RefusesNobody);
}

// Without a use on this thread nothing stores `owned`, and this reference ends with the call.
void FreeAfterUse(const void* object, std::shared_ptr<const void> owned) {
    // Each use keeps the object, since nobody knows which one ends last.
    for (TUse* use : Uses())
        if (use->Object == object)
            use->Owned = owned;
}

bool IsAbandoned(const void* object) {
    return Find(object, [](const TUse& use) { return use.Owned != nullptr; });
}

}
