// Options that the next opened image hands to its format driver: set, open, and set back to "".
#pragma once

#include "base/Text.h"

#include <string_view>

void SISOpt_SetSpecialOpt(std::string_view options); // at most 128 characters
void SISOpt_GetSpecialOpt(TextOut options);
