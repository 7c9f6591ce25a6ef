// Merge lists, ".pmf": a line for each channel of the image. "2:a.tif" takes channel 2 of that file, which
// lies beside the list; "-" is white.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

struct SIpmfEntry {
    std::string name; // empty: white
    std::int32_t channel = 0;
};

bool SIpmf_Generate(std::string_view name, std::span<const SIpmfEntry> entries); // raises nothing
