#include "production/FLInfosO.h"

#include "production/FLDirs.h"
#include "production/Site.h"
#include "support/Programs.h"
#include "support/SmallDisk.h"

#include <gtest/gtest.h>

#include <chrono>

namespace {

FLOrderInfo NewOrder() {
    site::OfferResourceManager();
    FLDirs_MkOrderDirs("AB12");
    FLOrderInfo info = FLInfosO_Create();
    EXPECT_TRUE(FLInfosO_Save(info, "AB12"));
    return info;
}

std::string Oneups() {
    FLOrderInfo info = FLInfosO_CreateAndLoad("AB12").value();
    std::string all, name, description;
    for (bool more = FLInfosO_GetFirstOneup(info, name, description); more;
         more = FLInfosO_GetNextOneup(info, name, description))
        all += name + "=" + description + ";";
    return all;
}

void AppendMany(const std::string& prefix) {
    for (int i = 0; i < 100;)
        if (FLInfosO_AppendOneup("AB12", prefix + std::to_string(i), "") ||
            FLInfosO_error != FLInfosOError::NotReserved)
            ++i;
}

} // namespace

TEST(FLInfosO, KeepsWhatDescribesAnOrder) {
    site::Install("rezizEngineClasses.cfg");
    FLOrderInfo info = NewOrder(), read;
    EXPECT_FALSE(FLInfosO_Load(read, "none"));
    EXPECT_EQ(FLInfosO_error, FLInfosOError::NotOpened);
    EXPECT_EQ(FLInfosO_LinesCMMechanical("none"), 1000);
    EXPECT_EQ(FLInfosO_LinesCMMechanical("AB12"), 200);

    info.automaticOrder = true;
    info.params = {
        "", "17", "Roses", "C", "D", "O", "urgent", FLOneupVersion::Normal, FLPrintingMethod::Gravure, 7.5};
    info.prnLayoutDefaults.gravureWidth = 640.5;
    SColSepa_InitChannel(info.prnLayoutDefaults.separations[0], SColSepaKind::White);
    ASSERT_TRUE(FLInfosO_Save(info, "AB12") && FLInfosO_Load(read, "AB12"));
    EXPECT_TRUE(FLTypes_EqualOrderParams(read.params, info.params));
    EXPECT_TRUE(FLTypes_EqualPrnLayoutParams(read.prnLayoutDefaults, info.prnLayoutDefaults));
    EXPECT_EQ(FLInfosO_LinesCMMechanical("AB12"), 75);
    EXPECT_TRUE(FLInfosO_AutomaticOrder("AB12"));

    info.automaticOrder = false;
    info.params.remarks = "";
    ASSERT_TRUE(FLInfosO_Save(info, "AB12") && FLInfosO_Load(read, "AB12"));
    EXPECT_TRUE(read.params.remarks.empty() && !read.automaticOrder);
}

TEST(FLInfosO, ChangesTheOneupsOnFile) {
    NewOrder();
    for (const char* name : {"a b.tif", "c", "d.tif"}) EXPECT_TRUE(FLInfosO_AppendOneup("AB12", name, "old"));
    EXPECT_TRUE(FLInfosO_AppendOneup("AB12", "a b.tif", "new"));
    EXPECT_EQ(Oneups(), "a b.tif=new;c.qif=old;d.tif=old;");
    EXPECT_TRUE(FLInfosO_DeleteOneup("AB12", "c.qif") && FLInfosO_ReplaceOneup("AB12", "a b.tif", "e.tif") &&
                FLInfosO_ReplaceOneup("AB12", "d.tif", "d.tif"));
    for (const std::string& name : {std::string("x\" y"), std::string(16384, 'n')}) {
        EXPECT_FALSE(FLInfosO_AppendOneup("AB12", name, ""));
        EXPECT_EQ(FLInfosO_error, FLInfosOError::NotSaved);
    }
    EXPECT_EQ(Oneups(), "e.tif=new;d.tif=old;");
    EXPECT_EQ(FLInfosO_GetOneupDesc("AB12", "e.tif"), "new");
}

PROGRAM(AppendsMany) {
    AppendMany("theirs");
}

TEST(FLInfosO, TwoProgramsLoseNoOneup) {
    NewOrder();
    Child other("AppendsMany");
    while (!FLInfosO_HasOneups("AB12")) Utility_Delay(1);
    AppendMany("ours");
    ASSERT_EQ(other.status(), 0) << other.errors();
    EXPECT_EQ(FLInfosO_CreateAndLoad("AB12").value().oneups.size(), 200u);
}

TEST(FLInfosO, GivesUpWithoutTheResourceManager) {
    setenv("QL_VADAZEV_PORT", std::to_string(FreePort()).c_str(), 1);
    const auto start = std::chrono::steady_clock::now();
    EXPECT_FALSE(FLInfosO_AppendOneup("AB12", "a", ""));
    EXPECT_EQ(FLInfosO_error, FLInfosOError::NotReserved);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10));
}

TEST(FLInfosO, AFullDiskLeavesTheOrderAsItWas) {
    if (!MountSmallDisk("small", "size=256k")) GTEST_SKIP() << "no disk can be mounted here";
    ASSERT_TRUE(FLDirs_SetDataRoot(std::filesystem::absolute("small").string()));
    NewOrder();
    WriteFile("small/filler", std::string(256 * 1024, 'x'));
    std::string before;
    for (int i = 0; i < 200 && FLInfosO_error == FLInfosOError::None; ++i) {
        before = Oneups();
        FLInfosO_AppendOneup("AB12", "oneup" + std::to_string(i), std::string(120, 'd'));
    }
    EXPECT_EQ(FLInfosO_error, FLInfosOError::NotSaved);
    EXPECT_EQ(Oneups(), before);
    umount2("small", MNT_DETACH); // the resource manager ends only with our directory
}
