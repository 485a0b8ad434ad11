// Values that are changed for a while.
#pragma once

#include <utility>

namespace pixolan {

// Gives the variable its old value back at the end of the block, also when an exception passes.
template <typename T>
class TRestored {
public:
    TRestored(T& variable, T value) : fVariable(variable), fOld(std::exchange(variable, std::move(value))) {}
    ~TRestored() { fVariable = std::move(fOld); }
    TRestored(const TRestored&) = delete;
    TRestored& operator=(const TRestored&) = delete;

private:
    T& fVariable;
    T fOld;
};

}
