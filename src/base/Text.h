// Texts: bounded ones in records, and the parameter through which operations write a text.
//
// A text ends at its first NUL. Texts are bytes, mostly Latin-1; nothing here knows of characters.
#pragma once

#include <algorithm>
#include <concepts>
#include <cstddef>
#include <cstring>
#include <span>
#include <string>
#include <string_view>

// Sums, tables and stored files count on it.
static_assert(static_cast<char>(-1) > 0, "compile with -funsigned-char, as the library is");

inline constexpr std::size_t npos = std::string_view::npos;

// What stands before the first NUL; never with a null address, which memmove and printf refuse.
constexpr std::string_view UpToNul(std::string_view text) {
    return text.data() ? text.substr(0, text.find('\0')) : "";
}

// Puts a text into a field, zeros behind it; tells whether all of it fitted. It may be part of the old one.
inline bool PutText(char* field, std::size_t size, std::size_t at, std::string_view text) {
    text = UpToNul(text);
    const std::size_t length = std::min(text.size(), size - at);
    std::memmove(field + at, text.data(), length);
    std::memset(field + at + length, 0, size - at - length);
    return length == text.size();
}

// A text inside a record: at most N bytes, zeros behind the text, and no NUL when all N are used.
// It has no data(): a full one must be copied before it is given to a system call.
template <std::size_t N> class Text {
public:
    static constexpr std::size_t capacity = N;

    constexpr Text() = default;

    template <std::size_t M>
        requires(M <= N + 1)
    constexpr Text(const char (&literal)[M]) { // a literal that doesn't fit does not compile
        for (std::size_t i = 0; i < M && literal[i] != '\0'; ++i) bytes_[i] = literal[i];
    }

    constexpr std::string_view view() const [[clang::lifetimebound]] { return UpToNul({bytes_, N}); }
    constexpr operator std::string_view() const [[clang::lifetimebound]] { return view(); }
    std::string str() const { return std::string(view()); }
    constexpr bool empty() const { return N == 0 || bytes_[0] == '\0'; }

    // Both cut at N and tell whether all of it fitted. The new text may be part of the old one.
    bool set(std::string_view text) { return PutText(bytes_, N, 0, text); }
    bool append(std::string_view text) { return PutText(bytes_, N, view().size(), text); }

    friend constexpr bool operator==(const Text& a, std::string_view b) { return a.view() == b; }
    friend constexpr bool operator==(const Text& a, const std::same_as<Text> auto& b) {
        return a.view() == b.view();
    }

private:
    char bytes_[N] = {};
};

// Where an operation writes a text: a Text<N>, which cuts, or a std::string, which never does.
class TextOut {
public:
    template <std::size_t N> TextOut(Text<N>& text) : field_(reinterpret_cast<char*>(&text)), size_(N) {}
    TextOut(std::string& text) : string_(&text) {}
    TextOut(void* field, std::size_t size) : field_(static_cast<char*>(field)), size_(size) {}

    // The old text, for operations that change it; bytes() to change it in place.
    std::string_view view() const {
        return UpToNul(string_ ? std::string_view(*string_) : std::string_view(field_, size_));
    }
    std::span<char> bytes() const { return {string_ ? string_->data() : field_, view().size()}; }
    std::size_t capacity() const { return string_ ? npos : size_; }

    // Both tell whether all of it fitted. The text may be part of the old one.
    bool set(std::string_view text);
    bool append(std::string_view text);

    // Whole and with room for a NUL behind the result, or not at all.
    bool insert(std::size_t at, std::string_view text);
    void erase(std::size_t at, std::size_t count = npos);

private:
    std::string* string_ = nullptr;
    char* field_ = nullptr;
    std::size_t size_ = 0;
};
