// What a renaming scheme is made of: the parts that a name is cut into, those that the new name is built
// from, and what is done to them on the way. The schemes themselves are those of SRename.
#pragma once

#include <cstddef>
#include <cstdint>
#include <limits>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

enum class SegmentKeyword : std::uint8_t {
    Chars = 0,
    Delimiter = 1, // may be missing in a name
    Letters = 2,
    Digits = 3,
    Variant = 4,
    Num1 = 5, // digits that formulas can use, as the next two
    Num2 = 6,
    Counter = 7,
    Name1 = 8,
    Name2 = 9,
    Name3 = 10
};

enum class CharType : std::uint8_t {
    AnyChar = 0,
    Letter = 1, // ASCII only, as digits
    NoLetter = 2,
    Digit = 3,
    NoDigit = 4,
    Alphanumeric = 5,
    NoAlphanumeric = 6
};

enum class NumParity : std::uint8_t { None = 0, Even = 1, Odd = 2 };

struct CharProperties {
    CharType first = CharType::AnyChar;
    CharType last = CharType::AnyChar;
    std::string excluded{};
    bool operator==(const CharProperties&) const = default;
};

// A part of the old name: a fixed text, or what its keyword and lengths allow.
struct RenameSource {
    static constexpr std::uint32_t noLimit = std::numeric_limits<std::uint32_t>::max();

    bool isString = false;
    std::string content{}; // the fixed text, or what the part matched last

    SegmentKeyword keyword = SegmentKeyword::Chars;
    std::uint32_t shortest = 1, longest = 1;
    std::vector<std::uint32_t> lengths{}; // the only ones, ascending; empty: the range above holds

    CharProperties characters{};                   // Chars and names
    std::uint32_t smallest = 0, largest = noLimit; // numbers
    NumParity parity = NumParity::None;
    std::string delimiter{};
    std::vector<std::string> variants{};

    bool operator==(const RenameSource&) const = default;
};

bool SRenamOp_IsNumerical(SegmentKeyword keyword);
bool SRenamOp_HasCharProperties(SegmentKeyword keyword);
void SRenamOp_SetKeyword(RenameSource& source, SegmentKeyword keyword);         // keeps what both kinds have
void SRenamOp_SetRange(RenameSource& source, std::uint32_t a, std::uint32_t b); // in either order
void SRenamOp_SetNumRange(RenameSource& source, std::uint32_t a, std::uint32_t b);
void SRenamOp_AddFixedLength(RenameSource& source, std::uint32_t length);

// Unless there are fixed lengths, the range follows the lengths of the variants.
void SRenamOp_AddVariant(RenameSource& source, std::string_view text);
void SRenamOp_RemoveVariant(RenameSource& source, std::string_view text);

enum class RenameSide : bool { Right, Left };

struct RenameCutoff { // on that side
    RenameSide side;
    std::uint32_t length; // that stays
    bool operator==(const RenameCutoff&) const = default;
};
struct RenameFill {
    RenameSide side;
    std::uint32_t length;
    char character;
    bool operator==(const RenameFill&) const = default;
};
struct RenameReplace {
    std::string from, to;
    bool operator==(const RenameReplace&) const = default;
};
struct RenameStep { // to the next or an earlier number; behind the last the first one follows
    bool down;
    std::uint32_t step;
    bool operator==(const RenameStep&) const = default;
};
struct RenameFormula {
    std::string text;
    bool operator==(const RenameFormula&) const = default;
};
using RenameOperation = std::variant<RenameCutoff, RenameFill, RenameReplace, RenameStep, RenameFormula>;

enum class ShiftOp : std::uint8_t { None = 0, Upper = 1, Lower = 2 };

// A part of the new name: a fixed text, or a changed part of the old one.
struct RenameDestination {
    RenameSource* source = nullptr; // null: a fixed text
    std::string content{};          // the fixed text, or what the part became last
    ShiftOp shift = ShiftOp::None;
    std::vector<RenameOperation> operations{};
};

void SRenamOp_RemoveOp(RenameDestination& destination,
                       const RenameOperation& operation); // the first equal one
