#include "image/SISOpt.h"

namespace {

constinit Text<128> special{};

} // namespace

void SISOpt_SetSpecialOpt(std::string_view options) {
    special.set(options);
}

void SISOpt_GetSpecialOpt(TextOut options) {
    options.set(special);
}
