#include "base/texts/StringOp.h"

#include "base/numbers/BConvert.h"
#include "base/texts/Strings.h"

#include <algorithm>
#include <cstdint>

namespace {

constexpr std::string_view whiteOrLineEnd = " \b\n\f\r"; // TAB is text
constexpr std::string_view shellMetaChars = " \t|!\"#$&'()*;<>?[\\]`{}~";

bool Holds(std::string_view set, char c) {
    return set.find(c) != npos;
}

std::string_view WithoutLeading(std::string_view text) {
    return text.substr(std::min(text.find_first_not_of(whiteOrLineEnd), text.size()));
}

std::string_view WithoutTrailing(std::string_view text) {
    return text.substr(0, text.find_last_not_of(whiteOrLineEnd) + 1);
}

// The first c that no backslash escapes. A backslash itself is never found.
std::size_t UnescapedPos(std::string_view text, char c, std::size_t start) {
    bool escaped = false;
    for (std::size_t i = start; i < text.size(); ++i) {
        if (text[i] == '\\') {
            escaped = !escaped;
            continue;
        }
        if (text[i] == c && !escaped) return i;
        escaped = false;
    }
    return npos;
}

// Builds a changed text whose insertions must leave room for a NUL, as TextOut::insert does.
class Rewriter {
public:
    explicit Rewriter(TextOut text) : capacity_(text.capacity()), length_(text.view().size()) {
        result_.reserve(length_ + 16);
    }
    void Keep(std::string_view part) { result_.append(part); }
    void Drop(std::size_t count) { length_ -= count; }
    void Insert(std::string_view part) {
        if (length_ + part.size() >= capacity_) return;
        result_.append(part);
        length_ += part.size();
    }
    const std::string& Result() const { return result_; }

private:
    std::size_t capacity_;
    std::size_t length_; // with what is still to be kept
    std::string result_;
};

void ReplaceOccurrences(TextOut text, std::string_view pattern, std::string_view replacement, bool all) {
    pattern = UpToNul(pattern);
    replacement = UpToNul(replacement);
    std::string_view rest = text.view();
    std::size_t at = pattern.empty() ? npos : rest.find(pattern);
    if (at == npos) return;
    Rewriter changed(text);
    do {
        changed.Keep(rest.substr(0, at));
        changed.Drop(pattern.size());
        changed.Insert(replacement);
        rest.remove_prefix(at + pattern.size());
        at = all ? rest.find(pattern) : npos;
    } while (at != npos);
    changed.Keep(rest);
    text.set(changed.Result());
}

// The number behind a mark in a placeholder, as a length that a value can be given.
bool LengthBehind(std::string_view placeholder, char mark, std::size_t& length) {
    const std::size_t at = placeholder.find(mark);
    if (at == npos) return false;
    std::string_view number = placeholder.substr(at + 1);
    std::uint32_t value = 0;
    if (!BConvert_StrToCard(number, value)) return false;
    length = std::clamp<std::size_t>(value, 1, 60);
    return true;
}

} // namespace

void StringOp_Null(TextOut text) {
    text.set("");
}

std::size_t StringOp_Length(std::string_view text) {
    return Strings_Length(text);
}

void StringOp_Assign(std::string_view source, TextOut target) {
    target.set(source);
}

int StringOp_CompareStr(std::string_view a, std::string_view b) {
    return Strings_CompareStr(a, b);
}

int StringOp_CompareStrIgnoreCase(std::string_view a, std::string_view b) {
    a = UpToNul(a);
    b = UpToNul(b);
    const auto [inA, inB] = std::mismatch(a.begin(), a.end(), b.begin(), b.end(), [](char x, char y) {
        return StringOp_Upper(x) == StringOp_Upper(y);
    });
    const int x = inA == a.end() ? 0 : StringOp_Upper(*inA);
    const int y = inB == b.end() ? 0 : StringOp_Upper(*inB);
    return (x > y) - (x < y);
}

bool StringOp_Equal(std::string_view a, std::string_view b) {
    return Strings_Equal(a, b);
}

bool StringOp_IsAlpha(char c) {
    return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || (c >= 192 && c <= 254 && c != 215 && c != 247);
}

bool StringOp_IsDecimalNum(char c) {
    return c >= '0' && c <= '9';
}

bool StringOp_IsWhite(char c) {
    return c == ' ' || c == '\b' || c == '\f';
}

bool StringOp_IsWhiteOrLn(char c) {
    return Holds(whiteOrLineEnd, c);
}

bool StringOp_IsShellMetaChar(char c) {
    return Holds(shellMetaChars, c);
}

char StringOp_Upper(char c) {
    const bool lower = (c >= 'a' && c <= 'z') || (c >= 224 && c <= 254 && c != 247);
    return lower ? static_cast<char>(c - 32) : c;
}

char StringOp_Lower(char c) {
    const bool upper = (c >= 'A' && c <= 'Z') || (c >= 192 && c <= 222 && c != 215);
    return upper ? static_cast<char>(c + 32) : c;
}

void StringOp_UpShift(TextOut text) {
    for (char& c : text.bytes()) c = StringOp_Upper(c);
}

void StringOp_LowShift(TextOut text) {
    for (char& c : text.bytes()) c = StringOp_Lower(c);
}

void StringOp_LStrip(TextOut text) {
    text.set(WithoutLeading(text.view()));
}

void StringOp_RStrip(TextOut text) {
    text.set(WithoutTrailing(text.view()));
}

void StringOp_LRStrip(TextOut text) {
    text.set(StringOp_Stripped(text.view()));
}

std::string_view StringOp_Stripped(std::string_view text) {
    return WithoutLeading(WithoutTrailing(UpToNul(text)));
}

void StringOp_CenterStr(TextOut text, std::size_t width) {
    const std::size_t length = text.view().size();
    if (length < width) text.insert(0, std::string((width - length) / 2, ' '));
}

std::string_view StringOp_NextWord(std::string_view& text) {
    text = WithoutLeading(UpToNul(text));
    const bool quoted = text.starts_with('"');
    if (quoted) text.remove_prefix(1);
    std::size_t end = text.find(quoted ? '"' : ' ');
    if (end != npos && !quoted) end = text.find_first_of(whiteOrLineEnd);
    const std::string_view word = text.substr(0, end);
    text.remove_prefix(word.size() + (quoted && end != npos ? 1 : 0));
    return word;
}

std::string_view StringOp_LastWord(std::string_view& text) {
    text = StringOp_Stripped(text);
    const bool quoted = text.size() > 1 && text.ends_with('"');
    if (quoted) text.remove_suffix(1);
    const std::size_t start = quoted ? text.rfind('"') : text.find_last_of(whiteOrLineEnd);
    const std::size_t rest = start == npos ? 0 : start;
    const std::string_view word = text.substr(rest + (quoted && start != npos ? 1 : 0));
    text = text.substr(0, rest);
    return word;
}

std::string_view StringOp_NextToken(std::string_view& text, char separator) {
    text = UpToNul(text);
    const std::size_t end = UnescapedPos(text, separator, 0);
    const std::string_view token = text.substr(0, end);
    text.remove_prefix(end == npos ? text.size() : end + 1);
    return token;
}

std::size_t StringOp_NumTokens(std::string_view text, char separator) {
    text = UpToNul(text);
    std::size_t count = 1;
    for (std::size_t at = 0; (at = UnescapedPos(text, separator, at)) != npos; ++at) ++count;
    return count;
}

std::string_view StringOp_NextLine(std::string_view& text) {
    text = UpToNul(text);
    const std::string_view line = text.substr(0, text.find('\n'));
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    return line;
}

void StringOp_ReplaceFirst(TextOut text, std::string_view pattern, std::string_view replacement) {
    ReplaceOccurrences(text, pattern, replacement, false);
}

void StringOp_ReplaceAll(TextOut text, std::string_view pattern, std::string_view replacement) {
    ReplaceOccurrences(text, pattern, replacement, true);
}

void StringOp_ReplaceStr(TextOut text, std::string_view key, std::string_view value) {
    key = WithoutLeading(UpToNul(key));
    const std::string_view old = text.view();
    const std::size_t start = key.empty() ? npos : old.find(key);
    if (start == npos) return;
    const std::size_t last = old.find(key[0] == '<' ? '>' : key[0], start + 1);
    const std::size_t end = last == npos ? old.size() : last + 1;

    const std::string_view placeholder = old.substr(start, std::min<std::size_t>(end - start, 128));
    const std::string_view modifiers = placeholder.substr(std::min(key.size(), placeholder.size()));
    std::string result(UpToNul(value));
    std::size_t length = 0;
    if (LengthBehind(modifiers, ':', length)) result.resize(std::min(result.size(), length));
    if (LengthBehind(modifiers, '=', length) && result.size() < length) {
        result.insert(0, length - result.size(), '0');
    }
    if (const std::size_t mark = modifiers.find('!'); mark != npos) {
        const std::string_view wanted = modifiers.substr(mark + 1, modifiers.size() - mark - 2);
        const bool begins = StringOp_BeginsWith(result, wanted);
        result.resize(begins ? std::min(result.size(), wanted.size() + 1) : 0);
    }
    text.erase(start, end - start);
    text.insert(start, result);
}

void StringOp_ConcatChar(std::string_view text, char c, TextOut result) {
    Strings_Concat(text, {&c, 1}, result);
}

void StringOp_InsertChar(char c, TextOut text, std::size_t index) {
    text.insert(index, {&c, 1});
}

bool StringOp_ContainsChar(std::string_view text, char c) {
    return Holds(UpToNul(text), c);
}

void StringOp_ReplaceChar(TextOut text, char from, char to) {
    const std::span<char> bytes = text.bytes();
    std::replace(bytes.begin(), bytes.end(), from, to);
}

void StringOp_DeleteChars(TextOut text, std::string_view set) {
    std::string result(text.view());
    std::erase_if(result, [set = UpToNul(set)](char c) { return Holds(set, c); });
    text.set(result);
}

std::size_t StringOp_CharPos(std::string_view text, bool skipEscaped, char c, std::size_t start) {
    text = UpToNul(text);
    return skipEscaped ? UnescapedPos(text, c, start) : text.find(c, start);
}

std::size_t StringOp_StringPos(std::string_view text, std::string_view pattern, std::size_t start) {
    pattern = UpToNul(pattern);
    return pattern.empty() ? start : UpToNul(text).find(pattern, start);
}

bool StringOp_BeginsWith(std::string_view text, std::string_view prefix) {
    prefix = UpToNul(prefix);
    return !prefix.empty() && text.starts_with(prefix);
}

bool StringOp_EndsWith(std::string_view text, std::string_view suffix) {
    suffix = UpToNul(suffix);
    return !suffix.empty() && UpToNul(text).ends_with(suffix);
}

bool StringOp_ContainsString(std::string_view text, std::string_view pattern) {
    pattern = UpToNul(pattern);
    return !pattern.empty() && UpToNul(text).find(pattern) != npos;
}

void StringOp_PrefixChar(TextOut text, std::string_view set, char c) {
    set = UpToNul(set);
    Rewriter changed(text);
    for (const char& old : text.view()) {
        if (Holds(set, old)) changed.Insert({&c, 1});
        changed.Keep({&old, 1});
    }
    text.set(changed.Result());
}

void StringOp_Escape(TextOut text, std::string_view set) {
    StringOp_PrefixChar(text, set, '\\');
}

void StringOp_Unescape(TextOut text) {
    const std::string_view old = text.view();
    std::string result;
    result.reserve(old.size());
    for (std::size_t i = 0; i < old.size(); ++i) {
        if (old[i] == '\\' && i + 1 < old.size()) ++i;
        result += old[i];
    }
    text.set(result);
}

void StringOp_EscapeShellMetaChars(TextOut text) {
    StringOp_Escape(text, shellMetaChars);
}

std::string ShellQuote(std::string_view argument) {
    std::string result = "'";
    for (const char c : UpToNul(argument)) {
        if (c == '\'') {
            result += "'\\''";
        } else {
            result += c;
        }
    }
    return result += '\'';
}
