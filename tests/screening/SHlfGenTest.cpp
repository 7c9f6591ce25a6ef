#include "screening/cells/SHybScr.h"

#include <gtest/gtest.h>
#include <numbers>

namespace {

using enum SHlfGenForm;
using enum SHlfGenShape;

struct Case {
    double frequency, angle;
    SHlfGenResolution resolution{1000, 1000};
    SHlfGenForm form = Regular;
    SHlfGenShape shape = Circle;
    double wall = 0;

    SHlfGenSupercell Cell() const {
        SHlfGenSupercell cell;
        EXPECT_TRUE(SHlfGen_SupercellParams(
            {frequency, angle, form, resolution, SHlfGenSizeMode::Full, SHlfGen_IsHexShape(shape)}, cell));
        return cell;
    }
    SHlfGenScreen Screen() const {
        const SHlfGenSupercell cell = Cell();
        return {cell.size,
                cell.vectors,
                form,
                SHlfGen_GetStdRasterFunc(shape, wall > 0),
                SHlfGen_IsHexShape(shape),
                wall};
    }
    friend std::ostream& operator<<(std::ostream& out, const Case& c) {
        return out << c.frequency << "/cm at " << c.angle << ", x " << c.resolution.x << ", "
                   << SHlfGen_RasterformToString(c.form) << ' ' << SHlfGen_PointshapeToString(c.shape);
    }
};

// Each level above the grey value switches the pixel.
bool Inked(const Planes& cell, int x, int y, int grey) {
    bool inked = false;
    for (int channel = 0; channel < cell.channels(); ++channel) inked ^= cell.row(y, channel)[x] > grey;
    return inked;
}

double Coverage(const Planes& cell, int grey) {
    double inked = 0;
    for (int y = 0; y < cell.height(); ++y)
        for (int x = 0; x < cell.width(); ++x) inked += Inked(cell, x, y, grey);
    return inked / cell.width() / cell.height();
}

double WorstCoverage(const Planes& cell, const SRGrada* gradation = nullptr) {
    std::array<double, 256> counts{};
    for (const std::uint8_t level : cell.plane(0)) ++counts[level];
    double worst = 0, inked = 0;
    for (int grey = 255; grey >= 0; inked += counts[grey--])
        worst = std::max(
            worst, std::fabs(inked / cell.plane(0).size() - SHlfGen_Graded(gradation, 1 - grey / 255.0)));
    return worst;
}

// Of the connected inked areas, which go on across the cell's borders.
std::vector<int> DotAreas(const Planes& cell, int grey) {
    Planes seen(cell.size(), 1);
    std::vector<int> areas;
    for (int start = 0; start < cell.width() * cell.height(); ++start) {
        if (!Inked(cell, start % cell.width(), start / cell.width(), grey)) continue;
        int area = 0;
        for (std::vector<std::pair<int, int>> open{{start % cell.width(), start / cell.width()}};
             !open.empty();) {
            const int x = Wrapped(open.back().first, cell.width()),
                      y = Wrapped(open.back().second, cell.height());
            open.pop_back();
            if (!Inked(cell, x, y, grey) || std::exchange(seen.row(y)[x], 1)) continue;
            ++area;
            open.insert(open.end(), {{x - 1, y}, {x + 1, y}, {x, y - 1}, {x, y + 1}});
        }
        if (area > 0) areas.push_back(area);
    }
    return areas;
}

Owned<SRGrada> DotGain() {
    Owned<SRGrada> curve = SRGrada_Create("gain", {});
    SRGrada_NewPoint(curve, SRGradaProtection::None, false, 0.5, 0.4);
    return curve;
}

TEST(SHlfGen, SupercellsHoldWholeDotsAndMeetTheScreen) {
    for (const auto form : {Irregular, Regular, Symmetric})
        for (const auto shape : {Circle, Hexagon})
            for (const double angle : {0., 7.5, 15., 30., 45., 60., 75., 90., 105., 165., 200., 330.})
                for (const double resolutionX : {2000., 4000.}) {
                    const Case c{54, angle, {resolutionX, 2000}, form, shape};
                    const auto [size, v, frequency, achieved] = c.Cell();
                    for (const double dots : {size.x * v.dY1, size.x * v.dY2, size.y * v.dX1, size.y * v.dX2})
                        EXPECT_NEAR(std::remainder(dots / v.det(), 1), 0, 1e-9) << c;
                    EXPECT_NEAR(frequency, 54, form == Irregular ? 0.6 : 6) << c;
                    EXPECT_NEAR(std::remainder(achieved - angle, 360), 0, form == Irregular ? 1.5 : 6) << c;
                }
    const SHlfGenSupercell exact = Case{1000 / std::sqrt(200.0), 45}.Cell();
    EXPECT_EQ(exact.size, (SHlfGenSize{20, 20}));
    EXPECT_EQ(exact.vectors.dX1, -10);
    EXPECT_EQ(exact.vectors.dY2, 10);
}

TEST(SHlfGen, SenselessScreensHaveNoSupercell) {
    SHlfGenSupercell cell;
    for (const auto form : {Irregular, Regular})
        for (const double bad : {0., -1., double(NAN), double(INFINITY)}) {
            EXPECT_FALSE(SHlfGen_SupercellParams({bad, 45, form, {1000, 1000}}, cell));
            EXPECT_FALSE(SHlfGen_SupercellParams({60, 45, form, {bad, 1000}}, cell));
        }
    EXPECT_FALSE(SHlfGen_SupercellParams({0.5, 45, Irregular, {1000, 1000}}, cell));
    EXPECT_FALSE(SHlfGen_SupercellParams({1e12, 45, Irregular, {1000, 1000}}, cell));
    EXPECT_EQ(cell.size, SHlfGenSize{});

    EXPECT_TRUE(SHlfGen_SupercellParams({60, 15, Irregular, {1000, 1000}, SHlfGenSizeMode::Quarter}, cell));
    EXPECT_LE(cell.size.x, 300);
    EXPECT_EQ(SHlfGen_maxSize, 1200u);
    EXPECT_EQ(SHlfGen_minSize, 150u);
}

TEST(SHlfGen, SpotValues) {
    const std::tuple<SHlfGenShape, double, double> cases[] = {
        // at (0.5, 0.25): plain, and of the size 0.8
        {Circle, 0.15625, 0.48828},   {Ellipse, 0.42176, 0.52720},
        {Square, 0.5, 0.625},         {Line, 0.25, 0.3125},
        {Hexagon, 0.40849, 0.69752},  {RoundedSquare, 0.27951, 0.22361},
        {BiCircle, 0.15625, 0.15625}, {OffsetEllipse, 0.12674, 0.12674},
        {Pillow, 0.5, 0.625},         {RezizEllipse, 0.41188, 0.51485}};
    for (const auto& [shape, plain, sized] : cases) {
        EXPECT_NEAR(SHlfGen_GetStdRasterFunc(shape, false)(0.5, 0.25, 1), plain, 1e-5) << int(shape);
        EXPECT_NEAR(SHlfGen_GetStdRasterFunc(shape, true)(0.5, 0.25, 0.8), sized, 1e-5) << int(shape);
    }
    EXPECT_EQ(SHlfGen_GetStdRasterFunc(Square, true)(0.8, 0, 0.8), 1000);
}

TEST(SHlfGen, RegularCellsRepeatAlongBothVectors) {
    for (int shape = 0; shape < 14; ++shape)
        for (const double angle : {0., 15., 45., 108.}) {
            const Case c{shape % 3 ? 70. : 48.,
                         angle,
                         {shape % 2 ? 2000. : 1000., 1000},
                         angle == 45 ? Symmetric : Regular,
                         SHlfGenShape(shape),
                         angle == 15 ? 0.1 : 0};
            const SHlfGenScreen screen = c.Screen();
            const Planes cell(SHlfGen_GenerateRaster(screen));
            ASSERT_EQ(cell.size(), screen.size) << c;
            const auto at = [&](int x, int y) {
                return cell.row(Wrapped(y, cell.height()))[Wrapped(x, cell.width())];
            };
            const auto [x1, y1, x2, y2] = screen.vectors;
            int differing = 0;
            for (int y = 0; y < cell.height(); y += 1 + cell.height() / 50)
                for (int x = 0; x < cell.width(); ++x)
                    differing += at(x, y) != at(x + x1, y + y1) || at(x, y) != at(x + x2, y + y2);
            EXPECT_EQ(differing, 0) << c;
            if (c.shape != Weaved) EXPECT_GT(at(0, 0), c.shape == Line ? 100 : 240) << c;
        }
}

TEST(SHlfGen, RoundDotsCoverWhatTheGreyValueSays) {
    testing::internal::CaptureStderr();
    SHlfGen_SetMaxSize(500);
    const Owned<SRGrada> gain = DotGain();
    for (const auto form : {Regular, Irregular, IrregularPlus})
        for (const Case& base :
             {Case{60, 0}, Case{54, 15}, Case{48, 45}, Case{70, 75, {2000, 1000}}, Case{40, 112.5}})
            for (const auto mode : {SHlfGenIrregMode::New, SHlfGenIrregMode::Old}) {
                SHlfGen_SetIrregRasterMode(mode);
                const Case c{base.frequency, base.angle, base.resolution, form};
                SHlfGenScreen screen = c.Screen();
                screen.gradation = c.angle == 15 ? gain.get() : nullptr;
                const Planes cell(SHlfGen_GenerateRaster(screen));
                ASSERT_TRUE(cell) << c;
                EXPECT_LT(WorstCoverage(cell, screen.gradation), 0.01) << c;
                EXPECT_EQ(std::ranges::count(cell.plane(0), 0), 0) << c;
            }
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
}

TEST(SHlfGen, WallsStayOpenAndOddShapesStayInTheHistogram) {
    for (const auto form : {Regular, Irregular})
        EXPECT_NEAR(
            Coverage(Planes(SHlfGen_GenerateRaster(Case{40, 15, {1000, 1000}, form, Square, 0.2}.Screen())),
                     0),
            0.64, 0.02);
    SHlfGen_SetIrregRasterMode(SHlfGenIrregMode::Old);
    Planes cell(SHlfGen_GenerateRaster(Case{60, 45, {1000, 1000}, Irregular, OffsetEllipse}.Screen()));
    EXPECT_NEAR(Coverage(cell, 200), 55 / 255.0, 0.01);
    SHlfGen_LevelRaster(cell, nullptr);
    EXPECT_LT(WorstCoverage(cell), 1e-4);
}

TEST(SHlfGen, EveryIndexFoldsOntoItsOwnDot) {
    for (const double frequency : {30., 48., 70.})
        for (double angle = 0; angle < 180; angle += 7.5)
            for (const double resolutionX : {500., 1000., 2000.}) {
                const Case c{frequency, angle, {resolutionX, 1000}};
                const SHlfGenSupercell cell = c.Cell();
                const auto layout = SHybScr_CreateDotLayoutTemplate(
                    {cell.size.x * 2, cell.size.y},
                    SHlfGen_CreateTransform(SHlfGenOffset::Odd, cell.vectors));
                ASSERT_TRUE(layout) << c;
                ASSERT_EQ(layout->indices.size(),
                          2 * cell.size.x * cell.size.y / std::fabs(cell.vectors.det()))
                    << c;
                const SHybScrIndex a = layout->cornerA, b = layout->cornerB;
                for (const SHybScrIndex dot : layout->indices)
                    ASSERT_EQ(
                        SHybScr_GetDotIndex(*layout, {dot.i + 2 * a.i - 3 * b.i, dot.j + 2 * a.j - 3 * b.j}),
                        dot)
                        << c;
            }
}

TEST(SHlfGen, HybridDotsVanishAtTheirLeastSize) {
    testing::internal::CaptureStderr();
    SHlfGen_SetMaxSize(600);
    for (const Case& c : {Case{48, 45}, Case{54, 15, {2000, 1000}}, Case{48, 0, {1000, 1000}, Irregular}})
        for (const int level : {204, 255}) {
            SHlfGenScreen screen = c.Screen();
            SHlfGen_EnsureHybridRasterSize(screen.size, c.frequency * 2, c.resolution);
            const Planes cell(SHlfGen_GenerateHybRaster(screen, {Circle, level, 0.3, true}));
            ASSERT_TRUE(cell) << c;
            const double least = std::numbers::pi / 4 * 0.09 * std::fabs(screen.vectors.det());
            for (const int grey : {230, 240, 252}) {
                EXPECT_GT(std::ranges::min(DotAreas(cell, grey)), least - std::sqrt(least))
                    << c << ' ' << grey;
                EXPECT_NEAR(Coverage(cell, grey), 1 - grey / 255.0, 0.006) << c << ' ' << grey;
            }
            EXPECT_EQ(Coverage(cell, 254), 0) << c;
        }
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
    EXPECT_FALSE(SHlfGen_GenerateHybRaster(Case{48, 45}.Screen(), {Square, 204, 0.3}));
    EXPECT_FALSE(SHlfGen_GenerateHybRaster(Case{48, 45}.Screen(), {Circle, 204, 1}));
    EXPECT_TRUE(SHlfGen_GenerateHybRaster(Case{48, 0}.Screen(), {Circle, 204, 0.3})); // of one dot
}

TEST(SHlfGen, VarioDotsKeepTheirLeastSize) {
    SHlfGen_SetMaxSize(600);
    const SHlfGenSupercell supercell = Case{48, 45, {1500, 1000}, Irregular}.Cell();
    const double pixelsOfOne = std::numbers::pi / 4 * 0.15 * 0.1; // a dot of one micrometre
    std::vector<std::size_t> dots;
    for (int mode = 1; mode <= 4; ++mode) {
        const SHlfGenVario vario{SHlfGenVarioMode(mode), 50, 70, 60, 0.3, 30, 35, 40};
        const Planes cell(SHlfGen_GenerateVarioRaster(supercell, nullptr, vario));
        ASSERT_TRUE(cell);
        const double least = pixelsOfOne * (mode <= 2 ? 50 * 50 : 30 * 30);
        for (const int grey : {230, 240, 253})
            EXPECT_GT(std::ranges::min(DotAreas(cell, grey)), least - std::sqrt(least))
                << mode << ' ' << grey;
        EXPECT_NEAR(Coverage(cell, 128), 0.5, 0.01);
        dots.push_back(DotAreas(cell, 243).size());
    }
    const double all = supercell.size.x * supercell.size.y / std::fabs(supercell.vectors.det());
    EXPECT_NEAR(dots[0] / all, 12.0 / 23, 0.1);
    EXPECT_NEAR(dots[2], all, 0.5); // every gap is filled
    EXPECT_GT(dots[3], dots[1]);
    EXPECT_LT(dots[3], dots[2]);
    EXPECT_FALSE(SHlfGen_GenerateVarioRaster(supercell, nullptr, {SHlfGenVarioMode::Vario, 13, 300}));
}

TEST(SHlfGen, DoubleDotsBinaryRastersAndSubdivision) {
    SHlfGenScreen screen = Case{25, 0}.Screen();
    screen.size = {400, 400};
    EXPECT_NEAR(Coverage(Planes(SHlfGen_GenerateBinRaster(screen)), 0), std::numbers::pi / 4, 0.01);
    for (const int level : {255, 230}) {
        const Planes cell(SHlfGen_GenerateDoubleDotRaster(screen, {Circle, level, 0.2, false}, 0.4));
        for (const int grey : {0, 20, 100, 160, 252})
            EXPECT_NEAR(Coverage(cell, grey), 1 - grey / 255.0, 0.035) << grey;
        EXPECT_EQ(DotAreas(cell, 200).size(), 50u);
    }
    const Planes cell(SHlfGen_GenerateRaster(screen, 2));
    EXPECT_EQ((std::array<int, 4>{cell.row(0)[0], cell.row(40)[0], cell.row(0)[40], cell.row(40)[40]}),
              (std::array{254, 251, 252, 253}));
}

TEST(SHlfGen, CellsBuiltOnOthersFollowTheGradation) {
    SHlfGen_SetMaxSize(500);
    const Owned<SRGrada> gain = DotGain();
    const Case c{54, 45, {1000, 1000}, Irregular};
    SHlfGenScreen screen = c.Screen();
    screen.gradation = gain;
    const Planes cells[] = {
        Planes(SHlfGen_GenerateHybRaster(screen, {Circle, 190, 0.3})),
        Planes(SHlfGen_GenerateVarioRaster(c.Cell(), gain, {SHlfGenVarioMode::Hybrid, 50, 70})),
        Planes(SHlfGen_GenerateDoubleDotRaster(screen, {Circle, 230, 0.2, false}, 0.4))};
    for (const Planes& cell : cells)
        for (const int grey : {30, 100, 160, 210, 230, 240})
            EXPECT_NEAR(Coverage(cell, grey), SRGrada_Value(gain, 1 - grey / 255.0), 0.012)
                << &cell - cells << ' ' << grey;
}

TEST(SHlfGen, ThePropellerIsAskedOfItsProgram) {
    const SHlfGenScreen screen = Case{60, 45, {1000, 1000}, Regular, Propeller}.Screen();
    const std::string path = getenv("PATH");
    setenv("PATH", "/nowhere", 1);
    EXPECT_FALSE(SHlfGen_GenerateRaster(screen));
    setenv("PATH", (OMBRISK ":" + path).c_str(), 1);
    const Planes cell(SHlfGen_GenerateRaster(screen));
    ASSERT_TRUE(cell);
    EXPECT_LT(WorstCoverage(cell), 0.01);
}

} // namespace
