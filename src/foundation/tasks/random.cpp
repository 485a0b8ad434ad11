/*
 * Mixes a seed into four words of state and replaces one word for each number drawn.
 */
#include "foundation/tasks/random.h"

namespace pixolan {

// Zero changes nothing, so seed 0 keeps the initial state.
void TPXRandomGenerator::Mix(uint32_t value) {
    x ^= value;
    y ^= value << 8;
    z ^= value << 16;
    w ^= value << 24;
}

TPXRandomGenerator::TPXRandomGenerator(int32_t seed) {
    Mix(uint32_t(seed));
}

TPXRandomGenerator::TPXRandomGenerator(const QByteArray& seed) {
    for (char byte : seed)
        Mix(uint8_t(byte));
}

TPXRandomGenerator::TPXRandomGenerator(uint32_t seed1, uint32_t seed2, uint32_t seed3, uint32_t seed4)
    : x(seed1), y(seed2), z(seed3), w(seed4) {}

uint32_t TPXRandomGenerator::NextDWORD() {
    uint32_t t = x ^ (x << 11);
    x = y;
    y = z;
    z = w;
    w ^= (w >> 19) ^ t ^ (t >> 8);
    return w;
}

int64_t TPXRandomGenerator::NextINT64() {
    // Drawn in its own statement, because C++ doesn't fix the order of two calls within one
    // expression.
    uint64_t low = NextDWORD();
    return int64_t(uint64_t(NextDWORD()) << 32 | low);
}

}
