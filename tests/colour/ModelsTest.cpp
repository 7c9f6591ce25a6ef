#include "colour/SColors.h"
#include "colour/WtColors.h"

#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "support/Files.h"

#include <gtest/gtest.h>

#include <random>

using enum SColorsModel;

TEST(Colours, ConvertBetweenAllModels) {
    const auto expectNear = [](const SVector& a, const SVector& b) {
        EXPECT_LT(std::hypot(a.x - b.x, a.y - b.y, a.z - b.z), 1e-9) << a.x << ' ' << a.y << ' ' << a.z;
    };
    expectNear(SColors_ConvertColor(RGB, HSV, {0, 0, 1}), {240, 1, 1});
    expectNear(SColors_ConvertColor(RGB, HSV, {0.5, 0.5, 0.5}), {0, 0, 0.5});
    expectNear(SColors_ConvertColor(RGB, HLS, {0.25, 0.5, 0.75}), {210, 0.5, 0.5});
    expectNear(SColors_ConvertColor(HSV, CMY, {30, 1, 1}), {0, 50, 100});
    std::mt19937 random(1);
    for (int i = 0; i < 300; ++i) {
        const SVector rgb{random() % 11 / 10.0, random() % 11 / 10.0, random() % 11 / 10.0};
        for (const SColorsModel model : {HSV, HLS, CMY})
            expectNear(SColors_ConvertColor(model, RGB, SColors_ConvertColor(RGB, model, rgb)), rgb);
    }
}

TEST(Colours, HaveTheNamesOfTheSite) {
    WriteFile(DirAcces_IncludeSpecialPath(SpecialPath::Customer, "rgb.txt"),
              "1 1 1 snow\n\n  255 250 250  Snow \n1 2 3 loud!\n1 2 short\n4 5 6\t\tlast one");
    WtColor colour;
    WtColors_SetColorByName(colour, " SNOW");
    EXPECT_EQ(colour, (WtColor{255, 250, 250}));
    WtColors_SetColorByName(colour, "Last One");
    EXPECT_EQ(colour, (WtColor{4, 5, 6}));
    for (const char* name : {"loud!", "short"}) {
        ErrorLevel level;
        WtColors_SetColorByName(colour, name);
        EXPECT_TRUE(level.Catch());
        EXPECT_EQ(colour, WtColors_colorBlack);
    }
}

TEST(Colours, DeliveredNamesAndTheirShades) {
    WtColor orange;
    WtColors_SetColorByName(orange, "orange");
    EXPECT_EQ(WtColors_GetDarker(orange, 55), (WtColor{200, 100, 0}));
    EXPECT_EQ(WtColors_GetLighter({55, 155, 255}, 50), (WtColor{105, 180, 255}));
}
