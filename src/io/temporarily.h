#pragma once

#include <utility>

namespace pixolan {

// Gives a variable a value for as long as the object lives.
template <typename T>
class TTemporarily {
public:
    TTemporarily(T& variable, T value) : fVariable(variable), fOld(std::exchange(variable, value)) {}
    ~TTemporarily() { fVariable = fOld; }
    TTemporarily(const TTemporarily&) = delete;
    TTemporarily& operator=(const TTemporarily&) = delete;

private:
    T& fVariable;
    T fOld;
};

}
