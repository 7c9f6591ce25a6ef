// Read forks: an open image as if it filled a page, line by line from the top and white around it.
//
// Offsets count from the page's left and top edges and may be negative. A fork owns neither its image nor its
// quadtree file; without one, all lines are white. Reads answer FALSE behind the page's last line, for the
// wrong kind of fork or line, and when the image fails.
#pragma once

#include "base/Owned.h"

#include <cstddef>
#include <cstdint>

struct SImage;
struct SQHF;
struct SScan;
struct ShrScan;

struct SImgRFrk;
void Free(SImgRFrk* fork) noexcept;

// Runs are for indexed images only; the caller's lines must then have them, too.
Owned<SImgRFrk> SImgRFrk_Create(SImage* image, std::int32_t pageWidth, std::int32_t pageHeight,
                                std::int32_t xOffset, std::int32_t yOffset, bool runs);
// For an image that delivers columns: they become the page's lines.
Owned<SImgRFrk> SImgRFrk_CreateRot(SImage* image, std::int32_t pageLines, std::int32_t lineLength,
                                   std::int32_t yOffset, std::int32_t xOffset, bool runs);
Owned<SImgRFrk> SImgRFrk_CreateHR(SQHF* file, std::int32_t pageWidth, std::int32_t pageHeight,
                                  std::int32_t xOffset, std::int32_t yOffset);
void SImgRFrk_Destroy(Owned<SImgRFrk>& fork);

bool SImgRFrk_ReadScan(SImgRFrk* fork, SScan& line);
bool SImgRFrk_ReadHRScan(SImgRFrk* fork, ShrScan& line);
void SImgRFrk_SkipScan(SImgRFrk* fork);
void SImgRFrk_ReadFPScan(SImgRFrk* fork, ShrScan& line); // what a final page has for the line just read

// Step and repeat: the line just read once more, with the image somewhere else. One that was skipped is
// white.
bool SImgRFrk_CopyReadScan(SImgRFrk* fork, std::int32_t xOffset, SScan& line);
bool SImgRFrk_CopyReadHRScan(SImgRFrk* fork, std::int32_t xOffset, ShrScan& line);
void SImgRFrk_CopyReadFPScan(SImgRFrk* fork, std::int32_t xOffset, ShrScan& line);

// The target keeps its length and becomes transparent but for this span; it takes the source's colours.
void SImgRFrk_CopyHRScanPart(const ShrScan* source, ShrScan& target, std::size_t sourceStart,
                             std::size_t targetStart, std::size_t count);
