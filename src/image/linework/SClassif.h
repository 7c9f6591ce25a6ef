// A diagnosis for the combiner's enlargement: it replaces linework by marks where a rare colour lies among
// fine detail, and also writes them to "classif.qlf".
//
// The file ENLCLASSIF in the customer directory switches it on. Its first line may give the width and height
// of the boxes in which colours are counted, and how many changes of colour make fine detail.
#pragma once

#include "base/Owned.h"
#include "image/SImage.h"

#include <cstddef>
#include <cstdint>

void SClassif_Body();

struct SClassif;
void Free(SClassif* classifier) noexcept;

// Changes the colours: index 1 becomes the mark. Null when it is off, for a full table and below 4 channels.
Owned<SClassif> SClassif_Create(std::int32_t width, std::int32_t height, SImageLUT& colours,
                                std::size_t channels, std::size_t& colourCount);
void SClassif_Destroy(Owned<SClassif>& classifier);
void SClassif_Classify(SClassif* classifier, SScan& line);
