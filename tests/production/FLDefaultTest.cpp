#include "production/defaults/FLDefault.h"

#include "base/files/DirAcces.h"

#include <gtest/gtest.h>

#include <fstream>
#include <string>

namespace {

// Each change gets a time of its own, as the file is followed by whole seconds.
void write(const std::string& text) {
    static std::int64_t time = 1'000'000'000;
    const std::string path = DirAcces_IncludeSpecialPath(SpecialPath::Customer, "reziz.conf");
    std::ofstream(path) << text;
    DirAcces_ChTime(path, ++time);
}

double rotationSpeed() {
    FLEngraveParams params;
    params.RotationSpeed = -1;
    FLDefault_LoadEngraveParams(params);
    return params.RotationSpeed;
}

std::string gradation() {
    std::string file = "old";
    FLDefault_LoadLaserGradation(file);
    return file;
}

std::string engraving(const std::string& name, bool isStandard, int speed) {
    return "GRAVUREPARAMETERS = { NAME = \"" + name + "\"; ISSTANDARD = " + (isStandard ? "true" : "false") +
           "; VALUES = { ROTATIONSPEED = " + std::to_string(speed) + "; }; };\n";
}

} // namespace

TEST(FLDefault, AnswersWithTheStandardOfEachKind) {
    EXPECT_EQ(rotationSpeed(), 600); // no file
    EXPECT_EQ(gradation(), "");

    write(
        "(* Customer configured defaults. *)\n"
        "CYLINDERVALUES = { NAME = \"A\"; ISSTANDARD = true; VALUES = { WIDTH = 1; }; };\n" +
        engraving("A", true, 100) + engraving("B", true, 200) + engraving("B", true, 300) +
        engraving("C", false, 400) +
        "SCREENGROUP = { VALUES = { CHANNEL = { DOT = \"};\"; }; CHANNEL = { }; }; };\n"
        "LASERPOWERGRADATION = { NEWER = 1; ISSTANDARD = true; VALUES = { FILE = \"/g/steep.grd\"; }; };\n");
    EXPECT_EQ(rotationSpeed(), 200); // the greatest name, and the first of those
    EXPECT_EQ(gradation(), "/g/steep.grd");

    write(engraving("A", false, 100));
    EXPECT_EQ(rotationSpeed(), 600);
    EXPECT_EQ(gradation(), "");
}

TEST(FLDefault, AnswersBuiltInDefaultsAfterADamage) {
    write(engraving("A", true, 100));
    EXPECT_EQ(rotationSpeed(), 100);
    for (const char* damage : {"GRAVUREPARAMETERS = { VALUES = { ROTATIONSPEED = fast; }; };", "SCREEN = {",
                               "LASERPOWERGRADATION = 5;"}) {
        write(engraving("A", true, 200) + damage);
        EXPECT_EQ(rotationSpeed(), 600) << damage;
        EXPECT_EQ(gradation(), "") << damage;
    }
    write(engraving("A", true, 300));
    EXPECT_EQ(rotationSpeed(), 300);
}
