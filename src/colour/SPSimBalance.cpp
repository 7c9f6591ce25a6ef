// The part of SPSim that knows which inks print as a neutral grey. Its curves count ink, not bytes.

#include "colour/SPSimHandle.h"

#include <algorithm>
#include <limits>

namespace {

using Inks = std::array<std::int32_t, 3>;

SPSimTriple Print(SPSim& simulation, const Inks& inks) {
    const auto byte = [](std::int32_t ink) { return static_cast<std::uint8_t>(255 - ink); };
    return SPSim_CMYKtoRGB(&simulation, {byte(inks[0]), byte(inks[1]), byte(inks[2])}, 255);
}

std::int32_t Spread(const SPSimTriple& rgb) {
    return std::ranges::max(rgb) - std::ranges::min(rgb);
}

// Real inks need more cyan than magenta and yellow.
Inks MostNeutral(SPSim& simulation, std::int32_t grey) {
    Inks best{};
    std::int32_t least = std::numeric_limits<std::int32_t>::max();
    for (std::int32_t y = grey; y >= std::max(grey - 25, 0); --y) {
        for (std::int32_t m = grey; m >= std::max(grey - 15, 0); --m) {
            for (std::int32_t c = grey; c <= std::min(grey + 70, 255); ++c) {
                const std::int32_t spread = Spread(Print(simulation, {c, m, y}));
                if (spread >= least) continue;
                best = {c, m, y};
                if ((least = spread) == 0) return best;
            }
        }
    }
    return best;
}

Inks MostNeutralByCyan(SPSim& simulation, std::int32_t grey) {
    Inks best{};
    std::int32_t least = std::numeric_limits<std::int32_t>::max();
    for (std::int32_t c = grey; c <= 255; ++c) {
        const SPSimTriple rgb = Print(simulation, {c, grey, grey});
        const std::int32_t spread =
            Spread(rgb) * (std::ranges::max(rgb) == rgb[1] ? 2 : 1); // green shows most
        if (spread >= least) continue;
        least = spread;
        best = {c, grey, grey};
    }
    return best;
}

void Prepare(SPSim& simulation, std::span<SPSimBalance> curves, std::span<const std::string_view> names,
             Inks (*search)(SPSim&, std::int32_t grey)) {
    if (curves[0].there) return;
    for (std::size_t i = 0; i < curves.size(); ++i)
        curves[i].there = SGrads_Create(std::string(names[i]) + " Bal");
    const bool hasInks = std::holds_alternative<SPSimProcess>(simulation.kind) ||
                         std::holds_alternative<Owned<SOldPSim>>(simulation.kind);
    for (std::int32_t step = 0; hasInks && step <= 16; ++step) {
        const std::int32_t grey = std::min(16 * step, 255);
        const Inks inks = grey == 0 || grey == 255 ? Inks{grey, grey, grey} : search(simulation, grey);
        for (std::size_t i = 0; i < curves.size(); ++i) SGrads_NewPoint(curves[i].there, grey, inks[i]);
    }
    for (std::size_t i = 0; i < curves.size(); ++i)
        curves[i].back = SGrads_Invert(curves[i].there, std::string(names[i]) + " UnBal");
}

const std::array<SPSimBalance, 3>& BalanceOf(SPSim& simulation) {
    constexpr std::string_view names[] = {"C", "M", "Y"};
    Prepare(simulation, simulation.balance, names, MostNeutral);
    return simulation.balance;
}

const SPSimBalance& CyanBalanceOf(SPSim& simulation) {
    constexpr std::string_view names[] = {"C Only"};
    Prepare(simulation, {&simulation.cyanBalance, 1}, names, MostNeutralByCyan);
    return simulation.cyanBalance;
}

std::uint8_t Shift(SGrads* curve, std::int32_t grey, std::uint8_t byte) {
    return static_cast<std::uint8_t>(
        std::clamp(byte + grey - SGrads_Value(curve, SGradsNoise::None, grey), 0, 255));
}

// The two directions find the grey in different ways.
std::uint8_t There(const SPSimBalance& curves, const SPSimTriple& cmy, std::size_t ink) {
    return Shift(curves.there, std::ranges::min(cmy), cmy[ink]);
}

std::uint8_t Back(const SPSimBalance& curves, const SPSimTriple& cmy, std::size_t ink) {
    return Shift(curves.back, 255 - std::ranges::max(cmy), cmy[ink]);
}

} // namespace

SPSimTriple SPSim_Balance(SPSim* simulation, const SPSimTriple& cmy) {
    if (!simulation) return cmy;
    const auto& curves = BalanceOf(*simulation);
    return {There(curves[0], cmy, 0), There(curves[1], cmy, 1), There(curves[2], cmy, 2)};
}

SPSimTriple SPSim_Unbalance(SPSim* simulation, const SPSimTriple& cmy) {
    if (!simulation) return cmy;
    const auto& curves = BalanceOf(*simulation);
    return {Back(curves[0], cmy, 0), Back(curves[1], cmy, 1), Back(curves[2], cmy, 2)};
}

std::uint8_t SPSim_QBalance(SPSim* simulation, const SPSimTriple& cmy) {
    return simulation ? There(CyanBalanceOf(*simulation), cmy, 0) : cmy[0];
}

std::uint8_t SPSim_QUnbalance(SPSim* simulation, const SPSimTriple& cmy) {
    return simulation ? Back(CyanBalanceOf(*simulation), cmy, 0) : cmy[0];
}
