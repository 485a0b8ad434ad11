// Temporary changes of variables.
#pragma once

#include <utility>

namespace pixolan {

// Gives a variable another value for as long as the object lives. If `condition` is false, the variable isn't
// even read.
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
