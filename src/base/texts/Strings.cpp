#include "base/texts/Strings.h"

void Strings_Assign(std::string_view source, TextOut target) {
    target.set(source);
}

std::size_t Strings_Length(std::string_view text) {
    return UpToNul(text).size();
}

int Strings_CompareStr(std::string_view a, std::string_view b) {
    const int order = UpToNul(a).compare(UpToNul(b));
    return (order > 0) - (order < 0);
}

bool Strings_Equal(std::string_view a, std::string_view b) {
    return UpToNul(a) == UpToNul(b);
}

void Strings_Concat(std::string_view a, std::string_view b, TextOut result) {
    std::string both;
    both.reserve(a.size() + b.size());
    both.append(UpToNul(a)).append(UpToNul(b));
    result.set(both);
}

void Strings_Copy(std::string_view source, std::size_t index, std::size_t length, TextOut target) {
    source = UpToNul(source);
    target.set(index < source.size() ? source.substr(index, length) : std::string_view());
}

void Strings_Delete(TextOut text, std::size_t index, std::size_t length) {
    text.erase(index, length);
}

void Strings_Insert(std::string_view source, TextOut target, std::size_t index) {
    target.insert(index, source);
}

std::size_t Strings_Pos(std::string_view pattern, std::string_view text) {
    return UpToNul(text).find(UpToNul(pattern));
}

std::size_t Strings_LastPos(std::string_view pattern, std::string_view text) {
    pattern = UpToNul(pattern);
    text = UpToNul(text);
    if (text.empty()) return npos;
    return pattern.empty() ? text.size() - 1 : text.rfind(pattern);
}
