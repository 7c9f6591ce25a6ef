// An open QIF file, for the sources of SQIF only.
#pragma once

#include "base/files/FileIO.h"
#include "colour/SImgGrad.h"
#include "image/storage/SACache.h"
#include "image/storage/SQIF.h"

#include <map>
#include <optional>

inline constexpr std::size_t SQIF_tileWidth = 128;
inline constexpr std::size_t SQIF_tileHeight = 48;
inline constexpr std::size_t SQIF_pageSize = SQIF_tileWidth * SQIF_tileHeight; // one channel of a tile

struct SQIF {
    std::string name{};
    FileIO file{};
    bool writable = false;
    bool isNew = false;
    bool tagsOnly = false;
    bool temporary = false; // nothing needs to be saved any more

    std::size_t width = 0;
    std::size_t height = 0;
    std::size_t channels = 0;
    std::size_t tilesAcross = 0;
    std::size_t tilesDown = 0;
    std::int64_t dataOffset = 0;
    std::int64_t tagOffset = 0;

    // Once pixels were accessed, one of the two.
    std::uint8_t* mapping = nullptr;
    Owned<SACacheFile> cached{};
    bool lossReported = false;
    std::uint32_t sequentialHints = 0;

    std::map<std::string, std::string, std::less<>> tags{};
    bool tagsChanged = false;
    std::optional<std::string> lastTag{}; // that the walk has delivered

    bool blackIsWhite = false;
    bool gradationKnown = false; // changed tags may have changed it
    bool gradationActive = false;
    SImgGradLUTs gradation{};

    std::size_t pages() const { return tilesAcross * tilesDown * channels; }
    std::int64_t dataEnd() const { return dataOffset + static_cast<std::int64_t>(pages() * SQIF_pageSize); }
};

// Raises the error; the reason is a code of FileIO, whose text explains it. FALSE.
bool SQIF_Fail(const SQIF& file, SQIFError code, std::uint8_t reason = ioNone);
SQIFError SQIF_CodeOf(std::uint8_t reason);
void SQIF_ReportLoss(SQIF& file); // of pixels, at the end of every operation that moves them

bool SQIF_LoadTags(SQIF& file);
bool SQIF_SaveTags(SQIF& file); // when they have changed
