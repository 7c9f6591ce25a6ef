// The identifier pool: names as small numbers, the same for the whole process, and never given back.
//
// The first 32 characters of a name count. There is room for 16384 names; one more is raised in section
// "SDynArr" and answered with SIdPool_NoName.
#pragma once

#include "base/Text.h"
#include "base/files/BFileIO.h"
#include "base/files/FileIO.h"

#include <cstdint>
#include <string>
#include <string_view>

using SIdPoolId = std::uint32_t;

inline constexpr SIdPoolId SIdPool_NoName = 65535;
inline constexpr std::string_view SIdPool_nonameStr = "???"; // its text

SIdPoolId SIdPool_EnterId(std::string_view name); // the number it has, or a new one
std::string SIdPool_GetId(SIdPoolId id);
void SIdPool_GetId(SIdPoolId id, TextOut name);

// Pools in files: a raw form, and a portable one on buffered files. Loading enters the names; the numbers
// they had in the file are then translated. FALSE for a file that holds no pool; nothing is entered then.
void SIdPool_SavePool(FileIO file);
bool SIdPool_LoadPool(FileIO file);
void SIdPool_SavePoolB(BFileIO file);
bool SIdPool_LoadPoolB(BFileIO file);
SIdPoolId SIdPool_TranslateId(SIdPoolId saved); // SIdPool_NoName if no loaded pool had it

void SIdPool_WriteIdent(FileIO file, SIdPoolId id);
void SIdPool_WriteIdentB(BFileIO file, SIdPoolId id);
SIdPoolId SIdPool_ReadIdent(FileIO file); // translated
SIdPoolId SIdPool_ReadIdentB(BFileIO file);
