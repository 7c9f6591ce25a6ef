// Files on the disks of Scitex systems, which are only read.
//
// A disk is a device of this machine in the class "mod270", or an image that is registered as one. A name is
// the device, the path on the disk, and a suffix that is left off: "/dev/sdb/JOBS/PAGE7.P*.dummy". In the
// path "_" also stands for a blank, and a "*" at the end for the rest of a file's name. Nothing is raised.
#pragma once

#include "formats/common/FormatInput.h"

#include <string_view>

struct SciUFS;
void Free(SciUFS* file) noexcept;

// The file has the size of its allocation units. The disks are those that were known at the first call.
Owned<SciUFS> SciUFS_Open(std::string_view name);
void SciUFS_Close(Owned<SciUFS>& file);

// The next blocks of 512 bytes. FALSE, and zeros, behind the file's end.
bool SciUFS_ReadBlocks(SciUFS& file, BytesOut buffer, std::int32_t blocks);

Owned<FormatSource> SciUFS_Source(Owned<SciUFS> file); // for FormatInput; null stays null
