#include "JobFile.h"

#include "base/files/DirAcces.h"
#include "colour/SImgGrad.h"
#include "containers/text/SDataIOFields.h"
#include "server/ruz/FLNTFHandle.h"

#include <csignal>
#include <functional>
#include <sys/resource.h>

namespace fs = std::filesystem;

namespace {

FLNTFAreaParams area(FLEngraveKind kind, double positionX = 0, double width = 0) {
    FLNTFAreaParams params;
    params.positionX = positionX;
    params.width = width;
    params.engraveKindSet.add(kind);
    return params;
}

void changeParams(FLNTFHandle* ruz, const std::function<void(FLNTFParams&)>& change) {
    FLNTFParams params;
    FLNTF_GetParams(ruz, params);
    change(params);
    FLNTF_SetParams(ruz, params);
}

void changeNothing(FLNTFHandle* ruz) {
    changeParams(ruz, [](FLNTFParams&) {});
}

// As an editor does that changes nothing.
void saveAgain(const std::string& name) {
    auto ruz = FLNTF_Open(name, FLNTFAccess::Change);
    ASSERT_TRUE(ruz);
    changeNothing(ruz);
    std::string message;
    EXPECT_TRUE(FLNTF_Save(ruz, message)) << message;
}

std::string shown(const std::string& file) {
    EXPECT_TRUE(job::tool("show " + file + " > shown"));
    return job::load("shown");
}

std::string orderOf(const FLNTFHandle* ruz) {
    std::string order;
    for (std::int32_t i = 1; i <= FLNTF_AreaCount(ruz); ++i) {
        FLNTFAreaParams params;
        FLNTF_GetAreaParams(ruz, i, params);
        order += std::to_string(FLNTF_GetArea(ruz, i).qgfNumber);
        if (params.interruptMode == FLInterruptMode::AfterArea) order += '!';
    }
    return order;
}

FLNTFLut lutOf(const FLNTFLutParams& params) {
    FLNTFLutEntry entry;
    std::string message;
    EXPECT_TRUE(FLNTF_FillLutEntry(params, entry, message)) << message;
    return entry.Lut;
}

std::string dumped(const std::string& name, bool brief) {
    std::string text;
    FLNTF_Dump(
        name, brief,
        [](std::string_view line, void* all) { (*static_cast<std::string*>(all) += line) += '\n'; }, &text);
    return text;
}

} // namespace

TEST(RuzJob, ExpandsLayersAsOthersDo) {
    fs::create_directory("layers");
    ASSERT_TRUE(job::tool("layers layers"));
    for (const std::string name : {"plain", "back", "extra", "both", "some", "one"}) {
        SCOPED_TRACE(name);
        const std::string file = "layers/" + name;
        for (int time = 0; time < 2; ++time) {
            saveAgain(file);
            EXPECT_EQ(shown(file + ".ruz"), shown(file + ".expanded"));
        }
    }
}

TEST(RuzJob, IsBuiltFileByFile) {
    auto ruz = FLNTF_Create("new.abc", 50000);
    ASSERT_TRUE(ruz);
    FLNTFParams params;
    FLNTF_GetParams(ruz, params);
    EXPECT_EQ(params.Description, "testhost:new.ruz");
    EXPECT_EQ(params.RotationSpeed, 600);

    std::string name;
    FLNTF_AddQGFAndTracks(ruz, 100, name, area(FLEngraveKind::Kind2D, 10000, 50000));
    EXPECT_EQ(name, "new_1.qgf");
    FLNTF_GetTmpQGFFilename(ruz, 3, name);
    EXPECT_EQ(name, "new_3_tmp.qgf");
    EXPECT_EQ(FLNTF_EngravingWidth(ruz), 6.0);
    {
        const ErrorLevel level;
        FLNTF_AddArea(ruz, 2, {});
        EXPECT_EQ(FLNTF_error, ntfNoSuchQgf);
    }
    EXPECT_EQ(FLNTF_AreaCount(ruz), 1);
    EXPECT_EQ(FLNTF_Version(ruz), 1);
    EXPECT_FALSE(FLNTF_HasAreaDirectory(ruz));
    FLNTF_Close(ruz);
    EXPECT_EQ(job::load("new.ruz").size(), FLNTF_headerSize);
    EXPECT_EQ(fs::status("new.ruz").permissions(), fs::perms{0666});

    ruz = FLNTF_Create("two.qbj", 50000);
    FLNTF_AddQGFAndTracks(ruz, 100, name, area(FLEngraveKind::Kind2D, 0, 20000));
    FLNTF_SetCurrentJobId(ruz, 7);
    FLNTF_AddArea(ruz, 1, area(FLEngraveKind::Kind2D, 50000));
    FLNTF_AddArea(ruz, 1, area(FLEngraveKind::Kind2D, 90000));
    FLNTFAreaOptions options;
    options.interruptMode = FLInterruptMode::BeforeArea;
    options.cleanExhauster = true;
    FLNTF_SetAreaOptions(ruz, 7, options);
    FLNTF_CorrectCurrentAreaWidth(ruz, 40, 1.5);
    EXPECT_EQ(FLNTF_TracksToEngrave(ruz, 0), 240);
    EXPECT_EQ(FLNTF_QGFRepeat(ruz, 1, false), 3);
    EXPECT_EQ(FLNTF_FindLastJobArea(ruz, 1), 1);
    EXPECT_EQ(FLNTF_FindLastJobArea(ruz, 2), 3);
    EXPECT_EQ(FLNTF_GetJobIdAreaRange(ruz, 7), (FLNTFRange{2, 3}));
    EXPECT_EQ(FLNTF_GetLayerAreaRange(ruz, 5), (FLNTFRange{3, 0}));
    FLNTF_Close(ruz);
    ruz = FLNTF_Open("two.abj", FLNTFAccess::Read);
    ASSERT_TRUE(ruz && ruz->batch);
    EXPECT_EQ(FLNTF_Version(ruz), 4);
    FLNTFAreaParams second, third;
    FLNTF_GetAreaParams(ruz, 2, second);
    FLNTF_GetAreaParams(ruz, 3, third);
    EXPECT_EQ(second.interruptMode, FLInterruptMode::BeforeArea);
    EXPECT_FALSE(second.cleanExhauster);
    EXPECT_TRUE(third.cleanExhauster);
    EXPECT_EQ(second.width, 20000);
    EXPECT_EQ(third.width, 15000);

    // Nothing changes a job that was opened for reading.
    FLNTF_AddArea(ruz, 1, {});
    FLNTF_SetAllAreaOptions(ruz, options);
    FLNTF_ResetQGFsAndAreas(ruz);
    changeNothing(ruz);
    EXPECT_EQ(FLNTF_AreaCount(ruz), 3);
    EXPECT_FALSE(ruz->modified);
}

TEST(RuzJob, LayersOfScreensAndBatches) {
    auto ruz = FLNTF_Create("screens", 50000);
    std::string name, message;
    for (const std::int32_t layers : {2, 2, 3}) {
        FLNTFAreaParams params = area(FLEngraveKind::LayeredScreen);
        params.LayeredScreenLayers = layers;
        FLNTF_AddQGFAndTracks(ruz, 10, name, params);
    }
    EXPECT_EQ(FLNTF_TracksToEngrave(ruz, -1), 70);
    for (int time = 0; time < 2; ++time) {
        changeNothing(ruz);
        ASSERT_TRUE(FLNTF_Save(ruz, message)) << message;
        std::string order;
        for (std::int32_t i = 1; i <= FLNTF_AreaCount(ruz); ++i) {
            const FLNTFAreaInfo info = FLNTF_GetArea(ruz, i);
            order += std::to_string(info.qgfNumber) + "/" + std::to_string(info.layerNumber) + ":" +
                     std::to_string(info.lutEntry) + " ";
        }
        EXPECT_EQ(order, "1/1:1 2/1:1 1/2:2 2/2:2 3/1:1 3/2:2 3/3:3 ");
    }
    EXPECT_EQ(FLNTF_TracksToEngrave(ruz, -1), 70);
    FLNTFLut lut;
    ASSERT_TRUE(FLNTF_GetLutEntry(ruz, 3, lut));
    for (std::size_t i = 0; i < 256; ++i) EXPECT_EQ(lut[i], i > 252 ? 255 : 0);

    // Layers are engraved backwards in turn, and still belong to the job that follows them on the cylinder.
    ruz = FLNTF_Create("batch.qbj", 50000);
    FLNTFAreaOptions options;
    options.Layers.layerCount = 3;
    options.Layers.firstLayer = 2;
    options.Layers.alternateDirection = true;
    for (std::int32_t i = 0; i < 4; ++i) {
        FLNTF_SetCurrentJobId(ruz, i / 2);
        FLNTF_AddQGFAndTracks(ruz, 10, name, area(FLEngraveKind::Kind2D));
    }
    FLNTF_SetAllAreaOptions(ruz, options);
    for (int time = 0; time < 2; ++time) {
        changeNothing(ruz);
        ASSERT_TRUE(FLNTF_Save(ruz, message)) << message;
        std::string order;
        for (std::int32_t i = 1; i <= FLNTF_AreaCount(ruz); ++i)
            order += std::to_string(FLNTF_GetArea(ruz, i).qgfNumber);
        EXPECT_EQ(order, "21124334");
    }
}

TEST(RuzJob, SavingLayersAgainChangesNothing) {
    constexpr struct {
        std::int32_t count, first, last, interruptAfter;
        bool alternate;
        const char* order; // of the files; "!" is an interrupt behind the area
    } cases[] = {{5, 2, 5, 2, false, "12!1212!12"},
                 {5, 2, 5, 2, true, "21!1221!12"},
                 {3, 2, 2, 0, true, "21"},
                 {2, 1, 2, 1, true, "12!21!"}};
    for (const auto& [count, first, last, interruptAfter, alternate, expected] : cases) {
        for (const char* file : {"plain", "batch.qbj"}) {
            SCOPED_TRACE(std::string(file) + " " + expected);
            auto ruz = FLNTF_Create(file, 50000);
            std::string name, message;
            for (int i = 0; i < 2; ++i) FLNTF_AddQGFAndTracks(ruz, 10, name, area(FLEngraveKind::Kind2D));
            FLNTFParams params;
            FLNTF_GetParams(ruz, params);
            params.layer.layerCount = count;
            params.layer.firstLayer = first;
            params.layer.lastLayer = last;
            params.layer.interruptAfter = interruptAfter;
            params.layer.alternateDirection = alternate;
            FLNTF_SetParams(ruz, params);
            FLNTFAreaOptions options;
            options.Layers = params.layer;
            FLNTF_SetAllAreaOptions(ruz, options);
            for (int time = 0; time < 3; ++time) {
                changeNothing(ruz);
                ASSERT_TRUE(FLNTF_Save(ruz, message)) << message;
                // The file of a batch keeps only the number of each area's layers.
                if (!ruz->batch) ruz = FLNTF_Open(file, FLNTFAccess::Change);
                EXPECT_EQ(orderOf(ruz), expected);
            }
        }
    }
}

TEST(RuzJob, KeepsWhatNobodyChanges) {
    const auto gradation = [](const char* name, const char* end) {
        std::ofstream(name) << "57313203\n2\n0\n\nGRADATION\n\n0 100 0 100\n2\n0 0 X\n1 " << end << " X\n";
    };
    const auto directories = [](const std::string& file) { return job::load(file).substr(FLNTF_headerSize); };
    gradation("job.grd", "0.5");
    gradation("own.grd", "0.7");
    for (const std::string kind : {".ruz", ".qbj"}) {
        auto ruz = FLNTF_Create("kept" + kind, 50000);
        FLNTFParams params;
        FLNTF_GetParams(ruz, params);
        params.LaserGradation = "job.grd";
        params.layer.layerCount = 5;
        params.layer.firstLayer = 2;
        params.layer.lastLayer = 4;
        params.layer.extraPassInterval = 2;
        params.layer.focusAdjust = 10;
        params.layer.alternateDirection = true;
        FLNTFAreaOptions options;
        options.Layers = params.layer;
        if (kind == ".qbj") params.layer = {};
        FLNTF_SetParams(ruz, params);
        for (std::int32_t i = 0; i < 3; ++i) {
            FLNTFAreaParams area = ::area(FLEngraveKind::Kind3D, 1000.0 * i, 500);
            if (i == 1) area.Gradation = "own.grd";
            std::string name;
            FLNTF_SetCurrentJobId(ruz, i / 2);
            FLNTF_AddQGFAndTracks(ruz, 10, name, area);
        }
        FLNTF_SetAllAreaOptions(ruz, options);
        FLNTF_Close(ruz);
        const std::string saved = directories("kept.ruz");
        for (const std::string& name : {"kept" + kind, std::string("kept.ruz")}) {
            SCOPED_TRACE(kind + " as " + name);
            saveAgain(name);
            EXPECT_TRUE(directories("kept.ruz") == saved);
        }
        gradation("job.grd", kind == ".ruz" ? "0.3" : "0.4"); // the tables follow it
        saveAgain("kept.ruz");
        EXPECT_FALSE(directories("kept.ruz") == saved);
    }

    // Others write areas also where the job could do without, and leave out its layers.
    std::string name;
    auto ruz = FLNTF_Create("needless", 50000);
    FLNTFAreaParams deep = area(FLEngraveKind::Kind2D, 4000);
    deep.focusOffset = 5;
    FLNTF_AddQGFAndTracks(ruz, 10, name, deep);
    ruz->params.layer.layerCount = 1;
    FLNTF_AreaAt(*ruz, 1)->asStored = true;
    FLNTF_Close(ruz);
    const std::string saved = directories("needless.ruz");
    saveAgain("needless");
    EXPECT_FALSE(saved.empty());
    EXPECT_TRUE(directories("needless.ruz") == saved);
    ruz = FLNTF_Open("needless", FLNTFAccess::Change);
    FLNTFParams params;
    FLNTF_GetParams(ruz, params);
    params.MirrorX = true; // reaches them all
    FLNTF_SetParams(ruz, params);
    FLNTF_Close(ruz);
    EXPECT_EQ(directories("needless.ruz"), "");

    ruz = FLNTF_Create("joined", 50000);
    FLNTF_AddQGF(ruz, name, deep);
    FLNTF_AreaAt(*ruz, 1)->asStored = true;
    FLNTF_Close(ruz);
    ruz = FLNTF_Open("joined", FLNTFAccess::Change);
    FLNTF_AddQGF(ruz, name, area(FLEngraveKind::Kind2D));
    FLNTF_Close(ruz);
    FLNTFAreaParams first;
    FLNTF_GetAreaParams(FLNTF_Open("joined", FLNTFAccess::Read), 1, first);
    EXPECT_TRUE(FLNTF_EqualAreaParams(first, deep));
}

TEST(RuzJob, OldLayersOfAMirroredJobStayWhereTheyAre) {
    for (const std::int32_t layers : {1, 2}) {
        SCOPED_TRACE(layers);
        std::string name;
        auto ruz = FLNTF_Create("old", 50000);
        FLNTFParams params;
        FLNTF_GetParams(ruz, params);
        params.MirrorX = true;
        params.layer.layerCount = 2;
        params.layer.lastLayer = layers;
        FLNTF_SetParams(ruz, params);
        FLNTF_AddQGF(ruz, name, area(FLEngraveKind::Kind2D));
        FLNTF_Close(ruz);
        ruz = FLNTF_Open("old", FLNTFAccess::Change);
        for (std::int32_t i = 1; i <= layers; ++i) FLNTF_AreaAt(*ruz, i)->params.mirrorX = false;
        changeNothing(ruz);
        FLNTF_Close(ruz);
        ruz = FLNTF_Open("old", FLNTFAccess::Change);
        FLNTF_GetParams(ruz, params);
        params.NotInverse = !params.NotInverse;
        FLNTF_SetParams(ruz, params);
        FLNTF_Close(ruz);
        ruz = FLNTF_Open("old", FLNTFAccess::Read);
        EXPECT_EQ(FLNTF_AreaCount(ruz), layers);
        for (std::int32_t i = 1; i <= layers; ++i) EXPECT_FALSE(FLNTF_AreaAt(*ruz, i)->params.mirrorX);
    }
}

TEST(RuzJob, IsStraightAgainWithoutItsLayerAndMirroring) {
    for (const bool together : {true, false}) {
        std::string name;
        auto ruz = FLNTF_Create("turned", 50000);
        FLNTFParams params;
        FLNTF_GetParams(ruz, params);
        params.MirrorX = true;
        params.layer.layerCount = 1;
        FLNTF_SetParams(ruz, params);
        FLNTF_AddQGF(ruz, name, area(FLEngraveKind::Kind3D));
        FLNTF_Close(ruz);
        ruz = FLNTF_Open("turned", FLNTFAccess::Change);
        FLNTF_GetParams(ruz, params);
        params.layer.layerCount = 0;
        if (!together) FLNTF_SetParams(ruz, params);
        params.MirrorX = false;
        FLNTF_SetParams(ruz, params);
        FLNTF_Close(ruz);
        EXPECT_EQ(FLNTF_EngravingDirection(FLNTF_Open("turned", FLNTFAccess::Read)),
                  FLEngravingDirection::Straight);
    }
}

TEST(RuzJob, JobsOfABatchKeepTheirLayersWhenAnotherChanges) {
    FLNTFAreaOptions options;
    options.Layers.layerCount = 5;
    options.Layers.firstLayer = 2;
    options.Layers.lastLayer = 4;
    options.Layers.extraPassInterval = 2;
    options.Layers.focusAdjust = 10;
    std::string name;
    const auto addJob = [&](FLNTFHandle* ruz, std::int32_t jobId) {
        FLNTF_SetCurrentJobId(ruz, jobId);
        FLNTF_AddQGFAndTracks(ruz, 10, name, area(FLEngraveKind::Kind2D));
        FLNTF_SetCurrentAreaWidth(ruz, 2);
        FLNTF_SetAreaOptions(ruz, jobId, options);
    };
    auto ruz = FLNTF_Create("whole.qbj", 50000);
    for (const std::int32_t jobId : {1, 2, 3}) addJob(ruz, jobId);
    FLNTF_Close(ruz);

    ruz = FLNTF_Create("grown.qbj", 50000);
    for (const std::int32_t jobId : {1, 2}) addJob(ruz, jobId);
    FLNTF_Close(ruz);
    ruz = FLNTF_Open("grown.qbj", FLNTFAccess::Change);
    addJob(ruz, 3);
    FLNTF_Close(ruz);
    ruz = FLNTF_Open("grown.qbj", FLNTFAccess::Change);
    FLNTF_SetAreaOptions(ruz, 2, options);
    FLNTF_Close(ruz);
    const std::string whole = job::load("whole.ruz"), grown = job::load("grown.ruz");
    EXPECT_TRUE(grown.substr(FLNTF_headerSize) == whole.substr(FLNTF_headerSize));
    EXPECT_EQ(grown.substr(349, 4), whole.substr(349, 4)); // the tracks of all passes
}

// The file of a batch tells how many layers its jobs have, but not which of them are engraved.
TEST(RuzJob, AnotherAreaOfABatchIsEngravedInTheSamePasses) {
    constexpr struct {
        std::int32_t first, last, extraPassInterval, interruptAfter;
        bool alternate;
    } cases[] = {{3, 3, 0, 0, false}, {2, 2, 0, 0, true}, {1, 1, 1, 0, true},
                 {2, 3, 0, 0, true},  {2, 3, 0, 1, true}, {1, 4, 2, 2, false}};
    for (const auto& [kind, added] : {std::pair(FLEngraveKind::Kind2D, FLEngraveKind::Kind2D),
                                      std::pair(FLEngraveKind::Kind3D, FLEngraveKind::Kind3D),
                                      std::pair(FLEngraveKind::Kind2D, FLEngraveKind::Kind3D)}) {
        for (const auto& [first, last, extraPassInterval, interruptAfter, alternate] : cases) {
            SCOPED_TRACE(std::to_string(first) + " to " + std::to_string(last));
            FLNTFAreaOptions options;
            options.Layers.layerCount = 4;
            options.Layers.firstLayer = first;
            options.Layers.lastLayer = last;
            options.Layers.extraPassInterval = extraPassInterval;
            options.Layers.extraPassBrushMode = FLBrushMode::Both;
            options.Layers.interruptAfter = interruptAfter;
            options.Layers.alternateDirection = alternate;
            options.Layers.focusAdjust = 10;
            options.Layers.cleanExhauster = true;
            options.Layers.layers[2].brushMode = FLBrushMode::Return;
            const auto add = [&](FLNTFHandle* ruz, std::int32_t jobId, FLEngraveKind kind) {
                std::string name;
                FLNTF_SetCurrentJobId(ruz, jobId);
                FLNTF_AddQGFAndTracks(ruz, 10, name, area(kind));
                FLNTF_SetCurrentAreaWidth(ruz, 2);
            };
            for (const std::string job : {"whole", "grown"}) {
                auto ruz = FLNTF_Create(job + ".qbj", 50000);
                for (const std::int32_t jobId : {1, 1, 2, 2}) add(ruz, jobId, kind);
                if (job == "whole") add(ruz, 2, added);
                for (const std::int32_t jobId : {1, 2}) FLNTF_SetAreaOptions(ruz, jobId, options);
                FLNTF_Close(ruz);
            }
            auto ruz = FLNTF_Open("grown.qbj", FLNTFAccess::Change);
            add(ruz, 2, added);
            FLNTF_Close(ruz);
            const std::string whole = job::load("whole.ruz"), grown = job::load("grown.ruz");
            EXPECT_TRUE(grown.substr(FLNTF_headerSize) == whole.substr(FLNTF_headerSize));
            EXPECT_EQ(grown.substr(349, 4), whole.substr(349, 4)); // the tracks of all passes
        }
    }
}

// Such an area used to be stored without layers.
TEST(RuzJob, AnAreaThatWasAddedToABatchBeforeIsStillEngravedOnceInEachLayer) {
    std::string name;
    FLNTFAreaOptions options;
    options.Layers.layerCount = 3;
    auto ruz = FLNTF_Create("added.qbj", 50000);
    for (int i = 0; i < 2; ++i) FLNTF_AddQGF(ruz, name, area(FLEngraveKind::Kind2D));
    FLNTF_SetAreaOptions(ruz, 0, options);
    FLNTF_Close(ruz);
    std::string bytes = job::load("added.ruz");
    const std::size_t entry = (bytes.size() - FLNTF_headerSize) / 6;
    for (const std::size_t copy : {1, 3, 5}) bytes.replace(FLNTF_headerSize + copy * entry + 88, 4, 4, '\0');
    job::save("added.ruz", bytes);
    ruz = FLNTF_Open("added.qbj", FLNTFAccess::Change);
    FLNTF_AddQGF(ruz, name, area(FLEngraveKind::Kind2D));
    FLNTF_Close(ruz);
    EXPECT_EQ(orderOf(FLNTF_Open("added", FLNTFAccess::Read)), "123123123");
}

// Whether a job is changed before its first save or opened for it later, the same is engraved.
TEST(RuzJob, IsTheSameWhenItIsOpenedForItsChanges) {
    using Step = std::function<void(FLNTFHandle*)>;
    const auto params = [](std::function<void(FLNTFParams&)> change) -> Step {
        return [=](FLNTFHandle* ruz) { changeParams(ruz, change); };
    };
    const auto add = [](FLEngraveKind kind, std::int32_t screenLayers = 0) -> Step {
        return [=](FLNTFHandle* ruz) {
            std::string name;
            FLNTFAreaParams area = ::area(kind, 1000.0 * FLNTF_AreaCount(ruz), 500);
            area.LayeredScreenLayers = screenLayers;
            FLNTF_AddQGFAndTracks(ruz, 10, name, area);
        };
    };
    const auto layers = [](std::int32_t count) -> Step {
        return [=](FLNTFHandle* ruz) {
            FLNTFAreaOptions options;
            options.Layers.layerCount = count;
            FLNTF_SetAreaOptions(ruz, 0, options);
        };
    };
    const Step twoHeads = params([](FLNTFParams& job) { job.ShiftedTrackRepeatMode = 3; });
    const Step fourBeams = params([](FLNTFParams& job) { job.MultiChannel = 4; });
    const Step faster = params([](FLNTFParams& job) { job.RotationSpeed = 700; });
    const Step deeper = params([](FLNTFParams& job) { job.layer.focusAdjust += 5; });
    const Step someLayers = params([](FLNTFParams& job) {
        job.layer.layerCount = 7;
        job.layer.firstLayer = 2;
        job.layer.lastLayer = 5;
        job.layer.extraPassInterval = 2;
    });
    const Step extraPasses = params([](FLNTFParams& job) {
        job.layer.extraPassInterval = 1;
        job.layer.alternateDirection = true;
    });
    const Step brushedPasses = params([](FLNTFParams& job) {
        job.layer.extraPassInterval = 3;
        job.layer.extraPassBrushMode = FLBrushMode::Both;
    });
    const Step fourLayers = params([](FLNTFParams& job) { job.layer.layerCount = 4; });
    const Step passAndExtraPass = params([](FLNTFParams& job) {
        job.layer.layerCount = job.layer.extraPassInterval = 1;
        job.layer.extraPassFocusOffset = 7;
    });
    const Step interrupted = [](FLNTFHandle* ruz) {
        FLNTFAreaOptions options;
        options.interruptMode = FLInterruptMode::AfterArea;
        FLNTF_SetAreaOptions(ruz, 0, options);
    };
    const Step wider = [](FLNTFHandle* ruz) { FLNTF_SetCurrentAreaWidth(ruz, 0.09); };
    const Step flat = add(FLEngraveKind::Kind2D), grey = add(FLEngraveKind::Kind3D);
    const Step screen1 = add(FLEngraveKind::LayeredScreen, 1), screen2 = add(FLEngraveKind::LayeredScreen, 2);

    const struct {
        const char* what;
        const char* file;
        std::vector<Step> made, changed;
    } cases[] = {
        {"its layers are numbered for two heads", "job", {flat, flat, someLayers}, {twoHeads}},
        {"and for more beams", "job", {grey, someLayers}, {fourBeams}},
        {"also in a batch", "job.qbj", {flat, flat, fourLayers, layers(4)}, {twoHeads}},
        {"its extra pass is as wide", "job", {flat, flat, passAndExtraPass, interrupted}, {wider}},
        {"a batch without layers has whole tables", "job.qbj", {grey, grey, layers(4)}, {layers(0)}},
        {"no area without layers is skipped", "job.qbj", {fourLayers, flat, flat}, {twoHeads, flat}},
        {"only extra passes are brushed", "job", {screen2, brushedPasses}, {faster}},
        {"it has no more extra passes", "job", {screen1, screen1, screen2, screen1, extraPasses}, {deeper}},
    };
    const auto areas = [] { return job::load("job.ruz").substr(FLNTF_headerSize); };
    for (const auto& [what, file, made, changed] : cases) {
        SCOPED_TRACE(what);
        auto ruz = FLNTF_Create(file, 50000);
        for (const Step& step : made) step(ruz);
        for (const Step& step : changed) step(ruz);
        FLNTF_Close(ruz);
        const std::string expected = areas();

        ruz = FLNTF_Create(file, 50000);
        for (const Step& step : made) step(ruz);
        FLNTF_Close(ruz);
        ruz = FLNTF_Open(file, FLNTFAccess::Change);
        for (const Step& step : changed) step(ruz);
        FLNTF_Close(ruz);
        EXPECT_TRUE(areas() == expected);
    }
}

TEST(RuzJob, KeepsTheTablesOfScreensAndOfWhatLiesBesideThem) {
    std::ofstream("job.grd") << "57313203\n2\n0\n\nGRADATION\n\n0 100 0 100\n2\n0 0 X\n1 0.5 X\n";
    auto ruz = FLNTF_Create("mixed", 50000);
    FLNTFParams params;
    FLNTF_GetParams(ruz, params);
    params.LaserGradation = "job.grd";
    FLNTF_SetParams(ruz, params);
    std::string name;
    for (const std::int32_t layers : {1, 2, 0}) {
        FLNTFAreaParams area = ::area(layers > 0 ? FLEngraveKind::LayeredScreen : FLEngraveKind::Kind3D);
        area.LayeredScreenLayers = layers;
        FLNTF_AddQGF(ruz, name, area);
    }
    FLNTF_Close(ruz);
    const std::string saved = job::load("mixed.ruz").substr(FLNTF_headerSize);

    ruz = FLNTF_Open("mixed", FLNTFAccess::Change);
    FLNTF_GetParams(ruz, params);
    EXPECT_EQ(params.LaserGradation, "job.grd");
    params.layer.alternateDirection = true; // all layers are made anew
    FLNTF_SetParams(ruz, params);
    params.layer.alternateDirection = false;
    FLNTF_SetParams(ruz, params);
    FLNTF_Close(ruz);
    EXPECT_TRUE(job::load("mixed.ruz").substr(FLNTF_headerSize) == saved);
}

TEST(RuzJob, HasAWholeTableAgainWithoutLayers) {
    std::string name, message;
    auto ruz = FLNTF_Create("sliced", 50000);
    FLNTF_AddQGF(ruz, name, area(FLEngraveKind::Kind3D));
    FLNTFParams params;
    FLNTF_GetParams(ruz, params);
    params.LaserIntensity = 100;
    params.layer.layerCount = 5;
    params.layer.firstLayer = params.layer.lastLayer = 3;
    FLNTF_SetParams(ruz, params);
    FLNTF_Close(ruz);
    ruz = FLNTF_Open("sliced", FLNTFAccess::Change);
    params.layer = {};
    FLNTF_SetParams(ruz, params);
    ASSERT_TRUE(FLNTF_Save(ruz, message)) << message;
    FLNTFLut lut;
    ASSERT_TRUE(FLNTF_GetLutEntry(ruz, 1, lut));
    EXPECT_EQ(lut, lutOf({}));
}

// Others leave the grey levels of a table out. A save would make it anew of the levels 0 to 0.
TEST(RuzJob, IsOnlyEngravedWhenItsTablesLackTheirGreyLevels) {
    std::string name;
    auto ruz = FLNTF_Create("lacking", 50000);
    FLNTF_AddQGF(ruz, name, area(FLEngraveKind::Kind3D));
    FLNTFParams params;
    FLNTF_GetParams(ruz, params);
    params.layer.layerCount = 2;
    FLNTF_SetParams(ruz, params);
    FLNTF_Close(ruz);
    std::string bytes = job::load("lacking.ruz");
    const std::size_t table = bytes.size() - 2048; // the second layer's
    bytes.replace(table + 1282, 8, 8, '\0');
    job::save("lacking.ruz", bytes);
    const ErrorLevel level;
    EXPECT_TRUE(FLNTF_Open("lacking", FLNTFAccess::Read));
    EXPECT_FALSE(FLNTF_Open("lacking", FLNTFAccess::Change));
    bytes.replace(table, 1024, 1024, '\0'); // a solid one can be made of them
    job::save("lacking.ruz", bytes);
    EXPECT_TRUE(FLNTF_Open("lacking", FLNTFAccess::Change));
}

TEST(RuzJob, TakesAnotherAreaBehindItsLayers) {
    auto ruz = FLNTF_Create("grown", 50000);
    FLNTFParams params;
    FLNTF_GetParams(ruz, params);
    params.layer.layerCount = 2;
    params.layer.alternateDirection = true;
    FLNTF_SetParams(ruz, params);
    for (const char* expected : {"11", "1221", "123321"}) {
        std::string name;
        FLNTF_AddQGFAndTracks(ruz, 10, name, area(FLEngraveKind::Kind2D));
        FLNTF_Close(ruz);
        ruz = FLNTF_Open("grown", FLNTFAccess::Change);
        EXPECT_EQ(orderOf(ruz), expected);
    }
}

TEST(RuzJob, CanBeChangedLaterOrSaysSo) {
    std::string name;
    auto ruz = FLNTF_Create("later", 50000);
    FLNTF_Close(ruz);
    ruz = FLNTF_Open("later", FLNTFAccess::Change);
    FLNTF_AddQGF(ruz, name, area(FLEngraveKind::Kind2D));
    EXPECT_EQ(name, "later_1.qgf");
    FLNTF_Close(ruz);

    // Its only area is that of the file, which the job doesn't hold.
    ruz = FLNTF_Open("later", FLNTFAccess::Change);
    const std::function<void()> changes[] = {
        [&] { FLNTF_AddQGF(ruz, name, area(FLEngraveKind::Kind2D)); },
        [&] { FLNTF_AddArea(ruz, 1, area(FLEngraveKind::Kind2D)); },
        [&] { FLNTF_SetAllAreaOptions(ruz, {}); },
    };
    for (const auto& change : changes) {
        ErrorLevel level;
        FLNTF_error = ntfNone;
        change();
        EXPECT_EQ(FLNTF_error, ntfNoHandle);
        EXPECT_TRUE(level.Catch());
    }
    FLNTF_ResetQGFsAndAreas(ruz);
    FLNTF_Close(ruz);
    EXPECT_EQ(FLNTF_QGFCount(FLNTF_Open("later", FLNTFAccess::Read)), 0);

    // A width is that of all layers.
    ruz = FLNTF_Create("wide", 50000);
    FLNTFParams params;
    FLNTF_GetParams(ruz, params);
    params.layer.layerCount = 2;
    FLNTF_SetParams(ruz, params);
    FLNTF_AddQGF(ruz, name, area(FLEngraveKind::Kind2D));
    FLNTF_Close(ruz);
    ruz = FLNTF_Open("wide", FLNTFAccess::Change);
    FLNTF_SetCurrentAreaWidth(ruz, 3);
    FLNTF_Close(ruz);
    ruz = FLNTF_Open("wide", FLNTFAccess::Read);
    for (std::int32_t i = 1; i <= 2; ++i) {
        FLNTFAreaParams copy;
        FLNTF_GetAreaParams(ruz, i, copy);
        EXPECT_EQ(copy.width, 30000);
    }
}

TEST(RuzJob, IsSavedBehindALinkAndBesideAnotherSaver) {
    fs::create_directory("real");
    job::save("real/job.ruz", "old");
    fs::create_symlink("real/job.ruz", "link.ruz");
    job::save("link.ruz.tmp", "another's");
    auto ruz = FLNTF_Create("link", 50000);
    FLNTF_Close(ruz);
    EXPECT_TRUE(fs::is_symlink("link.ruz"));
    EXPECT_EQ(job::load("real/job.ruz").size(), FLNTF_headerSize);
    EXPECT_EQ(job::load("link.ruz.tmp"), "another's");
}

TEST(RuzJob, LearnsItsAreasFromTheGravureData) {
    // One file, no area directory.
    std::string bytes(FLNTF_headerSize, '\0');
    StoreNumber(&bytes[0], FLNTF_magic, ByteOrder::BigEndian);
    bytes[7] = bytes[11] = 1;
    job::save("bare.ruz", bytes);
    fs::create_directory("gravure");
    ASSERT_TRUE(job::python("gravure_data.py make gravure"));

    const ErrorLevel level;
    auto ruz = FLNTF_Open("bare", FLNTFAccess::Change);
    ASSERT_TRUE(ruz);
    FLNTFParams params;
    FLNTF_GetParams(ruz, params);
    params.layer.layerCount = 2;
    FLNTF_SetParams(ruz, params);
    std::string message;
    EXPECT_FALSE(FLNTF_Save(ruz, message));
    EXPECT_EQ(message, "The gravure data of file 1 can't be read.");
    EXPECT_TRUE(job::load("bare.ruz") == bytes);
    EXPECT_TRUE(FLNTF_EngraveKindSet(ruz).empty());

    fs::copy_file("gravure/v5-grey.qgf", "bare_1.qgf");
    EXPECT_EQ(FLNTF_EngraveKindSet(ruz),
              (FLEngraveKindSet{FLEngraveKind::Kind3D, FLEngraveKind::Kind3DGradation}));
    ASSERT_TRUE(FLNTF_Save(ruz, message)) << message;
    EXPECT_EQ(FLNTF_AreaCount(ruz), 2);
    FLNTFAreaParams area;
    FLNTF_GetAreaParams(ruz, 2, area);
    EXPECT_TRUE(area.inverse);
    EXPECT_EQ(area.width, 1518 * 12.5);
}

TEST(RuzJob, RefusesLayersThatCannotBe) {
    std::string name, message;
    auto ruz = FLNTF_Create("layers", 50000);
    FLNTF_AddQGF(ruz, name, area(FLEngraveKind::Kind2D));
    FLNTFParams params;
    FLNTF_GetParams(ruz, params);
    const ErrorLevel level;
    for (const std::int32_t layers : {70000, std::numeric_limits<std::int32_t>::max()}) {
        params.layer.layerCount = layers;
        FLNTF_SetParams(ruz, params);
        EXPECT_FALSE(FLNTF_Save(ruz, message));
        EXPECT_EQ(FLNTF_error, ntfTooManyAreas);
    }
    params.layer.layerCount = 3;
    params.layer.firstLayer = 5;
    FLNTF_SetParams(ruz, params);
    EXPECT_FALSE(FLNTF_Save(ruz, message));
    EXPECT_EQ(message, "None of the job's layers is to be engraved.");
    EXPECT_EQ(FLNTF_AreaCount(ruz), 1);
    params.layer.firstLayer = 3;
    FLNTF_SetParams(ruz, params);
    EXPECT_TRUE(FLNTF_Save(ruz, message)) << message;
}

TEST(RuzJob, LaserTablesFollowTheirParameters) {
    FLNTFLutParams params;
    FLNTFLut lut = lutOf(params);
    for (std::int32_t i = 0; i < 256; ++i) EXPECT_EQ(lut[i], 255 - i);
    params.Inverse = true;
    params.IntensityFactor = 2;
    lut = lutOf(params);
    for (std::int32_t i = 0; i < 256; ++i) EXPECT_EQ(lut[i], 2 * i); // limited by whoever applies them
    FLNTF_binaryLayers = true;
    lut = lutOf(params);
    FLNTF_binaryLayers = false;
    EXPECT_TRUE(lut[63] == 0 && lut[64] == 255);
    params = {};
    params.BaseIntensity = 55;
    lut = lutOf(params);
    EXPECT_TRUE(lut[255] == 55 && lut[0] == 255 && lut[128] == 155); // 127 * 200 / 255 + 0.5 = 100.1

    // Half the tone: grey 0 (full) becomes 127, grey 255 stays.
    const auto gradation = SImgGrad_Create("half.grd", false);
    auto curve = SRGrada_Create("half", {0, 100, 0, 100});
    SRGrada_NewPoint(curve, SRGradaProtection::X, false, 1, 0.5);
    SImgGrad_SetRef(gradation, 0, std::move(curve));
    ASSERT_TRUE(SImgGrad_Save(gradation));
    params = {};
    params.Gradation = "half.grd";
    lut = lutOf(params);
    EXPECT_TRUE(lut[255] == 128 && lut[0] == 0) << lut[255] << " " << lut[0];

    FLNTFLutEntry entry;
    std::string message;
    params.Gradation = "missing 100%s.grd";
    EXPECT_FALSE(FLNTF_FillLutEntry(params, entry, message));
    EXPECT_EQ(FLNTF_error, ntfGradation);
    EXPECT_EQ(message, "The gradation 'missing 100%s.grd' can't be loaded.");
    SImgGrad_SetRef(gradation, 0, nullptr);
    ASSERT_TRUE(SImgGrad_Save(gradation));
    params.Gradation = "half.grd"; // now without a curve
    EXPECT_FALSE(FLNTF_FillLutEntry(params, entry, message));
    std::ofstream("half.grd") << "57313203\n2\n0\n\nGRADATION\nhalf\n0 100 0 100\n2\n0 0 X\n1 0,5 X\n";
    EXPECT_FALSE(FLNTF_FillLutEntry(params, entry, message));
}

TEST(RuzJob, FollowsTheSitesSettings) {
    const auto settings = [](const char* name) {
        return std::ofstream(DirAcces_IncludeSpecialPath(SpecialPath::Customer, name));
    };
    settings("reziz.cfg") << "VERSION = 73; BLACKLASERS3D = true;";
    settings("reziz.conf")
        << "GRAVUREPARAMETERS = { ISSTANDARD = true; VALUES = { SURFACESPEED = 2; }; };\n"
           "LASERPOWERGRADATION = { ISSTANDARD = true; VALUES = { FILE = \"/g/a.grd\"; }; };";
    bool blackLasers = false;
    std::ofstream("outer") << "A = 1;";
    const auto askInAParse =
        [&](SDataIOFields& io) { // where reziz.cfg can't be read, so that this doesn't count
            if (double value = 0; io("A", value)) FLEngrPrm_InverseToBlackLasers(true, true, blackLasers);
        };
    std::string message;
    EXPECT_TRUE(SDataIO_LoadFields("outer", askInAParse, message));
    FLEngrPrm_InverseToBlackLasers(true, true, blackLasers);
    EXPECT_TRUE(blackLasers);

    DirAcces_SetFlag("REZIZ_BINARY_LAYERS", true);
    const FLNTFLut lut = lutOf({});
    for (std::int32_t i = 0; i < 256; ++i) EXPECT_EQ(lut[i], i > 127 ? 255 : 0);

    FLNTFParams params;
    FLNTF_GetParams(FLNTF_Create("standard", 1 / 3.14159265358979), params);
    EXPECT_NEAR(params.RotationSpeed, 60, 1e-9);
    EXPECT_EQ(params.LaserGradation, "/g/a.grd");
}

TEST(RuzJob, RefusesATableThatDependsOnSettingsThatItCanNotRead) {
    const std::string settings = DirAcces_IncludeSpecialPath(SpecialPath::Customer, "reziz.cfg");
    std::ofstream(settings) << "VERSION = 73; BLACKLASERS3D = true;";
    EXPECT_EQ(lutOf({})[0], 0);
    std::ofstream(settings) << "VERSION = 73 BLACKLASERS3D = true;";
    std::string name, message;
    const auto ruz = FLNTF_Create("relief", 50000);
    FLNTF_AddQGF(ruz, name, area(FLEngraveKind::Kind3D));
    EXPECT_FALSE(FLNTF_Save(ruz, message));
    EXPECT_NE(message.find("; is expected"), npos) << message;
    for (const FLEngraveKind kind : {FLEngraveKind::Kind2D, FLEngraveKind::LayeredScreen}) {
        const auto other = FLNTF_Create("other", 50000);
        FLNTFAreaParams params = area(kind);
        params.LayeredScreenLayers = 3;
        FLNTF_AddQGF(other, name, params);
        EXPECT_TRUE(FLNTF_Save(other, message)) << message;
    }
}

TEST(RuzJob, KeepsTheOldFileWhenTheDiskIsFull) {
    std::string name, message;
    auto ruz = FLNTF_Create("full", 50000);
    for (int i = 0; i < 20; ++i) FLNTF_AddQGF(ruz, name, area(FLEngraveKind::Kind3D));
    ASSERT_TRUE(FLNTF_Save(ruz, message));
    const std::string before = job::load("full.ruz");
    std::signal(SIGXFSZ, SIG_IGN);
    rlimit limit{};
    getrlimit(RLIMIT_FSIZE, &limit);
    const rlimit small{1500, limit.rlim_max};
    FLNTF_AddQGF(ruz, name, area(FLEngraveKind::Kind3D));
    {
        const ErrorLevel level;
        setrlimit(RLIMIT_FSIZE, &small);
        EXPECT_FALSE(FLNTF_Save(ruz, message));
        setrlimit(RLIMIT_FSIZE, &limit);
    }
    EXPECT_EQ(message, "The job can't be written completely.");
    EXPECT_TRUE(job::load("full.ruz") == before);
    for (const auto& entry : fs::directory_iterator(".")) EXPECT_NE(entry.path().extension(), ".tmp");
    EXPECT_TRUE(FLNTF_Save(ruz, message));
    EXPECT_EQ(FLNTF_QGFCount(FLNTF_Open("full", FLNTFAccess::Read)), 21);
}

TEST(RuzJob, TakesItsParametersFromTheMachines) {
    FLEngraveParams engrave;
    engrave.SurfaceSpeed = 100;
    engrave.HelixCompensation = true;
    FLNTFParams params;
    FLNTF_EngraveToRUZParams(params, engrave, 50000);
    EXPECT_DOUBLE_EQ(params.RotationSpeed, 100.0 * 60 / (50000 * 6.28318530717959));
    EXPECT_EQ(params.HelixCompensation, 1);
    engrave.SurfaceSpeed = engrave.RotationSpeed = 0;
    engrave.MultiChannel = 4;
    FLNTF_EngraveToRUZParams(params, engrave, 50000);
    EXPECT_EQ(params.RotationSpeed, 600);
    EXPECT_EQ(params.HelixCompensation, 4);
    FLEngraveParams back;
    FLNTF_RUZToEngraveParams(back, params);
    EXPECT_TRUE(back.HelixCompensation && back.MultiChannel == 4);

    engrave = {};
    engrave.MultiChannel = 4;
    EXPECT_EQ(FLEngrPrm_TimeEstimation(engrave, 1200, false), 30);
    engrave.TrackRepeat = 2;
    EXPECT_EQ(FLEngrPrm_TimeEstimation(engrave, 1200, false), 60);
    EXPECT_EQ(FLEngrPrm_TimeEstimation(engrave, 1200, true), 120);
    engrave.AdvanceMode = FLAdvanceMode::Block;
    engrave.TrackRepeat = 1;
    EXPECT_EQ(FLEngrPrm_TimeEstimation(engrave, 1200, false), 60);
    engrave.RotationSpeed = 0.05;
    EXPECT_EQ(FLEngrPrm_TimeEstimation(engrave, 1200, false), -1);
    std::string text;
    FLEngrPrm_ReturnModeToString(static_cast<FLReturnMode>(9), text);
    EXPECT_EQ(text, "unknown return mode (9)");
}

TEST(RuzJob, IsComparedAndListed) {
    std::string name, message;
    const auto make = [&](const char* file) {
        auto ruz = FLNTF_Create(file, 50000);
        FLNTFParams params;
        FLNTF_GetParams(ruz, params);
        params.Description = "host:job";
        FLNTF_SetParams(ruz, params);
        FLNTF_AddQGFAndTracks(ruz, 12, name, area(FLEngraveKind::Kind3D, 0, 25000));
        EXPECT_TRUE(FLNTF_Save(ruz, message));
        return ruz;
    };
    auto a = make("a"), b = make("b");
    EXPECT_TRUE(FLNTF_Equal(a, b, false, message)) << message;
    EXPECT_FALSE(FLNTF_Equal(a, nullptr, false, message));
    EXPECT_EQ(message, "invalid handle");
    b->engravingWidth += 1;
    EXPECT_FALSE(FLNTF_Equal(a, b, false, message));
    EXPECT_EQ(message, "different headers");
    EXPECT_TRUE(FLNTF_Equal(a, b, true, message)) << message;
    b->lutDir->at(0).Lut[9] = 1;
    EXPECT_FALSE(FLNTF_Equal(a, b, true, message));
    EXPECT_EQ(message, "different LUT directories (entry 1)");
    FLNTF_AreaAt(*b, 1)->params.mirrorX = true;
    EXPECT_FALSE(FLNTF_Equal(a, b, true, message));
    EXPECT_EQ(message, "different area directories (entry 1)");
    b->params.Pulsed = true;
    EXPECT_FALSE(FLNTF_Equal(a, b, true, message));
    EXPECT_EQ(message, "different parameters");

    EXPECT_EQ(dumped("a", true), "MultiChannel             = 0\n"
                                 "LaserIntensity           = 50.00000000\n"
                                 "RotationSpeed            = 600.00000000\n"
                                 "Description              = host:job\n"
                                 "TrackRepeat              = 1\n"
                                 "TracksToEngrave          = 12\n"
                                 "EngravingWidth           = 25000.00000000\n");
    const std::string all = dumped("a", false);
    for (const char* line :
         {"\nHelixCompensationMode    = NO_COMP (by control software)\n", "\n\nAreaDir:\n  1: QGF-Nr =  1\n",
          "\n     width =                 25000.000  engraveKindSet =            3D\n",
          "\n     jobId =                     0      inverse =                   off\n",
          "\n     layerCount =      0 (first layer)  tracksToEngrave =             12\n",
          "\nLUT entry 1:\nLUT        =  128 127 127 126 126 125 125 124 124 123 123 122 122 121 121 120\n",
          "\n              120 119 119 118 118 117 117 116 116 115 115 114 114 113 113 112\n",
          "\nIntensityRange           = 0 - 255\n"})
        EXPECT_NE(all.find(line), npos) << line << "is not in\n" << all;
}
