// The colours of dialogs, and those that have a name in "rgb.txt" along YOLTENV.
#pragma once

#include <cstdint>
#include <string_view>

struct WtColor {
    std::int32_t r = 0, g = 0, b = 0; // 0 to 255
    bool operator==(const WtColor&) const = default;
};

inline constexpr WtColor WtColors_colorBlack{0, 0, 0};
inline constexpr WtColor WtColors_colorWhite{255, 255, 255};
inline constexpr WtColor WtColors_copyColor{-1, -1, -1};
inline constexpr WtColor WtColors_rootColor{0, 0, 0};
inline constexpr WtColor WtColors_defaultBackground{230, 230, 225};
inline constexpr WtColor WtColors_coreBackground{242, 242, 237};
inline constexpr WtColor WtColors_inputColor{255, 255, 255};
inline constexpr WtColor WtColors_buttonColor{215, 215, 210};
inline constexpr WtColor WtColors_menubarColor{215, 215, 210};
inline constexpr WtColor WtColors_selectionColor{64, 64, 64};
inline constexpr WtColor WtColors_insensitiveColor{150, 150, 150};

// Upper and lower case are the same. An unknown name is black, and error 2 of section "WtColors".
void WtColors_SetColorByName(WtColor& colour, std::string_view name);

inline std::int32_t WtColors_Max(std::int32_t a, std::int32_t b) {
    return a > b ? a : b;
}

bool WtColors_IsCopyColor(const WtColor& colour);
bool WtColors_DefaultBackgroundColor(const WtColor& colour);

// The strongest component moves by the amount, the others in proportion.
WtColor WtColors_GetDarker(const WtColor& colour, std::int32_t amount);
WtColor WtColors_GetLighter(WtColor colour, std::int32_t amount);
void WtColors_Invert(WtColor& colour);
