// QHF files: the high-resolution pixels of an image and their colours, in a quadtree.
//
// A name with the suffix ".qhf" is the file's own. Any other is that of a contone image, whose companion is
// meant. Row 0 is the bottom row. Failures are raised in section "SQHF" and left in SQHF_error.
#pragma once

#include "base/Owned.h"
#include "base/Text.h"
#include "image/linework/ShrScan.h"

#include <cstddef>
#include <cstdint>
#include <string_view>

enum class SQHFError : std::uint8_t {
    None = 0,
    WrongMagic = 1,
    WrongHeader = 2,
    NullFile = 3,
    BadTree = 4,
    CannotOpen = 5,
    CannotCreate = 6, // or store
    NoMoreLines = 9,
    NotWritable = 11,
    WrongDirection = 12,
    NoMemory = 13,
    WrongSize = 14,
    ScanHasRuns = 16
};
extern SQHFError SQHF_error;
void SQHF_Error(SQHFError code);

enum class SQHFDirection : std::uint8_t {
    TopBottom = 0,
    BottomTop = 1,
    Reading = 2,
    LeftRight = 3,
    RightLeft = 4
};

struct SQHF;
void Free(SQHF* file) noexcept; // closes it

std::int64_t SQHF_Resolution(std::int32_t width, std::int32_t height); // the side of the tree's square

Owned<SQHF> SQHF_Create(std::string_view name, std::int32_t width, std::int32_t height, std::int32_t channels,
                        SQHFDirection direction, double linesCMx, double linesCMy);
Owned<SQHF> SQHF_Open(std::string_view name, bool write); // never for writing; the tree is read at first use
void SQHF_Close(Owned<SQHF>& file);                       // stores a new one, or removes it when that fails
void SQHF_Discard(Owned<SQHF>& file);                     // removes a new one

std::int32_t SQHF_HoriRes(const SQHF* file);
std::int32_t SQHF_VertRes(const SQHF* file);
std::int32_t SQHF_Channels(const SQHF* file);
double SQHF_LinesCMx(const SQHF* file);
double SQHF_LinesCMy(const SQHF* file);
bool SQHF_Coupled(const SQHF* file);
void SQHF_CTname(const SQHF* file, TextOut name); // of the contone image, without directory

void SQHF_SetLUT(SQHF* file, std::size_t count, const ShrScanLUT& lut);
void SQHF_GetLUT(const SQHF* file, std::size_t& count, ShrScanLUT& lut);

// The next line of the direction, without runs. The sub-pixels of columns are turned to the left.
void SQHF_WriteScan(SQHF* file, const ShrScan& scan);

// The scan also gets the file's colours. A column runs upwards, and its sub-pixels have x and y exchanged.
void SQHF_GetRow(SQHF* file, std::int32_t x, std::int32_t y, std::int32_t count, ShrScan& scan);
void SQHF_GetColumn(SQHF* file, std::int32_t x, std::int32_t y, std::int32_t count, ShrScan& scan);
// A colour index, or 8192 with the bitmap pixel, or -1 with the complex one.
std::int32_t SQHF_GetPixel(SQHF& file, std::int32_t x, std::int32_t y, ShrScanBitmapPixel& bitmap,
                           ShrScanComplexPixel& complex);

// Maps the plain colours and the channels of the pixels' own colours, and joins what has become uniform.
void SQHF_Simplify(SQHF* file, ShrScanChannelMap channelMap, const ShrScanLUT& lut,
                   const ShrScanIndexMap& colourMap);
