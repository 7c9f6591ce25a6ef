// Enumerations and their tables of names, for the sources of the production model.
#pragma once

#include "base/texts/StringOp.h"

#include <algorithm>
#include <span>
#include <string>
#include <string_view>

// A value without a name is its number behind the prefix.
template <class Enum>
std::string NameOf(Enum value, std::span<const std::string_view> names, std::string_view prefix) {
    const auto index = static_cast<std::size_t>(value);
    return index < names.size() ? std::string(names[index]) : std::string(prefix) + std::to_string(index);
}

// FALSE and the first value for a name that none has.
template <class Enum>
bool FindByName(std::string_view name, std::span<const std::string_view> names, Enum& value) {
    const auto found = std::ranges::find(names, StringOp_Stripped(name));
    value = static_cast<Enum>(found == names.end() ? 0 : found - names.begin());
    return found != names.end();
}
