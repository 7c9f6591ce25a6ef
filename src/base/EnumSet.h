// A set of an enumeration's members: bit k stands for the member of value k, as files and peers store it.
#pragma once

#include <cstdint>
#include <initializer_list>

template <class Enum, class Bits = std::uint8_t> class EnumSet {
public:
    constexpr EnumSet() = default;
    constexpr EnumSet(std::initializer_list<Enum> members) {
        for (const Enum member : members) add(member);
    }
    static constexpr EnumSet fromBits(Bits bits) {
        EnumSet set;
        set.bits_ = bits;
        return set;
    }
    constexpr Bits bits() const { return bits_; }

    constexpr bool has(Enum member) const { return (bits_ & bit(member)) != 0; }
    constexpr void add(Enum member) { bits_ = static_cast<Bits>(bits_ | bit(member)); }
    constexpr void remove(Enum member) { bits_ = static_cast<Bits>(bits_ & ~bit(member)); }
    constexpr bool empty() const { return bits_ == 0; }

    constexpr EnumSet& operator|=(EnumSet other) {
        bits_ = static_cast<Bits>(bits_ | other.bits_);
        return *this;
    }
    constexpr bool operator==(const EnumSet&) const = default;

private:
    static constexpr Bits bit(Enum member) {
        return static_cast<Bits>(Bits{1} << static_cast<unsigned>(member));
    }
    Bits bits_ = 0;
};
