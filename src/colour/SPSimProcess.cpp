// The part of SPSim that prints with measured colours: every overprint of the inks shows with the area that
// it covers (Neugebauer), and the areas are products, which are summed as logarithms.

#include "colour/SPSimHandle.h"

#include "base/FunctionRef.h"
#include "base/files/BOutIn.h"
#include "base/files/DirAcces.h"
#include "base/messages/Debug.h"
#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "base/texts/StringOp.h"
#include "colour/PrintedRow.h"
#include "containers/numbers/SVector.h"

#include <bit>
#include <cmath>
#include <functional>
#include <list>

namespace {

// ---- Files ------------------------------------------------------------------------------------------

// Hands over each line's first letter, in upper case, and the three numbers behind it. Missing ones are 0.
bool ReadItems(const std::string& name, FunctionRef<void(char letter, const SVector& numbers)> take) {
    const ErrorLevel level;
    const BFileIO_Guard file(DirAcces_BPathLookup("YOLTENV", name, FileAccessMode::Read));
    for (std::string line; file && BOutIn_NextLine(file, line);) {
        if (line.empty()) continue;
        std::string_view rest = std::string_view(line).substr(1);
        SVector numbers;
        for (double* number : {&numbers.x, &numbers.y, &numbers.z}) BConvert_StrToReal(rest, *number);
        take(StringOp_Upper(line[0]), numbers);
    }
    return bool(file);
}

// Truncated. What no measurement can be is limited, so that no sum overflows.
std::int32_t Fixed(double value, double one, double limit) {
    return std::isnan(value) ? 0 : static_cast<std::int32_t>(std::clamp(value, -limit, limit) * one);
}

// The gain is in per cent at a tone of 50 per cent.
std::array<std::uint8_t, 256> PrintedAmounts(double gain) {
    if (!(gain > 0)) gain = 0.1;
    const double k = std::pow((50 - gain) / (50 + gain), 2);
    std::array<std::uint8_t, 256> amounts;
    for (std::size_t byte = 0; byte < 256; ++byte) {
        const double amount = (1 - std::pow(k, static_cast<double>(255 - byte) / 255)) / (1 - k) * 255.999;
        amounts[byte] = static_cast<std::uint8_t>(amount > 0 ? std::min(amount, 255.0) : 0);
    }
    return amounts;
}

constinit Lasting<std::list<SPSimMonitor>> monitors;

SPSimMonitor* MonitorOf(std::string_view name) {
    const auto known = std::ranges::find(*monitors, name, &SPSimMonitor::name);
    if (known != monitors->end()) return &*known;

    double gamma = 0;
    std::vector<SVector> points; // red, green, blue and white as (x, y, 1)
    const auto take = [&](char letter, const SVector& numbers) {
        if (letter == 'G') gamma = numbers.x;
        if (letter == 'C') points.push_back({numbers.x, numbers.y, 1});
    };
    if (!ReadItems(std::string(name) + ".mon", take) || !(gamma > 0) || points.size() != 4) return nullptr;

    SPSimMonitor& monitor =
        monitors->emplace_front(SPSimMonitor{std::string(name), SGrads_Create("Gamma-LUT")});
    for (std::int32_t x = 31; x < 255; x += 32)
        SGrads_NewPoint(monitor.gamma, x,
                        static_cast<std::int32_t>(255.999 * std::pow(x / 255.0, 1 / gamma)));
    const SVector& white = points[3];
    for (std::size_t row = 0; row < 3; ++row) {
        const SVector c = SVector_VCrossProd(points[(row + 1) % 3], points[(row + 2) % 3]);
        const double ofWhite = 100 / white.y * SVector_VDotProd(c, white);
        const auto entry = [&](double value) { return Fixed(value / ofWhite, 16384, 100); };
        monitor.toRGB[row] = {entry(c.x + c.z), entry(c.y + c.z), entry(c.z)};
    }
    return &monitor;
}

// ---- Printing ---------------------------------------------------------------------------------------

constexpr std::int32_t leastLog = -27093; // of an area of 1/512

struct Logarithms { // decimal ones times 10000
    std::array<std::int32_t, 256> ofAmount;
    std::array<std::uint16_t, 1 - leastLog>
        area; // from the least on; times 4096, and 0 where it doesn't count

    Logarithms() {
        for (std::size_t i = 0; i < ofAmount.size(); ++i)
            ofAmount[i] = std::min(0, static_cast<std::int32_t>(
                                          std::floor(10000 * std::log10(static_cast<double>(i + 1) / 255))));
        for (std::size_t i = 0; i < area.size(); ++i) {
            area[i] =
                static_cast<std::uint16_t>(4096 * std::pow(10, (static_cast<double>(i) + leastLog) / 10000));
            if (area[i] <= 8) area[i] = 0;
        }
    }
};
constinit Lasting<Logarithms> logarithms;

template <std::size_t inks> PrintedColour Print(const SPSimProcess& process, const Logarithms& logs,
                                                const std::array<std::uint8_t, inks>& pixel) {
    std::array<std::int32_t, 1 << inks> sums; // of each overprint, from the least on
    sums[0] = -leastLog;
#pragma GCC unroll 7
    for (std::size_t ink = 0; ink < inks; ++ink) {
        const std::uint8_t amount = process.printed[ink][pixel[ink]];
        const std::size_t known = std::size_t{1} << ink;
#pragma GCC unroll 16
        for (std::size_t j = 0; j < known; ++j) {
            sums[known + j] = sums[j] + logs.ofAmount[amount];
            sums[j] += logs.ofAmount[255u - amount];
        }
    }
    SPSimProcess::XYZ xyz{};
#pragma GCC unroll 16
    for (std::size_t j = 0; j < sums.size(); ++j) {
        const std::int32_t area = logs.area[static_cast<std::size_t>(std::max(sums[j], 0))];
        for (std::size_t i = 0; i < xyz.size(); ++i) xyz[i] += area * process.overprints[j][i] >> 12;
    }
    const auto of = [&](const std::array<std::int64_t, 3>& row) {
        return static_cast<std::int32_t>((xyz[0] * row[0] + xyz[1] * row[1] + xyz[2] * row[2]) >> 18);
    };
    const auto& toRGB = process.monitor->toRGB;
    return {of(toRGB[0]), of(toRGB[1]), of(toRGB[2])};
}

PrintedColour Limited(const PrintedColour& colour) {
    return {std::clamp(colour[0], 0, 255), std::clamp(colour[1], 0, 255), std::clamp(colour[2], 0, 255)};
}

template <std::size_t inks>
void PrintWith(const SPSimProcess& process, SPSimGamma gamma, const SScan& input, SScan& output) {
    const auto print = [&, &logs = *logarithms](const auto& pixel) {
        return Print<inks>(process, logs, pixel);
    };
    if (gamma == SPSimGamma::Linear) {
        const auto limited = [&](const auto& pixel) { return Limited(print(pixel)); };
        return PrintRow<inks>(input, output, limited, std::identity{});
    }
    PrintRow<inks>(input, output, print, [curve = process.monitor->gamma.get()](PrintedColour colour) {
        if (Debug_debug) { // shows what the monitor can't
            if (std::ranges::min(colour) < 0) return PrintedColour{255, 255, 0};
            if (std::ranges::max(colour) > 255) return PrintedColour{255, 0, 0};
        }
        for (std::int32_t& value : colour) value = SGrads_Value(curve, SGradsNoise::Dither, value);
        return colour;
    });
}

} // namespace

bool SPSim_LoadProcess(std::string_view name, std::string_view monitor, SPSimProcess& process) {
    std::vector<double> gains;
    const auto take = [&](char letter, const SVector& numbers) {
        const auto fixed = [](double value) { return Fixed(value, 4096, 127.99); }; // white is 100
        if (letter == 'T') gains.push_back(numbers.x);
        if (letter == 'C')
            process.overprints.push_back({fixed(numbers.x), fixed(numbers.y), fixed(numbers.z), 0});
    };
    if (!ReadItems(std::string(name) + ".prp", take) || gains.size() > SPSimProcess::mostInks) return false;
    const auto inks = static_cast<std::size_t>(std::countr_zero(process.overprints.size()));
    if (!std::has_single_bit(process.overprints.size()) || inks < 1 || inks > gains.size()) return false;
    for (std::size_t ink = 0; ink < inks; ++ink) process.printed.push_back(PrintedAmounts(gains[ink]));
    process.monitor = MonitorOf(monitor);
    return process.monitor != nullptr;
}

void SPSim_PrintProcess(const SPSimProcess& process, SPSimGamma gamma, const SScan& input, SScan& output) {
    constexpr std::array byInks = {PrintWith<1>, PrintWith<2>, PrintWith<3>, PrintWith<4>,
                                   PrintWith<5>, PrintWith<6>, PrintWith<7>};
    byInks[std::min(process.printed.size(), static_cast<std::size_t>(input.channelCount)) - 1](process, gamma,
                                                                                               input, output);
}
