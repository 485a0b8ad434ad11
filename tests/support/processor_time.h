// Measures the processor time that the program takes.
#pragma once

#include <ctime>

namespace pixolan {

class TProcessorTime {
public:
    // Returns the seconds since this object was made. Under a sanitizer it returns a tenth of them, as
    // programs are slower there.
    double Seconds() const {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
        constexpr double Slowdown = 10;
#else
        constexpr double Slowdown = 1;
#endif
        return double(std::clock() - fStart) / CLOCKS_PER_SEC / Slowdown;
    }

private:
    const std::clock_t fStart = std::clock();
};

}
