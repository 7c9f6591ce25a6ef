// Files mapped into memory, unless the switch or the variable DISABLE_MMAP says otherwise.
//
// Failures are raised in section "MMap". Touching pages of a mapping that the file doesn't have ends the
// program: whoever maps makes sure that the file is long enough, and that the disk has room for it.
#pragma once

#include "base/files/FileIO.h"

#include <cstddef>
#include <cstdint>

bool MMap_MMapEnabled();

enum class MMapSharing : std::uint8_t { Shared, Private }; // changes of a private one never reach the file
std::uint8_t* MMap_Map(FileIO file, std::int64_t offset, std::size_t length, MMapSharing sharing,
                       FileAccessMode access);              // null after a failure
void MMap_Unmap(std::uint8_t* address, std::size_t length); // null is ignored
