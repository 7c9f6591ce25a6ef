// Alignment lines: the guide lines of a page.
#pragma once

#include "base/files/FileIO.h"
#include "layout/geometry/SGeo2D.h"

#include <cstdint>

// The class LINE of the scheme.
struct LDalignsLine {
    double x = 0, y = 0; // a point of it, cm
    double angle = -1;   // degrees; -1: not set
    std::int32_t group = 1;
    bool operator==(const LDalignsLine&) const = default;
};

// Lines along an axis go from side to side of the box even when they miss it.
SGeo2DLine LDaligns_ClipAlignment(const LDalignsLine& line, const SGeo2DBox& box);

// ---- The text form. Negative angles become positive ones. ----------------------------------------------

enum class LDalignsError : std::uint8_t { None = 0, BadList = 1, NoScheme = 2 };
extern LDalignsError LDaligns_aliError;

bool LDaligns_Generate(FileIO file, const LDalignsLine& line); // FALSE without the scheme
LDalignsLine LDaligns_Parse();                                 // from the word LINE on
