// Truevision TGA files of true colour, as runs of equal pixels. Failures are raised in section "STGA".
#pragma once

#include "base/Owned.h"

#include <array>
#include <cstdint>
#include <string_view>

struct STGA;
void Free(STGA* tga) noexcept;

extern bool STGA_error; // the last create has failed

// The corner of the first pixel in the file.
enum class STGAOrigin : std::uint8_t { TopLeft = 1, TopRight = 2, BottomLeft = 3, BottomRight = 4 };
enum class STGADirection : bool { Backward = false, Forward = true };

struct STGALayout {
    std::int32_t width = 0, height = 0; // 1 to 65535
    std::int32_t bytesPerPixel = 3;     // or 4
    STGAOrigin origin = STGAOrigin::TopLeft;
    bool runLength = false;
    bool withAlpha = false; // the private type 130, which has no runs; in others a fourth byte means nothing
    bool iri = false;       // of a new file: an image ID of 248 blanks
};

struct STGARun {
    std::uint32_t count = 0;             // pixels less one
    std::array<std::uint8_t, 4> pixel{}; // red, green, blue, alpha
};

Owned<STGA> STGA_TGAcreate(std::string_view name, const STGALayout& layout);
bool STGA_TGAwrite(STGA& tga, const STGARun& run); // FALSE once bytes were lost

Owned<STGA> STGA_TGAopen(std::string_view name, bool verbose, STGALayout& layout); // verbose: describes it

// A file is read in one direction; backwards, the pixels of each row come in reverse, too. No run goes on in
// the next row. FALSE behind the last pixel, and in a file that is cut.
bool STGA_TGAreadRunFWD(STGA& tga, STGARun& run);
bool STGA_TGAreadRunREV(STGA& tga, STGARun& run);
bool STGA_TGASkip(STGA& tga, std::int64_t pixels, STGADirection direction); // not in run-length files

bool STGA_TGAclose(Owned<STGA>& tga);
