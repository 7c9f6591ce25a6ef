// NGS linework: lines of runs from the top, and a table of up to 256 colours of four inks.
//
// Colour 0 isn't stored: it is 254 in every ink. Names and failures are as in SNGSct.h.
#pragma once

#include "base/Owned.h"
#include "formats/foreign/prepress/NGSFile.h"
#include "formats/own/SQLF.h"

#include <span>
#include <vector>

struct SNGSlw;
void Free(SNGSlw* file) noexcept; // written files need SNGSlw_Close

inline constexpr std::string_view SNGSlw_suffix = "-LC";

Owned<SNGSlw> SNGSlw_Open(std::string_view name, NGSImage& image, std::size_t& colours);
Owned<SNGSlw> SNGSlw_Create(std::string& name, std::int32_t width, std::int32_t height, double resolution);
bool SNGSlw_Close(Owned<SNGSlw>& file);

// FALSE, without runs, for a line that is cut or damaged, and for all lines of the coding in greys.
bool SNGSlw_GetScan(SNGSlw& file, std::vector<SQLFRun>& runs);
bool SNGSlw_SkipScan(SNGSlw& file);
void SNGSlw_MatchColor(const SNGSlw& file, std::size_t index, SHypColPixel& colour); // if it has that one

void SNGSlw_DefineColor(SNGSlw& file, std::size_t index, const SHypColPixel& colour); // until the close
bool SNGSlw_PutScan(SNGSlw& file, std::span<const SQLFRun> runs); // FALSE behind the last line, too
