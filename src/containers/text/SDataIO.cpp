#include "containers/text/SDataIO.h"

#include "base/Owned.h"
#include "base/files/OutIn.h"
#include "base/messages/Messages.h"
#include "base/texts/SPrintf.h"
#include "containers/text/SMacros.h"
#include "containers/text/Scanner.h"
#include "image/ChannelSet.h"

#include <algorithm>
#include <array>
#include <fcntl.h>
#include <limits>

constinit SDataIOError SDataIO_error = SDataIOError::None;

namespace {

using enum ScannerSymbol;

constexpr std::size_t mostUnknownNames = 10;
constexpr std::size_t deepestNesting = 100;
constexpr std::size_t channels = 128; // without the mask

struct Parser {
    FileIO file; // null while no parse is under way
    bool failed = false;
    std::string firstError;
    double errorPosition = -1; // -1: not in the file itself
    std::vector<SIdPoolId> unknown;
    std::size_t nesting = 0;
    std::uint32_t echoMode = 0;  // of whoever reads next
    std::vector<FileIO> refused; // parses inside this one, which are still to be finished
    std::array<SIdPoolId, 6> booleans = {SIdPool_EnterId("false"), SIdPool_EnterId("true"),
                                         SIdPool_EnterId("False"), SIdPool_EnterId("True"),
                                         SIdPool_EnterId("FALSE"), SIdPool_EnterId("TRUE")};
};

constinit Lasting<Parser> parser;

std::string Message(std::uint32_t code) {
    std::string text;
    Messages_GetMsg("SDataIO", code, text);
    return text;
}

// Is it a refused parse that calls? One whose file was closed will not be finished.
bool IsRefused() {
    std::erase_if(parser->refused, [](FileIO file) { return fcntl(file.descriptor, F_GETFD) < 0; });
    return !parser->refused.empty();
}

bool IsName(ScannerSymbol symbol) {
    return symbol == Ident || symbol == KeyWord;
}

void Fail(std::string_view text, double position) {
    if (!parser->failed) {
        parser->failed = true;
        parser->firstError = text;
        parser->errorPosition = position;
    }
    SDataIO_error = SDataIOError::Syntax;
    Messages_SupplyAdditionalInfo(text);
    Messages_Error("SDataIO", 1);
}

// ---- Numbers ---------------------------------------------------------------------------------------

struct SignedNumber {
    bool found = false;
    bool negative = false;
    double value = 0;
};

// From the current symbol on.
SignedNumber ReadSigned() {
    SignedNumber number;
    number.negative = Scanner_currSym == Minus;
    if (number.negative) Scanner_GetSym();
    number.found = Scanner_currSym == Number;
    number.value = number.negative ? -Scanner_currNumber : Scanner_currNumber;
    return number;
}

bool IsWhole(double value) {
    return value >= std::numeric_limits<std::int32_t>::min() &&
           value <= std::numeric_limits<std::int32_t>::max() && value == static_cast<std::int32_t>(value);
}

bool ReadInto(double& value) {
    const SignedNumber number = ReadSigned();
    if (number.found) value = number.value;
    return number.found;
}

bool ReadInto(std::int32_t& value) {
    const SignedNumber number = ReadSigned();
    if (!number.found || !IsWhole(number.value)) return false;
    value = static_cast<std::int32_t>(number.value);
    return true;
}

// From 2^31 on they stand in the file as negative numbers.
bool ReadInto(std::uint32_t& value) {
    std::int32_t stored;
    if (!ReadInto(stored)) return false;
    value = static_cast<std::uint32_t>(stored);
    return true;
}

bool ReadInto(std::int64_t& value) {
    const SignedNumber number = ReadSigned();
    if (!number.found || !(Scanner_currNumber64Valid || IsWhole(number.value))) return false;
    const auto digits = static_cast<std::uint64_t>(Scanner_currNumber64);
    value = !Scanner_currNumber64Valid ? static_cast<std::int64_t>(number.value)
                                       : static_cast<std::int64_t>(number.negative ? 0 - digits : digits);
    return true;
}

template <class Value> void ReadValue(Value& value, std::string_view kind) {
    Scanner_GetSym();
    if (!ReadInto(value)) SDataIO_SyntaxErrorExpected(kind);
}

// "Number" when there is none, else the kind that it isn't.
template <class Value> void ReadNumber(Value& value, std::string_view kind) {
    if (!ReadInto(value)) SDataIO_SyntaxErrorExpected(Scanner_currSym == Number ? kind : "Number");
}

template <class Value> void ReadArray(std::span<Value> values) {
    Scanner_GetSym();
    if (Scanner_currSym != LeftBracket) return SDataIO_SyntaxErrorExpected("[");
    std::size_t count = 0;
    for (Scanner_GetSym(); Scanner_currSym != RightBracket; Scanner_GetSym()) {
        if (Scanner_currSym == Comma) continue;
        if (Scanner_currSym != Minus && Scanner_currSym != Number)
            return SDataIO_SyntaxErrorExpected("Array");
        if (count == values.size()) return SDataIO_ParseError(Message(106));
        SDataIO_ReadNumber(values[count++]);
        if (parser->failed) return;
    }
}

// The brace is followed by members, and each of those by any one symbol.
template <class Add> void ReadSet(std::size_t size, Add add) {
    Scanner_GetSym();
    if (Scanner_currSym != LeftBrace) return SDataIO_SyntaxErrorExpected("{");
    for (Scanner_GetSym(); Scanner_currSym != RightBrace; Scanner_GetSym()) {
        if (Scanner_currSym == Number) {
            if (!(Scanner_currNumber < static_cast<double>(size)))
                return SDataIO_SyntaxErrorExpected("Number");
            add(static_cast<std::size_t>(Scanner_currNumber));
        } else if (Scanner_currSym != Comma) {
            return SDataIO_SyntaxErrorExpected("Bitset");
        }
        Scanner_GetSym();
        if (Scanner_currSym == RightBrace) return;
    }
}

// ---- Texts taken as they stand ---------------------------------------------------------------------

// From the opening quote to behind the closing one. Blanks and comment marks in it are text.
void CopyQuoted(std::string& value) {
    const char quote = SMacros_currChar;
    value += quote;
    SMacros_RawGetChar();
    while (SMacros_currChar != quote && !SMacros_AtEnd()) {
        const char c = SMacros_currChar;
        value += c;
        SMacros_RawGetChar();
        if (c == '\\' && (SMacros_currChar == '"' || SMacros_currChar == '\\')) {
            value += SMacros_currChar;
            SMacros_RawGetChar();
        }
    }
    if (SMacros_AtEnd()) return;
    value += quote;
    SMacros_GetChar();
}

// ---- The end of a parse ----------------------------------------------------------------------------

// 0 when it can't be told.
std::size_t LineAt(FileIO file, double position) {
    if (position < 0) return 0;
    const ErrorLevel level;
    const std::int64_t before = FileIO_GetPos64(file);
    FileIO_Seek64(file, 0, SeekOrigin::Start);
    if (FileIO_ioError != ioNone) return 0;
    std::size_t line = 1;
    std::vector<char> bytes(65536);
    for (auto rest = static_cast<std::size_t>(position); rest > 0;) {
        FileIO_Read(file, bytes.data(), std::min(rest, bytes.size()));
        const std::size_t count = FileIO_bytesTransferred;
        if (count == 0) break;
        line += static_cast<std::size_t>(
            std::count(bytes.begin(), bytes.begin() + static_cast<std::ptrdiff_t>(count), '\n'));
        rest -= count;
    }
    FileIO_Seek64(file, before, SeekOrigin::Start);
    return line;
}

std::string ListOfUnknown() {
    std::string text = Message(104);
    const bool more = parser->unknown.size() == mostUnknownNames;
    const std::size_t listed = parser->unknown.size() - (more ? 1 : 0);
    for (std::size_t i = 0; i < listed; ++i)
        text.append(i > 0 ? ", " : "").append(SIdPool_GetId(parser->unknown[i]));
    return more ? text + ", ..." : text;
}

struct Finish {
    bool close = true;
    bool expectEnd = true;
    bool reportErrors = false;
    bool reportUnknown = true;
};

bool Finish(Finish how, TextOut text) {
    text.set("");
    if (IsRefused()) {
        FileIO file = parser->refused.back();
        parser->refused.pop_back();
        if (how.close) FileIO_Close(file);
        text.set(Message(4));
        return false; // and SDataIO_error still tells why; the outer parse knows its own state
    }
    if (const auto& missing = SMacros_Missing()) {
        parser->failed = false; // an error that was found stands behind it, and may come from it
        Fail(SPrintf_Format(Message(109), missing->name), missing->position);
    }
    if (SMacros_unreadable) SDataIO_ParseError(Message(107));
    if (SMacros_unclosed && how.expectEnd) SDataIO_ParseError(Message(108));
    if (how.expectEnd && Scanner_currSym != End) SDataIO_SyntaxErrorExpected("EOF");
    FileIO file = std::exchange(parser->file, FileIO{});
    const std::size_t line = how.reportErrors && parser->failed ? LineAt(file, parser->errorPosition) : 0;
    if (how.close) FileIO_Close(file);
    SMacros_EchoMode(parser->echoMode);
    SDataIO_error = parser->failed ? SDataIOError::Syntax : SDataIOError::None;

    if (how.reportErrors && parser->failed) {
        text.set(parser->firstError + (line > 0 ? SPrintf_Format(Message(103), line) : ""));
        return false;
    }
    if (how.reportUnknown && !parser->unknown.empty()) {
        text.set(ListOfUnknown());
        return false;
    }
    return true;
}

} // namespace

bool SDataIO_Load(std::string_view path, SDataIOFieldProc readField, std::string& text) {
    text.clear();
    const ErrorLevel level;
    const FileIO file = FileIO_Open(path, FileAccessMode::Read);
    if (!file) {
        Messages_ErrorReason(text);
        return false;
    }
    SDataIO_StartParse(file);
    SDataIO_ParseFields(readField);
    SDataIO_FinishParseEnhanced(true, false, text);
    return SDataIO_error == SDataIOError::None;
}

bool SDataIO_IsParsing() {
    return static_cast<bool>(parser->file);
}

void SDataIO_StartParse(FileIO file) {
    if (parser->file) {
        parser->refused.push_back(file);
        SDataIO_error = SDataIOError::NestedParse;
        OutIn_WriteStringLn(FileIO_stderr, "SDataIO: nested parse");
        Messages_Error("SDataIO", 4);
        return;
    }
    *parser = Parser{};
    parser->file = file;
    parser->echoMode = SMacros_EchoMode(0);
    SDataIO_error = SDataIOError::None;
    Scanner_LongStrings(true);
    Scanner_SetInput(file);
    Scanner_GetSym();
}

void SDataIO_ParseFields(SDataIOFieldProc readField) {
    if (IsRefused()) return;
    while (!parser->failed && IsName(Scanner_currSym)) {
        const SIdPoolId field = Scanner_currIdent;
        Scanner_GetSym();
        if (Scanner_currSym != Equal) return SDataIO_SyntaxErrorExpected("=");
        readField(field);
        parser->refused.clear(); // what was refused meanwhile is over
        SDataIO_error = parser->failed ? SDataIOError::Syntax : SDataIOError::None;
        if (parser->failed) return;
        Scanner_GetSym();
        if (Scanner_currSym != Semicolon) return SDataIO_SyntaxErrorExpected(";");
        Scanner_GetSym();
    }
}

bool SDataIO_FinishParse(TextOut text) {
    return Finish({}, text);
}

bool SDataIO_FinishParseWithoutClose(TextOut text) {
    return Finish({.close = false, .expectEnd = false}, text);
}

bool SDataIO_FinishParseEnhanced(bool close, bool tolerateUnknown, TextOut text) {
    return Finish({close, close, true, !tolerateUnknown}, text);
}

void SDataIO_AttachParser(BFileIO file) {
    BFileIO_Flush(file);
    const FileIO descriptor = FileIO_IntToFile(BFileIO_FileDesc(file));
    FileIO_Seek64(descriptor, BFileIO_GetPos64(file), SeekOrigin::Start);
    SDataIO_StartParse(descriptor);
}

bool SDataIO_DetachParser(BFileIO file, TextOut text) {
    if (!IsRefused()) BFileIO_Seek(file, SeekOrigin::Start, Scanner_GetPos());
    return SDataIO_FinishParseWithoutClose(text);
}

void SDataIO_ReadInt(std::int32_t& value) {
    ReadValue(value, "Integer");
}

void SDataIO_ReadCard(std::uint32_t& value) {
    ReadValue(value, "Integer");
}

void SDataIO_ReadInt64(std::int64_t& value) {
    ReadValue(value, "Integer");
}

void SDataIO_ReadReal(double& value) {
    ReadValue(value, "Real");
}

void SDataIO_ReadStr(TextOut text) {
    Scanner_GetSym();
    if (Scanner_currSym != String) return SDataIO_SyntaxErrorExpected("String");
    text.set(Scanner_currLSTR);
}

void SDataIO_ReadBool(bool& value) {
    std::size_t word = value ? 1 : 0;
    SDataIO_ReadEnum(word, parser->booleans);
    value = word % 2 == 1;
}

void SDataIO_ReadBitset(std::uint32_t& set) {
    set = 0;
    ReadSet(32, [&](std::size_t member) { set |= 1u << member; });
}

void SDataIO_ReadChannelSet(ChannelSet& set) {
    set = {};
    ReadSet(channels, [&](std::size_t member) { set.add(member); });
}

void SDataIO_ReadEnum(std::size_t& value, SDataIONames names) {
    Scanner_GetSym();
    if (!IsName(Scanner_currSym)) return SDataIO_SyntaxErrorExpected("Enumeration value");
    const auto found = std::find(names.begin(), names.end(), Scanner_currIdent);
    if (found != names.end() && *found != SIdPool_NoName) {
        value = static_cast<std::size_t>(found - names.begin());
        return;
    }
    std::string expected;
    for (std::size_t i = 0; i < names.size(); ++i) {
        if (names[i] == SIdPool_NoName) continue;
        if (!expected.empty()) expected += i + 1 < names.size() ? ", " : Message(105);
        expected += SIdPool_GetId(names[i]);
    }
    SDataIO_SyntaxErrorExpected(expected);
}

void SDataIO_ReadCardArray(std::span<std::uint32_t> values) {
    ReadArray(values);
}

void SDataIO_ReadIntArray(std::span<std::int32_t> values) {
    ReadArray(values);
}

void SDataIO_ReadInt64Array(std::span<std::int64_t> values) {
    ReadArray(values);
}

void SDataIO_ReadRealArray(std::span<double> values) {
    ReadArray(values);
}

void SDataIO_ReadSub(SDataIOFieldProc readField) {
    Scanner_GetSym();
    if (Scanner_currSym != LeftBrace) return SDataIO_SyntaxErrorExpected("{");
    if (parser->nesting == deepestNesting) return SDataIO_ParseError(Message(102));
    ++parser->nesting;
    Scanner_GetSym();
    SDataIO_ParseFields(readField);
    --parser->nesting;
    if (!parser->failed && Scanner_currSym != RightBrace) SDataIO_SyntaxErrorExpected("}");
}

void SDataIO_ReadUnknown(SDataIOUnknownList& list, SIdPoolId field) {
    SDataIO_ReadLiterally(list.emplace_back(SDataIOUnknown{field, {}}).value);
}

void SDataIO_UnknownAttribute(SIdPoolId field) {
    std::string value;
    SDataIO_ReadLiterally(value);
    std::vector<SIdPoolId>& unknown = parser->unknown;
    if (unknown.size() < mostUnknownNames &&
        std::find(unknown.begin(), unknown.end(), field) == unknown.end())
        unknown.push_back(field);
}

void SDataIO_ReadLiterally(std::string& value) {
    constexpr std::string_view opening = "([{", closing = ")]}";
    static constexpr auto ordinary = [] {
        std::array<bool, 256> plain;
        plain.fill(true);
        for (const char c : {'(', '[', '{', ')', ']', '}', ';', '"', '\''})
            plain[static_cast<unsigned char>(c)] = false;
        return plain;
    }();
    value.clear();
    std::string expected; // the brackets that will close the open ones
    while (!SMacros_AtEnd()) {
        const char c = SMacros_currChar;
        if (!ordinary[static_cast<unsigned char>(c)]) {
            if (c == ';' && expected.empty()) return;
            if (c == '"' || c == '\'') {
                CopyQuoted(value);
                continue;
            }
            if (const std::size_t kind = opening.find(c); kind != npos) {
                if (expected.size() == deepestNesting) return SDataIO_ParseError(Message(102));
                expected += closing[kind];
            } else if (closing.find(c) != npos) {
                if (expected.empty() || expected.back() != c)
                    return SDataIO_SyntaxErrorUnexpected(std::string_view(&c, 1));
                expected.pop_back();
            }
        }
        value += c;
        SMacros_GetChar();
    }
}

void SDataIO_ReadNumber(std::uint32_t& value) {
    ReadNumber(value, "Cardinal");
}

void SDataIO_ReadNumber(std::int32_t& value) {
    ReadNumber(value, "Integer");
}

void SDataIO_ReadNumber(std::int64_t& value) {
    ReadNumber(value, "Integer64");
}

void SDataIO_ReadNumber(double& value) {
    ReadNumber(value, "Number");
}

void SDataIO_ParseError(std::string_view text) {
    Fail(text, SMacros_IsInInclude() ? -1 : Scanner_GetPos());
}

void SDataIO_SyntaxErrorExpected(std::string_view what) {
    SDataIO_ParseError(SPrintf_Format(Message(100), what));
}

void SDataIO_SyntaxErrorUnexpected(std::string_view what) {
    SDataIO_ParseError(SPrintf_Format(Message(101), what));
}
