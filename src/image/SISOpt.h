// Options that the next opened image hands to its format driver: set, open, and set back to "".
#pragma once

#include "base/Text.h"

#include <string>
#include <string_view>

void SISOpt_SetSpecialOpt(std::string_view options); // at most 128 characters
void SISOpt_GetSpecialOpt(TextOut options);

// Gives them back as they were, whatever is done with them while it lives.
class SISOptKeeper {
public:
    SISOptKeeper() { SISOpt_GetSpecialOpt(before_); }
    ~SISOptKeeper() { SISOpt_SetSpecialOpt(before_); }
    SISOptKeeper(const SISOptKeeper&) = delete;
    SISOptKeeper& operator=(const SISOptKeeper&) = delete;

private:
    std::string before_;
};
