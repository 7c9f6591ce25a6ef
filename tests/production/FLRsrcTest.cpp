#include "production/FLRsrc.h"

#include "production/FLDirs.h"
#include "production/Site.h"
#include "support/Programs.h"

#include <gtest/gtest.h>

using enum FLRsrcAccess;

TEST(FLRsrc, NamesWhatIsShared) {
    EXPECT_EQ(FLRsrc_BuildResource("  ", Update), "");
    EXPECT_EQ(FLRsrc_LDLRes("/a/b.LDL", Update), "*:/a/b.ldl:*");
    EXPECT_EQ(FLRsrc_InputJobRes("O1", "s.tif"), "*:" + FLDirs_GravurePoolPath("O1") + "/s.q?f-InputJob-:*");
}

PROGRAM(WantsTheOrder) {
    std::printf("%d%d%d", FLRsrc_InUse(FLRsrc_OrderRes("AB", Read)),
                FLRsrc_InUse(FLRsrc_OrderRes("CD", Update)),
                FLRsrc_ReserveExt(FLRsrc_OrderRes(" AB ", Update), 1));
}

TEST(FLRsrc, ReadersShareWhatAWriterHasAlone) {
    site::OfferResourceManager();
    for (const auto& [access, answers] : {std::pair{Read, "000"}, {Update, "100"}}) {
        const std::string resource = FLRsrc_OrderRes("AB", access);
        ASSERT_TRUE(FLRsrc_Reserve(resource));
        Child other("WantsTheOrder");
        EXPECT_EQ(other.status(), 0);
        EXPECT_EQ(other.output(), answers);
        FLRsrc_Release(resource);
    }
    Child other("WantsTheOrder");
    EXPECT_EQ(other.status(), 0);
    EXPECT_EQ(other.output(), "001");
}
