#include "base/numbers/SMath.h"
#include "base/numbers/SRandom.h"
#include "base/numbers/SunitsOM.h"
#include "containers/lists/SwitchBd.h"

#include <gtest/gtest.h>

#include <cmath>
#include <string>

namespace {

std::string Fraction(double x) {
    std::int32_t numerator = 0, denominator = 0;
    SMath_DecimalToFraction(x, numerator, denominator);
    return std::to_string(numerator) + "/" + std::to_string(denominator);
}

int changes = 0;
void CountChange(void*) {
    ++changes;
}

} // namespace

TEST(SMath, HalvesAreRoundedAsTheFirstOneThere) {
    EXPECT_EQ(SMath_DRou(2.49995), 2);
    EXPECT_EQ(SMath_DRou(2.50003), 2);
    EXPECT_EQ(SMath_DRou(-7.49997), -7);
    EXPECT_EQ(SMath_DRou(-7.50002), -7);
    EXPECT_EQ(SMath_DRou(2.4), 2);
    EXPECT_EQ(SMath_DRou(2.6), 3);
    EXPECT_EQ(SMath_DRou(-2.6), -3);
    EXPECT_EQ(SMath_DRou(1e300), INT32_MAX);

    EXPECT_EQ(SMath_Round(2, 2.125), 2.13);
    EXPECT_EQ(SMath_Round(2, -2.125), -2.13);
    EXPECT_EQ(SMath_Round(2, 700.123), 700.123);
    EXPECT_EQ(SMath_Round(5, 1.23456), 1.23456);
}

TEST(SMath, AnglesRootsAndLogarithms) {
    const double pi = std::acos(-1);
    for (double angle = 0.1; angle < 2 * pi; angle += 0.7) {
        EXPECT_NEAR(SMath_Angle(std::cos(angle), std::sin(angle)), angle, 1e-12);
    }
    EXPECT_EQ(SMath_Angle(0, -1), 4.71238898038469);
    EXPECT_EQ(SMath_Angle(-1, 0), 3.141592653589793);
    EXPECT_EQ(SMath_Angle(3, 0), 0);
    EXPECT_NEAR(SMath_CubeRoot(-27), -3, 1e-14);
    EXPECT_NEAR(SMath_TenPower(SMath_Log(50)), 50, 1e-10);
    EXPECT_NEAR(SMath_ArcCos(0.5), pi / 3, 1e-8);
    EXPECT_EQ(SMath_ArcCos(-1), 3.141592653589793);
}

TEST(SMath, FractionsAndCommonDivisors) {
    EXPECT_EQ(Fraction(0.75), "3/4");
    EXPECT_EQ(Fraction(-2.5), "-5/2");
    EXPECT_EQ(Fraction(72), "72/1");
    EXPECT_EQ(Fraction(3e9), "2147483647/1");
    EXPECT_EQ(Fraction(-3e9), "-2147483647/1");
    std::int32_t numerator = 0, denominator = 0;
    SMath_DecimalToFraction(123456.7891234, numerator, denominator);
    EXPECT_GT(numerator, 0);
    EXPECT_NEAR(static_cast<double>(numerator) / denominator, 123456.7891234, 1e-6);

    EXPECT_NEAR(SMath_GCDreal(0.6, 0.9, 1e-6, 0.01), 0.3, 1e-12);
    EXPECT_EQ(SMath_GCDreal(0, 0.9, 1e-6, 0.01), 0.9);
    EXPECT_EQ(SMath_GCDreal(1, std::sqrt(2), 1e-6, 0.01), -1);
}

TEST(SRandom, SequencesDependOnTheSeedOnly) {
    Owned<SRandom_Generator> generator = SRandom_CreateGenerator(1);
    EXPECT_EQ(SRandom_GenerateRandom(*generator), 48271 * 4.656612875245797e-10);
    for (int i = 1; i < 10000; ++i) SRandom_GenerateRandom(*generator);
    EXPECT_EQ(generator->state, 399268537); // the published 10,000th number
    SRandom_SetSeed(*generator, 2147483647);
    EXPECT_NE(SRandom_GenerateRandom(*generator), SRandom_GenerateRandom(*generator));

    SRandom_Seed(5);
    double sum = 0, squares = 0;
    for (int i = 0; i < 20000; ++i) {
        const double value = SRandom_NRandom(3, 2);
        sum += value;
        squares += (value - 3) * (value - 3);
    }
    EXPECT_NEAR(sum / 20000, 3, 0.05);
    EXPECT_NEAR(squares / 20000, 4, 0.1);
}

TEST(SunitsOM, ConvertsAndTellsOfChanges) {
    Owned<SwitchBdInlet> inlet = SwitchBd_CreateInlet(SunitsOM_NotifySWB(), CountChange);
    SunitsOM_SetYaxis(false);
    SunitsOM_SetOrigin(0, 10);
    SunitsOM_SetOrigin(0, 10);
    EXPECT_EQ(changes, 2);
    EXPECT_DOUBLE_EQ(SunitsOM_YCMtoUnit(8), 20);
    for (std::uint32_t unit = 1; unit <= 7; ++unit) {
        SunitsOM_SetCurrentUnit(static_cast<LengthUnit>(unit));
        for (std::uint8_t kind = 0; kind <= 5; ++kind) {
            const auto each = static_cast<LengthKind>(kind);
            EXPECT_NEAR(SunitsOM_UnitToCMValue(each, SunitsOM_CMValueToUnit(each, 7)), 7, 1e-12);
        }
    }
    SunitsOM_SetCurrentUnit(LengthUnit::Inches);
    EXPECT_NEAR(SunitsOM_CMtoUnit(2.54), 1, 1e-12);
    EXPECT_DOUBLE_EQ(SunitsOM_InvCMtoUnit(120), 304.8);
    SunitsOM_SetCurrentUnit(LengthUnit::Lines);
    SunitsOM_InitLinesPerCM(60);
    EXPECT_EQ(SunitsOM_CMtoUnit(2), 120);
    EXPECT_EQ(SunitsOM_InvCMtoUnit(120), 120);
    SwitchBd_DestroyInlet(inlet);

    std::string text;
    EXPECT_TRUE(
        SunitsOM_GetUnitString(LengthKind::PerLength, LengthUnit::MillimetresWithInchResolutions, text));
    EXPECT_EQ(text, "l/inch");
    EXPECT_TRUE(SunitsOM_GetUnitString(LengthKind::Length, LengthUnit::Micrometres, text));
    EXPECT_EQ(text, "\xB5m");
    EXPECT_FALSE(SunitsOM_GetUnitString(LengthKind::Length, static_cast<LengthUnit>(8), text));
}
