// Binary numbers and texts on files by descriptor; BPOutIn does the same on buffered files.
//
// Integer fields follow the byte orders of BTypes. Texts have their length in front.
#pragma once

#include "base/Text.h"
#include "base/files/FileIO.h"

#include <cstddef>
#include <cstdint>
#include <string_view>

// A field that didn't arrive whole leaves the value alone.
void POutIn_ReadInt16(FileIO file, std::int32_t& value);
void POutIn_ReadCard16(FileIO file, std::uint32_t& value);
void POutIn_ReadInt32(FileIO file, double& value);
void POutIn_ReadCard32(FileIO file, double& value);
void POutIn_Read32Int32(FileIO file, std::int32_t& value);
void POutIn_Read32Card32(FileIO file, std::uint32_t& value);
void POutIn_ReadInt64(FileIO file, std::int64_t& value);
void POutIn_ReadCard64(FileIO file, std::uint64_t& value);
void POutIn_ReadReal(FileIO file, double& value); // as this machine stores it
void POutIn_ReadStr(FileIO file, void* buffer, std::size_t count);
void POutIn_ReadBytes(FileIO file, void* bytes, std::size_t count);
void POutIn_ReadString(FileIO file, TextOut text); // what doesn't fit is passed over

// 16-bit fields and fields of reals take the nearest value that they can hold.
void POutIn_WriteInt16(FileIO file, std::int32_t value);
void POutIn_WriteCard16(FileIO file, std::uint32_t value);
void POutIn_WriteInt32(FileIO file, double value); // rounded down
void POutIn_WriteCard32(FileIO file, double value);
void POutIn_Write32Int32(FileIO file, std::int32_t value);
void POutIn_Write32Card32(FileIO file, std::uint32_t value);
void POutIn_WriteInt64(FileIO file, std::int64_t value);
void POutIn_WriteCard64(FileIO file, std::uint64_t value);
void POutIn_WriteReal(FileIO file, double value);
void POutIn_WriteStr(FileIO file, const void* buffer, std::size_t count);
void POutIn_WriteBytes(FileIO file, const void* bytes, std::size_t count);
void POutIn_WriteString(FileIO file, std::string_view text);
