// Wraps a TIFF overview into an EPS file of the binary kind, for layout programs to place.
//
// The PostScript part is the site's template "etiff.eps" along MOVRL, with $TITLE, $MESSAGE, $WIDTH and
// $HEIGHT (in points) and $DATE filled in. The title is fit to stand in a PostScript string.
#pragma once

#include <cstdint>
#include <string_view>

// Makes "page.lay.eps" of "page.tif": whole, or quietly not at all. Sizes and resolution are the fine
// image's.
void Setiff_Encapsulate(std::string_view tiffName, std::string_view title, std::int32_t width,
                        std::int32_t height, double linesCMx, double linesCMy);

inline double Setiff_CMtoPoint(double cm) {
    return cm / 2.54 * 72;
}
