// Scitex linework in the handshake form: a header, a table of colours, then lines of runs from the top.
//
// In a colour, 255 is an ink that lets the picture through, and colour 0 is transparent. What is written as
// colour i is stored and read as i + 1. Names with ".xlw" or ".Xlw" lie on a disk (SciUFS.h). Nothing is
// raised.
#pragma once

#include "base/Owned.h"
#include "formats/foreign/scitex/SciSUPP.h"
#include "formats/own/SQLF.h"

#include <span>
#include <vector>

extern bool SSciLW_done; // the last operation has succeeded

struct SSciLW;
void Free(SSciLW* file) noexcept; // written files need SSciLW_Close

// How a file tells what is transparent.
enum class SSciLWFlags : bool {
    Unused = false, // by certain values: all greys are, for one
    Used = true     // by a flag for each ink of a colour
};

// The sign of the header's offset doesn't count. The colours include number 0.
Owned<SSciLW> SSciLW_Open(std::string_view name, std::int64_t headerOffset, SSciLWFlags flags,
                          SciImage& image, std::size_t& colours);

// The file is written under the path, and its header tells the name.
Owned<SSciLW> SSciLW_Create(std::string_view path, std::string_view name, const SciImage& image,
                            SSciLWFlags flags);
bool SSciLW_Close(Owned<SSciLW>& file); // FALSE when anything that was written is lost

// The runs always add up to the width, and none is empty. Where the file is cut: FALSE, and colour 0.
bool SSciLW_Read(SSciLW& file, std::vector<SQLFRun>& runs);
bool SSciLW_Skip(SSciLW& file);
void SSciLW_MatchColor(const SSciLW& file, std::uint8_t index, SHypColPixel& colour);

inline constexpr std::size_t SSciLW_mostColours = 255; // of a new file; a run of colour 255 gets colour 0
// Until the close. Of a colour that its readers would take for transparent, yellow is moved by 1.
void SSciLW_DefineColor(SSciLW& file, std::size_t index, const SHypColPixel& colour, SSciLWFlags readers);
bool SSciLW_Write(SSciLW& file, std::span<const SQLFRun> runs);
