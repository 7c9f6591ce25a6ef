// Reports of crashes: on the error stream, and as a file in "backtraces" of the data directory.
#pragma once

#include <cstdint>
#include <string_view>

void Backtrac_Body(); // from here on the process reports its crashes

// The signal's name may be empty. Reports that are not fatal are made four times at most.
void Backtrac_Backtrace(std::string_view signal, bool fatal);

// What a later report shall tell besides. A key that is stored again takes the new value.
void Backtrac_AddMoreStr(std::string_view key, std::string_view value);
void Backtrac_AddMoreInt(std::string_view key, std::int32_t value);
