#include "base/messages/Messages.h"
#include "image/Smuxchan.h"
#include "production/Layouts.h"

namespace fs = std::filesystem;
using namespace site;

namespace {

Owned<LDpages> ThroughFiles(LDpages* page) {
    EXPECT_TRUE(FLDIO_Save(page, true));
    Owned<LDpages> loaded = Load(page->fileName);
    FLDpages_Reimport(*loaded, FLDpages_GetAddInfo(loaded), Unexpected);
    EXPECT_TRUE(FLDIO_Save(loaded, true));
    return loaded;
}

void NameInks(const std::string& four) { // of the one-up
    std::string unused;
    for (int i = 4; i < 16; ++i) unused += "?\n";
    WriteFile(SColSepa_MakeQKSname(Oneup()), "#QKS 0\n" + four + unused);
}

void ResizePrintLayout(double height) {
    const Owned<LDpages> print = Load(PrintLayout());
    print->backplane.height = height;
    ASSERT_TRUE(FLDIO_Save(print, true));
}

void SetPrintPositions(double passPosition, double engravingShift) {
    const Owned<LDpages> print = Load(PrintLayout());
    FLAddInf_SetPassPosition(FLDpages_GetAddInfo(print), 0, passPosition);
    FLAddInf_SetEngravingShift(FLDpages_GetAddInfo(print), 0, engravingShift);
    ASSERT_TRUE(FLDIO_Save(print, true));
}

void ExpectPositions(LDpages* page, double passPosition, double engravingShift) {
    double position = 0, shift = 0;
    FLAddInf_GetPassPosition(FLDpages_GetAddInfo(page), 0, position);
    FLAddInf_GetEngravingShift(FLDpages_GetAddInfo(page), 0, shift);
    EXPECT_NEAR(position, passPosition, 1e-6);
    EXPECT_NEAR(shift, engravingShift, 1e-6);
}

std::vector<FLRasterArea> AreasOf(LDpages& page) {
    FLAddInf* info = FLDpages_GetAddInfo(&page);
    FLAddInf_PageModified(info, page);
    std::vector<FLRasterArea> areas;
    FLRasterArea area;
    for (bool more = FLAddInf_GetFirstRasterArea(info, area); more;
         more = FLAddInf_GetNextRasterArea(info, area))
        areas.push_back(area);
    return areas;
}

} // namespace

TEST(FLDpages, APlacementSurvivesItsFilesInEveryTurn) {
    const std::string root = fs::absolute(std::string(200, 'r'));
    fs::create_directory(root);
    ASSERT_TRUE(FLDirs_SetDataRoot(root));
    MakeOrder();
    ASSERT_TRUE(PrintLayout().starts_with(root));
    for (int i = 0; i < 12; ++i) {
        SCOPED_TRACE(i);
        const FLDpagesRotation rotation{static_cast<FLTurn>(i % 4), i / 4 == 1, i / 4 == 2};
        const FLScaleValues scale{0.9, 1.2};
        Owned<LDpages> page = NewCylinder();
        const FLGraSep separation = Place(page, 0, rotation, {21, 25}, scale);
        const SGeo2DBox whole = FrameOf(page, separation);
        const STrans2DMatrix picture = std::next(page->parts.begin())->part->imageMatrix;
        FLCropValues crop = FLAddInf_GetCropValues(FLDpages_GetAddInfo(page), separation);
        crop = {crop.bruttoWidth, crop.bruttoHeight, 0.5, 1, 1.5, 2};
        FLAddInf_SetCropValues(FLDpages_GetAddInfo(page), separation, crop);

        for (int round = 0; round < 2; ++round) {
            page = ThroughFiles(page);
            ASSERT_EQ(page->parts.size(), 3u);
            for (const LDpagesNode& node : page->parts)
                ExpectBox(LDparts_BBox(node.part, LDpartsShape::Geometry),
                          {whole.x0 + 0.5, whole.y0 + 2, whole.x1 - 1, whole.y1 - 1.5});
            EXPECT_TRUE(STrans2D_Equal(std::next(page->parts.begin())->part->imageMatrix, picture));
            EXPECT_EQ(FLAddInf_GetCropValues(FLDpages_GetAddInfo(page), separation), crop);
            EXPECT_TRUE(FLAddInf_EqualScaleVals(
                FLAddInf_GetScaleValues(FLDpages_GetAddInfo(page), separation), scale));
        }
    }
}

TEST(FLDpages, CutInformationLoadsAsFarAsItReads) {
    ConfigureClass("mdc_laser");
    MakeOrder();
    const Owned<LDpages> cylinder = NewCylinder();
    Place(cylinder, 0, {}, {1, 1});
    ASSERT_TRUE(FLDIO_Save(cylinder, true));
    for (const std::string& name : {cylinder->fileName, PrintLayout()}) {
        const std::string path = FLAddInf_FileName(name), whole = ReadFile(path);
        std::size_t loaded = 0;
        for (std::size_t size = 0; size < whole.size(); size += 7) {
            WriteFile(path, whole.substr(0, size));
            if (Owned<LDpages> page; FLDIO_Load(name, true, page)) {
                ++loaded;
                EXPECT_TRUE(name != PrintLayout() || FLAddInf_GetScreenRef(FLDpages_GetAddInfo(page), 3));
            }
            ASSERT_EQ(ReadFile(path), whole.substr(0, size));
        }
        EXPECT_GT(loaded, whole.size() / 14);
        WriteFile(path, whole);
    }
}

TEST(FLDpages, APrintLayoutThatFailsIsReportedAndChangesNothing) {
    MakeOrder();
    const Owned<LDpages> cylinder = NewCylinder();
    Place(cylinder, 0, {}, {1, 1});
    const std::string infoFile = FLAddInf_FileName(PrintLayout());
    const auto expectReason = [&](const std::string& reason) {
        const std::string before = ReadFile(infoFile);
        const LDparts* part = cylinder->parts.front().part;
        std::vector<std::string> heard;
        const auto notify = [&](std::string_view message) { heard.emplace_back(message); };
        FLDpages_Reimport(*cylinder, FLDpages_GetAddInfo(cylinder), notify);
        FLDpages_Reexport(*cylinder, FLDpages_GetAddInfo(cylinder), notify);
        EXPECT_EQ(heard.size(), 2u);
        for (const std::string& message : heard)
            EXPECT_TRUE(message.find("AB12_01") != npos && message.ends_with(reason)) << message;
        EXPECT_EQ(cylinder->parts.front().part.get(), part);
        EXPECT_EQ(ReadFile(infoFile), before);
    };
    const Owned<LDpages> print = Load(PrintLayout());
    print->separations[0] = print->separations[1];
    ASSERT_TRUE(FLDIO_Save(print, true));
    expectReason("no separation of this name.");
    const ErrorLevel level;
    const auto expectNoImport = [&] {
        EXPECT_TRUE(FLCylInf_Create(*cylinder).separations.empty());
        EXPECT_EQ(FLCylInf_error, FLCylInfError::NoPrintLayout);
    };
    fs::resize_file(infoFile, fs::file_size(infoFile) / 2);
    expectReason("information is damaged.");
    expectNoImport();
    const Owned<LDpages> damaged = Load(PrintLayout());
    bool changed = false;
    EXPECT_FALSE(FLDpages_InsertPrnLayoutSep(cylinder, damaged, 0, STrans2D_identityMat, changed, {}));
    EXPECT_EQ(damaged->parts.size(), 1u);
    EXPECT_EQ(cylinder->parts.size(), 3u);
    fs::remove(PrintLayout());
    expectReason("no such print layout.");
    expectNoImport();
    EXPECT_EQ(FLAddInf_LoadDescription("missing.ldl"), "");
}

TEST(FLDpages, PlacementsOfOneSeparationShareItsScreen) {
    MakeOrder();
    Owned<LDpages> page = NewCylinder();
    const FLGraSep first = Place(page, 0, {}, {1, 1}), second = Place(page, 0, {}, {1, 20}, {1.5, 1});
    EXPECT_EQ(FLGraSep_ToString(second), PrintLayout() + " (Cyan) #1");
    ExpectBox(FrameOf(page, first), {1, 1, 21, 11});
    FLScreen screen = *FLAddInf_GetSeparationScreenRef(FLDpages_GetAddInfo(page), first);
    FLScreen_SetName(screen, "changed");
    FLAddInf_SetScreenById(FLDpages_GetAddInfo(page), second, screen);

    FLPartAddn addon = FLPartAddn_Create(*page);
    FLPartAddn_SetScreen(addon, 0, screen);
    std::next(page->parts.begin(), 4)->part->addon = addon;
    page->parts.erase(page->parts.begin(), std::next(page->parts.begin(), 3));
    ASSERT_TRUE(FLDIO_Save(page, true));
    page = Load(page->fileName);
    const FLCylInf& info = *FLAddInf_Cylinder(FLDpages_GetAddInfo(page));
    EXPECT_EQ(FLCylInf_Separations(info), std::vector{second});
    EXPECT_EQ(FLCylInf_GetSeparationScreenRef(info, second)->name, "changed");
    EXPECT_TRUE(FLPartAddn_HasScreen(FLPartAddn_Of(*std::next(page->parts.begin())->part)));
    EXPECT_EQ(ReadFile(FLAddInf_FileName(page->fileName)).find(FLDirs_GetOrderDir()), npos);

    EXPECT_EQ(FLGraSep_CreateFromString("x.ldl (C\\(1\\)) #2"), (FLGraSep{"x.ldl", "C(1)", 2}));
    EXPECT_EQ(FLGraSep_CreateFromString("(C)").value().ldlName, "");
}

TEST(FLDpages, ColoursOfOneNameStayApart) {
    MakeOrder();
    const Owned<LDpages> print = Load(PrintLayout());
    for (SColSepaChannel& ink : std::span(print->separations).first(4)) {
        ink.kind = SColSepaKind::Spot;
        ink.name = "-";
    }
    print->separations[2].name = "- #2";
    ASSERT_TRUE(FLDIO_Save(print, true));
    const std::string_view references[] = {"-", "- #3", "- #2", "- #4"};
    const Owned<LDpages> page = NewCylinder();
    for (const std::uint32_t ink : {3u, 2u, 1u, 0u}) {
        EXPECT_EQ(Place(page, ink, {}, {1, 1}), FLGraSep_Create(PrintLayout(), references[ink]));
        FLDpages_Reimport(*page, FLDpages_GetAddInfo(page), Unexpected);
        EXPECT_EQ(std::prev(page->parts.end(), 2)->part->channelMap[0], ink);
    }
}

TEST(FLDpages, SeparationsAreFoundAgainWhateverAOneupCallsThem) {
    ConfigureClass("mdc_laser");
    MakeOrder();
    for (const std::string inks :
         {",Cyan\n,Schwarz\n,Gelb\n,Magenta\n", ",cyan\n,Magenta\n,Gelb\n,Schwarz\n"}) {
        NameInks(inks);
        const Owned<LDpages> print = FLDpages_CreateFromOneup(Oneup(), FLRotation::None);
        EXPECT_TRUE(FLDpages_FindChannel(*print, "Schwarz")); // as a cylinder with the one-up itself calls it
        print->fileName = PrintLayout();
        FLAddInf* info = FLDpages_SetAddInfo(*print, FLAddInf_Create(*print, FLLayoutType::Print));
        ASSERT_TRUE(FLDIO_Save(print, true));

        const Owned<LDpages> cylinder = NewCylinder();
        for (const std::uint32_t ink : {0u, 1u, 2u, 3u}) {
            bool changed = false;
            FLDpages_InsertPrnLayoutSep(cylinder, LDpages_Copy(print), ink, STrans2D_identityMat, changed,
                                        {});
            Place(cylinder, ink, {}, {1, 1});
        }
        std::error_code missing; // so that the table isn't remembered
        fs::last_write_time(SColSepa_MakeQKSname(PrintLayout()), {}, missing);
        FLDpages_Reimport(*cylinder, FLDpages_GetAddInfo(cylinder), Unexpected);
        for (const int i : {0, 1, 2, 3, 4, 5, 6, 7})
            EXPECT_EQ(std::next(cylinder->parts.begin(), 3 * i + 1)->part->channelMap[0], i / 2);

        FLAddInf_SetPassPosition(info, 1, 5); // the information goes by the names, too
        std::shift_left(print->separations.begin(), print->separations.end(), 1);
        print->backplane.channels = 3;
        FLAddInf_PageModified(info, *print);
        double position = 0;
        EXPECT_TRUE(FLAddInf_GetPassPosition(info, 0, position) && position == 5);
    }
}

TEST(FLDpages, SeparationsAreFoundAgainInAPrintLayoutThatIsMadeAnew) {
    ConfigureClass("mdc_laser");
    MakeOrder();
    const Owned<LDpages> cylinder = NewCylinder();
    Place(cylinder, 2, {}, {1, 1}); // "Yellow"
    const std::pair<std::string, std::uint32_t> oneups[] = {{",BLACK\n,CYAN\n,MAGENTA\n,YELLOW\n", 3},
                                                            {",Gelb\n,Cyan\n,Magenta\n,Schwarz\n", 0},
                                                            {",Gelb\n,YELLOW\n,Magenta\n,Cyan\n", 1},
                                                            {",Gelb\n,YELLOW\n,Yellow\n,Cyan\n", 2}};
    for (const auto& [inks, place] : oneups) {
        NameInks(inks);
        MakePrintLayout();
        FLDpages_Reimport(*cylinder, FLDpages_GetAddInfo(cylinder), Unexpected);
        FLDpages_Reexport(*cylinder, FLDpages_GetAddInfo(cylinder), Unexpected);
        EXPECT_EQ(std::next(cylinder->parts.begin())->part->channelMap[0], place) << inks;
    }
}

TEST(FLDpages, ASeparationForAnotherEngraverTakesItsPrintLayoutsScreen) {
    Configure("rezizEngineClasses.cfg",
              "ENGINECLASS = { TYPE = mdc_laser; IDENTIFIER = \"A\"; DEFAULT = true; };"
              "ENGINECLASS = { TYPE = drovenka_laser; IDENTIFIER = \"B\"; };");
    MakeOrder();
    const Owned<LDpages> page = NewCylinder(), print = Load(PrintLayout());
    Place(page, 0, {}, {1, 1});
    FLAddInf* printInfo = FLDpages_GetAddInfo(print);
    FLAddInf_SetEngineClassID(printInfo, 1, FLEngClassID{FLEngClassType::DrovenkaLaser, "B"});
    bool changed = false;
    const auto separation = FLDpages_InsertPrnLayoutSep(page, print, 1, STrans2D_identityMat, changed, {});
    EXPECT_TRUE(changed);
    ASSERT_TRUE(FLDIO_Save(page, true));
    const Owned<LDpages> loaded = Load(page->fileName);
    EXPECT_TRUE(
        FLScreen_EqualScreens(*FLAddInf_GetSeparationScreenRef(FLDpages_GetAddInfo(loaded), separation),
                              *FLAddInf_GetScreenRef(printInfo, 1)));
}

TEST(FLDpages, AColourThatIsTakenOutLeavesTheOthersTheirValues) {
    ConfigureClass("mdc_laser");
    MakeOrder();
    for (const bool twoShareAName : {false, true}) {
        for (const int gone : {0, 1, 2, 3}) {
            const Owned<LDpages> print = Load(PrintLayout());
            FLAddInf* info = FLDpages_GetAddInfo(print);
            if (twoShareAName) print->separations[0].name = print->separations[2].name = "-";
            FLAddInf_PageModified(info, *print);
            for (const std::uint32_t ink : {0u, 1u, 2u, 3u}) FLAddInf_SetPassPosition(info, ink, ink);
            std::shift_left(print->separations.begin() + gone, print->separations.end(), 1);
            print->backplane.channels = 3;
            FLAddInf_PageModified(info, *print);
            ASSERT_EQ(FLAddInf_NumberOfChannels(info), 3u);
            for (const int ink : {0, 1, 2}) {
                double position = -1;
                FLAddInf_GetPassPosition(info, static_cast<std::uint32_t>(ink), position);
                EXPECT_EQ(position, ink < gone ? ink : ink + 1) << gone;
            }
        }
    }
}

TEST(FLDpages, SeparationsOfOnePartKeepTheirScreensWithoutThePagesFile) {
    MakeOrder();
    const Owned<LDpages> print = Load(PrintLayout());
    FLPartAddn addon = FLPartAddn_Create(*print);
    for (const std::uint32_t ink : {0u, 1u})
        FLPartAddn_SetScreen(addon, ink, *FLAddInf_GetScreenRef(FLDpages_GetAddInfo(print), ink));
    print->parts.front().part->addon = addon;
    ASSERT_TRUE(FLDIO_Save(print, true));

    for (const bool again : {true, false}) {
        Owned<LDpages> page = NewCylinder();
        Place(page, 0, {}, {1, 1});
        Place(page, 1, {}, {1, 20});
        ASSERT_TRUE(FLDIO_Save(page, true));
        page = Load(page->fileName);
        FLAddInf* info = FLDpages_GetAddInfo(page);
        if (again) {
            FLDpages_Reimport(*page, info, Unexpected);
        } else {
            Place(page, 1, {}, {1, 40});
        }
        FLDpages_AdoptAllPartScreens(page);
        ASSERT_TRUE(FLAddInf_Save(page->fileName, info, true));
        page = Load(page->fileName);
        for (const int ink : {0, 1}) {
            const LDparts& part = *std::next(page->parts.begin(), 3 * ink + 1)->part;
            EXPECT_EQ(FLPartAddn_GetScreenRef(*FLPartAddn_Of(part), 0)->name, ink == 0 ? "Cyan" : "Magenta");
        }
    }
}

TEST(FLDpages, APartHasAScreenOfItsOwnAlsoForAComputedBlack) {
    MakeOrder();
    const Owned<LDpages> print = Load(PrintLayout());
    const std::string gradation = FLDirs_GetGradaDir() + "/own.grd";
    FLScreen own = *FLAddInf_GetScreenRef(FLDpages_GetAddInfo(print), 3);
    FLScreen_SetHalftoneScreen(own, SHlfScr_NewRasterSet({}, {.gradation = gradation}));
    FLPartAddn addon = FLPartAddn_Create(*print);
    FLPartAddn_SetScreen(addon, 3, own);
    LDparts& part = *print->parts.front().part;
    part.channelMap[3] = Smuxchan_key;
    part.addon = addon;
    ASSERT_TRUE(FLDIO_Save(print, true));
    EXPECT_TRUE(FLAddInf_GradationUsed(FLDpages_GetAddInfo(Load(PrintLayout())), gradation));
}

TEST(FLDpages, ASaveThatFailsChangesNoFile) {
    MakeOrder();
    const auto files = [] {
        std::map<std::string, std::string> contents;
        for (const auto& entry : fs::directory_iterator(FLDirs_PrintLayoutPath("AB12")))
            contents[entry.path()] = ReadFile(entry.path());
        return contents;
    };
    const auto before = files();
    const Owned<LDpages> print = Load(PrintLayout());
    print->parts.clear();
    std::swap(print->separations[0], print->separations[1]);
    for (const std::string& locked : {PrintLayout(), FLAddInf_FileName(PrintLayout())}) {
        fs::permissions(locked, fs::perms(0444));
        EXPECT_FALSE(FLDIO_Save(print, true));
        EXPECT_EQ(files(), before) << locked;
        fs::permissions(locked, fs::perms(0666));
    }
    EXPECT_TRUE(FLDIO_Save(print, true));
}

TEST(FLDpages, FitsATurnedSeparationFromItsLowerEdge) {
    MakeOrder();
    const Owned<LDpages> page = NewCylinder();
    page->backplane.height = 30;
    const FLGraSep separation = Place(page, 0, {.turn = 1}, {15, 7});
    int refusals = 0;
    for (const double allowed : {0.1, 0.5}) {
        FLAddInf_SetScaleValues(FLDpages_GetAddInfo(page), separation,
                                {1, 1, FLAutoYScale::ToCylinder, allowed});
        FLDpages_AdjustSizes(page, [&](std::string_view) { ++refusals; });
        ExpectBox(FrameOf(page, separation), {5, 7, 15, allowed < 0.5 ? 27.0 : 37.0});
    }
    EXPECT_EQ(refusals, 1);
}

TEST(FLDpages, FitsToThePlateByItsStretchWhateverIsCropped) {
    MakeOrder();
    ResizePrintLayout(62);
    for (const double crop : {0, 1}) {
        Owned<LDpages> page = NewCylinder(); // 60 cm around, and so 2 mm more are 1 in 300
        FLAddInf* info = FLDpages_GetAddInfo(page);
        FLAddInf_SetPlate(info, FLPlatesPlate{.stretchValue = 2});
        const FLGraSep separation = Place(page, 0, {}, {0, 0});
        FLAddInf_SetCropValues(info, separation, {20, 62, 0, 0, crop, crop});
        FLAddInf_SetScaleValues(info, separation, {1, 1, FLAutoYScale::ToPlate});
        FLDpages_AdjustSizes(page, Unexpected);
        EXPECT_NEAR(FLAddInf_GetScaleValues(info, separation).scaleY, 301.0 / 300, 1e-9);
        page = ThroughFiles(page);
        const double height = 62 * 301.0 / 300;
        ExpectBox(FrameOf(page, separation), {0, crop, 20, height - crop});

        info = FLDpages_GetAddInfo(page);
        FLAddInf_SetPlate(info, FLPlatesPlate{.stretchValue = 60});
        FLDpages_AdjustSizes(page, Unexpected); // the margins are cut off already, and keep their width
        ExpectBox(FrameOf(page, separation), {0, crop, 20, 62 * 1.1 - crop});
        FLDpages_Reimport(*page, info, Unexpected);
        ExpectBox(FrameOf(page, separation), {0, crop, 20, 62 * 1.1 - crop});
    }
}

TEST(FLDpages, AreasShareAPassWhereTheirScreensAllow) {
    ConfigureClass("mdc_laser");
    MakeOrder();
    const Owned<LDpages> page = NewCylinder();
    Place(page, 0, {}, {1, 1});
    const FLGraSep upper = Place(page, 1, {}, {3, 40});
    AddColour(*page, {2, 2, 3, 3});   // inside the lower one
    AddColour(*page, {50, 2, 51, 3}); // beside the cylinder
    std::vector<FLRasterArea> areas = AreasOf(*page);
    ASSERT_EQ(areas.size(), 1u);
    ExpectBox(SGeo2D_RectToBox(areas[0].rect), {1, 1, 23, 50});
    EXPECT_EQ(areas[0].subAreas.size(), 2u);
    EXPECT_TRUE(FLAddInf_IntersectingRasterAreas(FLDpages_GetAddInfo(page)));
    EXPECT_EQ(FLDpages_ExtractLDL(page, areas[0])->parts.size(), 7u);

    const FLGraSep between = Place(page, 2, {}, {2, 20});
    FLScreen_SetMasterScreenValues(*FLAddInf_GetSeparationScreenRef(FLDpages_GetAddInfo(page), between),
                                   {.frequency = 70});
    EXPECT_EQ(AreasOf(*page).size(), 3u);
    EXPECT_EQ(FLAddInf_GetSubAreaList(FLDpages_GetAddInfo(page), upper).size(), 1u);
    FLRasterArea single;
    EXPECT_FALSE(FLAddInf_GetSingleRasterArea(FLDpages_GetAddInfo(page), single));
    EXPECT_NEAR(FLDpages_EngravingWidth(page), 22, 1e-9);
}

TEST(FLDpages, APartThatJoinsAPassIsScreenedAtItsResolution) {
    MakeOrder();
    const SHlfScrDescriptor dots{.frequency = 48, .angle = 15};
    const SHlfScr fine = SHlfScr_NewRasterSet(
        {.resolution = {2000, 1000}, .outputResFactor = 2, .seamless = SHlfScrSeamless::AdjustResolution},
        dots);
    const SHlfScr coarse = SHlfScr_NewRasterSet(
        {.resolution = {1200, 1500}, .seamless = SHlfScrSeamless::AdjustResolution}, {.angle = 30});
    // The parts outside the separations begin with the screen of either.
    for (const auto& [upper, upperSet] : {std::pair(0u, &coarse), {1u, &coarse}, {0u, &fine}}) {
        const Owned<LDpages> page = NewCylinder();
        for (const auto& [channel, y, set] : {std::tuple(upper, 40.0, upperSet), {1 - upper, 1.0, &fine}}) {
            FLScreen screen;
            FLScreen_SetHalftoneScreen(screen, *set);
            FLAddInf_SetScreenById(FLDpages_GetAddInfo(page), Place(page, channel, {}, {10, y}), screen);
        }
        AddColour(*page, {1, 1, 2, 11});
        AddColour(*page, {4, 1, 5, 11}); // in the way of the other one
        std::size_t subAreas = 0;
        for (const FLRasterArea& area : AreasOf(*page)) {
            for (const FLSubArea& subArea : area.subAreas) {
                ++subAreas;
                FLScreenResolution image, output;
                ASSERT_TRUE(FLScreen_QueryResolution(subArea.screen, false, {1, 1}, image, output, 40, 60));
                EXPECT_NEAR(image.x, area.imageResolution.x, 1e-6);
                EXPECT_NEAR(image.y, area.imageResolution.y, 1e-6);
                EXPECT_NEAR(output.x, area.outputResolution.x, 1e-6);
                EXPECT_NEAR(output.y, area.outputResolution.y, 1e-6);
            }
        }
        EXPECT_EQ(subAreas, 4u);
    }
}

TEST(FLDpages, SeparationsInOnePassKeepTheirOwnTurns) {
    MakeOrder();
    const Owned<LDpages> page = NewCylinder();
    const FLGraSep byTurn[] = {Place(page, 0, {}, {1, 1}), Place(page, 1, {.turn = 1}, {12, 12}),
                               Place(page, 2, {.turn = 2}, {23, 50})};
    for (const FLGraSep& separation : byTurn) // at one resolution
        FLAddInf_SetScreenById(FLDpages_GetAddInfo(page), separation,
                               *FLAddInf_GetSeparationScreenRef(FLDpages_GetAddInfo(page), byTurn[0]));
    const std::vector<FLRasterArea> areas = AreasOf(*page);
    ASSERT_EQ(areas.size(), 1u);
    ASSERT_EQ(areas[0].subAreas.size(), 3u);
    for (const FLSubArea& subArea : areas[0].subAreas)
        EXPECT_EQ(subArea.separation, byTurn[subArea.rotation]);
}

TEST(FLDpages, ACropLeavesTheOutlineInItsFileWhole) {
    MakeOrder();
    const Owned<LDpages> print = Load(PrintLayout());
    LDparts& part = AddColour(*print, {1, 1, 9, 9});
    part.outlineFromFile = true;
    part.outlineName.set(fs::absolute("shapes.qof").string());
    ASSERT_TRUE(LDparts_SaveQOF(&part) && FLDIO_Save(print, true));
    const auto expectStored = [](const SGeo2DBox& box) {
        ExpectBox(LDparts_BBox(Load(PrintLayout())->parts.back().part, LDpartsShape::Geometry), box);
    };

    Owned<LDpages> page = NewCylinder();
    const FLGraSep separation = Place(page, 0, {}, {0, 0});
    FLAddInf_SetCropValues(FLDpages_GetAddInfo(page), separation, {20, 10, 5});
    ASSERT_TRUE(FLDIO_Save(page, true));
    page = Load(page->fileName);
    for (LDpagesNode& node : page->parts) EXPECT_TRUE(LDparts_SaveQOF(node.part));
    expectStored({1, 1, 9, 9});

    // One that is edited elsewhere is cropped here, and one that is edited here is as it was left.
    LDparts& placed = *std::prev(page->parts.end(), 2)->part;
    part.outline = SPath2D_QuadToPath(SGeo2D_BoxToQuad({0, 0, 0.75, 0.75}));
    part.outlineModified = true;
    LDpages_TransferOutlineChanges(*print, *page);
    for ([[maybe_unused]] const int time : {1, 2}) {
        FLDpages_ClipAllPartsAccordingly(page);
        ExpectBox(LDparts_BBox(&placed, LDpartsShape::Geometry), {5, 1, 7, 7});
        EXPECT_TRUE(LDparts_SaveQOF(&placed));
        expectStored({1, 1, 7, 7});
    }
    placed.outline = SPath2D_QuadToPath(SGeo2D_BoxToQuad({0, 0, 0.625, 0.5}));
    placed.outlineModified = true;
    for ([[maybe_unused]] const int time : {1, 2}) {
        EXPECT_TRUE(LDparts_SaveQOF(&placed));
        expectStored({1, 1, 6, 5});
        FLDpages_ClipAllPartsAccordingly(page);
    }
}

TEST(FLDpages, ChecksImagesAndFitsThoseOfHighResolution) {
    MakeOrder();
    const Owned<LDpages> page = Load(PrintLayout());
    std::string message;
    EXPECT_TRUE(FLDpages_AllPartsOkay(page, message));
    EXPECT_FALSE(FLDpages_AllPartsOkay(FLDpages_CreateHRpage(page), message));
    EXPECT_EQ(message, "The image label.tif can't be opened.");

    for (const std::string name : {"/a.qif", "/a.qtf", "/a.tif"}) {
        const std::string normal = FLDirs_PoolPath("AB12") + name,
                          fine = FLDirs_GravurePoolPath("AB12") + name;
        WriteOneup(fine, 40);
        EXPECT_FALSE(FLDpages_CorrectHRctResolution(normal));
        SImage_SetLineRes(100, 100);
        Owned<SImage> small =
            SImage_Create(normal, 200, 50, 1, SImageAccess::Write, SImageScanOrder::TopBottom, "");
        SImage_Close(small);
        const bool corrects = name != "/a.tif";
        EXPECT_EQ(FLDpages_CorrectHRctResolution(normal), corrects) << name;
        LDpartsImageSize size;
        ASSERT_TRUE(LDparts_GetResolution(fine, size));
        EXPECT_NEAR(size.xResolution, corrects ? 400 : 40, 1e-3) << name;
        EXPECT_NEAR(size.yResolution, corrects ? 800 : 40, 1e-3) << name;
    }
}

TEST(FLDpages, ShiftAndPassPositionGoThroughThePrintLayout) {
    ConfigureClass("mdc_laser");
    MakeOrder();
    const Owned<LDpages> page = NewCylinder();
    page->backplane.width = 20;
    page->backplane.height = 10;
    Place(page, 0, {.turn = 2}, {20, 10}); // upside down, over the whole cylinder
    FLAddInf* info = FLDpages_GetAddInfo(page);
    FLAddInf_SetPassPosition(info, 0, 4);
    FLAddInf_SetEngravingShift(info, 0, 3);
    FLDpages_Reexport(*page, info, Unexpected);

    const Owned<LDpages> other = NewCylinder("AB12_Z2");
    Place(other, 0, {}, {0, 0});
    EXPECT_NEAR(FLAddInf_Cylinder(FLDpages_GetAddInfo(other))->passPosition, 6, 1e-9);
    EXPECT_NEAR(FLAddInf_Cylinder(FLDpages_GetAddInfo(other))->engravingShift, 7, 1e-9);
    FLDpages_Reimport(*page, info, Unexpected);
    EXPECT_NEAR(FLAddInf_Cylinder(info)->passPosition, 4, 1e-9);
    EXPECT_NEAR(FLAddInf_Cylinder(info)->engravingShift, 3, 1e-9);
}

TEST(FLDpages, PositionsStayOnTheirLineOfAScaledSeparation) {
    ConfigureClass("mdc_laser");
    MakeOrder();
    ResizePrintLayout(50);
    const struct {
        FLDpagesRotation rotation;
        SGeo2DPoint at;
        FLScaleValues scale;
        double passPosition, engravingShift; // on the cylinder; 10 and 30 in the print layout
        bool coversIt = true;
    } cases[] = {{{.turn = 2}, {20, 50}, {1, 1.2}, 48, 24},
                 {{.mirrorY = true}, {0, 50}, {1, 1.2}, 48, 24},
                 {{}, {0, 0}, {1, 1.2}, 12, 36},
                 {{.turn = 2}, {20, 50}, {1, 1, FLAutoYScale::ToCylinder, 0.3}, 48, 24},
                 {{}, {0, 4}, {1, 1.1}, 15.4, 37.4, false},
                 {{.turn = 1}, {50, 0}, {1, 1.2}, FLAddInf_notSet, FLAddInf_notSet, false}};
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        SetPrintPositions(10, 30);
        Owned<LDpages> page = NewCylinder();
        page->backplane.width = 20;
        const FLGraSep separation = Place(page, 0, c.rotation, c.at, c.scale);
        ExpectPositions(page, c.passPosition, c.engravingShift);
        page = ThroughFiles(page);
        ExpectPositions(page, c.passPosition, c.engravingShift);

        FLAddInf* info = FLDpages_GetAddInfo(page);
        for (const bool sizeKnown : {true, false}) {
            if (!sizeKnown) {
                FLAddInf_SetCropValues(info, separation, {});
                FLAddInf_SetScaleValues(info, separation, {});
            }
            SetPrintPositions(1, 2);
            FLDpages_Reexport(*page, info, Unexpected);
            ExpectPositions(Load(PrintLayout()), c.coversIt ? 10 : FLAddInf_notSet,
                            c.coversIt ? 30 : FLAddInf_notSet);
        }
    }
}

TEST(FLDpages, FittingMovesThePositionsAsAReimportDoes) {
    ConfigureClass("mdc_laser");
    MakeOrder();
    ResizePrintLayout(60);
    SetPrintPositions(50, 20);
    const FLScaleValues toCylinder{1, 1, FLAutoYScale::ToCylinder, 0.1};
    for (const bool fitted : {true, false}) {
        const Owned<LDpages> page = NewCylinder();
        FLAddInf* info = FLDpages_GetAddInfo(page);
        Place(page, 1, {}, {20, 0}, toCylinder);
        Place(page, 0, {}, {0, 0}, fitted ? toCylinder : FLScaleValues{});
        page->backplane.height = 66;
        FLDpages_AdjustSizes(page, Unexpected);
        ExpectPositions(page, fitted ? 55 : 50, fitted ? 22 : 20);
        FLDpages_Reimport(*page, info, Unexpected);
        ExpectPositions(page, fitted ? 55 : 50, fitted ? 22 : 20);
    }

    const Owned<LDpages> page = NewCylinder(), oneup = Load(PrintLayout());
    oneup->fileName = Oneup(); // has no print layout
    bool changed = false;
    FLDpages_InsertPrnLayoutSep(page, oneup, 0, STrans2D_identityMat, changed, toCylinder);
    page->backplane.height = 66;
    FLDpages_AdjustSizes(page, Unexpected);
    ExpectPositions(page, 55, 22);
}

TEST(FLDpages, ANewCropMovesNothing) {
    ConfigureClass("mdc_laser");
    MakeOrder();
    ResizePrintLayout(62);
    SetPrintPositions(51, 21);
    const Owned<LDpages> page = NewCylinder();
    page->backplane.width = 20;
    FLAddInf* info = FLDpages_GetAddInfo(page);
    const FLGraSep separation = Place(page, 0, {}, {0, -1});
    FLAddInf_SetCropValues(info, separation, {20, 62, 0, 0, 1, 1});
    FLDpages_Reexport(*page, info, Unexpected);
    ExpectPositions(Load(PrintLayout()), 51, 21);

    FLAddInf_SetCropValues(info, separation, {20, 62, 2, 3, 5, 4});
    FLDpages_Reimport(*page, info, Unexpected);
    ExpectBox(FrameOf(page, separation), {2, 3, 17, 56});
    ExpectPositions(page, 50, 20);
}

TEST(FLDpages, NoPageIsMadeOfAOneupWhoseColoursCanNotBeRead) {
    MakeOrder();
    WriteFile(SColSepa_MakeQKSname(Oneup()), "#QKS 9\n");
    EXPECT_FALSE(FLDpages_CreateFromOneup(Oneup(), FLRotation::None));
}

TEST(FLDpages, TurnsAPageAndThenMirrorsIt) {
    const struct {
        FLRotation rotation;
        bool mirrorX, mirrorY;
        SGeo2DBox box;
    } cases[] = {{FLRotation::None, true, false, {37, 2, 39, 7}},
                 {FLRotation::Clockwise, false, false, {2, 37, 7, 39}},
                 {FLRotation::Clockwise, true, false, {53, 37, 58, 39}},
                 {FLRotation::Counterclockwise, false, true, {53, 37, 58, 39}}};
    for (const auto& c : cases) {
        const Owned<LDpages> page = NewCylinder();
        const LDparts& part = AddColour(*page, {1, 2, 3, 7});
        FLDpages_RotateLDL(*page, c.rotation, c.mirrorX, c.mirrorY);
        ExpectBox(LDparts_BBox(&part, LDpartsShape::Geometry), c.box);
    }
}

TEST(FLDpages, AScreenedOneupKeepsItsResolutionWhenItIsTurned) {
    ASSERT_TRUE(FLDirs_MkOrderDirs("AB12"));
    SImage_SetLineRes(200, 100);
    Owned<SImage> image =
        SImage_Create(Oneup(), 1000, 300, 1, SImageAccess::Write, SImageScanOrder::TopBottom, "");
    SImage_Close(image);
    for (const auto rotation : {FLRotation::None, FLRotation::Clockwise, FLRotation::Counterclockwise}) {
        const Owned<LDpages> page = FLDpages_CreateFromOneup(Oneup(), rotation);
        const FLAddInf info = FLAddInf_CreatePrintlayoutFromOneup(
            *page, FLPrintingMethod::Gravure, FLOneupVersion::HighResolution, Oneup(), 1, 2);
        SHlfScrSetDescriptor set;
        ASSERT_TRUE(FLScreen_GetHalftoneSetValues(*FLAddInf_GetScreenRef(&info, 0), set));
        EXPECT_NEAR(set.resolution.x, page->backplane.yResolution / 2, 1e-6);
        EXPECT_NEAR(set.resolution.y, page->backplane.xResolution, 1e-6);
    }
}

TEST(FLDpages, SelectsSeparationsWhole) {
    MakeOrder();
    const Owned<LDpages> page = NewCylinder();
    Place(page, 0, {}, {1, 1});
    const FLGraSep second = Place(page, 1, {}, {1, 20});
    AddColour(*page, {30, 1, 31, 2});
    const LDparts* frame = nullptr;
    const auto select = [&](int index) {
        std::next(page->parts.begin(), index)->selected = true;
        FLDpages_UpdateSelected(page);
        std::string marks;
        for (const LDpagesNode& node : page->parts) marks += node.selected ? 'x' : '.';
        return marks;
    };
    LDpages_Unselect(*page);
    EXPECT_EQ(select(4), "...xxx.");
    EXPECT_EQ(FLDpages_SelectedGravureSep(page), second);
    EXPECT_TRUE(FLDpages_OnePrintlayoutSepSelected(page, frame) && FLGraSep_CreateFromPart(frame) == second);
    EXPECT_EQ(select(6), "...xxxx");
    EXPECT_FALSE(FLDpages_OnePrintlayoutSepSelected(page, frame));
    EXPECT_EQ(select(2), "xxxxxxx");
    EXPECT_FALSE(FLDpages_SelectedGravureSep(page));
}

TEST(FLDpages, APrintLayoutKeepsItsValuesAndNamesAMissingGradation) {
    MakeOrder();
    Owned<LDpages> page = Load(PrintLayout());
    std::string missing;
    bool isGradation = false;
    double resolution = 0;
    EXPECT_TRUE(FLDpages_AllScreensOkay(page, missing, isGradation, resolution));
    EXPECT_GT(resolution, 100);

    const FLGraInfRepeatValues repeat{"label.tif", 2, 3, 0.5, 1.5, 1, 2,     3,    4,
                                      5,           6, 7, 8,   1,   2, false, true, true};
    SOutline2Parameter outline;
    outline.subOutlines[1].width = 0.25;
    outline.subOutlineCount = 2;
    FLAddInf_SetRepeatValues(FLDpages_GetAddInfo(page), repeat);
    FLAddInf_SetOutline(FLDpages_GetAddInfo(page), 1, outline);
    FLAddInf_GetScreenRef(FLDpages_GetAddInfo(page), 2)->halftone.ranges.at(0).descriptor.gradation =
        "/gone.grd";
    ASSERT_TRUE(FLDIO_Save(page, true));

    page = Load(PrintLayout());
    FLGraInfRepeatValues loaded;
    EXPECT_TRUE(FLAddInf_GetRepeatValues(FLDpages_GetAddInfo(page), loaded));
    EXPECT_EQ(loaded, repeat);
    EXPECT_EQ(FLAddInf_GetOutline(FLDpages_GetAddInfo(page), 1), outline);
    EXPECT_FALSE(FLDpages_AllScreensOkay(page, missing, isGradation, resolution));
    EXPECT_TRUE(isGradation && missing == "/gone.grd") << missing;
}
