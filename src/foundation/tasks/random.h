// Random numbers that are the same everywhere for the same seed.
#pragma once

#include <cstdint>

#include <QByteArray>

namespace pixolan {

// Xorshift with 128 bits of state. Encrypted pixels depend on its exact sequence.
class TPXRandomGenerator {
public:
    explicit TPXRandomGenerator(int32_t seed = 0);
    explicit TPXRandomGenerator(const QByteArray& seed);
    // Sets the state itself. With all zeros, every number is 0.
    TPXRandomGenerator(uint32_t seed1, uint32_t seed2, uint32_t seed3, uint32_t seed4);

    uint32_t NextDWORD();
    // The first number drawn is the low half.
    int64_t NextINT64();

private:
    void Mix(uint32_t value);

    uint32_t x = 123456789;
    uint32_t y = 362436069;
    uint32_t z = 521288629;
    uint32_t w = 88675123;
};

}
