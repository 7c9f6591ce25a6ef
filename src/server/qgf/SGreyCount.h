// How many pixels of an image have each of the 256 grey levels, for each channel.
//
// Nothing is raised. Null handles are ignored.
#pragma once

#include "base/Owned.h"
#include "base/Text.h"
#include "base/files/BFileIO.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>

struct SImage;
struct SScan;

// Counter i is for level i; which pixel value that stands for is the counting one's convention.
using GreyLevelCount = std::array<std::int64_t, 256>;
void SGreyCount_InitGreyLevelCount(GreyLevelCount& counts);
void SGreyCount_AddGreyLevelCount(GreyLevelCount& sum, const GreyLevelCount& counts);

// 256 numbers, a blank behind each. An empty text reads as zeros; FALSE for anything else.
bool SGreyCount_ParseGreyLevelCount(std::string_view text, GreyLevelCount& counts);
void SGreyCount_WriteGreyLevelCount(BFileIO file, const GreyLevelCount& counts);

struct SGreyCount;
void Free(SGreyCount* counts) noexcept;

Owned<SGreyCount> SGreyCount_Create(std::size_t channels); // at most 128
Owned<SGreyCount> SGreyCount_Load(SImage* image); // from wherever the image keeps them; can't be saved
bool SGreyCount_Save(const SGreyCount* counts, std::string_view imageName); // into a file beside the image
void SGreyCount_GetFilename(std::string_view imageName, TextOut name);
void SGreyCount_Destroy(Owned<SGreyCount>& counts);

void SGreyCount_AddScan(SGreyCount* counts, const SScan* scan);
void SGreyCount_AddRun(SGreyCount* counts, std::size_t channel, std::int64_t pixels, std::int32_t level);
bool SGreyCount_GetGreyLevelCount(const SGreyCount* counts, std::size_t channel, GreyLevelCount& result);
