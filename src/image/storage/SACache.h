// Pages of files in memory: one cache for the whole process, which gives up the page that wasn't used for
// the longest time.
//
// Nothing is raised. What went wrong with a file's pages, perhaps while another file needed their place,
// stays in SACache_Error.
#pragma once

#include "base/Owned.h"
#include "base/files/FileIO.h"

#include <cstddef>
#include <cstdint>

void SACache_CreateCache(std::size_t pageSize, std::size_t pages); // the first call counts

struct SACacheFile;
void Free(SACacheFile* file) noexcept; // forgets what wasn't written

// Page 0 begins at the offset. A new file's pages are undefined: zeros, until they are written.
enum class SACachePages : std::uint8_t { OnDisk, Undefined };
Owned<SACacheFile> SACache_CacheFile(FileIO file, std::size_t pages, SACachePages state, std::int64_t offset);
std::uint8_t SACache_Error(const SACacheFile& file); // the first failure, as in FileIO_ioError

// Valid until the next operation of the cache. What a file doesn't have reads as zeros.
enum class SACacheUse : std::uint8_t { Read, Write };
std::uint8_t* SACache_AccessPage(SACacheFile& file, std::size_t page, SACacheUse use);
bool SACache_PageInMem(const SACacheFile& file, std::size_t page);
bool SACache_PageUndefined(const SACacheFile& file, std::size_t page);

// Changed pages reach their file in its order.
void SACache_FlushCache(SACacheFile& file);
void SACache_PartialFlush(SACacheFile& file, std::size_t first, std::size_t last);
void SACache_FlushPages(SACacheFile& file); // and make room for other pages
