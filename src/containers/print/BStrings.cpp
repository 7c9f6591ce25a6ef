#include "containers/print/BStrings.h"

#include "base/texts/Strings.h"
#include "containers/print/BMisc.h"

#include <string>

namespace {

bool SameOrAny(char pattern, char c) {
    return pattern == '?' || pattern == c;
}

void Shift(TextOut text, char first, char last, int distance) {
    BMisc_serviceDone = true;
    for (char& c : text.bytes()) {
        if (c >= first && c <= last) c = static_cast<char>(c + distance);
    }
}

} // namespace

std::size_t BStrings_Length(std::string_view text) {
    BMisc_serviceDone = true;
    return UpToNul(text).size();
}

bool BStrings_IsNullString(std::string_view text) {
    return BStrings_Length(text) == 0;
}

BStringsOrder BStrings_CmpString(std::string_view a, std::string_view b) {
    BMisc_serviceDone = true;
    return static_cast<BStringsOrder>(Strings_CompareStr(a, b) + 1);
}

bool BStrings_Match(std::string_view pattern, std::string_view text) {
    BMisc_serviceDone = true;
    pattern = UpToNul(pattern);
    text = UpToNul(text);
    const std::size_t star = pattern.find('*');
    if (star == npos) return std::ranges::equal(pattern, text, SameOrAny);
    const std::string_view head = pattern.substr(0, star);
    const std::string_view tail = pattern.substr(pattern.rfind('*') + 1);
    return text.size() >= head.size() + tail.size() &&
           std::ranges::equal(head, text.substr(0, head.size()), SameOrAny) &&
           std::ranges::equal(tail, text.substr(text.size() - tail.size()), SameOrAny);
}

std::size_t BStrings_Pos(std::string_view pattern, std::string_view text) {
    BMisc_serviceDone = true;
    return Strings_Pos(pattern, text);
}

void BStrings_Assign(std::string_view source, TextOut target) {
    BMisc_serviceDone = true;
    target.set(source);
}

void BStrings_Concat(std::string_view a, std::string_view b, TextOut result) {
    BStrings_Concat3(a, b, "", result);
}

void BStrings_Concat3(std::string_view a, std::string_view b, std::string_view c, TextOut result) {
    BMisc_serviceDone = true;
    result.set(std::string(UpToNul(a)).append(UpToNul(b)).append(UpToNul(c)));
}

void BStrings_Append(TextOut text, std::string_view other) {
    BMisc_serviceDone = true;
    text.append(other);
}

std::size_t BStrings_VAssign(std::string_view source, TextOut target) {
    BStrings_Assign(source, target);
    return target.view().size() + 1;
}

std::size_t BStrings_VConcat(std::string_view a, std::string_view b, TextOut result) {
    BStrings_Concat(a, b, result);
    return result.view().size();
}

std::size_t BStrings_VAppend(TextOut text, std::string_view other) {
    const std::size_t before = text.view().size();
    BStrings_Append(text, other);
    return text.view().size() - before;
}

void BStrings_Copy(std::string_view source, std::size_t index, std::size_t count, TextOut target) {
    BMisc_serviceDone = true;
    Strings_Copy(source, index, count, target);
}

void BStrings_Delete(TextOut text, std::size_t index, std::size_t count) {
    BMisc_serviceDone = true;
    text.erase(index, count);
}

void BStrings_Insert(std::string_view source, TextOut target, std::size_t index) {
    BMisc_serviceDone = true;
    target.insert(index, source);
}

void BStrings_ToUpper(TextOut text) {
    Shift(text, 'a', 'z', 'A' - 'a');
}

void BStrings_ToLower(TextOut text) {
    Shift(text, 'A', 'Z', 'a' - 'A');
}
