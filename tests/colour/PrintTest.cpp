#include "colour/SPSim.h"

#include "base/files/DirAcces.h"
#include "support/Files.h"
#include "support/Pixels.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

using Triple = std::array<double, 3>;

void WriteSiteFile(const std::string& name, std::string_view text) {
    WriteFile(DirAcces_IncludeSpecialPath(SpecialPath::Customer, name), text);
}

// The primaries and the white of sRGB, whose matrix is well known.
constexpr std::string_view monitor =
    "# a monitor\nG 2.2\nC 0.64 0.33\nc 0.30 0.60\nC 0.15 0.06\nC 0.3127 0.3290";
constexpr Triple toRGB[] = {{3.2410, -1.5374, -0.4986}, {-0.9692, 1.8760, 0.0416}, {0.0556, -0.2040, 1.0570}};
constexpr double gains[] = {12, 15, 10, 20};

Triple Overprint(const Triple& paper, int inks) {
    constexpr Triple passed[] = {
        {0.22, 0.3, 0.75}, {0.42, 0.23, 0.25}, {0.8, 0.88, 0.12}, {0.04, 0.04, 0.04}};
    Triple xyz = paper;
    for (int ink = 0; ink < 4; ++ink)
        for (std::size_t i = 0; i < 3; ++i) xyz[i] *= inks >> ink & 1 ? passed[ink][i] : 1;
    return xyz;
}

Owned<SPSim> Process(const std::string& name, const Triple& paper) {
    std::string text;
    for (const double gain : gains) text += "T " + std::to_string(gain) + "\n";
    for (int inks = 0; inks < 16; ++inks) {
        text += "C";
        for (const double part : Overprint(paper, inks)) text += " " + std::to_string(part);
        text += "\n";
    }
    WriteSiteFile(name + ".prp", text);
    WriteSiteFile("screen.mon", monitor);
    return SPSim_Create(name + ".prp", "screen.mon");
}

Triple Neugebauer(const Triple& paper, const std::array<int, 4>& bytes) {
    Triple rgb{};
    for (int inks = 0; inks < 16; ++inks) {
        double area = 1;
        for (std::size_t ink = 0; ink < 4; ++ink) {
            const double k = std::pow((50 - gains[ink]) / (50 + gains[ink]), 2);
            const double t = std::floor((1 - std::pow(k, (255 - bytes[ink]) / 255.0)) / (1 - k) * 255.999);
            area *= std::min((inks >> ink & 1 ? t + 1 : 256 - t) / 255, 1.0);
        }
        const Triple xyz = Overprint(paper, inks);
        for (std::size_t i = 0; i < 3; ++i)
            rgb[i] += area * 2.56 * (toRGB[i][0] * xyz[0] + toRGB[i][1] * xyz[1] + toRGB[i][2] * xyz[2]);
    }
    for (double& part : rgb) part = std::clamp(part, 0.0, 255.0);
    return rgb;
}

Pixels Printed(SPSim* simulation, const Pixels& pixel, SPSimGamma gamma = SPSimGamma::Linear) {
    std::vector<Pixels> channels;
    for (const int byte : pixel) channels.push_back({byte, byte});
    const auto row = ScanOf(channels), rgb = ScanOf({{0, 0}, {0, 0}, {0, 0}});
    SPSim_Print(simulation, gamma, row, rgb);
    const Pixels apart{rgb->channels[0][1], rgb->channels[1][1], rgb->channels[2][1]};
    SPSim_Print(simulation, gamma, row, row);
    for (std::size_t c = 0; c < 3; ++c)
        EXPECT_NEAR(row->channels[c][1], apart[c], gamma == SPSimGamma::Linear ? 0 : 2);
    return apart;
}

} // namespace

TEST(Print, TwoPapersOnOneMonitorFollowTheirOverprints) {
    const Triple papers[] = {{84, 88, 92}, {70, 72, 55}};
    const Owned<SPSim> processes[] = {Process("coated", papers[0]), Process("news", papers[1])};
    std::mt19937 random(3);
    for (int row = 0; row < 8; ++row) {
        std::vector<Pixels> inks(4, Pixels(500, 255));
        for (Pixels& ink : inks)
            for (int& byte : ink) byte = row % 2 ? static_cast<int>(random() % 256) : 255;
        for (std::size_t p = 0; p < 2; ++p) {
            const auto scan = ScanOf(inks);
            SPSim_Print(processes[p], SPSimGamma::Linear, scan, scan);
            for (std::size_t x = 0; x < 500; ++x) {
                const Triple rgb = Neugebauer(papers[p], {inks[0][x], inks[1][x], inks[2][x], inks[3][x]});
                for (std::size_t c = 0; c < 3; ++c)
                    ASSERT_NEAR(scan->channels[c][x], rgb[c], 3) << row << ' ' << x;
            }
        }
    }
    const double linear = Printed(processes[0], {150, 150, 150, 255})[1];
    EXPECT_NEAR(Printed(processes[0], {150, 150, 150, 255}, SPSimGamma::OfMonitor)[1],
                256 * std::pow(linear / 255, 1 / 2.2), 3);
}

TEST(Print, BuiltInProcesses) {
    const auto euro = SPSim_Create("=euro=", "none"), key = SPSim_Create("<key>", "");
    EXPECT_EQ(Printed(euro, {255, 255, 255, 255}), (Pixels{224, 209, 193}));
    EXPECT_EQ(Printed(euro, {0, 255, 255}), (Pixels{54, 118, 179}));
    EXPECT_EQ(Printed(euro, {255, 255, 255, 0}), (Pixels{0, 0, 0}));
    EXPECT_EQ(Printed(key, {100, 200, 255, 200}), (Pixels{45, 145, 200}));
    EXPECT_EQ(Printed(nullptr, {1, 2, 3, 4}), (Pixels{1, 2, 3}));

    std::array<double, 60> sets{};
    sets[30] = 0.5, sets[31] = 1; // the paper of the third
    WriteSiteFile("sprnINK.SET", {reinterpret_cast<const char*>(sets.data()), sizeof sets});
    EXPECT_EQ(Printed(SPSim_Create("<user1>", ""), {0, 0, 0, 0}), (Pixels{125, 252, 0}));
}

TEST(Print, SpotColoursLieOverTheProcessInks) {
    const auto spots = SPSim_Create("<Sonderfarben>", "");
    SPSim_SetSpecialColor(spots, 1, {"glaze", {0, 128, 999, 0}, 0});
    SPSim_SetSpecialColor(spots, 3, {"paint", {200, 0, 100, 0}, 100});
    EXPECT_EQ(Printed(spots, {10, 200, 100, 255, 253, 0, 255}), (Pixels{10, 200, 100}));
    EXPECT_EQ(Printed(spots, {10, 200, 100, 255, 2, 0}), (Pixels{10, 101, 1})); // 200 - 127 * 200 / 256
    EXPECT_EQ(Printed(SPSim_Copy(spots), {10, 200, 100, 255, 0, 0, 0}), (Pixels{56, 255, 156}));

    SPSim_Modify(spots, "missing", "");
    SPSim_Modify(spots, "<key>", "");
    SPSim_UnsetSpecialColor(spots, 1);
    EXPECT_EQ(SPSim_NumberOfSpecialColors(spots), 1);
    EXPECT_EQ(Printed(spots, {255, 255, 255, 200, 0, 0, 255}), (Pixels{200, 200, 200}));
}

TEST(Print, RefusesBadFiles) {
    const std::string two = "C 90 90 90\nC 9 9 9\n";
    const struct {
        std::string process;
        std::string_view monitor;
        int inks;
    } cases[] = {{"T 1\nt 0\n" + two + two, monitor, 2},
                 {"T 1\nT 1\n" + two + "C 1 1 1", monitor, 0},
                 {"T 1\n" + two + two, monitor, 0},
                 {"T 1\n", monitor, 0},
                 {"T 50\nT 1e300\n" + two + "C 1e300 -1e300\nC", "G 1\nC 0 0\nC 0 0\nC 0 0\nC 0 0", 2},
                 {"T 1\n" + two, monitor.substr(0, 50), 0},
                 {"T 1\n" + two, monitor.substr(18), 0}};
    int number = 0;
    for (const auto& [process, screen, inks] : cases) {
        const std::string name = "case" + std::to_string(++number);
        WriteSiteFile(name + ".prp", process);
        WriteSiteFile(name + ".mon", screen);
        const auto simulation = SPSim_Create(name, name);
        EXPECT_EQ(simulation ? SPSim_MaxChannels(simulation) : 0, inks) << name;
        Printed(simulation, {0, 100, 255});
    }
    const std::vector<std::string> names = SPSim_CreatePPL();
    EXPECT_EQ(names.size(), 6 + std::size(cases));
    EXPECT_EQ(names.back(), "case7");
    EXPECT_TRUE(SPSim_Create(names.front(), ""));
}

TEST(Print, BalancedGreyPrintsMoreNeutral) {
    const auto euro = SPSim_Create("<euro>", "");
    const auto cast = [&](const SPSimTriple& cmy) {
        const SPSimTriple rgb = SPSim_CMYKtoRGB(euro, cmy, 255);
        return std::ranges::max(rgb) - std::ranges::min(rgb);
    };
    const SPSimTriple grey{128, 128, 128}, balanced = SPSim_Balance(euro, grey);
    EXPECT_LT(cast(balanced), cast(grey) / 4);
    EXPECT_LT(cast({SPSim_QBalance(euro, grey), 128, 128}), cast(grey));
    EXPECT_GT(SPSim_Unbalance(euro, grey)[0], 128); // takes away the cyan that the balance adds
    EXPECT_GT(SPSim_QUnbalance(euro, grey), 128);
    EXPECT_EQ(SPSim_Balance(SPSim_Create("<key>", ""), {100, 100, 100}), (SPSimTriple{100, 100, 100}));
}
