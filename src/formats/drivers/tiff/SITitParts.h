// What the drivers of TIFF/IT share.
#pragma once

#include "formats/tiffit/STitHDR.h"
#include "image/SImageFormat.h"

#include <optional>

struct TitSwitches {
    bool noFP = false, overrideOrientation = false;
};
TitSwitches& SITit_Switches(SImageFormatCode format); // for that driver's next open

TitOpenOptions SITit_OpenOptions(const SImage& image, std::string_view options); // uses up the switches
void SITit_Describe(SImage& image, const TitImage& found);

TitOptions SITit_CreateOptions(const SImage& image,
                               std::string_view options); // with a letter for each channel
TitImage SITit_NewImage(const SImage& image, const TitOptions& options);

// Fine images get one of 72 dots per inch beside them, ".vct" for ".ct".
struct TitOverview {
    std::string name;
    TitImage image;
};
std::optional<TitOverview> SITit_Overview(const SImage& image, const TitOptions& options);
std::string SITit_WithSuffix(std::string_view name, std::string_view suffix);
