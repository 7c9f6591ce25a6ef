// Marks every channel of an overview with the path of its fine image, so that whoever has only the overview's
// pixels finds that again (Stealth.h). No pixel changes by more than its three lowest bits.
#pragma once

#include "base/Owned.h"

#include <cstddef>
#include <string_view>

struct SScan;

struct BStealth;
void Free(BStealth* marker) noexcept;

// For so many lines of that length. Where the path doesn't fit they stay as they are.
Owned<BStealth> BStealth_Create(std::string_view path, std::size_t length, std::size_t lines,
                                std::size_t channels);
void BStealth_EncodeScan(BStealth* marker, SScan& scan); // the next line; null marks nothing
void BStealth_Destroy(Owned<BStealth>& marker);
