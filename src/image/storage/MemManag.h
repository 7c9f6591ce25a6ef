// Divides the memory that images may take among those who keep parts of them there.
//
// PHYSMEM is the budget, 400 unless it is set.
#pragma once

#include <cstdint>
#include <string_view>

enum class MemManagWeight : std::uint32_t { Low = 1, High = 3 };
void MemManag_AnnounceMemDesire(std::string_view client, MemManagWeight weight); // the first time counts
std::uint32_t MemManag_GetMemSize(std::string_view client);                      // in KB, at least 1
