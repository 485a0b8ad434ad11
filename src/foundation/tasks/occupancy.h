// Protects what an operation works on from the handlers that the operation calls, and from everything that
// happens while it asks the user something: a progress window lets the user open another picture, undo, start
// the next operation or close the view.
//
// All of this concerns operations and handlers of the calling thread.
#pragma once

#include <memory>

namespace pixolan {

// Held by an operation for as long as it needs the object.
using TPXUse = std::shared_ptr<const void>;

// Reserves an image, or another object that operations work on, for one operation. The parts of the operation
// share the use. Raises EPXException in a handler of an operation that already has the object.
[[nodiscard]] TPXUse Occupy(const void* object);
// To be called before anything changes the object. Raises as Occupy does.
void CheckFree(const void* object);
// Whether CheckFree would raise.
bool IsRefused(const void* object);
// Whether no operation has the object.
bool IsFree(const void* object);
// Keeps the object alive without refusing anything.
[[nodiscard]] TPXUse Keep(const void* object);

// Called by the owner of an object to release it. The object lives on for as long as it is in use.
void FreeAfterUse(const void* object, std::shared_ptr<const void> owned);
template <typename T>
void FreeAfterUse(std::shared_ptr<T> object) {
    const void* key = object.get();
    FreeAfterUse(key, std::move(object));
}
// Whether the owner has released the object while it is in use.
bool IsAbandoned(const void* object);

}
