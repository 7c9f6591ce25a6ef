// Writes symbols to files by descriptor, and knows the column, so that writers can align and break lines.
//
// There is one column for all files; only SyntaxGe_NextLine begins a new one.
#pragma once

#include "base/files/FileIO.h"
#include "containers/tables/SIdPool.h"

#include <cstddef>
#include <cstdint>
#include <string_view>

extern std::size_t SyntaxGe_col;

void SyntaxGe_Indent(FileIO file, std::size_t count);               // at most 1024
void SyntaxGe_WriteId(FileIO file, SIdPoolId id, bool align);       // to 9 columns
void SyntaxGe_WriteIdAndEqual(FileIO file, SIdPoolId id);           // aligned
void SyntaxGe_WriteIdAndLeftArrow(FileIO file, SIdPoolId id);       // aligned
void SyntaxGe_WriteString(FileIO file, std::string_view text);      // as it is
void SyntaxGe_WriteStringConst(FileIO file, std::string_view text); // quoted, cut at 5119
void SyntaxGe_WriteInt(FileIO file, std::int32_t value, std::size_t width);
void SyntaxGe_WriteInt64(FileIO file, std::int64_t value, std::size_t width);

void SyntaxGe_NextLine(FileIO file, std::size_t indent);
std::ptrdiff_t SyntaxGe_RemainSpace();                                         // of 80 columns
void SyntaxGe_CheckSpace(FileIO file, std::size_t needed, std::size_t indent); // a blank, or the next line
