// The options of images: flags of one letter, then clauses behind colons, as in "ab:C=2:L:N='x:y'".
#pragma once

#include "base/Text.h"

#include <string_view>

bool SIqif_SearchOpt(std::string_view options, char letter); // among the flags

// Takes the next clause off the options; the value is a part of them, without its quotes. FALSE, with the
// letter 0, when none is left or the next doesn't begin with a letter.
//
//     char letter;
//     for (std::string_view value; SIqif_GetClause(options, letter, value);) ...
bool SIqif_GetClause(std::string_view& options, char& letter, std::string_view& value);
