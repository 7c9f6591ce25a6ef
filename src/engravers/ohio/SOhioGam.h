// Gamma files of Ohio engravers: a tone curve as a table, and the points that it was drawn through.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

inline constexpr std::string_view SOhioGam_suffix = ".gam";

using SOhioGamLUT = std::array<std::uint8_t, 256>;

struct SOhioGam {
    struct Point {
        double x = 0;
        double y = 0;
    };
    SOhioGamLUT table = {};
    std::vector<Point> controlPoints; // by x
    std::size_t cursor = 0;
};

std::optional<SOhioGam> SOhioGam_Load(std::string_view path); // raises nothing
SOhioGamLUT SOhioGam_GetLUT(const SOhioGam* gamma);           // of null, one that changes nothing

// FALSE, and zeros, behind the last.
bool SOhioGam_GetFirstControlPoint(SOhioGam& gamma, double& x, double& y);
bool SOhioGam_GetNextControlPoint(SOhioGam& gamma, double& x, double& y);
