// The formats of CIO, taken apart, and the values they are used for.
#pragma once

#include "containers/print/BMisc.h"

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <optional>
#include <span>
#include <string_view>

struct FieldMove { // of the next field in a record
    enum Origin : std::uint8_t { None, Start, Forward, Back };
    Origin origin = None;
    std::size_t distance = 0;
};

struct Directive {
    bool skip = false;
    bool pointer = false;
    bool calculate = false;
    char modifier = '\0'; // b, h or l
    std::int32_t width = 0;
    std::optional<std::int32_t> precision = {};
    char letter = '\0';
    std::uint32_t times = 1;
    FieldMove move;

    bool isNumber() const { return std::string_view("duxXot").find(letter) != std::string_view::npos; }
    bool isSigned() const { return letter == 'd'; }
    std::uint32_t base() const {
        return letter == 'x' || letter == 'X' ? 16 : letter == 'o' ? 8 : letter == 't' ? 2 : 10;
    }
};

// Reads a format piece by piece. A mistake in it ends the program.
class Format {
public:
    enum Piece : std::uint8_t { End, Literal, Value };

    Format(std::string_view text, bool scanning) : rest_(text), scanning_(scanning) {}
    Piece next();

    std::string_view literal; // these two hold until the next call
    Directive directive;

private:
    char take();
    bool takeIf(char c);
    std::int32_t takeNumber();
    std::uint32_t takeCount();
    void takeDirective();
    bool takeEscape(); // does it stand for a character?
    char takeCode(char first);

    std::string_view rest_;
    bool scanning_;
    char character_ = '\0';
    std::uint32_t times_ = 1;
    FieldMove move_;
};

// Hands out the values of a call, or the fields of a record: the bytes at their place, or behind the address
// that lies there. Size 0 takes a value as it is.
template <class Byte, class Bytes> class Values {
public:
    explicit Values(std::span<const Bytes> list) : list_(list) {}
    explicit Values(std::span<Byte> record) : record_(record), isRecord_(true) {}

    std::span<Byte> take(const Directive& directive, std::size_t size, bool first) {
        if constexpr (requires { list_[0].isText; }) {
            if (used_ < list_.size() && list_[used_].isText) return takeValue(size);
        }
        const std::size_t needed = directive.pointer ? sizeof(Byte*) : size;
        const std::span<Byte> value = isRecord_ ? takeField(directive, needed, first) : takeValue(needed);
        if (!directive.pointer) return value;
        Byte* address;
        std::memcpy(&address, value.data(), sizeof address);
        return {address, size};
    }
    bool isRecord() const { return isRecord_; }
    std::size_t offset() const { return offset_; }

private:
    std::span<Byte> takeValue(std::size_t size) {
        if (used_ == list_.size() || list_[used_].size() < size) BMisc_Halt();
        return list_[used_++];
    }
    std::span<Byte> takeField(const Directive& directive, std::size_t size, bool first) {
        if (first) move(directive.move);
        if (size == 0 || offset_ > record_.size() || record_.size() - offset_ < size) BMisc_Halt();
        const std::span<Byte> field = record_.subspan(offset_, size);
        offset_ += size;
        return field;
    }
    void move(FieldMove to) {
        if (to.origin == FieldMove::Start) offset_ = to.distance;
        if (to.origin == FieldMove::Forward) offset_ += to.distance;
        if (to.origin == FieldMove::Back) {
            if (to.distance > offset_) BMisc_Halt();
            offset_ -= to.distance;
        }
    }

    std::span<const Bytes> list_;
    std::size_t used_ = 0;
    std::span<Byte> record_;
    std::size_t offset_ = 0;
    bool isRecord_ = false;
};

std::span<const std::uint32_t> CurrentNumberTable();
