#include "std/base/libbase/DynStrScan.h"

#include "base/texts/StringOp.h"
#include "std/base/libbase/DynStrRecord.h"

#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <cstring>
#include <string>

namespace {

// NULs inside the text are kept.
void Put(std::string_view text, const DynStr& first, Owned<DynStr>& result) {
    if (!result) {
        result = DSCreateHStr(DSHeap(first), "", text.size() + 1);
    } else if (DSSize(*result) <= text.size()) {
        DSSetSize(*result, text.size() + 1);
    }
    std::copy(text.begin(), text.end(), DSStr(*result));
    DSStr(*result)[text.size()] = '\0';
    DSSetUsed(*result, text.size() + 1);
}

void Escape(const DynStr& source, std::string_view set, Owned<DynStr>& result) {
    std::string text;
    for (const char c : DSView(&source)) {
        if (set.find(c) != npos) text += '\\';
        text += c;
    }
    Put(text, source, result);
}

// Takes out backslashes in front of the characters of the set.
std::size_t Unescape(const DynStr& source, std::string_view set, Owned<DynStr>& result) {
    const std::string_view old = DSView(&source);
    std::string text;
    for (std::size_t i = 0; i < old.size(); ++i) {
        if (old[i] == '\\' && i + 1 < old.size() && set.find(old[i + 1]) != npos) ++i;
        text += old[i];
    }
    const std::size_t count = old.size() - text.size();
    Put(text, source, result);
    return count;
}

int DigitOf(char c, int base) {
    const int digit = c >= '0' && c <= '9' ? c - '0' : std::isxdigit(c) ? std::tolower(c) - 'a' + 10 : 99;
    return digit < base ? digit : -1;
}

// Up to three digits from the position on, which moves behind them.
int TakeDigits(std::string_view text, std::size_t& at, int base) {
    int value = 0;
    for (int i = 0; i < 3 && at < text.size() && DigitOf(text[at], base) >= 0; ++i) {
        value = value * base + DigitOf(text[at++], base);
    }
    return value;
}

// The character that the escape behind a backslash stands for; the position moves behind it.
char TakeEscape(std::string_view text, std::size_t& at) {
    const char c = text[at];
    if (DigitOf(c, 8) >= 0) return static_cast<char>(TakeDigits(text, at, 8));
    ++at;
    if (c == 'x') return static_cast<char>(TakeDigits(text, at, 16));
    constexpr std::string_view letters = "abfnrtv", controls = "\a\b\f\n\r\t\v";
    const std::size_t control = letters.find(c);
    return control == npos ? c : controls[control];
}

bool Skip(const DynStr& string, std::string_view set, std::size_t position, std::size_t& next) {
    const std::string_view text = DSView(&string);
    next = text.find_first_not_of(set, position);
    if (next != npos) return true;
    next = text.size();
    return position < text.size();
}

// Skips in front of a part and finds its end.
bool Enclose(const DynStr& string, std::string_view white,
             std::size_t (*findEnd)(std::string_view, std::size_t), std::size_t& start, std::size_t& next) {
    Skip(string, white, start, next);
    start = next;
    const std::string_view text = DSView(&string);
    if (start >= text.size()) return false;
    next = findEnd(text, start);
    return true;
}

std::size_t EndOfItem(std::string_view text, std::size_t at) {
    while (at < text.size() && text[at] != ' ' && text[at] != '\t') {
        const char c = text[at];
        if (c == '"' || c == '\'') {
            const std::size_t closing = text.find(c, at + 1);
            at = closing == npos ? text.size() : closing + 1;
        } else {
            at = DynStr_Behind(text, at);
        }
    }
    return at;
}

std::size_t EndOfToken(std::string_view text, std::size_t at) {
    while (at < text.size() && text[at] != ' ') at += text[at] == '\\' ? 2 : 1;
    return std::min(at, text.size());
}

bool TakeOff(Owned<DynStr>& source, std::string part, std::size_t length, Owned<DynStr>& result) {
    if (&source != &result) DSDelete(*source, 0, length, source);
    Put(part, *source, result);
    return !part.empty();
}

std::string_view SuffixOf(std::string_view path) {
    const std::size_t name = path.rfind('/') + 1; // 0 without a directory
    const std::size_t dot = path.rfind('.');
    return dot == npos || dot <= name ? std::string_view() : path.substr(dot);
}

bool EndsWithAnyCase(std::string_view text, std::string_view end) {
    return text.size() >= end.size() &&
           std::equal(end.begin(), end.end(), text.end() - static_cast<std::ptrdiff_t>(end.size()),
                      [](char a, char b) { return std::tolower(a) == std::tolower(b); });
}

std::size_t PathHeadLength(std::string_view path) {
    const std::size_t slash = path.find('/');
    return slash == npos ? path.size() : slash + 1;
}

} // namespace

std::size_t DynStr_Behind(std::string_view text, std::size_t at) {
    if (text[at++] == '\\' && at < text.size()) TakeEscape(text, at);
    return at;
}

// ---- Backslashes ---------------------------------------------------------------------------------

void DSEscapeShMetaChars(const DynStr& source, Owned<DynStr>& result) {
    Escape(source, "\t !\"#$&'()*;<>?[]\\`{}|", result); // unlike StringOp, no "~"
}

void DSUnescapeShMetaChars(const DynStr& source, Owned<DynStr>& result) {
    std::string text(DSView(&source));
    StringOp_Unescape(text);
    Put(text, source, result);
}

void DSEscapeSpaces(const DynStr& source, Owned<DynStr>& result) {
    Escape(source, " \\", result);
}

void DSUnescapeSpaces(const DynStr& source, Owned<DynStr>& result) {
    DynStr_CountUnescaped(Unescape(source, " \\", result));
}

void DSEscapeChar(const DynStr& source, char c, Owned<DynStr>& result) {
    const char set[] = {'\\', c};
    Escape(source, {set, 2}, result);
}

void DSShUnescape(const DynStr& source, Owned<DynStr>& result) {
    const std::string_view old = DSView(&source);
    std::string text;
    char quote = '\0';
    for (std::size_t at = 0; at < old.size();) {
        const char c = old[at++];
        if (c == '\\' && quote != '\'') {
            if (at < old.size()) text += TakeEscape(old, at);
        } else if (quote == '\0' && (c == '"' || c == '\'')) {
            quote = c;
        } else if (c == quote) {
            quote = '\0';
        } else {
            text += c;
        }
    }
    Put(text, source, result);
}

// ---- Scanning ------------------------------------------------------------------------------------

bool DSSkipWhite(const DynStr& string, std::size_t position, std::size_t& next) {
    return Skip(string, " \t", position, next);
}

bool DSSkipSpace(const DynStr& string, std::size_t position, std::size_t& next) {
    return Skip(string, " ", position, next);
}

bool DSSkipItem(const DynStr& string, std::size_t position, std::size_t& next) {
    return Enclose(string, " \t", EndOfItem, position, next);
}

bool DSGetItem(const DynStr& string, bool unescape, std::size_t position, std::size_t& next,
               Owned<DynStr>& item) {
    if (!Enclose(string, " \t", EndOfItem, position, next)) return false;
    DSCopy(string, position, next - position, item);
    if (unescape) DSShUnescape(*item, item);
    return true;
}

bool DSSkipToken(const DynStr& string, std::size_t position, std::size_t& next) {
    return Enclose(string, " ", EndOfToken, position, next);
}

bool DSGetToken(const DynStr& string, std::size_t position, std::size_t& next, Owned<DynStr>& token) {
    if (!Enclose(string, " ", EndOfToken, position, next)) return false;
    DSCopy(string, position, next - position, token);
    return true;
}

bool DSGetLine(const DynStr& string, std::size_t position, std::size_t& next, Owned<DynStr>& line) {
    const std::size_t length = DSLength(&string);
    if (position >= length) {
        next = line.get() == &string ? 0 : length;
        return false;
    }
    const std::size_t end = std::min(DSCharPos(string, '\n', position), length);
    next = std::min(end + 1, length);
    DSCopy(string, position, end - position, line);
    return true;
}

bool DSStrFromStr(Owned<DynStr>& source, Owned<DynStr>& line) {
    const std::string part(DSView(source).substr(0, DSView(source).find('\n')));
    return TakeOff(source, part, part.size() + 1, line);
}

bool DSFieldFromStr(Owned<DynStr>& source, Owned<DynStr>& field) {
    std::size_t start = 0;
    DSSkipWhite(*source, 0, start);
    const std::string part(DSView(source).substr(start, DSView(source).find_first_of(" \t", start) - start));
    return TakeOff(source, part, start + part.size() + 1, field);
}

bool DSFieldFromStr1(Owned<DynStr>& source, Owned<DynStr>& field) {
    std::size_t at = 0;
    DSSkipWhite(*source, 0, at);
    const std::string_view text = DSView(source);
    std::string part;
    for (; at < text.size() && text[at] != ' ' && text[at] != '\t'; ++at) {
        if (text[at] == '\\' && at + 1 < text.size()) ++at;
        part += text[at];
    }
    return TakeOff(source, part, at + 1, field);
}

// ---- Placing in fields ---------------------------------------------------------------------------

void DSFmtStrStr(Owned<DynStr>& string, std::size_t position, std::size_t& next, std::string_view text,
                 std::int32_t width, bool reversed) {
    std::string field(text);
    if (reversed) std::reverse(field.begin(), field.end());
    const auto room = static_cast<std::size_t>(width > 999 ? width - 1000 : std::abs(std::int64_t{width}));
    if (room > field.size()) {
        const std::size_t blanks = room - field.size();
        const std::size_t before = width < 0 ? 0 : width > 999 ? (blanks + 1) / 2 : blanks;
        field.insert(0, before, ' ').append(blanks - before, ' ');
    }

    if (!string) string = DSCreateStr("");
    if (position == dsCleared) {
        DSAssignStr("", string);
        position = 0;
    }
    const std::size_t length = DSLength(string);
    if (position == dsAtEnd) position = length;
    next = position + field.size();
    const std::size_t used = std::max(length, next) + 1;
    if (used > DSSize(*string)) DSSetSize(*string, used);
    char* to = DSStr(*string);
    if (position > length) std::memset(to + length, ' ', position - length);
    std::copy(field.begin(), field.end(), to + position);
    to[used - 1] = '\0';
    DSSetUsed(*string, used);
}

void DSFmtStr(Owned<DynStr>& string, std::size_t position, std::size_t& next, const DynStr& source,
              std::int32_t width, bool reversed) {
    DSFmtStrStr(string, position, next, DSView(&source), width, reversed);
}

// ---- Paths and suffixes --------------------------------------------------------------------------

void DSExcludePath(const DynStr& path, Owned<DynStr>& directory, Owned<DynStr>& name) {
    DynStr_Require(&directory != &name && (!directory || directory.get() != name.get()));
    std::string text(DSView(&path));
    const std::size_t last = text.find_last_not_of('/');
    std::string head, tail = text.empty() ? "." : "/";
    if (last != npos) {
        text.resize(last + 1);
        const std::size_t begin = text.rfind('/') + 1;
        tail = text.substr(begin);
        head = text.substr(0, begin);
        head.resize(head.find_last_not_of('/') + 1);
        if (head.empty() && begin > 0) head = "/";
    }
    DynStrHeap& heap = DSHeap(path);
    if (!directory) directory = DSCreateHStr(heap, "");
    if (!name) name = DSCreateHStr(heap, "");
    DSAssignStr(head, directory);
    DSAssignStr(tail, name);
}

void DSGetPathHead(const DynStr& path, Owned<DynStr>& head) {
    DSCopy(path, 0, PathHeadLength(DSView(&path)), head);
}

void DSCutPathHead(Owned<DynStr>& path, Owned<DynStr>& head) {
    DynStr_Require(&head != &path && head.get() != path.get());
    DSGetPathHead(*path, head);
    const std::string_view text = DSView(path);
    DSDelete(*path, 0, std::min(text.find_first_not_of('/', DSLength(head)), text.size()), path);
}

bool DSThisPathHead(const DynStr& path, const DynStr& head) {
    const std::string_view text = DSView(&path), start = DSView(&head);
    if (text.empty() || start.empty()) return false;
    if (start == "/") return text.size() > 1 && text[0] == '/';
    return text.starts_with(start) && text.substr(start.size()).starts_with('/');
}

int DSPathHeadCmp(const DynStr& a, const DynStr& b) {
    const std::string_view first = DSView(&a), second = DSView(&b);
    const auto differ = std::mismatch(first.begin(), first.end(), second.begin(), second.end());
    if (differ.first == first.end()) return -1;
    const bool ended = differ.second == second.end();
    if (ended && *differ.first == '/') return 0;
    const auto inA = static_cast<signed char>(*differ.first);
    const auto inB = static_cast<signed char>(ended ? '\0' : *differ.second);
    return inB < inA ? 1 : -1;
}

void DSSuffixOf(const DynStr& path, Owned<DynStr>& suffix) {
    const std::string found(SuffixOf(DSView(&path)));
    if (!found.empty() || suffix) Put(found, path, suffix);
}

bool DSHasSuffix(const DynStr& path) {
    return !SuffixOf(DSView(&path)).empty();
}

void DSStripSuffix(const DynStr& path, const DynStr& suffix, Owned<DynStr>& result) {
    const bool found = EndsWithAnyCase(DSView(&path), DSView(&suffix));
    DSCopy(path, 0, DSLength(&path) - (found ? DSLength(&suffix) : 0), result);
}

void DSStripAnySuffix(const DynStr& path, Owned<DynStr>& result) {
    DSCopy(path, 0, DSLength(&path) - SuffixOf(DSView(&path)).size(), result);
}

void DSRequireSuffix(const DynStr& path, const DynStr& suffix, Owned<DynStr>& result) {
    const std::string_view text = DSView(&path), found = SuffixOf(text), wanted = DSView(&suffix);
    const bool there = found.size() == wanted.size() && EndsWithAnyCase(found, wanted);
    const std::string kept(text.substr(0, text.size() - (there ? found.size() : 0)));
    Put(kept + std::string(wanted), path, result);
}
