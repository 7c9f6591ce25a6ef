// Columns of an image that can only be read and written along its lines.
//
// Each line keeps one window of pixels in memory, as long as the budget of MemManag allows, or as the
// variable SCANLEN says. Changes reach the image when a window moves on, and at the flush. Nothing is raised.
#pragma once

#include "base/Owned.h"
#include "image/SImage.h"

#include <cstdint>
#include <functional>

void SISCache_Body();

inline constexpr std::int32_t SISCache_mostLines = 100000;

// Moves count pixels of line y, from x on. FALSE when it couldn't.
using SISCacheScanProc = std::function<bool(std::int32_t x, std::int32_t y, std::int32_t count, SScan& scan)>;
SISCacheScanProc SISCache_SImageGetScan(SImage& image);
SISCacheScanProc SISCache_SImagePutScan(SImage& image);

struct SISCache;
void Free(SISCache* cache) noexcept; // forgets what wasn't flushed

// Null above the most lines. With the access Write, windows begin as zeros; only one that was written before
// is read back.
Owned<SISCache> SISCache_Create(SImageAccess access, std::int32_t width, std::int32_t height,
                                std::int32_t channels);
void SISCache_DefineGetScanProc(SISCache* cache, SISCacheScanProc procedure);
void SISCache_DefinePutScanProc(SISCache* cache, SISCacheScanProc procedure);

// FALSE outside the image, for the wrong access, and for good once a procedure has failed. The scan that was
// to be filled is then empty.
bool SISCache_GetColumn(SISCache* cache, std::int32_t x, std::int32_t y, std::int32_t count, SScan& scan);
bool SISCache_PutColumn(SISCache* cache, std::int32_t x, std::int32_t y, std::int32_t count,
                        const SScan& scan);

bool SISCache_Flush(SISCache* cache);
bool SISCache_Destroy(Owned<SISCache>& cache); // flushes
