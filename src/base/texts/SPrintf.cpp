#include "base/texts/SPrintf.h"

#include "base/numbers/BConvert.h"
#include "base/process/Utility.h"
#include "base/texts/StringOp.h"

#include <algorithm>
#include <array>
#include <cstdlib>

namespace {

constexpr std::int32_t largestField = 5120; // a width from a template asks for no more than this

enum class Cut : std::uint8_t { None, Left, Right };

// What stands at a "%": modifiers and the character behind them.
struct Specifier {
    char letter = '\0'; // NUL at the text's end
    std::size_t length = 0;
    bool zeros = false;
    std::int32_t width = 0;
    std::int32_t precision = 6;
    Cut cut = Cut::None;

    explicit Specifier(std::string_view text) {
        const std::size_t end = std::min(text.find_first_not_of("!$+-.0123456789", 1), text.size());
        length = std::min(end + 1, text.size());
        if (end < text.size()) letter = text[end];
        std::string_view modifiers = text.substr(1, end - 1);
        zeros = modifiers.starts_with('0');
        TakeNumber(modifiers, width);
        if (modifiers.starts_with('.')) {
            modifiers.remove_prefix(1);
            TakeNumber(modifiers, precision);
        }
        if (modifiers.starts_with('!')) cut = Cut::Right;
        if (modifiers.starts_with('$')) cut = Cut::Left;
    }

    std::size_t Width() const { return static_cast<std::size_t>(std::abs(width)); }

private:
    static void TakeNumber(std::string_view& text, std::int32_t& number) {
        if (BConvert_StrToInt(text, number)) number = std::clamp(number, -largestField, largestField);
    }
};

// From six characters on, a mark shows where something is missing.
void CutTo(std::string& text, std::size_t width, Cut cut) {
    if (cut == Cut::None || text.size() <= width) return;
    if (cut == Cut::Left) {
        text.erase(0, text.size() - width);
        if (width > 5) text.front() = '<';
    } else {
        text.resize(width);
        if (width > 5) text.back() = '>';
    }
}

std::string NumberText(const SPrintfValue& value, const Specifier& how) {
    std::string text;
    switch (value.kind) {
    case SPrintfValue::Kind::Signed:
        BConvert_Int64ToStr(text, static_cast<std::int64_t>(value.integer), how.Width());
        break;
    case SPrintfValue::Kind::Unsigned:
        BConvert_Card64ToStr(text, value.integer, how.Width());
        break;
    default:
        BConvert_RealToStr(text, std::abs(how.width), how.precision, value.real);
    }
    CutTo(text, how.Width(), how.cut);
    if (how.zeros) {
        std::fill_n(text.begin(), std::min(text.find_first_not_of(' '), text.size()), '0');
    }
    return text;
}

// A text that has no room keeps its end; numbers that have none are left out.
std::string WordText(std::string_view value, const Specifier& how, std::size_t room) {
    std::string text(value);
    if (text.size() > room) {
        CutTo(text, room, Cut::Left);
        return text;
    }
    if (text.size() < how.Width()) {
        text.insert(how.width < 0 ? text.size() : 0, how.Width() - text.size(), ' ');
    }
    CutTo(text, how.Width(), how.cut);
    return text;
}

std::string Formatted(const SPrintfValue& value, const Specifier& how, std::size_t room) {
    if (value.kind == SPrintfValue::Kind::Text) return WordText(value.text, how, room);
    if (value.kind == SPrintfValue::Kind::Char) {
        return std::string(value.integer != 0 ? 1 : 0, static_cast<char>(value.integer));
    }
    return NumberText(value, how);
}

char Letter(const SPrintfValue& value) {
    constexpr std::string_view letters = "ddfsc"; // in the order of the kinds
    return letters[static_cast<std::size_t>(value.kind)];
}

// Reads the pattern once. The result has to leave room for a NUL in the capacity.
std::string Fill(std::string_view pattern, std::span<const SPrintfValue> values, std::size_t capacity,
                 bool onlyFirst) {
    std::string result;
    std::array<std::size_t, 256> next{}; // for each letter, the first value that may still be its
    std::string_view rest = UpToNul(pattern);
    for (std::size_t at; (at = rest.find('%')) != npos;) {
        result.append(rest.substr(0, at));
        rest.remove_prefix(at);
        const Specifier how(rest);
        if (how.letter == '%' && how.length == 2) {
            result += '%';
            rest.remove_prefix(2);
            continue;
        }
        std::size_t& index = next[static_cast<unsigned char>(how.letter)];
        while (index < values.size() && Letter(values[index]) != how.letter) ++index;
        if (index == values.size()) { // the letter behind may be the next "%"
            const std::size_t kept = how.letter == '\0' ? how.length : how.length - 1;
            result.append(rest.substr(0, kept));
            rest.remove_prefix(kept);
            continue;
        }
        rest.remove_prefix(how.length);
        const std::size_t length = result.size() + rest.size();
        const std::size_t room = capacity > length ? capacity - 1 - length : 0;
        const std::string inserted = Formatted(values[index++], how, room);
        if (inserted.size() <= room) result += inserted;
        if (onlyFirst) break;
    }
    return result.append(rest);
}

void FillFirst(TextOut text, const SPrintfValue& value) {
    text.set(Fill(text.view(), {&value, 1}, text.capacity(), true));
}

struct Now {
    DateRec date;
    TimeRec time;
    Now() { Utility_GetSysDateTime(date, time); }
};

} // namespace

std::string SPrintf_Fill(std::string_view pattern, std::span<const SPrintfValue> values) {
    return Fill(pattern, values, npos, false);
}

void SPrintf_Card(TextOut text, std::uint32_t value) {
    FillFirst(text, value);
}

void SPrintf_Card64(TextOut text, std::uint64_t value) {
    FillFirst(text, value);
}

void SPrintf_Int(TextOut text, std::int32_t value) {
    FillFirst(text, value);
}

void SPrintf_Int64(TextOut text, std::int64_t value) {
    FillFirst(text, value);
}

void SPrintf_LongInt(TextOut text, std::int64_t value) {
    FillFirst(text, value);
}

void SPrintf_Real(TextOut text, double value) {
    FillFirst(text, value);
}

void SPrintf_String(TextOut text, std::string_view value) {
    FillFirst(text, value);
}

void SPrintf_EscapedPath(TextOut text, std::string_view path) {
    std::string escaped(path);
    StringOp_EscapeShellMetaChars(escaped);
    std::string filled(text.view());
    FillFirst(filled, escaped);
    if (escaped.find('\n') != npos || !text.set(filled)) text.set("");
}

void SPrintf_Char(TextOut text, char value) {
    FillFirst(text, value);
}

void SPrintf_Date(TextOut text) {
    const Now now;
    FillFirst(text, SPrintf_Format("%02d.%02d.%d", now.date.day, now.date.month, now.date.year));
}

void SPrintf_ISODate(TextOut text) {
    const Now now;
    FillFirst(text, SPrintf_Format("%d-%02d-%02d", now.date.year, now.date.month, now.date.day));
}

void SPrintf_Time(TextOut text) {
    SPrintf_FlexiTime(text, ":", 2);
}

void SPrintf_FlexiTime(TextOut text, std::string_view separator, std::uint32_t parts) {
    const Now now;
    std::string time = SPrintf_Format("%02d", now.time.hour);
    if (parts >= 2) time += SPrintf_Format("%s%02d", separator, now.time.minute);
    if (parts >= 3) time += SPrintf_Format("%s%02d", separator, now.time.second);
    if (parts >= 4) time += SPrintf_Format("%s%03d", separator, now.time.millisecond);
    FillFirst(text, time);
}
