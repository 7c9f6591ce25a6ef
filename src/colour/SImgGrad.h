// Gradation files: the tone corrections of an image, one curve for each channel, and the tables made of them.
#pragma once

#include "base/Bytes.h"
#include "base/Owned.h"
#include "colour/SRGrada.h"
#include "image/SScan.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

struct SQIF;

struct SImgGrad;
void Free(SImgGrad* gradation) noexcept;

// New levels for the levels 0 to 255, where 0 is the full tone.
struct SImgGradLUT {
    bool inUse = false;
    std::array<std::uint8_t, 256> levels = {};
};
using SImgGradLUTs = std::array<SImgGradLUT, 128>;

// The flag is kept in the file for others.
Owned<SImgGrad> SImgGrad_Create(std::string_view name, bool flag);
Owned<SImgGrad> SImgGrad_Load(std::string_view name); // null when it is no gradation file; raises nothing
bool SImgGrad_Save(const SImgGrad* gradation);        // channels up to the first one without a curve
void SImgGrad_Destroy(Owned<SImgGrad>& gradation);
void SImgGrad_SetFilename(SImgGrad* gradation, std::string_view name);

SRGrada* SImgGrad_Ref(const SImgGrad* gradation, std::size_t channel); // null without a curve
void SImgGrad_SetRef(SImgGrad* gradation, std::size_t channel, Owned<SRGrada> curve);

// The levels of a channel without a curve stay as they were, but are not in use.
void SImgGrad_GetGrdLUTs(const SImgGrad* gradation, SImgGradLUTs& tables);
void SImgGrad_FilterScan(SScan* scan, const SImgGradLUTs& tables);
void SImgGrad_FilterSingleChan(BytesOut pixels, std::size_t channel, const SImgGradLUTs& tables);

// The tables that a QIF file's readers get its pixels through are kept in the file, with the name of the
// gradation file. Without a name there are none.
void SImgGrad_QIFaddOrReplaceGrdTags(SQIF* file, const SImgGrad* gradation);
void SImgGrad_QIFgetGrdLUTs(SQIF* file, std::string& name, SImgGradLUTs& tables);
void SImgGrad_QIFremoveGrdTags(SQIF* file);
