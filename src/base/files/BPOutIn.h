// Binary numbers and texts on buffered files.
//
// Integer fields follow the byte orders of BTypes. Texts have their length in front.
#pragma once

#include "base/Text.h"
#include "base/files/BFileIO.h"

#include <cstddef>
#include <cstdint>
#include <string_view>

// A field that didn't arrive whole leaves the value alone.
void BPOutIn_ReadInt16(BFileIO file, std::int32_t& value);
void BPOutIn_ReadCard16(BFileIO file, std::uint32_t& value);
void BPOutIn_ReadInt32(BFileIO file, double& value);
void BPOutIn_ReadCard32(BFileIO file, double& value);
void BPOutIn_Read32Int32(BFileIO file, std::int32_t& value);
void BPOutIn_Read32Card32(BFileIO file, std::uint32_t& value);
void BPOutIn_ReadInt64(BFileIO file, std::int64_t& value);
void BPOutIn_ReadCard64(BFileIO file, std::uint64_t& value);
void BPOutIn_ReadReal(BFileIO file, double& value); // as this machine stores it
void BPOutIn_ReadStr(BFileIO file, void* buffer, std::size_t count);
void BPOutIn_ReadBytes(BFileIO file, void* bytes, std::size_t count);
void BPOutIn_ReadString(BFileIO file, TextOut text); // what doesn't fit is passed over

// 16-bit fields and fields of reals take the nearest value that they can hold.
void BPOutIn_WriteInt16(BFileIO file, std::int32_t value);
void BPOutIn_WriteCard16(BFileIO file, std::uint32_t value);
void BPOutIn_WriteInt32(BFileIO file, double value); // rounded down
void BPOutIn_WriteCard32(BFileIO file, double value);
void BPOutIn_Write32Int32(BFileIO file, std::int32_t value);
void BPOutIn_Write32Card32(BFileIO file, std::uint32_t value);
void BPOutIn_WriteInt64(BFileIO file, std::int64_t value);
void BPOutIn_WriteCard64(BFileIO file, std::uint64_t value);
void BPOutIn_WriteReal(BFileIO file, double value);
void BPOutIn_WriteStr(BFileIO file, const void* buffer, std::size_t count);
void BPOutIn_WriteBytes(BFileIO file, const void* bytes, std::size_t count);
void BPOutIn_WriteString(BFileIO file, std::string_view text);
