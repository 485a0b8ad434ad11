// Keeps what an operation works on from the handlers that the operation calls, and from all that happens
// while it asks the user something: a progress window lets the user open another picture, undo, start the
// next operation or close the view.
//
// All of this is about operations and handlers of the calling thread.
#pragma once

#include <memory>

namespace pixolan {

// Held by an operation for as long as it needs the object.
using TPXUse = std::shared_ptr<const void>;

// Takes an image, or whatever else operations work on, for one of them. Its parts share the use. Raises
// EPXException in a handler of an operation that has the object already.
[[nodiscard]] TPXUse Occupy(const void* object);
// For all that would change the object: raises as Occupy does.
void CheckFree(const void* object);
// Whether CheckFree would raise.
bool IsRefused(const void* object);
// Whether no operation has it.
bool IsFree(const void* object);
// Keeps the object alive without refusing anything.
[[nodiscard]] TPXUse Keep(const void* object);

// For the owners of such objects: lets go of one, which lives on for as long as it is in use.
void FreeAfterUse(const void* object, std::shared_ptr<const void> owned);
template <typename T>
void FreeAfterUse(std::shared_ptr<T> object) {
    const void* key = object.get();
    FreeAfterUse(key, std::move(object));
}
// Whether the owner has let go of the object while it is in use.
bool IsAbandoned(const void* object);

}
