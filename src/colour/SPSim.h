// Print simulation: the colour on a screen of what rows of inks would print.
//
// A process is one of the ink sets "<euro>", "<laser>", "<user1>" and "<user2>"; "<key>", which only adds
// black to C, M and Y; "<Sonderfarben>", which only applies the spot colours; or the name of a file ".prp"
// along YOLTENV with the dot gains and the measured colours of all overprints. Only that needs the monitor, a
// file ".mon". 255 is no ink in the input, and full light in the output.
#pragma once

#include "base/Owned.h"
#include "base/Text.h"

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

struct SScan;

struct SPSim;
void Free(SPSim* simulation) noexcept;

Owned<SPSim> SPSim_Create(std::string_view process,
                          std::string_view monitor); // null: a file is missing or bad
Owned<SPSim> SPSim_Copy(const SPSim* simulation);
void SPSim_Destroy(Owned<SPSim>& simulation);
void SPSim_Modify(SPSim* simulation, std::string_view process, std::string_view monitor); // if they are good

void SPSim_Names(const SPSim* simulation, TextOut process, TextOut monitor);
std::int32_t SPSim_MaxChannels(const SPSim* simulation); // the process inks
std::string SPSim_Monitor();                             // the user's: MONITOR, or "monitor"
std::vector<std::string> SPSim_CreatePPL();              // the names of all processes, sorted

// ---- Spot colours: slot 1 serves channel 4 of a row, and so on ---------------------------------------

inline constexpr std::int32_t SPSim_slots = 124;

struct SPSimSpecialColor {
    Text<128> name;
    std::array<std::int32_t, 4> cmyk{}; // amounts of ink that look the same, 0 to 255
    double opacity = 0;                 // per cent
};
void SPSim_SetSpecialColor(SPSim* simulation, std::int32_t slot, const SPSimSpecialColor& colour);
bool SPSim_GetSpecialColor(const SPSim* simulation, std::int32_t slot, SPSimSpecialColor& colour);
void SPSim_UnsetSpecialColor(SPSim* simulation, std::int32_t slot);
std::int32_t SPSim_NumberOfSpecialColors(const SPSim* simulation);
void SPSim_CopySpecialColors(const SPSim* source, SPSim* target);

// ---- Printing -----------------------------------------------------------------------------------------

// R, G and B go to the first three channels. Both may be one row, whose first four channels then take the
// spot colours before. Without a simulation, or with fewer than three channels, the row is copied.
enum class SPSimGamma : bool { Linear = false, OfMonitor = true };
void SPSim_Print(SPSim* simulation, SPSimGamma gamma, const SScan* input, SScan* output);

using SPSimTriple = std::array<std::uint8_t, 3>;
SPSimTriple SPSim_CMYKtoRGB(SPSim* simulation, const SPSimTriple& cmy,
                            std::uint8_t black); // linear, no spots

// ---- Grey balance: the grey part of a colour is moved so that it prints neutral, or back --------------

SPSimTriple SPSim_Balance(SPSim* simulation, const SPSimTriple& cmy);
SPSimTriple SPSim_Unbalance(SPSim* simulation, const SPSimTriple& cmy);
std::uint8_t SPSim_QBalance(SPSim* simulation, const SPSimTriple& cmy); // by cyan alone, which it answers
std::uint8_t SPSim_QUnbalance(SPSim* simulation, const SPSimTriple& cmy);
