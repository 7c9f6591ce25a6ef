// What the drivers of TIFF/IT share.
#pragma once

#include "formats/tiffit/STitHDR.h"
#include "image/SImageFormat.h"

#include <optional>

TitOpenOptions SITit_OpenOptions(std::string_view options, bool& noFP); // uses up the switch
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
