// Variables that are changed for a while.
#pragma once

#include <utility>

namespace pixolan {

// Gives a variable a value for as long as the object lives. Without `condition` it isn't even looked at.
template <typename T>
class TTemporarily {
public:
    TTemporarily(T& variable, T value, bool condition = true) : fVariable(condition ? &variable : nullptr) {
        if (fVariable)
            fOld = std::exchange(variable, value);
    }
    ~TTemporarily() {
        if (fVariable)
            *fVariable = fOld;
    }
    TTemporarily(const TTemporarily&) = delete;
    TTemporarily& operator=(const TTemporarily&) = delete;

private:
    T* fVariable;
    T fOld{};
};

}
