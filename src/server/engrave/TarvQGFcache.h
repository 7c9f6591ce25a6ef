// Where the areas of a job get their QGF data from: the job's source, which may be readable only once, or a
// copy in TMP that the first reading left behind. Copies have names of their own and go with the cache.
#pragma once

#include "base/Owned.h"
#include "base/Text.h"
#include "server/engrave/TarvQGF.h"

#include <cstdint>

struct TarvQGFcache;
void Free(TarvQGFcache* cache) noexcept;

// Opens QGF file number n (from 1) at its first byte; null with a message on failure.
using TarvQGFcacheOpen = Owned<InputStream> (*)(std::int32_t qgfNumber, void* context,
                                                Owned<FVmessage>& message);

enum class TarvJobSource : std::uint8_t { File = 0, FTP = 1, Online = 2 };
Owned<TarvQGFcache> TarvQGFcache_Create(const FLNTFHandle* ruz, TarvJobSource source, TarvQGFcacheOpen open,
                                        void* context);
void TarvQGFcache_Destroy(Owned<TarvQGFcache>& cache);

// The reader for one pass over an area (index from 0). An area without a QGF file fails here.
Owned<TarvQGF> TarvQGFcache_OpenQGF(TarvQGFcache* cache, std::int32_t areaIndex, Owned<FVmessage>& message);
void TarvQGFcache_GetQGFFilename(const TarvQGFcache* cache, std::int32_t qgfNumber,
                                 TextOut name); // of the copy

bool TarvQGFcache_HasImageMirrorX(const FLNTFHandle* ruz);
std::int32_t TarvQGFcache_RepeatCount(const FLNTFParams& job); // passes over each area
bool TarvQGFcache_TwinHeadMode(const FLNTFParams& job);
