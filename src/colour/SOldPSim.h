// The simplest print simulation: each of four inks lets a part of the paper's light through. The ink sets
// are those of "sprnINK.SET" in the customer directory, or built-in ones.
#pragma once

#include "base/Owned.h"

#include <cstdint>

struct SScan;

struct SOldPSim;
void Free(SOldPSim* simulation) noexcept;

enum class SOldPSimInks : std::uint8_t { Euro = 0, Laser = 1, User1 = 2, User2 = 3 };
Owned<SOldPSim> SOldPSim_Create(SOldPSimInks inks);
void SOldPSim_Destroy(Owned<SOldPSim>& simulation);

// From C, M, Y and, if there is one, K to R, G and B in the first three channels. Both may be one row.
void SOldPSim_Print(const SOldPSim& simulation, const SScan& input, SScan& output);
