#include "containers/print/CIO.h"

#include "base/files/BOutIn.h"
#include "containers/print/BConv.h"
#include "containers/print/BLongs.h"
#include "containers/print/BMisc.h"
#include "containers/print/Format.h"
#include "std/base/libbase/DynStr.h"

#include <algorithm>
#include <string>

constinit std::size_t CIO_nParsPrinted = 0;
constinit std::size_t CIO_nParsScanned = 0;
constinit std::size_t CIO_scanErrIndex = 0;
constinit CIOCalculator CIO_calc = CIO_Calc;

namespace {

constinit BFileIO input{}, output{}, errors{}; // null for the process's own

constexpr std::size_t keptTables = 4;
constinit std::span<const std::uint32_t> tables[keptTables + 1] = {}; // the first is no table
constinit std::size_t table = 0;

constexpr std::size_t longestLine = 4096;

template <class T> T Load(std::span<const std::byte> bytes) {
    T value;
    std::memcpy(&value, bytes.data(), sizeof value);
    return value;
}

template <class T> void Store(std::span<std::byte> bytes, const T& value) {
    std::memcpy(bytes.data(), &value, sizeof value);
}

// ---- Printing ------------------------------------------------------------------------------------

using Printed = Values<const std::byte, CIOValue>;

std::size_t PrintedSize(const Directive& directive, const Printed& values) {
    switch (directive.letter) {
    case 'c':
    case 'C':
    case 'B':
        return 1;
    case 'S':
        return 4;
    case 'a':
    case 'f':
        return 8;
    case 's': // the precision is the field's size
        return values.isRecord() && directive.precision
                   ? static_cast<std::size_t>(std::max(*directive.precision, 0))
                   : 0;
    case 'D':
        if (!values.isRecord()) return sizeof(DynStr*);
        if (directive.precision.value_or(0) < static_cast<std::int32_t>(sizeof(DynStr*))) BMisc_Halt();
        return static_cast<std::size_t>(*directive.precision);
    }
    return directive.modifier == 'b' ? 1 : directive.modifier == 'h' ? 2 : directive.modifier == 'l' ? 8 : 4;
}

bool PrintNumber(TextOut buffer, const Directive& directive, std::span<const std::byte> value) {
    const BConvNumber form{.base = directive.base(),
                           .width = directive.width,
                           .precision = directive.precision.value_or(0),
                           .digitFirst = directive.letter == 'X'};
    if (directive.modifier == 'l') {
        return directive.isSigned() ? BLongs_LongToStr(buffer, Load<std::int64_t>(value), form)
                                    : BLongs_LongToStr(buffer, Load<std::uint64_t>(value), form);
    }
    if (directive.modifier == 'h')
        return BConv_NumToStr(buffer, std::uint32_t{Load<std::uint16_t>(value)}, form);
    if (directive.isSigned()) {
        const std::int32_t number =
            directive.modifier == 'b' ? Load<std::int8_t>(value) : Load<std::int32_t>(value);
        return BConv_NumToStr(buffer, number, form);
    }
    const std::uint32_t number =
        directive.modifier == 'b' ? Load<std::uint8_t>(value) : Load<std::uint32_t>(value);
    return BConv_NumToStr(buffer, number, form);
}

std::int32_t RealDigits(const Directive& directive) {
    if (directive.precision) return std::max(*directive.precision, 0);
    if (directive.width == 0) return -14;
    std::int32_t field = std::abs(directive.width);
    if (directive.width > 1000) field -= 1000;
    return -std::max(field - 8, 1);
}

bool PrintText(TextOut buffer, const Directive& directive, std::span<const std::byte> value) {
    const auto* const text = reinterpret_cast<const char*>(value.data());
    std::size_t size = value.size();
    if (directive.pointer && size == 0) size = npos; // only the address is known
    if (directive.precision)
        size = std::min(size, static_cast<std::size_t>(std::max(*directive.precision, 0)));
    return BConv_ItemToStr(buffer, size == npos ? std::string_view(text) : UpToNul({text, size}),
                           directive.width);
}

bool Print(TextOut buffer, const Directive& directive, std::span<const std::byte> value) {
    switch (directive.letter) {
    case 'c':
        return BConv_CharToStr(buffer, Load<char>(value), directive.width);
    case 'C': {
        const char c = Load<char>(value);
        return BConv_CharToStr(buffer, c >= 32 && c <= 127 ? c : '.', directive.width);
    }
    case 'B':
        return BConv_BoolToStr(buffer, Load<std::uint8_t>(value) != 0, directive.width);
    case 'S':
        return BConv_BitsetToStr(buffer, Load<std::uint32_t>(value), directive.precision.value_or(0),
                                 directive.width);
    case 'a':
        return BConv_AddrToStr(buffer, Load<const void*>(value), directive.precision.value_or(0),
                               directive.width);
    case 'f':
        return BConv_RealToStr(buffer, Load<double>(value), RealDigits(directive), directive.width);
    case 's':
        return PrintText(buffer, directive, value);
    case 'D': {
        const auto* const string = Load<const DynStr*>(value);
        return BConv_PutStrToStr(buffer, string ? DSStr(*string) : "", longestLine - 1, directive.width);
    }
    }
    return PrintNumber(buffer, directive, value);
}

void Print(TextOut buffer, std::string_view text, Printed& values) {
    BMisc_serviceDone = true;
    CIO_nParsPrinted = 0;
    Format format(UpToNul(text), false);
    while (const Format::Piece piece = format.next()) {
        if (piece == Format::Literal) {
            if (!buffer.append(format.literal)) BMisc_Halt();
            continue;
        }
        const Directive& directive = format.directive;
        for (std::uint32_t i = 0; i < directive.times; ++i) {
            const auto value = values.take(directive, PrintedSize(directive, values), i == 0);
            if (!directive.skip && !Print(buffer, directive, value)) return;
            ++CIO_nParsPrinted;
        }
    }
}

// ---- Scanning ------------------------------------------------------------------------------------

using Scanned = Values<std::byte, CIOVariable>;

std::size_t ScannedSize(const Directive& directive, const Scanned& values) {
    switch (directive.letter) {
    case 'c':
    case 'C':
    case 'B':
        return 1;
    case 'a':
    case 'f':
        return 8;
    case 's':
    case 'i':
        if ((values.isRecord() || directive.pointer) && directive.width <= 0) BMisc_Halt();
        return static_cast<std::size_t>(std::max(directive.width, 0));
    }
    return directive.modifier == 'b' ? 1 : directive.modifier == 'l' ? 8 : 4;
}

CIOKind KindOf(const Directive& directive) {
    switch (directive.letter) {
    case 'f':
        return CIOKind::Real;
    case 'd':
        return CIOKind::Signed;
    case 'c':
    case 'C':
        return CIOKind::Char;
    case 'B':
        return CIOKind::Bool;
    case 'S':
        return CIOKind::Set;
    case 'a':
        return CIOKind::Address;
    }
    return CIOKind::Unsigned;
}

template <class T, class Read>
bool ReadValue(const Directive& directive, std::span<std::byte> target, Read read) {
    T value{};
    const bool found = read(value);
    if (found && !directive.skip) Store(target, value);
    return found;
}

template <class Small, class Number>
bool ScanByte(std::string_view& text, const Directive& directive, std::span<std::byte> target) {
    Number number = 0;
    if (!BConv_StrToNum(text, directive.base(), directive.letter == 'X', number)) return false;
    if (number != static_cast<Small>(number)) BMisc_Halt();
    if (!directive.skip) Store(target, static_cast<Small>(number));
    return true;
}

bool ScanNumber(std::string_view& text, const Directive& directive, std::span<std::byte> target) {
    const std::uint32_t base = directive.base();
    const bool digitFirst = directive.letter == 'X';
    if (directive.modifier == 'b') {
        return directive.isSigned() ? ScanByte<std::int8_t, std::int32_t>(text, directive, target)
                                    : ScanByte<std::uint8_t, std::uint32_t>(text, directive, target);
    }
    if (directive.modifier == 'l') {
        const auto read = [&](auto& value) { return BLongs_StrToLong(text, base, digitFirst, value); };
        return directive.isSigned() ? ReadValue<std::int64_t>(directive, target, read)
                                    : ReadValue<std::uint64_t>(directive, target, read);
    }
    const auto read = [&](auto& value) { return BConv_StrToNum(text, base, digitFirst, value); };
    return directive.isSigned() ? ReadValue<std::int32_t>(directive, target, read)
                                : ReadValue<std::uint32_t>(directive, target, read);
}

bool ScanRest(std::string_view& text, const Directive& directive, std::span<std::byte> target) {
    if (!directive.skip) {
        if (text.size() > target.size()) BMisc_Halt();
        TextOut(target.data(), target.size()).set(text);
    }
    text.remove_prefix(text.size());
    return true;
}

bool Scan(std::string_view& text, const Directive& directive, std::span<std::byte> target) {
    switch (directive.letter) {
    case 'c':
        if (!BConv_SSkipWhite(text)) return BMisc_serviceDone = false;
        [[fallthrough]];
    case 'C':
        return ReadValue<char>(directive, target, [&](char& c) { return BConv_StrToChar(text, c); });
    case 'B':
        return ReadValue<bool>(directive, target, [&](bool& value) { return BConv_StrToBool(text, value); });
    case 'S':
        return ReadValue<std::uint32_t>(directive, target,
                                        [&](std::uint32_t& set) { return BConv_StrToBitset(text, set); });
    case 'a':
        return true; // addresses aren't read
    case 'f':
        return ReadValue<double>(directive, target,
                                 [&](double& value) { return BConv_StrToReal(text, value); });
    case 's':
        return ScanRest(text, directive, target);
    case 'i': {
        std::string item;
        if (!BConv_StrNToItem(text, target.size(), false, item)) return false;
        if (!directive.skip) TextOut(target.data(), target.size()).set(item);
        return true;
    }
    }
    return ScanNumber(text, directive, target);
}

void Scan(std::string_view& text, std::string_view formatText, Scanned& variables) {
    BMisc_serviceDone = true;
    CIO_nParsScanned = 0;
    text = UpToNul(text);
    Format format(UpToNul(formatText), true);
    while (const Format::Piece piece = format.next()) {
        if (piece == Format::Literal) {
            if (!text.starts_with(format.literal)) BMisc_Halt();
            text.remove_prefix(format.literal.size());
            continue;
        }
        const Directive& directive = format.directive;
        for (std::uint32_t i = 0; i < directive.times; ++i) {
            const std::size_t size = ScannedSize(directive, variables);
            std::span<std::byte> target = variables.take(directive, size, i == 0);
            if (size > 0) target = target.first(size);
            if (directive.calculate) {
                CIO_calc(text, KindOf(directive), BytesOut(target.data(), target.size()));
            } else if (!Scan(text, directive, target)) {
                return;
            }
            ++CIO_nParsScanned;
        }
    }
}

template <class Run> void ScanLine(BFileIO file, Run run) {
    Text<longestLine> line;
    BOutIn_ReadString(file, line);
    std::string_view rest = line;
    run(rest);
    CIO_scanErrIndex = line.view().size() - rest.size();
}

} // namespace

std::span<const std::uint32_t> CurrentNumberTable() {
    return tables[table];
}

void CIO_SPrN(TextOut buffer, std::string_view format, std::span<const CIOValue> values) {
    Printed list(values);
    Print(buffer, format, list);
}

std::size_t CIO_SPrRecord(TextOut buffer, std::string_view format, BytesIn record) {
    Printed fields{std::span<const std::byte>(record)};
    Print(buffer, format, fields);
    return fields.offset();
}

void CIO_FPrN(BFileIO file, std::string_view format, std::span<const CIOValue> values) {
    std::string text;
    CIO_SPrN(text, format, values);
    CIO_FPutString(file, text);
}

void CIO_FPrRecord(BFileIO file, std::string_view format, BytesIn record) {
    std::string text;
    CIO_SPrRecord(text, format, record);
    CIO_FPutString(file, text);
}

void CIO_EPrRecord(std::string_view format, BytesIn record) {
    CIO_FPrRecord(CIO_Stderr(), format, record);
}

void CIO_PrRecord(std::string_view format, BytesIn record) {
    CIO_FPrRecord(CIO_Stdout(), format, record);
}

void CIO_SScN(std::string_view& text, std::string_view format, std::span<const CIOVariable> variables) {
    Scanned list(variables);
    Scan(text, format, list);
}

std::size_t CIO_SScRecord(std::string_view& text, std::string_view format, BytesOut record) {
    Scanned fields{std::span<std::byte>(record)};
    Scan(text, format, fields);
    return fields.offset();
}

void CIO_FScN(BFileIO file, std::string_view format, std::span<const CIOVariable> variables) {
    ScanLine(file, [&](std::string_view& line) { CIO_SScN(line, format, variables); });
}

void CIO_FScRecord(BFileIO file, std::string_view format, BytesOut record) {
    ScanLine(file, [&](std::string_view& line) { CIO_SScRecord(line, format, record); });
}

void CIO_EScRecord(std::string_view format, BytesOut record) {
    CIO_FScRecord(CIO_Stderr(), format, record);
}

void CIO_ScRecord(std::string_view format, BytesOut record) {
    CIO_FScRecord(CIO_Stdin(), format, record);
}

void CIO_FPutString(BFileIO file, std::string_view text) {
    BOutIn_WriteString(file, text);
}

void CIO_FReadString(BFileIO file, TextOut text) {
    BOutIn_ReadString(file, text);
}

void CIO_FMsg(BFileIO file, std::string_view text) {
    BOutIn_WriteStringLn(file, text);
}

void CIO_EMsg(std::string_view text) {
    CIO_FMsg(CIO_Stderr(), text);
}

void CIO_Msg(std::string_view text) {
    CIO_FMsg(CIO_Stdout(), text);
}

void CIO_FPrLn(BFileIO file) {
    BOutIn_WriteLn(file);
}

void CIO_EPrLn() {
    CIO_FPrLn(CIO_Stderr());
}

void CIO_PrLn() {
    CIO_FPrLn(CIO_Stdout());
}

void CIO_FFlush(BFileIO file) {
    BFileIO_Flush(file);
}

void CIO_EFlush() {
    CIO_FFlush(CIO_Stderr());
}

void CIO_Flush() {
    CIO_FFlush(CIO_Stdout());
}

void CIO_SetStdin(BFileIO file) {
    input = file;
}

void CIO_SetStdout(BFileIO file) {
    output = file;
}

void CIO_SetStderr(BFileIO file) {
    errors = file;
}

BFileIO CIO_Stdin() {
    return input ? input : BFileIO_StdIn();
}

BFileIO CIO_Stdout() {
    return output ? output : BFileIO_StdOut();
}

BFileIO CIO_Stderr() {
    return errors ? errors : BFileIO_StdErr();
}

void CIO_DefNValues(std::span<const std::uint32_t> numbers) {
    if (table == keptTables) BMisc_Halt();
    tables[++table] = numbers;
}

void CIO_UndefNValues() {
    if (table == 0) BMisc_Halt();
    --table;
}

void CIO_Calc(std::string_view&, CIOKind, BytesOut) {}
