// Directories, look-ups, searches and digests of whole files for the lower layer.
//
// A failure leaves its code and the system's error number here, and is raised in section "FUtils".
#pragma once

#include "base/Text.h"
#include "std/base/libbase/Reg.h"

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <functional>
#include <string_view>

enum class FuCode : std::uint32_t {
    None = 0,
    BadPattern = 1,
    Unreadable = 2,
    NotOpened = 3, // by FuCat
    ReadFailed = 4,
    WriteFailed = 5
};
FuCode FuError();
int FuErrno();

// Makes the directory and its parents, with exactly this mode. A single name without "/" is never made, nor
// a directory right below the root.
bool FuAssertDir(std::string_view path, std::uint32_t mode);

// Along the variable's list, or the default one when it is empty; an empty element is the name alone.
bool FuLookup(std::string_view variable, std::string_view defaultList, std::string_view name, TextOut path);

bool FuCat(std::string_view path, std::FILE* output);
bool FuCp(std::string_view source, std::string_view target); // with mode and owner; links as links

// Searches line by line from the stream's place on. Each line that matches is handed over with its number,
// from 0, until the procedure answers FALSE; without one the search ends at the first. Did any line match?
using FuLine = std::function<bool(std::string_view line, std::size_t number, const RegMatches& matches)>;
bool FuGrep(std::FILE* stream, const RegPattern& pattern, std::size_t offset, std::size_t count, int search,
            const FuLine& onMatch = {});
bool FuGrepPat(std::string_view path, std::string_view pattern, std::size_t offset, std::size_t count,
               int syntax, int search, const FuLine& onMatch = {});

// Of a whole file; empty on failure.
bool FuMD5(std::string_view path, TextOut digest);
bool FuCRC32(std::string_view path, TextOut digest);
bool FuSum(std::string_view path, bool bsd, TextOut digest);
