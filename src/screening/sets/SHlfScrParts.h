// What the sources of SHlfScr share.
#pragma once

#include "base/FunctionRef.h"
#include "screening/cells/Planes.h"
#include "screening/sets/SHlfScr.h"

struct SImage;

struct SHlfScrSettings {
    bool useDotgainGradation = false;
    bool keepUnused = false;
    bool ignore3DGradation = false;
    bool rezizMode = false;
    SHlfScrOpaqueWhiteMode opaqueWhiteMode = SHlfScrOpaqueWhiteMode::Always;
};
extern SHlfScrSettings SHlfScr_settings;

// The listed ones, then the remaining one.
void SHlfScr_ForEachRange(SHlfScr& set, FunctionRef<void(SHlfScrRange&)> visit);
const SHlfScrRange* SHlfScr_Master(const SHlfScr& set);
const SHlfScrRange* SHlfScr_InheritedRange(const SHlfScr& set, const SHlfScrDescriptor& descriptor);

// ---- Computed ranges ----

SHlfGenSizeMode SHlfScr_CellSize(SHlfScrSeamless seamless, bool isMaster);
SHlfGenRequest SHlfScr_Request(const SHlfScrSetDescriptor& set, const SHlfScrDescriptor& descriptor);
bool SHlfScr_ComputeCell(const SHlfScrSetDescriptor& set, const SHlfScrDescriptor& descriptor,
                         SHlfGenSupercell& cell);
SHlfGenScreen SHlfScr_Screen(const SHlfScrDescriptor& descriptor, const SHlfGenSupercell& cell);

// FALSE when the cell can't be computed; the range is made all the same, without one.
SHlfScrRange SHlfScr_NewRaster(const SHlfScrDescriptor& descriptor);
bool SHlfScr_GenRaster(const SHlfScr& set, const SHlfScrDescriptor& descriptor, SHlfScrRange& range);
bool SHlfScr_GetMaskParams(const SHlfScrMaskDescription& mask, SHlfGenResolution resolution,
                           SHlfGenSupercell& cell);

// ---- Screen files ----

enum class SHlfScrMessage : std::uint8_t {
    None = 0,
    NullSet = 1,
    NoSupercell = 2,
    NoParameters = 3,
    BadVectors = 4,
    NotRegular = 5,
    CellNotScaled = 6,
    FileNotScaled = 7,
    NotOpened = 8
};
SHlfScrRaster SHlfScr_Failure(SHlfScrMessage message, std::string_view fileName = "");

// Both inside an error level. The rows come in the image's own order, with their numbers.
Owned<SImage> SHlfScr_OpenScreenFile(const SHlfScrDescriptor& descriptor);
bool SHlfScr_ReadRows(SImage& image, FunctionRef<void(std::int32_t y, const SScan& row)> take);
bool SHlfScr_IsBilevel(std::span<const std::uint8_t> pixels);

SHlfScrRange SHlfScr_Load(const SHlfScrDescriptor& descriptor);
void SHlfScr_UpdateFileRasterSize(const SHlfScr& set, SHlfScrRange& range);
void SHlfScr_UpdateAllFileRasterSizes(SHlfScr& set);

// Fitting them. Each gives none when it can't be done; what no dot covers is 255 when bilevel, else 0.
SHlfGenSize SHlfScr_CalcCellSize(const SHlfGenVectors& vectors);
Planes SHlfScr_ExtractCell(const Planes& file, const SHlfGenVectors& vectors); // the rectangle around a dot
Planes SHlfScr_ScaleImgBuffer(const Planes& source, bool bilevel, SHlfGenSize size);
Planes SHlfScr_RepeatCell(const Planes& cell, bool bilevel, SHlfGenSize size, const SHlfGenVectors& vectors);
SHlfScrMessage SHlfScr_RebuildFileRaster(Planes& raster, const SHlfScrDescriptor& descriptor, bool bilevel,
                                         const SHlfGenSupercell& inherited);
