// Words for the commands of converters and tools.
#pragma once

#include "base/texts/StringOp.h"

#include <algorithm>
#include <string>
#include <string_view>

// Bare when the shell finds nothing in it, else quoted.
inline std::string ShellWord(std::string_view text) {
    const bool harmless = !text.empty() && std::ranges::all_of(text, [](char c) {
        return (c < 128 && StringOp_IsAlpha(c)) || StringOp_IsDecimalNum(c) ||
               StringOp_ContainsChar("_-+./,:@", c);
    });
    return harmless ? std::string(text) : ShellQuote(text);
}

// A file's name that no program takes for an option.
inline std::string ShellPath(std::string_view name) {
    return ShellWord((name.starts_with('-') ? "./" : "") + std::string(name));
}
