#include "containers/text/SAttriPa.h"

#include "base/Owned.h"
#include "base/Text.h"
#include "base/messages/Messages.h"
#include "base/numbers/BTypes.h"
#include "base/texts/SPrintf.h"
#include "containers/text/SEchoBuf.h"
#include "containers/text/Scanner.h"

#include <algorithm>
#include <cmath>
#include <cstring>

constinit SAttriPaError SAttriPa_sapError = SAttriPaError::None;

namespace {

using enum ScannerSymbol;
using Error = SAttriPaError;
using Kind = SAttriKind;

constexpr std::size_t largestType = 16'000'000;
constexpr std::size_t deepestNesting = 32;
constexpr double wholeTolerance = 0.00001;

struct Words {
    Words() { // these are keywords in every language
        for (const char* word : {"TRUE", "ON", "FALSE", "OFF"}) Scanner_KeyWord(word);
    }
    SIdPoolId yes[2] = {SIdPool_EnterId("TRUE"), SIdPool_EnterId("ON")};
    SIdPoolId no[2] = {SIdPool_EnterId("FALSE"), SIdPool_EnterId("OFF")};
    SIdPoolId types[7] = {SIdPool_EnterId("BOOLEAN"), SIdPool_EnterId("INTEGER"), SIdPool_EnterId("CARDINAL"),
                          SIdPool_EnterId("REAL"),    SIdPool_EnterId("STRING"),  SIdPool_EnterId("LSTRING"),
                          SIdPool_EnterId("PATH")};
};

constinit Lasting<Words> words;

bool Fail(Error code) {
    SAttriPa_sapError = code;
    SEchoBuf_Error("SAttriPa", static_cast<std::uint32_t>(code));
    return false;
}

std::size_t RoundUp(std::size_t offset, std::size_t alignment) {
    return (offset + alignment - 1) / alignment * alignment;
}

// Another language's keyword is still a name here.
bool AtName() {
    return Scanner_currSym == Ident || Scanner_currSym == KeyWord;
}

bool Expect(ScannerSymbol symbol, Error code) {
    if (Scanner_currSym != symbol) return Fail(code);
    Scanner_GetSym();
    return true;
}

// ---- Schemes ---------------------------------------------------------------------------------------

SAttriType SimpleType(Kind kind) {
    struct Layout {
        std::size_t size, alignment;
    };
    static constexpr Layout layouts[] = {{1, BTypes_alignBoolean},  {4, BTypes_alignInteger},
                                         {4, BTypes_alignCardinal}, {8, BTypes_alignReal},
                                         {128, BTypes_alignString}, {5120, BTypes_alignString},
                                         {1024, BTypes_alignString}};
    SAttriType type{kind};
    type.size = layouts[static_cast<std::size_t>(kind)].size;
    type.alignment = layouts[static_cast<std::size_t>(kind)].alignment;
    return type;
}

bool ParseType(SAttriType& type, std::size_t depth);

bool ParseEnum(SAttriType& type) {
    type = {Kind::Enum};
    do {
        Scanner_GetSym();
        if (!AtName()) return Fail(Error::EnumName);
        type.names.push_back(Scanner_currIdent);
        Scanner_GetSym();
    } while (Scanner_currSym == Comma);
    return Expect(RightParen, Error::RightParen);
}

bool ParseCount(std::size_t& count) {
    if (Scanner_currSym != Number || Scanner_currNumber != std::floor(Scanner_currNumber))
        return Fail(Error::Cardinal);
    if (Scanner_currNumber > static_cast<double>(largestType)) return Fail(Error::Range);
    count = static_cast<std::size_t>(Scanner_currNumber);
    Scanner_GetSym();
    return true;
}

bool ParseRange(SAttriType& type) {
    if (!ParseCount(type.from)) return false;
    type.to = type.from;
    if (Scanner_currSym == Range) {
        Scanner_GetSym();
        if (!ParseCount(type.to)) return false;
        if (type.to < type.from) return Fail(Error::Range);
        if (Scanner_currSym == Bar) {
            Scanner_GetSym();
            if (!AtName()) return Fail(Error::Identifier);
            type.countName = Scanner_currIdent;
            Scanner_GetSym();
        }
    }
    return Expect(Colon, Error::Colon);
}

// In a range every element is followed by its alignment, so the size is a multiple of it.
bool LayOut(SAttriType& list, bool ranged) {
    std::size_t size = 0;
    list.alignment = 1;
    for (const SAttriType& element : list.elements) {
        list.alignment = std::max(list.alignment, element.alignment);
        size = RoundUp(size, element.alignment) + element.size;
    }
    if (ranged) size = RoundUp(size, list.alignment);
    if (size > 0 && list.to > largestType / size) return Fail(Error::Range);
    list.size = ranged ? list.to * size : size;
    return true;
}

bool ParseList(SAttriType& type, std::size_t depth) {
    type = {Kind::List};
    Scanner_GetSym();
    const bool ranged = Scanner_currSym == Number;
    if (ranged) {
        if (!ParseRange(type) || !ParseType(type.elements.emplace_back(), depth + 1)) return false;
    } else {
        for (;;) {
            if (!ParseType(type.elements.emplace_back(), depth + 1)) return false;
            if (Scanner_currSym != Comma) break;
            Scanner_GetSym();
        }
        type.from = type.to = type.elements.size();
    }
    return Expect(RightBracket, Error::RightBracket) && LayOut(type, ranged);
}

bool ParseType(SAttriType& type, std::size_t depth) {
    if (Scanner_currSym == LeftParen) return ParseEnum(type);
    if (Scanner_currSym == LeftBracket && depth < deepestNesting) return ParseList(type, depth);
    const auto found = std::find(std::begin(words->types), std::end(words->types), Scanner_currIdent);
    if (!AtName() || found == std::end(words->types)) return Fail(Error::Type);
    type = SimpleType(static_cast<Kind>(found - std::begin(words->types)));
    Scanner_GetSym();
    return true;
}

bool ParseDeclaration(SAttriScheme& scheme) {
    SAttriDecl declaration{Scanner_currIdent, {}};
    if (SAttriPa_LookupAttrDecl(scheme, declaration.name)) return Fail(Error::Twice);
    Scanner_GetSym();
    if (!Expect(Colon, Error::Colon) || !ParseType(declaration.type, 0)) return false;
    scheme.push_back(std::move(declaration));
    return true;
}

// ---- Values ----------------------------------------------------------------------------------------

template <class Value> bool Store(void* place, Value value) {
    std::memcpy(place, &value, sizeof value);
    Scanner_GetSym();
    return true;
}

bool ParseBoolean(void* place) {
    const auto isOneOf = [](const SIdPoolId(&list)[2]) {
        return AtName() && std::find(std::begin(list), std::end(list), Scanner_currIdent) != std::end(list);
    };
    if (!isOneOf(words->yes) && !isOneOf(words->no)) return Fail(Error::Boolean);
    return Store(place, isOneOf(words->yes));
}

// TRUE when the current symbol is a number; the sign in front of it is skipped.
bool ParseSigned(double& value) {
    const bool negative = Scanner_currSym == Minus;
    if (negative || Scanner_currSym == Plus) Scanner_GetSym();
    value = negative ? -Scanner_currNumber : Scanner_currNumber;
    return Scanner_currSym == Number;
}

bool IsWhole(double value) {
    return value - std::floor(value) <= wholeTolerance;
}

bool ParseInteger(void* place) {
    double value;
    if (!ParseSigned(value)) return Fail(Error::Integer);
    if (!(std::fabs(value) <= 2147483647.0)) return Fail(Error::Range);
    if (!IsWhole(value)) return Fail(Error::Integer);
    return Store(place, static_cast<std::int32_t>(std::floor(value)));
}

bool ParseCardinal(void* place) {
    if (Scanner_currSym != Number) return Fail(Error::Cardinal);
    if (!(Scanner_currNumber < 4294967295.0)) return Fail(Error::Range);
    if (!IsWhole(Scanner_currNumber)) return Fail(Error::Cardinal);
    return Store(place, static_cast<std::uint32_t>(Scanner_currNumber));
}

bool ParseReal(void* place) {
    double value;
    return ParseSigned(value) ? Store(place, value) : Fail(Error::Real);
}

bool ParseText(void* place, std::size_t size) {
    if (Scanner_currSym != String) return Fail(Error::String);
    TextOut(place, size).set(Scanner_currLSTR);
    Scanner_GetSym();
    return true;
}

bool ParseEnumValue(const SAttriType& type, void* place) {
    if (!AtName()) return Fail(Error::EnumName);
    const auto found = std::find(type.names.begin(), type.names.end(), Scanner_currIdent);
    if (found == type.names.end()) return Fail(Error::EnumValue);
    return Store(place, static_cast<std::uint8_t>(found - type.names.begin()));
}

bool ParseValue(const SAttriType& type, std::byte* place);

bool ParseListValue(const SAttriType& type, std::byte* place) {
    if (!Expect(LeftBracket, Error::LeftBracket)) return false;
    std::size_t count = 0;
    const auto parseElement = [&](const SAttriType& element, std::size_t offset) {
        if (Scanner_currSym == RightBracket) return false;
        if (count > 0 && !Expect(Comma, Error::RightBracket)) return false;
        ++count;
        return ParseValue(element, place + offset);
    };
    type.forEachElement(type.to, parseElement);
    if (SAttriPa_sapError != Error::None) return false;
    if (count < type.from) return Fail(Error::TooFew);
    return Expect(RightBracket, Error::RightBracket);
}

bool ParseValue(const SAttriType& type, std::byte* place) {
    switch (type.kind) {
    case Kind::Boolean:
        return ParseBoolean(place);
    case Kind::Integer:
        return ParseInteger(place);
    case Kind::Cardinal:
        return ParseCardinal(place);
    case Kind::Real:
        return ParseReal(place);
    case Kind::String:
    case Kind::LString:
    case Kind::Path:
        return ParseText(place, type.size);
    case Kind::Enum:
        return ParseEnumValue(type, place);
    case Kind::List:
        return ParseListValue(type, place);
    }
    return Fail(Error::Type);
}

// Lists of texts have no code: one for texts would keep the first of them only.
SAttribsType CodeOf(const SAttriType& type) {
    switch (type.kind) {
    case Kind::Integer:
        return SAttribsType::Integer;
    case Kind::Cardinal:
        return SAttribsType::Cardinal;
    case Kind::Real:
        return SAttribsType::Real;
    case Kind::List: {
        const SAttribsType first = CodeOf(type.elements.front());
        return first == SAttribsType::String ? SAttribsType::None : first;
    }
    default:
        return type.isText() ? SAttribsType::String : SAttribsType::None;
    }
}

bool ParseAttribute(const SAttriScheme& scheme, SAttribs& list) {
    const SAttriDecl* declaration = SAttriPa_LookupDecl(scheme, Scanner_currIdent);
    if (!declaration) return Fail(Error::Undeclared);
    Scanner_GetSym();
    if (!Expect(Equal, Error::Equal)) return false;
    const SAttriType& type = declaration->type;
    SAttribute* found = SAttribs_Find(list, declaration->name);
    if (!found) {
        SAttribs_AddNewTypedAttribute(list, CodeOf(type), declaration->name, type.size);
        return ParseValue(type, list.front().own.data());
    }
    if (!found->field && found->own.size() < type.size) found->own.resize(type.size); // from an old file
    return ParseValue(type, static_cast<std::byte*>(found->value()));
}

} // namespace

const SAttriDecl* SAttriPa_LookupDecl(const SAttriScheme& scheme, SIdPoolId name) {
    const auto found = std::find_if(scheme.begin(), scheme.end(),
                                    [&](const SAttriDecl& declaration) { return declaration.name == name; });
    return found == scheme.end() ? nullptr : &*found;
}

bool SAttriPa_LookupAttrDecl(const SAttriScheme& scheme, SIdPoolId name) {
    return SAttriPa_LookupDecl(scheme, name) != nullptr;
}

SAttriScheme SAttriPa_JoinSchemes(const SAttriScheme& first, const SAttriScheme& second) {
    SAttriScheme joined;
    std::copy_if(
        first.rbegin(), first.rend(), std::back_inserter(joined),
        [&](const SAttriDecl& declaration) { return !SAttriPa_LookupAttrDecl(second, declaration.name); });
    joined.insert(joined.end(), second.begin(), second.end());
    return joined;
}

SAttriScheme SAttriPa_ParseScheme() {
    SAttriPa_sapError = Error::None;
    SAttriScheme scheme;
    if (!Expect(LeftBrace, Error::LeftBrace)) return scheme;
    if (!AtName()) {
        Fail(Error::Identifier);
        return scheme;
    }
    while (AtName() && ParseDeclaration(scheme) && Scanner_currSym == Semicolon)
        while (Scanner_currSym == Semicolon) Scanner_GetSym();
    if (SAttriPa_sapError == Error::None) Expect(RightBrace, Error::RightBrace);
    return scheme;
}

void SAttriPa_ParseAttrList(const SAttriScheme& scheme, SAttribs& list) {
    SAttriPa_sapError = Error::None;
    if (!Expect(LeftBrace, Error::LeftBrace)) return;
    do {
        while (Scanner_currSym == Semicolon) Scanner_GetSym();
    } while (AtName() && ParseAttribute(scheme, list) && Scanner_currSym == Semicolon);
    if (SAttriPa_sapError == Error::None) Expect(RightBrace, Error::RightBrace);
}

SAttribs SAttriPa_Construct(const SAttriScheme& scheme, void* record, std::size_t size) {
    SAttriPa_sapError = Error::None;
    SAttribs list;
    std::size_t offset = 0;
    bool fits = true;
    for (const SAttriDecl& declaration : scheme) {
        offset = RoundUp(offset, declaration.type.alignment);
        fits = fits && offset + declaration.type.size <= size;
        if (fits) SAttribs_AddAttribute(list, declaration.name, static_cast<std::byte*>(record) + offset);
        offset += declaration.type.size;
    }
    offset = RoundUp(offset, BTypes_stdAlign);
    if (fits && offset == size) return list;
    SAttriPa_sapError = Error::RecordSize;
    std::string text;
    Messages_GetMsg("SAttriPa", 101, text);
    Messages_SupplyAdditionalInfo(SPrintf_Format(text, size, offset));
    Messages_Error("SAttriPa", static_cast<std::uint32_t>(Error::RecordSize));
    return list;
}
