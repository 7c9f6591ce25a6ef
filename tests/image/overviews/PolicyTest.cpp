#include "image/overviews/SMetaImg.h"

#include <gtest/gtest.h>

TEST(OverviewPolicy, ChoosesKindAndSize) {
    struct Case {
        int policy;
        std::string suffix;
        int width, height;
        double lines;
        std::string wanted; // "~": averaged
    };
    const Case cases[] = {{0, ".qif", 5000, 2000, 120, ""},
                          {1, ".qif", 5000, 2000, 120, ".QIf 500 200"},
                          {1, ".qif", 1025, 513, 120, ".QIf 513 257"},
                          {1, ".QIf", 500, 200, 120, ".PXf 84 34"},
                          {1, ".qtf", 300, 200, 120, ".PXk 100 67~"},
                          {1, ".qif", 100, 80, 120, ""},
                          {1, ".qif", 5000, 2, 120, ""},
                          {1, ".cnt", 8000, 4000, 120, ".QIf 500 250"},
                          {1, ".qlf", 4097, 4096, 120, ""},
                          {1, ".hct", 5000, 2000, 120, ""},
                          {2, ".qif", 4000, 3000, 47.244, ".tif 2400 1800"},
                          {2, ".tif", 4000, 40, 1000, ".TIF 200 2"},
                          {2, ".qif", 4000, 3000, 0, ""},
                          {2, ".qif", 300, 200, 10, ""},
                          {3, ".qif", 1000, 1000, 500, ".eps 57 57"},
                          {4, ".qif", 1000, 1000, 500, ".tif 112 112"},
                          {5, ".qif", 1000, 500, 500, ".tif 112 56"},
                          {6, ".qif", 50, 40, 120, ".QIf 50 40"},
                          {6, ".QIf", 50, 40, 120, ".PXf 100 80~"},
                          {6, ".PXf", 100, 80, 120, ""},
                          {7, ".qif", 1000, 1000, 500, ".QIf 57 57"},
                          {7, ".qif", 200, 300, 10, ".PXf 67 100~"},
                          {8, ".qif", 1000, 1000, 500, ""}};
    SImage image;
    SMetaImgOverview overview;
    for (const Case& one : cases) {
        SMetaImg_SelectPolicy(SMetaImgPolicy(one.policy));
        image.suffix = one.suffix;
        image.horiRes = one.width;
        image.vertRes = one.height;
        image.linesCMx = image.linesCMy = one.lines;
        std::string got;
        if (SMetaImg_DefaultPolicyProc(&image, overview)) {
            got = overview.suffix + " " + std::to_string(overview.width) + " " +
                  std::to_string(overview.height) + (overview.nearest ? "" : "~");
        }
        EXPECT_EQ(got, one.wanted) << one.policy << one.suffix << " " << one.width;
    }
    SMetaImg_SelectPolicy(SMetaImgPolicy::Retouch);
    EXPECT_TRUE(SMetaImg_DefaultPolicyProc(&image, overview));
    image.baseName = "T123456-scan";
    EXPECT_FALSE(SMetaImg_DefaultPolicyProc(&image, overview));
}
