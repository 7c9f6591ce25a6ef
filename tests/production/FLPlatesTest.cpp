#include "production/machines/FLPlates.h"

#include "production/Site.h"
#include "support/Programs.h"

#include <gtest/gtest.h>

TEST(FLPlates, ListsTheCompleteOnesAndMountsThem) {
    site::Configure("rezizPlates.cfg", R"(VERSION = 1;
        PLATE = { MANUFACTURER = "M"; PLATETYPE = "T"; THICKNESS = 0.1; STRETCHVALUE = 0; };
        PLATE = { MANUFACTURER = "M"; PLATETYPE = "U"; THICKNESS = 0.1; };
        PLATE = { MANUFACTURER = "M"; PLATETYPE = "T"; THICKNESS = 0.1; STRETCHVALUE = 2; SCALEFACTOR_X = 1; };
        PLATE = { MANUFACTURER = "A"; PLATETYPE = "T"; THICKNESS = 0.114; STRETCHVALUE = 1; NEW = 1; };
        VACUUMCYLINDER = { DIAMETER = 20; }; VACUUMCYLINDER = { DESCRIPTION = "none"; };)");
    const auto plates = FLPlates_CreatePlateList();
    const auto cylinders = FLPlates_CreateVacuumCylinderList();
    ASSERT_EQ(plates.size(), 3u);
    ASSERT_EQ(cylinders.size(), 1u);
    EXPECT_EQ(plates[0].info.str(), "A T  1.14 mm");
    EXPECT_EQ(cylinders[0].info.str(), "200.00 mm");

    double value = 0;
    EXPECT_TRUE(FLPlates_GetScaleFacX(plates[1], value)); // the later of two equal ones
    EXPECT_FALSE(FLPlates_GetScaleFacX(plates[2], value));
    EXPECT_NEAR(FLPlates_DistortionY(plates[1], 60), 1.00333, 1e-5);
    EXPECT_EQ(FLPlates_DistortionY(plates[1], 0), 1);
    EXPECT_TRUE(FLPlates_GetCircumference(cylinders[0], plates[1], value));
    EXPECT_NEAR(value, 63.46, 0.001);
}

PROGRAM(CountsTheCatalogue) {
    std::printf("%zu %zu", FLPlates_CreatePlateList().size(), FLPlates_CreateVacuumCylinderList().size());
}

TEST(FLPlates, DropsWhatASyntaxErrorCuts) {
    const std::string
        plate = R"(PLATE = { MANUFACTURER = "M"; PLATETYPE = "T"; THICKNESS = 0.1; STRETCHVALUE = 0; )",
        sound = plate + "}; VACUUMCYLINDER = { DIAMETER = 20; }; ";
    for (const std::string& cut :
         {plate + "SCALEFACTOR_X = .998; };", std::string("VACUUMCYLINDER = { DIAMETER = 20,5; };")}) {
        site::Configure("rezizPlates.cfg", sound + cut);
        EXPECT_EQ(Child("CountsTheCatalogue").output(), "1 1") << cut;
    }
}
