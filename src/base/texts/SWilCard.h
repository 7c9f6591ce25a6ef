// File patterns with "*". Files are removed by them, so they match less than a shell's: a "*" ends at the
// first character that could follow it, and "*.prp" doesn't take "a.b.prp".
#pragma once

#include <string_view>

bool SWilCard_Match(std::string_view pattern, std::string_view text); // an empty pattern takes everything
