// A print simulation, for the sources of SPSim only.
#pragma once

#include "colour/SGrads.h"
#include "colour/SOldPSim.h"
#include "colour/SPSim.h"
#include "image/SScan.h"

#include <map>
#include <variant>

struct SPSimMonitor { // kept for the life of the process
    std::string name;
    Owned<SGrads> gamma;
    std::array<std::array<std::int64_t, 3>, 3> toRGB{}; // from XYZ, times 16384
};

struct SPSimProcess {
    static constexpr std::size_t mostInks = 7;
    using XYZ = std::array<std::int32_t, 4>; // times 4096; the fourth only fills the vector

    std::vector<std::array<std::uint8_t, 256>>
        printed;                 // for each ink its amount on the paper, by a row's byte
    std::vector<XYZ> overprints; // bit c of the index: with ink c
    SPSimMonitor* monitor = nullptr;
};
struct SPSimKeyOnly {};
struct SPSimSpotsOnly {};

struct SPSimBalance { // by the ink of a grey; null until they are needed
    Owned<SGrads> there, back;
};

struct SPSim {
    std::string name{};
    std::variant<SPSimProcess, SPSimKeyOnly, Owned<SOldPSim>, SPSimSpotsOnly> kind{};
    std::map<std::int32_t, SPSimSpecialColor> spots{}; // by slot
    std::array<SPSimBalance, 3> balance{};
    SPSimBalance cyanBalance{};
    Owned<SScan> withSpots{}, pixel{}; // rows to work in
};

// FALSE when a file is missing or bad.
bool SPSim_LoadProcess(std::string_view name, std::string_view monitor, SPSimProcess& process);
void SPSim_PrintProcess(const SPSimProcess& process, SPSimGamma gamma, const SScan& input, SScan& output);
