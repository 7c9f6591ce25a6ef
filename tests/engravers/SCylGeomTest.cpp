#include "engravers/SCylGeom.h"

#include "engravers/EngraverTest.h"

namespace {

constexpr SCylGeomType type = SCylGeomType::GS820;

void Add(SCylGeomList& list, const char* name, double faceLength) {
    SCylGeom cylinder;
    SCylGeom_SetName(cylinder, name);
    SCylGeom_SetGS820CylGeometry(cylinder, {.faceLength = faceLength, .keyway = SCylGeomKeyway::Right});
    SCylGeom_InsertCylinder(list, cylinder);
}

std::string Stored() {
    SCylGeomList list = SCylGeom_LoadCylinderList(type, "");
    std::string text;
    SCylGeom* cylinder = nullptr;
    for (bool first = true; SCylGeom_IterateCylinder(list, first, cylinder); first = false) {
        double length = 0;
        SCylGeom_GetFaceLength(*cylinder, length);
        text += cylinder->name.str() + std::to_string(static_cast<int>(length)) + " ";
    }
    return text;
}

} // namespace

TEST(SCylGeom, TwoEditorsKeepEachOthersChanges) {
    EXPECT_FALSE(SCylGeom_Load(type, "", "a"));
    SCylGeomList first = SCylGeom_LoadCylinderList(type, "");
    for (const char* name : {"c", "a", "d", "b"}) Add(first, name, 1);
    ASSERT_TRUE(SCylGeom_SaveCylinderList(first));
    EXPECT_FALSE(SCylGeom_Modified(first));
    EXPECT_EQ(Stored(), "a1 b1 c1 d1 ");

    SCylGeomList second = SCylGeom_LoadCylinderList(type, "");
    SCylGeom_SetGS820CylGeometry(*SCylGeom_GetByName(first, "a"), {.faceLength = 2});
    Add(first, "e", 2);
    SCylGeom_DeleteCylinder(second, SCylGeom_GetByName(second, "b"));
    SCylGeom_DeleteCylinder(second, SCylGeom_GetByName(second, "c"));
    EXPECT_TRUE(SCylGeom_Modified(second));
    Add(second, "c", 3);
    ASSERT_TRUE(SCylGeom_SaveCylinderList(first));
    ASSERT_TRUE(SCylGeom_SaveCylinderList(second));
    EXPECT_EQ(Stored(), "a2 c3 d1 e2 ");
    EXPECT_EQ(std::get<SCylGeomGS820>(SCylGeom_Load(type, "", "c")->geometry).keyway, SCylGeomKeyway::Right);
}

TEST(SCylGeom, ARenamedCylinderLeavesNoOldName) {
    SCylGeomList list = SCylGeom_LoadCylinderList(type, "");
    for (const char* name : {"a", "b"}) Add(list, name, 1);
    ASSERT_TRUE(SCylGeom_SaveCylinderList(list));
    SCylGeomList second = SCylGeom_LoadCylinderList(type, "");
    for (const auto& [from, to] : {std::pair{"a", "c"}, {"c", "d"}}) {
        SCylGeom_SetName(*SCylGeom_GetByName(list, from), to);
        ASSERT_TRUE(SCylGeom_SaveCylinderList(list));
    }
    EXPECT_EQ(Stored(), "b1 d1 ");
    SCylGeom_SetName(*SCylGeom_GetByName(second, "b"), "e");
    ASSERT_TRUE(SCylGeom_SaveCylinderList(second));
    EXPECT_EQ(Stored(), "d1 e1 ");
}

TEST(SCylGeom, ReadsItsOwnKindAndNeverSavesOverDamage) {
    const std::string path = SCylGeom_GetFilename(type, "");
    const std::string good =
        "CYLINDER = { NAME = \"a\"; FUTURE = 1; GS820_CYLINDER = { FACELENGTH = 7; }; };\n"
        "CYLINDER = { NAME = \"b\"; GS820_SHAFTLESSCYLINDER = { FACELENGTH = 8; }; };\n";
    Put(path, good);
    EXPECT_EQ(Stored(), "a7 ");

    const std::string damaged = good + "CYLINDER = { GS820_CYLINDER = { KEYWAY = both; }; };\n";
    Put(path, damaged);
    EXPECT_EQ(Stored(), "");
    SCylGeomList list = SCylGeom_LoadCylinderList(type, "");
    Add(list, "z", 1);
    EXPECT_FALSE(SCylGeom_SaveCylinderList(list));
    EXPECT_EQ(Contents(path), damaged);

    std::filesystem::remove(path);
    std::filesystem::create_symlink("/no/such/share/cylinders", path);
    EXPECT_FALSE(SCylGeom_SaveCylinderList(list));
    EXPECT_TRUE(std::filesystem::is_symlink(path));
    std::filesystem::remove(path);

    Put(path, good);
    EXPECT_TRUE(SCylGeom_SaveCylinderList(list));
    EXPECT_EQ(Stored(), "a7 z1 ");
}

TEST(SCylGeom, AFullDiskKeepsTheChangesPending) {
    if (!FullDisk({})) GTEST_SKIP() << "no disk can be mounted";
    SCylGeomList list = SCylGeom_LoadCylinderList(type, "full");
    Add(list, "a", 1);
    EXPECT_FALSE(SCylGeom_SaveCylinderList(list));
    EXPECT_TRUE(SCylGeom_Modified(list));
    EXPECT_EQ(FilesIn("full"), 1);
}
