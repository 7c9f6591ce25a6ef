// Gradations between bytes: a smooth curve through a few points, from 0 to 255 in both directions.
//
// A new one leads from (0, 0) to (255, 255). These ends count as points only when they were moved. Null
// handles are accepted everywhere and give nothing.
#pragma once

#include "base/Owned.h"
#include "base/Text.h"
#include "base/files/FileIO.h"

#include <cstdint>
#include <string_view>

struct SGrads;
void Free(SGrads* gradation) noexcept;

Owned<SGrads> SGrads_Create(std::string_view name);
Owned<SGrads> SGrads_Copy(const SGrads* gradation, std::string_view name);
Owned<SGrads> SGrads_Invert(const SGrads* gradation, std::string_view name); // x and y change places
Owned<SGrads> SGrads_Mirror(const SGrads* gradation, std::string_view name); // for inverted pixels
void SGrads_Destroy(Owned<SGrads>& gradation);
void SGrads_Info(const SGrads* gradation, TextOut name);

enum class SGradsNoise : bool { None = false, Dither = true };
std::uint8_t SGrads_Value(SGrads* gradation, SGradsNoise noise, std::int32_t x); // x is limited to 0 to 255

// Editing. A new or chosen point is the current one; one that has the x of another isn't taken.
void SGrads_NewPoint(SGrads* gradation, std::int32_t x, std::int32_t y);
bool SGrads_GetPoint(SGrads* gradation, std::int32_t x, std::int32_t y, double distance); // the nearest
void SGrads_DestroyPoint(SGrads* gradation);                                              // the current one
bool SGrads_FirstPoint(SGrads* gradation, std::int32_t& x, std::int32_t& y);              // by ascending x
bool SGrads_NextPoint(SGrads* gradation, std::int32_t& x, std::int32_t& y);

bool SGrads_Save(const SGrads* gradation, FileIO file);
Owned<SGrads> SGrads_Load(FileIO file); // null when it is none
