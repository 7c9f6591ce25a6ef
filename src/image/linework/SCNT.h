// Contour files: the high-resolution lines of an image and their colours. Any span can be rewritten.
//
// Whatever suffix a name has, the file's is ".cnt". Line 0 is the bottom line. Failures are raised in section
// "SCNT" and left in SCNT_error.
#pragma once

#include "base/Owned.h"
#include "image/linework/ShrScan.h"

#include <cstddef>
#include <cstdint>
#include <string_view>

void SCNT_Body();

enum class SCNTError : std::uint8_t { None = 0, LineTooShort = 1, CannotWrite = 2 };
extern SCNTError SCNT_error;

struct SCNT;
void Free(SCNT* file) noexcept; // closes it

// Also for writing where that is permitted; null without an error when it is none.
Owned<SCNT> SCNT_Open(std::string_view name);
Owned<SCNT> SCNT_Create(std::string_view name, std::int32_t width, std::int32_t lines, std::int32_t channels,
                        double linesCMx, double linesCMy); // all transparent
void SCNT_Close(Owned<SCNT>& file);

// Outside the image pixels read as transparent and aren't written. Reading also gives the scan the file's
// colours, but not their count.
void SCNT_GetScan(SCNT* file, std::int32_t x, std::int32_t y, std::int32_t count, ShrScan& scan);
void SCNT_PutScan(SCNT* file, std::int32_t x, std::int32_t y, std::int32_t count, const ShrScan& scan);

void SCNT_GetLUT(const SCNT* file, std::size_t& count, ShrScanLUT& lut);
void SCNT_SetLUT(SCNT* file, std::size_t count, const ShrScanLUT& lut);

std::int32_t SCNT_HoriRes(const SCNT* file);
std::int32_t SCNT_VertRes(const SCNT* file);
std::int32_t SCNT_Channels(const SCNT* file);
double SCNT_LinesCMx(const SCNT* file);
double SCNT_LinesCMy(const SCNT* file);
