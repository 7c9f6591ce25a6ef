#include "image/overviews/SIsuffix.h"

#include <gtest/gtest.h>

namespace {

TEST(SIsuffix, NamesTheCompanions) {
    const struct {
        const char* suffix;
        std::vector<std::string>
            companions; // overview, thumbnail, outlines, separations, high-res, contours, info
    } cases[] = {{".qif", {".QIf", ".PXf", ".qof", ".QCf", ".QHf", ".CNf", ".jtf"}},
                 {".TIFF", {".QIt", ".PXt", ".qof", ".QCt", ".QHt", ".CNt", ".jtt"}},
                 {".PDF", {".QIpd", ".PXpd", ".qof", ".QCpd", ".QHpd", ".CNpd", ".jtpd"}},
                 {".ps", {".QIp", ".PXp", ".qof", ".qks", ".QHp", ".CNp", ".jtp"}},
                 {".Sct", {".QIb", ".PXb", ".qof", ".QCb", ".QHb", ".CNb", ".jtu"}},
                 {"", {".QIu", ".PXu", ".qof", ".QCu", ".QHu", ".CNu", ".jtu"}}};
    for (const auto& one : cases)
        EXPECT_EQ(SIsuffix_GetAllSufficesList(one.suffix), one.companions) << one.suffix;
    std::string suffix;
    SIsuffix_OvwSuffix(".QIt", false, suffix);
    EXPECT_EQ(suffix, ".PXt");
}

} // namespace
