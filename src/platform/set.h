// A set of the values of an enumeration, whose bits are its stored form.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <stdexcept>

namespace pixolan {

// Bit n stands for the value with ordinal n. `Bits` is as wide as the set is when it is stored.
template <typename E, typename Bits = uint32_t>
class TSet {
public:
    constexpr TSet() = default;
    constexpr TSet(std::initializer_list<E> values) {
        for (E value : values)
            Include(value);
    }
    static constexpr TSet FromBits(Bits bits) {
        TSet set;
        set.fBits = bits;
        return set;
    }

    constexpr Bits ToBits() const { return fBits; }
    constexpr bool IsEmpty() const { return fBits == 0; }
    constexpr bool Has(E value) const { return HasPlaceFor(value) && ((fBits >> unsigned(value)) & 1); }
    // Raises std::out_of_range for a value that would share its bit with another.
    constexpr void Include(E value) {
        if (!HasPlaceFor(value))
            throw std::out_of_range("The set has no place for this value");
        fBits = Bits(fBits | (Bits(1) << unsigned(value)));
    }
    constexpr void Exclude(E value) {
        if (Has(value))
            fBits = Bits(fBits ^ (Bits(1) << unsigned(value)));
    }

    friend constexpr TSet operator+(TSet a, TSet b) { return FromBits(Bits(a.fBits | b.fBits)); }
    friend constexpr TSet operator-(TSet a, TSet b) { return FromBits(Bits(a.fBits & ~b.fBits)); }
    friend constexpr TSet operator*(TSet a, TSet b) { return FromBits(Bits(a.fBits & b.fBits)); }
    friend constexpr bool operator==(TSet, TSet) = default;

private:
    static constexpr bool HasPlaceFor(E value) { return unsigned(value) < 8 * sizeof(Bits); }

    Bits fBits = 0;
};

}
