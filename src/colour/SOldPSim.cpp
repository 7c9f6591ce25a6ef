#include "colour/SOldPSim.h"

#include "base/Bytes.h"
#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "colour/PrintedRow.h"

#include <functional>

struct SOldPSim {
    using Table = std::array<std::uint8_t, 256>;
    std::array<std::array<Table, 3>, 4> light{}; // by C, M, Y, K and by R, G, B
};

namespace {

using Light = std::array<double, 3>;

struct InkSet { // as the file has it
    Light paper;
    Light black, cyan, magenta, yellow; // what they absorb
};

constexpr Light Absorbing(double r, double g, double b) { // from what is reflected
    return {1 - r, 1 - g, 1 - b};
}

constexpr InkSet euro{{0.89, 0.83, 0.77},
                      Absorbing(0, 0, 0),
                      Absorbing(0.25, 0.57, 0.93),
                      Absorbing(0.85, 0.02, 0.54),
                      Absorbing(0.98, 0.95, 0.03)};
constexpr InkSet laser{{0.89, 0.83, 0.77},
                       Absorbing(0, 0, 0),
                       Absorbing(0.15, 0.6, 0.75),
                       Absorbing(0.71, 0.02, 0.5),
                       Absorbing(0.95, 0.8, 0.1)};

// A file that is too short counts as none.
InkSet InkSetOf(SOldPSimInks inks) {
    constexpr std::size_t setSize = 15 * 8;
    const ErrorLevel level;
    const FileIO_Guard file(
        FileIO_Open(DirAcces_IncludeSpecialPath(SpecialPath::Customer, "sprnINK.SET"), FileAccessMode::Read));
    std::array<std::byte, 4 * setSize> bytes;
    if (file) FileIO_Read(file, bytes.data(), bytes.size());
    if (FileIO_ioError != ioNone) return inks == SOldPSimInks::Euro ? euro : laser;

    InkSet set;
    const std::byte* next = &bytes[static_cast<std::size_t>(inks) * setSize];
    for (Light* light : {&set.paper, &set.black, &set.cyan, &set.magenta, &set.yellow}) {
        for (double& part : *light) {
            part = std::bit_cast<double>(LoadNumber<std::uint64_t>(next, ByteOrder::LittleEndian));
            next += 8;
        }
    }
    return set;
}

void Fill(std::array<SOldPSim::Table, 3>& tables, const Light& absorbed, const Light& base) {
    for (std::size_t part = 0; part < 3; ++part) {
        for (std::size_t byte = 0; byte < 256; ++byte) {
            const double light =
                (1 - static_cast<double>(255 - byte) / 255 * absorbed[part]) * 255.5 * base[part];
            tables[part][byte] = static_cast<std::uint8_t>(light > 0 ? std::min(light, 255.0) : 0);
        }
    }
}

} // namespace

void Free(SOldPSim* simulation) noexcept {
    FreeRecord(simulation);
}

Owned<SOldPSim> SOldPSim_Create(SOldPSimInks inks) {
    const InkSet set = InkSetOf(inks);
    auto simulation = MakeOwned<SOldPSim>();
    Fill(simulation->light[0], set.cyan, {1, 1, 1});
    Fill(simulation->light[1], set.magenta, {1, 1, 1});
    Fill(simulation->light[2], set.yellow, {1, 1, 1});
    Fill(simulation->light[3], set.black, set.paper); // so the paper counts once
    return simulation;
}

void SOldPSim_Destroy(Owned<SOldPSim>& simulation) {
    simulation = nullptr;
}

void SOldPSim_Print(const SOldPSim& simulation, const SScan& input, SScan& output) {
    if (input.channelCount < 3 || output.channelCount < 3) return;
    const auto print = [&light = simulation.light](const auto& pixel) {
        const std::uint8_t black = pixel.size() > 3 ? pixel.back() : 255;
        const auto of = [&](std::size_t part) {
            const std::int32_t twoInks = light[0][part][pixel[0]] * light[1][part][pixel[1]] >> 8;
            return (twoInks * light[2][part][pixel[2]] >> 8) * light[3][part][black] >> 8;
        };
        return PrintedColour{of(0), of(1), of(2)};
    };
    if (input.channelCount == 3) {
        PrintRow<3>(input, output, print, std::identity{});
    } else {
        PrintRow<4>(input, output, print, std::identity{});
    }
}
