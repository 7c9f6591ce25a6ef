// The backplane of a page: its size, raster and channels. Lengths are in cm, resolutions in pixels per cm.
#pragma once

#include "base/Text.h"
#include "base/files/FileIO.h"
#include "image/SHypCol.h"
#include "layout/LDmarker.h"
#include "layout/geometry/LayWVMap.h"

#include <cstdint>

enum class LDbackplExtension : std::uint8_t { None = 0, LeftRight = 1, BottomTop = 2 };

struct LDbackplMargins {
    double left = 0.5, bottom = 0.5, right = 0.5, top = 0.5;
    bool operator==(const LDbackplMargins&) const = default;
};

// The class BACKPLANE of the scheme. Files leave out what has its default, so the defaults must stay.
struct LDbackpl {
    double width = 22;
    double height = 30.7;
    double xResolution = 120;
    LDbackplMargins margins; // of the printable area
    LDbackplExtension extensionMode = LDbackplExtension::None;
    double reservedReal = 0.5;
    double extension = 0.3; // of the raster, on each of the mode's two sides
    double border = 0.5;    // of the raster, all around
    SHypCol background{};
    Text<1024> fileName;
    Text<1024> reservedText;
    Text<1024> reservedBlock[4];
    std::uint32_t channels = 4;
    std::int32_t reservedWord = 1;
    LDmarkerTable marks{};
    double yResolution = 0; // 0: as in x
    bool operator==(const LDbackpl&) const = default;
};

struct LDbackplRaster {
    std::int32_t pageWidth, pageHeight;   // with the border
    std::int32_t totalWidth, totalHeight; // and with the extension
    double xResolution, yResolution;      // of the whole pixels of the total
};
LDbackplRaster LDbackpl_TotalRes(const LDbackpl& backplane);
LayIntRect LDbackpl_ImageArea(const LDbackpl& backplane); // the page inside its border

// In page coordinates, whose zero lies at this point of every page.
extern SGeo2DPoint LDbackpl_nullPkt;
SGeo2DRect LDbackpl_GetDimension(const LDbackpl& backplane); // with the border
enum class LDbackplArea : bool { Printable = false, WholePage = true };
SGeo2DBox LDbackpl_GetPageArea(const LDbackpl& backplane, LDbackplArea area);

// ---- The text form -----------------------------------------------------------------------------------

enum class LDbackplError : std::uint8_t { None = 0, NoBackplane = 1, NoEqual = 2, NoScheme = 3, BadList = 4 };
extern LDbackplError LDbackpl_bplError;

bool LDbackpl_Generate(FileIO file, const LDbackpl& backplane); // FALSE: nothing written
LDbackpl LDbackpl_Parse();
