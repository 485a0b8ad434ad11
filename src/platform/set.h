// A set of the values of an enumeration, whose bits are its stored form.
#pragma once

#include <cstdint>
#include <initializer_list>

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
    constexpr bool Has(E value) const { return (fBits >> unsigned(value)) & 1; }
    constexpr void Include(E value) { fBits = Bits(fBits | (Bits(1) << unsigned(value))); }
    constexpr void Exclude(E value) { fBits = Bits(fBits & ~(Bits(1) << unsigned(value))); }

    friend constexpr TSet operator+(TSet a, TSet b) { return FromBits(Bits(a.fBits | b.fBits)); }
    friend constexpr TSet operator-(TSet a, TSet b) { return FromBits(Bits(a.fBits & ~b.fBits)); }
    friend constexpr TSet operator*(TSet a, TSet b) { return FromBits(Bits(a.fBits & b.fBits)); }
    friend constexpr bool operator==(TSet, TSet) = default;

private:
    Bits fBits = 0;
};

}
