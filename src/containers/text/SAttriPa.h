// Attribute schemes declare names with types; attribute lists are read against them.
//
//     { width : REAL; kind : (flexo, gravure); marks : [1 .. 128 | count : REAL] }     a scheme
//     { width = 12.5; kind = gravure; marks = [1, 2.5] }                               a list
//
// A scheme can be laid over a record, whose fields then are the values. The record's fields must stand in
// the scheme's order: bool for BOOLEAN, 32-bit numbers for INTEGER and CARDINAL, double for REAL, Text<128>,
// Text<5120> and Text<1024> for STRING, LSTRING and PATH, a byte for an enumeration, an array for a list.
//
// A blank belongs behind the first number of a range: "1." is a real.
#pragma once

#include "containers/tables/SIdPool.h"
#include "containers/text/SAttribs.h"

#include <cstddef>
#include <cstdint>
#include <type_traits>
#include <vector>

enum class SAttriPaError : std::uint8_t {
    None = 0,
    LeftBrace = 1, // expected, as the next ones
    RightBrace = 2,
    Equal = 3,
    Type = 4,
    Colon = 5,
    Identifier = 6,
    Undeclared = 7,
    Boolean = 8,
    Integer = 9,
    Cardinal = 10,
    Real = 11,
    String = 12,
    EnumName = 13,
    EnumValue = 14,
    TooFew = 15,
    LeftBracket = 16,
    RightBracket = 17, // or too many elements
    RightParen = 18,
    Range = 19,
    Negative = 20,
    Twice = 21,
    RecordSize = 22 // raised; all others are reported as syntax errors
};
extern SAttriPaError SAttriPa_sapError; // of the last operation

enum class SAttriKind : std::uint8_t {
    Boolean = 0,
    Integer = 1,
    Cardinal = 2,
    Real = 3,
    String = 4,
    LString = 5,
    Path = 6,
    Enum = 7,
    List = 8
};

struct SAttriType {
    SAttriKind kind = SAttriKind::Boolean;
    std::vector<SIdPoolId> names{};       // the values of an enumeration
    std::vector<SAttriType> elements{};   // of a list: each one's type, or one type for all
    std::size_t from = 0, to = 0;         // the number of elements
    SIdPoolId countName = SIdPool_NoName; // the attribute that tells how many to write
    std::size_t size = 1, alignment = 1;

    bool isText() const { return kind >= SAttriKind::String && kind <= SAttriKind::Path; }

    // Calls visit(type, offset) for the first elements of a list, as long as it answers TRUE.
    template <class Visit> bool forEachElement(std::size_t count, Visit visit) const {
        std::size_t offset = 0;
        for (std::size_t i = 0; i < count; ++i) {
            const SAttriType& element = elements.size() == 1 ? elements[0] : elements[i];
            offset = (offset + element.alignment - 1) / element.alignment * element.alignment;
            if (!visit(element, offset)) return false;
            offset += element.size;
        }
        return true;
    }
};

struct SAttriDecl {
    SIdPoolId name;
    SAttriType type;
};
using SAttriScheme = std::vector<SAttriDecl>; // in the file's order

const SAttriDecl* SAttriPa_LookupDecl(const SAttriScheme& scheme, SIdPoolId name); // null when absent
bool SAttriPa_LookupAttrDecl(const SAttriScheme& scheme, SIdPoolId name);
SAttriScheme SAttriPa_JoinSchemes(const SAttriScheme& first, const SAttriScheme& second);

// Both begin at the lexer's current symbol, and leave the one behind the closing brace. An attribute that the
// list has is overwritten in place, also in a record.
SAttriScheme SAttriPa_ParseScheme();
void SAttriPa_ParseAttrList(const SAttriScheme& scheme, SAttribs& list);

// The list of the record's fields. It is an error when the scheme doesn't cover the record exactly.
SAttribs SAttriPa_Construct(const SAttriScheme& scheme, void* record, std::size_t size);
template <class Record>
    requires(std::is_trivially_copyable_v<Record> && std::is_standard_layout_v<Record>)
SAttribs SAttriPa_Construct(const SAttriScheme& scheme, Record& record) {
    return SAttriPa_Construct(scheme, &record, sizeof record);
}
