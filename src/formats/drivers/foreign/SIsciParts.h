// What the drivers of the Scitex formats share.
#pragma once

#include "formats/foreign/scitex/SciSUPP.h"
#include "image/SImageFormat.h"

std::int64_t SIsci_HeaderOffset(std::string_view options); // the number that they begin with, or 0
void SIsci_Describe(SImage& image, const SciImage& found);

// The flag c, m, y or k names the ink of an image of one channel.
SciImage SIsci_NewImage(const SImage& image, std::string_view options);

// For formats that are only read.
bool SIsci_RefuseCreate(SImage& image, std::string_view options);    // error 8
bool SIsci_RefuseUfsCreate(SImage& image, std::string_view options); // error 7
