// An order with a print layout, and cylinders with its separations, for tests.
#pragma once

#include "engravers/mdc/SMDClgrd.h"
#include "image/SImage.h"
#include "image/SScan.h"
#include "layout/geometry/LayTrans.h"
#include "production/FLDirs.h"
#include "production/Site.h"
#include "production/layouts/FLDIO.h"
#include "production/layouts/FLDpages.h"

#include <gtest/gtest.h>

#include <cstring>

namespace site {

inline void ConfigureClass(const std::string& type, const std::string& more = "") {
    Configure("rezizEngineClasses.cfg",
              "ENGINECLASS = { TYPE = " + type + "; IDENTIFIER = \"ONE\"; DEFAULT = true; " + more + " };");
}

// 20 x 10 cm. Cyan has its full tone in the upper left quarter, and magenta everywhere.
inline void WriteOneup(const std::string& path, std::int32_t linesPerCm = 10) {
    const std::int32_t width = 20 * linesPerCm, height = 10 * linesPerCm;
    SImage_SetLineRes(linesPerCm, linesPerCm);
    Owned<SImage> image =
        SImage_Create(path, width, height, 4, SImageAccess::Write, SImageScanOrder::TopBottom, "");
    const Owned<SScan> row = SScan_Create(4, static_cast<std::size_t>(width), false);
    for (std::int32_t y = 0; y < height; ++y) {
        for (std::size_t ink = 0; ink < 4; ++ink)
            std::memset(row->channels[ink], ink == 1 ? 0 : 255, row->length);
        if (y < height / 2) std::memset(row->channels[0], 0, row->length / 2);
        image->writeScan(*image, row);
    }
    SImage_Close(image);
}

inline std::string Oneup() {
    return FLDirs_PoolPath("AB12") + "/label.tif";
}

inline std::string PrintLayout() {
    return FLDirs_PrintLayoutPath("AB12") + "/AB12_01.ldl";
}

inline FLGraSep Cyan() {
    return FLGraSep_Create(PrintLayout(), "Cyan");
}

inline Owned<LDpages> Load(const std::string& name) {
    Owned<LDpages> page;
    EXPECT_TRUE(FLDIO_Load(name, true, page)) << name;
    return page;
}

// Master screens get 120 lines at 45 degrees.
inline void MakePrintLayout() {
    const Owned<LDpages> page = FLDpages_CreateFromOneup(Oneup(), FLRotation::None);
    ASSERT_TRUE(page);
    page->fileName = PrintLayout();
    FLAddInf* info = FLDpages_SetAddInfo(
        *page, FLAddInf_CreatePrintlayoutFromOneup(*page, FLPrintingMethod::Gravure,
                                                   FLEngCls_PossibleOneupVersions(), Oneup(), 1, 1));
    for (std::uint32_t channel = 0; channel < 4; ++channel)
        FLScreen_SetMasterScreenValues(*FLAddInf_GetScreenRef(info, channel),
                                       {.angleType = SMstScrAngleType::Deg45});
    ASSERT_TRUE(FLDIO_Save(page, true));
}

inline void MakeOrder() {
    ASSERT_TRUE(FLDirs_MkOrderDirs("AB12"));
    WriteOneup(Oneup());
    MakePrintLayout();
}

inline std::string LaserGradation() { // its full tone takes 290 watts
    const std::string path = FLDirs_GetLaserGradaDir() + "/fine.grd";
    std::filesystem::create_directories(FLDirs_GetLaserGradaDir());
    SMDClgrd gradation;
    SMDClgrd_InitKPs(gradation);
    EXPECT_TRUE(SMDClgrd_Save(gradation, path));
    return path;
}

// 40 cm long and 60 around.
inline Owned<LDpages> NewCylinder(const std::string& name = "AB12_Z1") {
    EXPECT_TRUE(FLDirs_MkCylinderDir(name));
    return FLDpages_CreateCylinderLayout(FLDirs_CylinderFullName(name), {}, {}, {40, 60, 100, 100});
}

// Turned and mirrored about the point.
inline FLGraSep Place(LDpages* cylinder, std::uint32_t channel, FLDpagesRotation rotation, SGeo2DPoint at,
                      const FLScaleValues& scale = {}) {
    STrans2DMatrix matrix = STrans2D_identityMat;
    STrans2D_Rotate2D(matrix, FLAddInf_RotationAngle(rotation.turn));
    LayTrans_Scale(matrix, rotation.mirrorX ? -1 : 1, rotation.mirrorY ? -1 : 1);
    STrans2D_Translate2D(matrix, at.x, at.y);
    bool changed = false;
    return FLDpages_InsertPrnLayoutSep(cylinder, Load(PrintLayout()), channel, matrix, changed, scale)
        .value();
}

inline LDparts& AddColour(LDpages& page, const SGeo2DBox& box, double percent = 100) {
    Owned<LDparts> part = LDparts_Create(LDpartKind::Colour);
    part->colour.fill(percent);
    LDparts_InitGeoMat(part, box, 0);
    return *LDpages_Add(page, std::move(part)).part;
}

inline SGeo2DBox FrameOf(LDpages* cylinder, const FLGraSep& separation) {
    return LDparts_BBox(FLDpages_FindSeparationStart(cylinder, separation)->part, LDpartsShape::Geometry);
}

inline void ExpectBox(const SGeo2DBox& box, const SGeo2DBox& wanted) {
    for (const auto side : {&SGeo2DBox::x0, &SGeo2DBox::y0, &SGeo2DBox::x1, &SGeo2DBox::y1})
        EXPECT_NEAR(box.*side, wanted.*side, 1e-6);
}

inline void Unexpected(std::string_view message) {
    ADD_FAILURE() << message;
}

} // namespace site
