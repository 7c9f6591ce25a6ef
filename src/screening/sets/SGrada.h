// The simplest gradation: a new level for each of the 256, in a file of just these bytes.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

struct SScan;

using SGradaTable = std::array<std::uint8_t, 256>;

// The file is looked for as named, then along the variable's list; an extension that isn't empty is added
// where it lacks. What a short file doesn't hold stays as it was. Neither raises anything.
bool SGrada_ReadGradation(std::string_view variable, std::string_view fileName, std::string_view extension,
                          SGradaTable& table);
bool SGrada_WriteGradation(std::string_view fileName, std::string_view extension, const SGradaTable& table);

void SGrada_LinearGradation(SGradaTable& table);
void SGrada_InverseGradation(SGradaTable& table);

// Inverted, the table stands for amounts of ink in place of grey values.
void SGrada_FilterScan(SScan& scan, std::int32_t channel, const SGradaTable& table, bool invert);
