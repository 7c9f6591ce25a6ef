#include "engravers/SEngCtrl.h"

#include "containers/text/SDataIOFields.h"
#include "engravers/EngraverTest.h"

using enum SEngCtrlEngineType;

namespace {

SEngCtrl Read(const std::string& fields) {
    Put("in", "CONTROL = {" + fields + "};\n");
    SEngCtrl control;
    std::string message;
    EXPECT_TRUE(SDataIO_LoadFields(
        "in", [&](SDataIOFields& io) { io("CONTROL", control, SEngCtrl_Parse, SEngCtrl_Generate); },
        message));
    EXPECT_EQ(message, "");
    return control;
}

// What stands inside the braces, without white space.
std::string Written(const SEngCtrl& control) {
    EXPECT_TRUE(SDataIO_Save("out", [&] { SEngCtrl_Generate(SIdPool_EnterId("C"), control); }));
    std::string text = Contents("out");
    std::erase_if(text, [](char c) { return c <= ' '; });
    return text.substr(3, text.size() - 5);
}

SMDCeloParams Ohio(const std::string& fields) {
    return std::get<SMDCeloParams>(Read("MDC_RTI = {" + fields + "};").params);
}

} // namespace

TEST(SEngCtrl, EveryFieldComesBackInItsOrderAndCountsInComparisons) {
    const std::string texts[] = {
        "NONE={};", "FORIGN={};",
        "MDC_LASER={GRADATION=\"/g/a.grd\";HORIOFFSET=1.5;VERTOFFSET=2.5;MAGNIFICATION=3.5;FREQUENCY=140;"
        "FIBERTYPE=halfautotypical_plus;SEAMLESS=true;THRESHOLDPARAMS={THRESHOLDMEASUREMENT=true;THRESHOLD1A="
        "4.5;"
        "THRESHOLD1B=5.5;THRESHOLD2A=6.5;THRESHOLD2B=7.5;THRESHOLDSTART=8.5;};CYLINDERPARAMETER={AUTOMATIC="
        "true;"
        "CYLTYPE=sleeve;CYLFULLLENGTH=9.5;CYLFACELENGTH=10.5;OPERATIONLENGTH=11.5;PREUNLOADINGLENGTH=12.5;"
        "GRIPPOSITIONDIAMETER=13.5;KEYWAY=true;STARTKEYWAYPOSITION=14.5;};};",
        "MDC_DTG={DIRECTMODE=true;SCREEN={ANGLE=40.5;FREQUENCY=70.5;ENGRAVERTYPE=GravoStar;};GRADATION=\"g\";"
        "SHARPEN=25;HELICAL=true;};",
        "MDC_RTI={DIRECTMODE=true;ENGRAVINGHEAD=vision3;HELICAL=true;CIRCUMFERENTIAL_LINEARIZATION=15;"
        "SCREEN={FREQUENCY=70.5;STANDARDANGLE=angle2;ENGRAVERTYPE=ohio_imperial;};ENGRAVEGAMMA=\"a.gam\";"
        "ENGRAVEEDGE={VERSION=1;LEVEL=5;THRESHOLD=25;MIX=35;};ENGRAVEDENSIMETRIC={HIGHLIGHT=0.5;SHADOW=1.5;};"
        "DENSSMOOTHING=2.5;CELLPARAMETER={STYLUSANGLE=3.5;SHADOWWIDTH=45;SHADOWVOLTS=4.5;MIDWIDTH=55;"
        "MIDVOLTS=5.5;"
        "HIGHLIGHTWIDTH=65;HIGHLIGHTVOLTS=6.5;CHANNELWIDTH=75;WALLWIDTH=85;VERTICALGAP=95;};AUTOMATION={"
        "TESTCUT={POSITION_X=7.5;POSITION_Y=8.5;WIDTH=9.5;HEIGHT=10.5;POST_POSITION_X=11.5;POST_POSITION_Y="
        "12.5;};"
        "CYLINDERTYPE=gs820_cylinder;CYLINDERGEOMETRYPATH=\"/"
        "c5\";CYLINDERGEOMETRY=\"n5\";ENGRAVESTART=13.5;};};"};
    for (std::string text : texts) {
        if (text.starts_with("MDC_DTG")) text.insert(text.find("ANGLE"), "MDCANGLE=mdcAngle_no;");
        const SEngCtrl control = Read(text);
        if (const std::size_t at = text.find("MDCANGLE"); at != npos)
            EXPECT_EQ(Written(control), std::string(text).erase(at, 21));
        else
            EXPECT_EQ(Written(control), text);
        EXPECT_TRUE(SEngCtrl_Equal(control, Read(text)));
        for (const auto& [old, other] : {std::pair<std::string, std::string>{"5", "6"}, {"true", "false"}}) {
            for (std::size_t at = text.find(old); at != npos; at = text.find(old, at + 1)) {
                EXPECT_FALSE(SEngCtrl_Equal(control, Read(std::string(text).replace(at, old.size(), other))))
                    << text.substr(0, at + 1);
            }
        }
    }
    EXPECT_FALSE(SEngCtrl_Equal(Read(texts[0]), Read(texts[1])));
    EXPECT_TRUE(SEngCtrl_Equal(Read("MDC_LASER={};"), Read("MDC_LASER={MAGNIFICATION=1.00000005;};")));
}

TEST(SEngCtrl, ReadsOverTheRegisteredDefaults) {
    SEngCtrl_RegisterDefaultParams(Read("MDC_LASER={MAGNIFICATION=2;};"));
    const SEngCtrl laser = Read("MDC_LASER={SEAMLESS=true;}; MDC_LASER={FREQUENCY=50;};");
    SMDClayParams params;
    ASSERT_TRUE(SEngCtrl_GetMDCLaserParams(laser, params));
    EXPECT_TRUE(laser.directMode);
    EXPECT_EQ(params.magnification, 2);
    EXPECT_EQ(params.frequency, SMDClayFrequency::None);
    EXPECT_FALSE(params.seamless);

    const auto dtg = std::get<SMDCaxxParams>(Read("MDC_DTG={};").params);
    EXPECT_EQ(dtg.screen.mdcAngle, SDTGScrMDCAngle::No);
    EXPECT_FALSE(dtg.helical);
    EXPECT_EQ(Written(Read("MDC_LASER={}; BARCO_CDI={};")), "FORIGN={};");

    SEngCtrl_RegisterDefaultParams(Read("MDC_RTI={AUTOMATION={TESTCUT={HEIGHT=3;};};};"));
    EXPECT_EQ(Ohio("").automation.testCut.height, 0);
    EXPECT_EQ(Ohio("AUTOMATION={TESTCUT={WIDTH=1;};};").automation.testCut.height, 0);
    EXPECT_EQ(Written(Read("MDC_RTI={};")).find("AUTOMATION"), npos); // it names no cylinder
}

TEST(SEngCtrl, OldEdgesWithoutAThresholdAreOff) {
    EXPECT_EQ(Ohio("ENGRAVEEDGE={LEVEL=6;THRESHOLD=0;};").edge.level, 0);
    EXPECT_EQ(Ohio("ENGRAVEEDGE={LEVEL=6;VERSION=1;};").edge.level, 6);
    EXPECT_EQ(Ohio("ENGRAVEEDGE={LEVEL=6;THRESHOLD=2;};").edge.level, 6);

    SMDCeloEngraveEdge edge;
    SMDCelo_InitEdgeEnhancement(edge, true);
    EXPECT_EQ(edge, (SMDCeloEngraveEdge{4, 0, 50}));
    SMDCelo_RegisterDefaultParams(Ohio("ENGRAVEEDGE={LEVEL=6;THRESHOLD=2;};"));
    SMDCelo_InitEdgeEnhancement(edge, true);
    EXPECT_EQ(edge, (SMDCeloEngraveEdge{6, 2, 0}));
}

TEST(SEngCtrl, KeepsItsParametersWhileTypeAndModeStay) {
    SEngCtrl control;
    SEngCtrl_SetEngineType(control, MDCLaser, false);
    SEngCtrl_SetGradation(control, "missing.grd");
    SEngCtrl_SetEngineType(control, MDCLaser, true);
    std::string gradation;
    EXPECT_FALSE(SEngCtrl_CheckGradation(control, gradation));
    EXPECT_EQ(gradation, "missing.grd");
    SEngCtrl_SetEngineType(control, None, true);
    EXPECT_FALSE(control.directMode);
    EXPECT_TRUE(SEngCtrl_CheckGradation(control, gradation));
}

TEST(SEngCtrl, TheEngravingStartsBehindTheTestCut) {
    const auto fault = [](const SEngCtrl& control) {
        std::string message;
        const bool good = SEngCtrl_CheckStartPos(control, message);
        EXPECT_EQ(good, message.empty());
        return message;
    };
    EXPECT_TRUE(Holds(fault(Read("MDC_LASER={HORIOFFSET=-1;};")), "negative"));
    SEngCtrl control = Read("MDC_RTI={AUTOMATION={TESTCUT={POSITION_X=1;};ENGRAVESTART=1.4;};};");
    EXPECT_TRUE(Holds(fault(control), "test cut")); // one without a width takes half a centimetre
    EXPECT_EQ(SEngCtrl_CenterEngraving(control, 103, 100), 1.5);
    EXPECT_EQ(fault(control), "");
    EXPECT_EQ(SEngCtrl_CenterEngraving(control, 100, 120), 0);
}
