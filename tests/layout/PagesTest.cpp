#include "Shapes.h"

#include "layout/LDpages.h"
#include "layout/LRparts.h"
#include "layout/geometry/LayTrans.h"
#include "layout/geometry/SQOF.h"

namespace {

using enum LDpartKind;

// A letter for each part, a capital one if it is selected; "!" behind a locked one, "~" behind a frame.
Owned<LDpages> PageOf(std::string_view letters) {
    auto page = LDpages_Create();
    for (const char letter : letters) {
        if (letter == '!') {
            page->parts.back().part->locked = true;
            continue;
        }
        LDpagesNode& node = LDpages_Add(*page, LDparts_Create(Colour));
        node.selected = std::isupper(letter);
        node.part->addon = static_cast<char>(std::tolower(letter));
    }
    return page;
}

std::string LettersOf(const LDpages& page) {
    std::string letters;
    for (const LDpagesNode& node : page.parts) {
        const char letter = std::any_cast<char>(node.part->addon);
        letters += node.selected ? static_cast<char>(std::toupper(letter)) : letter;
        if (node.part->locked) letters += '!';
        if (node.part->kind == Frame) letters += '~';
    }
    return letters;
}

} // namespace

TEST(LDpages, RearrangesTheSelectedParts) {
    const std::pair<void (*)(LDpages&), const char*> cases[] = {
        {LDpages_MakeTop, "aeBCD!"},
        {LDpages_MakeBottom, "BCD!ae"},
        {LDpages_OneToBottom, "BCaD!e"},
        {LDpages_OneToTop, "aD!BCe"},
        {[](LDpages& page) { LDpages_LockParts(page, false); }, "aeBCD"},
        {[](LDpages& page) { LDpages_DestroyParts(page, LDpagesRemoval::Destroy); }, "aeD!"},
        {[](LDpages& page) { LDpages_DestroyParts(page, LDpagesRemoval::Mark); }, "aeB~C~D!"},
        {[](LDpages& page) { LDpages_CopyParts(page, LDpagesCopies::Offset); }, "abcd!eBCD"},
        {[](LDpages& page) { LDpages_RemovePart(page, std::next(page.parts.rbegin())->part); }, "abce"},
        {[](LDpages& page) { LDpages_Insert(page, nullptr, LDparts_Copy(page.parts.back().part)); },
         "EaBCD!e"},
        {[](LDpages& page) {
             LDpages_Insert(page, &page.parts.front(), LDparts_Copy(page.parts.back().part));
         },
         "aEBCD!e"}};
    const auto original = PageOf("aBCD!e");
    for (const auto& [change, expected] : cases) {
        const auto page = LDpages_Copy(original);
        change(*page);
        EXPECT_EQ(LettersOf(*page), expected);
    }
}

TEST(LDpages, TellsOfEveryPartThatGoes) {
    static std::string released;
    LDpages_SetPartReleasedProc([](LDpagesNode& node) { released += std::any_cast<char>(node.part->addon); });
    auto page = PageOf("aBCD!e");
    LDpages_DestroyParts(*page, LDpagesRemoval::Destroy);
    LDpages_Destroy(page);
    LDpages_SetPartReleasedProc(nullptr);
    EXPECT_EQ(released, "cbaed");
}

TEST(LDpages, PicksSelectsAndMeasuresByTheOutlines) {
    const auto page = PageOf("ab");
    LDpagesNode &square = page->parts.front(), &disc = page->parts.back();
    LDparts_InitGeoMat(square.part, {0, 0, 10, 10}, 0);
    LDparts_InitGeoMat(disc.part, {5, 5, 15, 15}, 0);
    disc.part->outline = Disc();
    const auto pick = [&](LDpagesPick mode, SGeo2DPoint point) {
        return LDpages_WhatPicked(page, {0, 0, 30, 30}, mode, point);
    };
    EXPECT_EQ(pick(LDpagesPick::Inside, {9, 9}), &disc);
    EXPECT_EQ(pick(LDpagesPick::Inside, {5.5, 5.5}), &square);
    EXPECT_EQ(pick(LDpagesPick::Inside, {14.5, 14.5}), nullptr);
    EXPECT_EQ(pick(LDpagesPick::Edge, {9.9, 5.2}), &square);
    EXPECT_EQ(pick(LDpagesPick::Edge, {9.8, 5.1}), &disc);
    EXPECT_EQ(pick(LDpagesPick::Edge, {9, 9}), nullptr);

    LDpages_SelectInterBBox(*page, {15, 15, 20, 20});
    EXPECT_EQ(LettersOf(*page), "aB");
    LDpages_SelectInBBox(*page, {0, 0, 14, 14});
    LDpages_CopyParts(*page, LDpagesCopies::Offset);
    SGeo2DBox box;
    EXPECT_EQ(LDpages_BBox(page, box, LDpartsShape::Geometry, LDpagesWhich::Selected), 1u);
    EXPECT_EQ(box, (SGeo2DBox{0.5, -0.5, 10.5, 9.5}));
    square.part->outline.clear();
    EXPECT_EQ(LDpages_BBox(page, box, LDpartsShape::Geometry, LDpagesWhich::All), 3u);
    EXPECT_EQ(box, (SGeo2DBox{0.5, -0.5, 15, 15}));
}

TEST(LDpages, LoadsAndSharesOutlines) {
    SQOF_Save({{{"wide", Square(0, 0, 1, 0.25)}}, {}}, "x.qof");
    const auto page = PageOf("AB!C");
    LDparts &first = *page->parts.front().part, &last = *page->parts.back().part;
    LDparts_InitGeoMat(&first, {0, 0, 8, 4}, 0);
    EXPECT_FALSE(LDpages_LoadGeometry(*page, "missing.qof", nullptr));
    EXPECT_FALSE(LDpages_LoadGeometry(*page, "x.qof|narrow", nullptr));
    EXPECT_TRUE(LDpages_LoadGeometry(*page, "x.qof|wide", nullptr));
    EXPECT_TRUE(Close(LDparts_BBox(&first, LDpartsShape::Geometry), {0, 0, 8, 2}));

    first.outline = Disc();
    first.outlineModified = true;
    const auto other = PageOf("D");
    EXPECT_TRUE(LDpages_LoadGeometry(*other, "x.qof|wide", page));
    EXPECT_EQ(other->parts.front().part->outline, Disc());
    LDpages_ReflectOutlineChange(*page, first);
    EXPECT_EQ(last.outline, Disc());
    EXPECT_EQ(std::next(page->parts.begin())->part->outline, Square(0, 0, 1, 1));
}

TEST(LDpages, AnOutlineIsTurnedOnceWithItsPart) {
    SQOF_Save({{{"wide", Square(0, 0, 1, 0.25)}}, {}}, "x.qof");
    const auto page = PageOf("A");
    LDparts& part = *page->parts.front().part;
    LDparts_InitGeoMat(&part, {0, 0, 8, 8}, 90 * SGeo2D_radiansPerDegree);
    EXPECT_TRUE(LDpages_LoadGeometry(*page, "x.qof|wide", nullptr));
    EXPECT_TRUE(Close(LDparts_BBox(&part, LDpartsShape::Geometry), {6, 0, 8, 8}));
}

TEST(LDpages, KeepsAlignmentLinesByGroup) {
    const auto page = LDpages_Create();
    for (const LDalignsLine& line : {LDalignsLine{0, 0, 45, 1}, {1, 0, 90, 1}, {2, 0, 90, 2}, {3, 0, 0, 3}})
        LDpages_AddAlignment(*page, line);
    LDpages_RemoveAlignment(*page, &page->alignments.back().line);
    EXPECT_EQ(LDpages_SplitAli(page->alignments, 1, 90).size(), 1u);
    LDpages_DestroyAll(*page, 2);
    ASSERT_EQ(page->alignments.size(), 1u);
    EXPECT_TRUE(Close(LDaligns_ClipAlignment(page->alignments.front().line, {0, 0, 5, 9}), {{0, 0}, {5, 5}}));
    EXPECT_EQ(LDaligns_ClipAlignment({2, 3, -89.99999999999}, {0, 0, 5, 9}), (SGeo2DLine{{2, 0}, {2, 9}}));
}

TEST(LDbackpl, TheExtensionWidensOnlyTheTotalRaster) {
    LDbackpl backplane;
    backplane.extensionMode = LDbackplExtension::LeftRight;
    const LDbackplRaster raster = LDbackpl_TotalRes(backplane);
    EXPECT_EQ((LayIntRect{raster.pageWidth, raster.pageHeight, raster.totalWidth, raster.totalHeight}),
              (LayIntRect{2760, 3804, 2832, 3804}));
    EXPECT_NEAR(raster.xResolution, 120, 1e-9);
    backplane.yResolution = 60;
    EXPECT_EQ(LDbackpl_ImageArea(backplane), (LayIntRect{60, 30, 2640, 1842}));
    LDbackpl_nullPkt = {1, 2};
    EXPECT_TRUE(Close(LDbackpl_GetPageArea(backplane, LDbackplArea::Printable), {-0.5, -1.5, 20.5, 28.2}));
    LDbackpl_nullPkt = {};
}

TEST(LDparts, AnImageOfUnknownSizeIsASquare) {
    for (const LDpartsFit fit : {LDpartsFit::Cover, LDpartsFit::OneToOne}) {
        const auto part = LDparts_Create(Image);
        LDparts_InitGeoMat(part, {0, 0, 10, 4}, 0);
        LDparts_InitImageMat(fit, part, 0, 0);
        EXPECT_TRUE(part->width == 0 && part->channels == 4 && part->yResolution == 120);
        LDparts_ResetGeometry(part);
        EXPECT_TRUE(Close(LDparts_BBox(part, LDpartsShape::Geometry), {0, -3, 10, 7}));
    }
}

TEST(LRparts, FollowsTheViewAndTheParts) {
    auto part = LDparts_Create(Colour);
    part->outline = Disc();
    LDparts_InitGeoMat(part, {0, 0, 10, 10}, 0);
    STrans2DMatrix view = STrans2D_identityMat;
    LayTrans_Scale(view, 100, 100);
    const auto leftAt = [&](std::int32_t y) {
        const ScanSpanList& spans = LRparts_GetSpanList(*part);
        const auto found = std::ranges::find(spans, y, &ScanSpan::y);
        return found == spans.end() ? -1 : found->x0;
    };
    LRparts_SetView(view, {600, 0, 400, 1000});
    EXPECT_EQ(leftAt(99), 400) << "a chord, outside the clip";
    LRparts_SetView(view, {0, 0, 1000, 1000});
    EXPECT_NEAR(leftAt(99), 200, 2);
    LRparts_SetView(view, {0, 500, 1000, 10});
    EXPECT_NEAR(leftAt(99), 200, 2) << "kept";

    STrans2D_Translate2D(part->geometry, 1, 0);
    EXPECT_EQ(LRparts_GetSpanList(*part).size(), 10u);
    EXPECT_NEAR(leftAt(500), 100, 1);
    part->outline.clear();
    LRparts_Discard(part);
    EXPECT_TRUE(LRparts_GetSpanList(*part).empty());
}
