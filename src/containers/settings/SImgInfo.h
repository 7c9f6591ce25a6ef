// Job tickets and image information: keys and values in a small file beside an image.
#pragma once

#include "base/Owned.h"
#include "base/Text.h"

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

struct SImgInfo;
void Free(SImgInfo* info) noexcept;

Owned<SImgInfo> SImgInfo_Create();
void SImgInfo_Destroy(Owned<SImgInfo>& info);
void SImgInfo_Add(SImgInfo& info, std::string_view key, std::string_view value); // replaces an older value
bool SImgInfo_Lookup(const SImgInfo* info, std::string_view key, TextOut value);
bool SImgInfo_Browse(SImgInfo* info, bool first, TextOut key, TextOut value); // one walk at a time

// The name is the image's. Without a file the record is empty; one that can't be read is never saved over.
void SImgInfo_Store(std::string_view imageName, const SImgInfo* info);
Owned<SImgInfo> SImgInfo_Retrieve(std::string_view imageName);

bool SImgInfo_HasImgInfoSuffix(std::string_view name);
void SImgInfo_InfoFilename(std::string& name); // from the image's name to that of the file beside it

// "TFTF" for 0 and 2 of four.
void SImgInfo_BitsetToString(std::uint32_t set, std::size_t count, TextOut text);
std::uint32_t SImgInfo_BitsetFromString(std::string_view text);
