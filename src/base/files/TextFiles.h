// What OutIn and BOutIn have in common: numbers, texts and lines on a file of either kind.
//
// A layer names the file type and gives its character and block operations, its error variable, and the
// module's done flag and current character.
#pragma once

#include "base/Text.h"
#include "base/files/FileIO.h"
#include "base/numbers/BConvert.h"
#include "base/numbers/RealText.h"

#include <concepts>
#include <cstdint>
#include <limits>
#include <string>

template <class Layer> struct TextFiles {
    using File = typename Layer::File;

    static bool ReadInteger(File file, std::integral auto& value) {
        using Value = std::remove_reference_t<decltype(value)>;
        bool more = SkipWhite(file);
        const bool negative = std::signed_integral<Value> && more && Layer::ch == '-';
        if (negative) more = Next(file);
        if (!more || !IsDigit(Layer::ch)) {
            if (more) Layer::Unget(file);
            return Done(false);
        }
        std::uint64_t magnitude = 0;
        bool fits = true;
        while (more && IsDigit(Layer::ch)) {
            fits = fits && !__builtin_mul_overflow(magnitude, 10u, &magnitude) &&
                   !__builtin_add_overflow(magnitude, static_cast<unsigned>(Layer::ch - '0'), &magnitude);
            more = Next(file);
        }
        const std::uint8_t error = Layer::Error();
        const bool failed = error > ioEndOfFile;
        if (more || failed) Layer::Unget(file);
        if (failed) Layer::Error() = error;
        if (failed || !fits || magnitude > Largest<Value>(negative)) return Done(false);
        value = static_cast<Value>(negative ? 0 - magnitude : magnitude);
        return Done(true);
    }

    static bool ReadReal(File file, double& value) {
        RealReader reader;
        bool more = SkipWhite(file);
        while (more && reader.Take(Layer::ch)) more = Next(file);
        if (more) Layer::Unget(file);
        if (reader.Found()) value = reader.Value();
        return Done(more && reader.Found());
    }

    static bool ReadString(File file, TextOut text) {
        std::string line;
        bool more = true;
        while (line.size() < text.capacity() && (more = Next(file)) && Layer::ch != '\n' &&
               Layer::ch != '\0') {
            line += Layer::ch;
        }
        text.set(line);
        return Done(more);
    }

    static bool ReadLn(File file) {
        bool more;
        do {
            more = Next(file);
        } while (more && Layer::ch != '\n');
        return Done(more);
    }

    static bool WriteInteger(File file, std::integral auto value, std::size_t width) {
        std::string text;
        if constexpr (std::signed_integral<decltype(value)>) {
            BConvert_Int64ToStr(text, value, width);
        } else {
            BConvert_Card64ToStr(text, value, width);
        }
        return Done(Layer::WriteNumber(file, text));
    }

    static bool WriteReal(File file, std::int32_t width, std::int32_t digits, double value) {
        return Done(Layer::WriteNumber(file, FormatReal(width, digits, value, ExponentDigits::AtLeastTwo)));
    }

    static bool WriteString(File file, std::string_view text) {
        text = UpToNul(text);
        return Done(text.empty() || Layer::Write(file, text));
    }

    static bool WriteLn(File file) { return Done(Layer::WriteNumber(file, "\n")); }

private:
    static bool Done(bool done) { return Layer::done = done; }

    static bool IsDigit(char c) { return c >= '0' && c <= '9'; }

    static bool Next(File file) {
        Layer::ReadChar(file);
        return Layer::Error() == ioNone;
    }

    // To the first character behind blanks, line ends and control characters.
    static bool SkipWhite(File file) {
        bool more;
        do {
            more = Next(file);
        } while (more && Layer::ch <= ' ');
        return more;
    }

    // The smallest 32-bit number counts as too large.
    template <class Value> static constexpr std::uint64_t Largest(bool negative) {
        const auto largest = static_cast<std::uint64_t>(std::numeric_limits<Value>::max());
        return negative && sizeof(Value) == 8 ? largest + 1 : largest;
    }
};
