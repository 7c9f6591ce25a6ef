// Writes an image as PostScript. All PostScript text comes from the templates of a device, which are found
// along MOVRL and whose $-variables are replaced; the writer adds only the data. A file holds:
//
//     device.pre, the first page's rows [, device.pagetrailer, device.pagesetup, the second page's],
//     device.post
//
// Rows stand from the top, in a shared file channel after channel. Linework follows the rows of its page
// (SpsLinework.h). "$PAGES" is for the prologue only: later on "$PAGE" would take its part of it.
#pragma once

#include "base/Owned.h"
#include "base/files/BFileIO.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>

struct Sps;
void Free(Sps* ps) noexcept; // leaves the files unfinished

inline constexpr std::size_t Sps_mostFiles = 16;

struct SpsScreen {
    double angle;     // degrees
    double frequency; // lines per inch
    bool operator==(const SpsScreen&) const = default;
};
using SpsScreens = std::array<SpsScreen, 128>; // by separation

void Sps_Init(); // reads the site's "pswinkel.dta"; the first create does it

// Lines of an angle and lines per cm, along YOLTENV. What the file doesn't give stays. With a selection of 0
// or more, all separations then get that one's screen.
void Sps_LoadScreeningParms(std::string_view name, std::int32_t select, SpsScreens& screens);

struct SpsOptions {
    std::string device{};
    std::string screenFile{}; // in "ps.screens"; " *?!@&" and a number in front select one of its lines
    bool binary = true;       // else hexadecimal
    bool invert = false;
    bool separateFiles = false;
    bool margin = false;
    bool linework = false; // and no rows
    bool mirror = false;
    bool centre = false; // with a frame and the size, in place of marks
    bool plain = false;  // no title, date, frame or marks
    bool fullTitle = false;
    std::int32_t lwHoriRes = 0, lwVertRes = 0; // pixels and lines of the linework; 0: there is none
    std::int32_t rotate = 0;                   // degrees
    std::int32_t separation = -1;              // of an image of one channel, with separateFiles
    std::uint32_t copies = 1;
    std::string colourLabel{};
    std::string deviceDir{}, profileDir{}; // of the inserted files, below the site's "psdevice"
    bool twoPages = false;                 // the upper half and the rest
    double linesPerCmX = 120, linesPerCmY = 120;
    double nettoLeft = 0, nettoBottom = 0, nettoRight = 0, nettoTop = 0; // cm
    double webDist = 0;
};

// With separate files and several channels a letter is added to the name: c, m, y, k, 4 ... F.
std::string Sps_FileName(std::string_view name, std::size_t channel, std::size_t channels);

// Null, with the reason on the error stream, when a template is missing or a file can't be made.
Owned<Sps> Sps_Create(std::string_view fileName, std::int32_t horiRes, std::int32_t vertRes,
                      std::size_t channels, const SpsOptions& options);

// These answer FALSE once anything was lost; nothing is written into that file from then on.

// One channel of a row; 0 is the bottom row. Any order will do, and what lies outside is ignored. The first
// row of the lower half begins the second page.
bool Sps_PutScan(Sps& ps, std::int32_t y, std::size_t channel, const std::uint8_t* data);

// The next line of linework, from the top: indices and the lengths of their runs. A file has the linework of
// one channel; that of another is refused with error 2.
bool Sps_PuthrLWscan(Sps& ps, std::size_t channel, std::span<const std::uint8_t> colours,
                     std::span<const std::uint8_t> runLengths);

bool Sps_Flush(Sps* ps);
void Sps_Finito(Sps* ps); // closes the files as they are

// Writes the end of each file in place of the epilogue. The separation of a shared file is -1.
using SpsTrailer = std::function<void(BFileIO file, std::int32_t separation)>;
void Sps_UseCustomTrailer(Sps* ps, SpsTrailer trailer);

bool Sps_Close(Owned<Sps>& ps);

// For a template's variable: harmless in a PostScript string or comment, without a key, and short enough for
// the merge not to cut it inside an escape.
std::string Sps_Escaped(std::string_view text);
