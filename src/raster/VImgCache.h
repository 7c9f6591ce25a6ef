// Inputs for the composing filter: image files, of which one that several parts use is read only once.
#pragma once

#include "raster/VCompose.h"

struct VImgCache;
void Free(VImgCache* cache) noexcept;

Owned<VImgCache> VImgCache_Create(VComposeInputProc create, void* data);
void VImgCache_Destroy(Owned<VImgCache>& cache); // its filters stay good

// The filter for a file that can't be read can't be allocated. Nothing is raised, and no name is a command.
Owned<VFilter> VImgCache_CreateDirect(std::string_view image, void* unused);

// With the cache as their data. The first counts the uses of an image, before the second is asked for it.
void VImgCache_AddImage(std::string_view image, void* cache);
Owned<VFilter> VImgCache_CreateCached(std::string_view image, void* cache);
