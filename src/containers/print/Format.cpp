#include "containers/print/Format.h"

#include "base/texts/StringOp.h"

#include <utility>

namespace {

constexpr std::int64_t largestNumber = 1'000'000'000;

int HexValue(char c) {
    if (StringOp_IsDecimalNum(c)) return c - '0';
    const char upper = StringOp_Upper(c);
    return upper >= 'A' && upper <= 'F' ? upper - 'A' + 10 : -1;
}

} // namespace

Format::Piece Format::next() {
    while (!rest_.empty()) {
        if (takeIf('%')) {
            takeDirective();
            return Value;
        }
        if (takeIf('\\')) {
            if (!takeEscape()) continue;
            literal = {&character_, 1};
            return Literal;
        }
        literal = rest_.substr(0, rest_.find_first_of("%\\"));
        rest_.remove_prefix(literal.size());
        return Literal;
    }
    return End;
}

char Format::take() {
    if (rest_.empty()) BMisc_Halt();
    const char c = rest_[0];
    rest_.remove_prefix(1);
    return c;
}

bool Format::takeIf(char c) {
    if (!rest_.starts_with(c)) return false;
    rest_.remove_prefix(1);
    return true;
}

// A number of the format, or one of the table.
std::int32_t Format::takeNumber() {
    const bool fromTable = takeIf('#');
    const bool negative = !fromTable && takeIf('-');
    std::int64_t value = 0;
    while (!rest_.empty() && StringOp_IsDecimalNum(rest_[0])) {
        value = value * 10 + (take() - '0');
        if (value > largestNumber) BMisc_Halt();
    }
    if (!fromTable) return static_cast<std::int32_t>(negative ? -value : value);
    const std::span<const std::uint32_t> table = CurrentNumberTable();
    if (static_cast<std::size_t>(value) >= table.size()) BMisc_Halt();
    return static_cast<std::int32_t>(table[static_cast<std::size_t>(value)]);
}

// Of an escape, with the point that closes it.
std::uint32_t Format::takeCount() {
    const std::int32_t count = takeNumber();
    if (count < 0 || take() != '.') BMisc_Halt();
    return static_cast<std::uint32_t>(count);
}

void Format::takeDirective() {
    directive = {.times = std::exchange(times_, 1), .move = std::exchange(move_, {})};
    directive.skip = takeIf('*');
    directive.pointer = takeIf('p');
    directive.calculate = scanning_ && takeIf('e');
    for (const char modifier : {'b', 'h', 'l'}) {
        if (directive.modifier == '\0' && takeIf(modifier)) directive.modifier = modifier;
    }
    if (directive.modifier == 'l') takeIf('l');
    directive.width = takeNumber();
    if (!scanning_ && takeIf('.')) directive.precision = takeNumber();

    directive.letter = take();
    const std::string_view letters = scanning_ ? "duxXotcCBSafsi" : "duxXotcCBSafsD";
    bool sound = letters.find(directive.letter) != std::string_view::npos;
    if (directive.precision)
        sound = sound && std::string_view("BCc").find(directive.letter) == std::string_view::npos;
    if (directive.modifier != '\0' && !directive.isNumber()) {
        const std::string_view ignoring = scanning_ ? "" : "cC";
        const std::string_view ignoringShort = scanning_ ? "cCBSafsi" : "cCaf";
        sound = sound && (directive.modifier == 'h' ? ignoringShort : ignoring).find(directive.letter) !=
                             std::string_view::npos;
    }
    if (directive.calculate) sound = sound && directive.letter != 's' && directive.letter != 'i';
    if (!sound) BMisc_Halt();
}

bool Format::takeEscape() {
    const char c = take();
    switch (c) {
    case 'n':
        character_ = '\n';
        return true;
    case 't':
        character_ = '\t';
        return true;
    case '%':
    case '\\':
        character_ = c;
        return true;
    case 'r':
        times_ = takeCount();
        if (times_ == 0) BMisc_Halt();
        return false;
    case 'o':
        move_.origin = takeIf('+') ? FieldMove::Forward : takeIf('-') ? FieldMove::Back : FieldMove::Start;
        move_.distance = takeCount();
        return false;
    default:
        character_ = takeCode(c);
        return true;
    }
}

char Format::takeCode(char first) {
    if (!StringOp_IsDecimalNum(first)) BMisc_Halt();
    int code = 0;
    for (char c = first; c != '.'; c = take()) {
        if (HexValue(c) < 0) BMisc_Halt();
        code = code * 16 + HexValue(c);
        if (code > 255) BMisc_Halt();
    }
    return static_cast<char>(code);
}
