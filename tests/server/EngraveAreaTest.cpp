// Whole jobs on the emulated board: what its drum received is compared with what the job wants there, which
// an independent program computes (area_jobs.py).

#include "server/engrave/TarvEngraveArea.h"

#include "EmulatedBoard.h"
#include "Python.h"
#include "base/messages/Messages.h"
#include "base/process/Utility.h"
#include "containers/streams/InputStream.h"
#include "server/TarvTask.h"
#include "server/protocol/FVconfiguration.h"
#include "server/protocol/FVlog.h"
#include "server/protocol/FVmessage.h"
#include "server/protocol/FVrequest.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>
#include <sstream>
#include <string>

namespace {

std::string Output(const std::string& arguments) {
    std::FILE* pipe = popen(PythonCommand("area_jobs.py " + arguments + " 2>&1").c_str(), "r");
    std::string text;
    for (int c; (c = std::fgetc(pipe)) != EOF;) text += static_cast<char>(c);
    return pclose(pipe) == 0 ? text : "failed: " + text;
}

std::string TextOf(const FVmessage* message) {
    std::string text;
    FVmessage_GetText(message, false, text);
    return text;
}

// The machine as the job wants it.
void Configure() {
    FVconfiguration& config = FVconfiguration_config;
    const std::map<std::string, double*> fields{
        {"beamDistance", &config.beamDistance},
        {"beamShift", config.beamShift},
        {"shiftedTrackRepeatOffset", &config.shiftedTrackRepeatOffset},
        {"randomHelixCompensation.circumferenceFraction",
         &config.randomHelixCompensation.circumferenceFraction},
    };
    std::ifstream file("machine.txt");
    for (std::string line, name; std::getline(file, line);) {
        std::istringstream values(line);
        values >> name;
        double* field = fields.at(name);
        while (values >> *field) ++field;
    }
}

// The job as files, or as a sender sends it.
struct Job {
    explicit Job(TarvJobSource from) : source(from) {
        const ErrorLevel level;
        if (source == TarvJobSource::Online) {
            connection = BFileIO_Open("job.stream", FileAccessMode::Read);
            const auto stream = Stream(connection);
            ruz = FLNTF_OpenFromStream(stream);
        } else {
            ruz = FLNTF_Open("job.ruz", FLNTFAccess::Read);
        }
        cache = TarvQGFcache_Create(ruz, source, OpenQgf, this);
    }
    ~Job() { BFileIO_Close(connection); }
    Job(const Job&) = delete;
    Job& operator=(const Job&) = delete;

    static Owned<InputStream> Stream(BFileIO file) {
        return InputStream_CreateFromFile(file, StreamFile::StaysOpen);
    }
    static Owned<InputStream> OpenQgf(std::int32_t number, void* context, Owned<FVmessage>&) {
        const auto& job = *static_cast<Job*>(context);
        const bool online = job.source == TarvJobSource::Online;
        std::string name;
        FLNTF_GetQGFFilename(job.ruz, number, name);
        auto stream = online ? Stream(job.connection)
                             : InputStream_CreateFromFile(BFileIO_Open(name, FileAccessMode::Read),
                                                          StreamFile::IsClosed);
        InputStream_SetSourceURI(stream, online ? "online" : "file://localhost/" + name);
        return stream;
    }

    const TarvJobSource source;
    BFileIO connection;
    Owned<FLNTFHandle> ruz;
    Owned<TarvQGFcache> cache;
};

class Engraving : public testing::Test {
protected:
    void SetUp() override {
        TarvBox_Body();
        FVlog_log = log_ = FVlog_Create();
        setenv("EMULATED_BOARD_SPEED", "5000", 1);
        setenv("EMULATED_BOARD_PATIENT", "1", 1);
        setenv("EMULATED_BOARD_RECORD", "board.record", 1);
        Open();
    }

    void Open() {
        Owned<FVmessage> message;
        TarvBox_Close(box_, false);
        emulated_board_restart();
        box_ = TarvBox_Open(false, "", "", message);
        ASSERT_TRUE(box_) << TextOf(message);
        TarvBox_SetAxialOffset(box_, FVconfiguration_config.advanceOriginOffset);
    }

    std::string BoxError() const { return TextOf(TarvBox_GetLastError(box_)); }

    // One pass over an area, as the job drives it.
    void Engrave(TarvEngraveArea* area, const FLNTFParams& job) {
        TarvEngraveParameters parameters;
        TarvEngraveArea_GetTarvEngraveParameter(area, parameters);
        ASSERT_TRUE(TarvBox_PrepareEngraving(box_, parameters)) << BoxError();
        Owned<FVmessage> message;
        const Owned<TarvBuffer> ring = TarvEngraveArea_CreateBuffer(area, job, box_, message);
        ASSERT_TRUE(ring) << TextOf(message);
        ASSERT_TRUE(TarvBox_SkipToEngravingPosition(box_, TarvEngraveArea_AxialPosition(area))) << BoxError();
        ASSERT_TRUE(TarvBox_StartEngraving(box_)) << BoxError();
        std::int32_t tracks = 0, repeats = 0;
        while (!TarvEngraveArea_IsFinished(area, tracks, repeats)) {
            if (TarvBox_GetFreeBuffers(box_) == 0) continue;
            ASSERT_TRUE(TarvEngraveArea_FillTarvBoxBuffer(box_, area, ring, tracks, repeats, message))
                << TextOf(message);
        }
        EXPECT_EQ(tracks, TarvEngraveArea_AxialPixel(area));
        TarvBox_SignalEndOfDownloads(box_);
        while (!TarvBox_AllBuffersPlotted(box_)) Utility_Delay(1);
        std::uint32_t skipped = 0;
        const std::int32_t pending = TarvEngraveArea_BufferedSkips(area);
        TarvEngraveArea_LogSkips(area, 0, true, skipped);
        EXPECT_EQ(skipped, static_cast<std::uint32_t>(pending));
    }

    void Engrave(Job& job) {
        ASSERT_TRUE(job.ruz);
        FLNTFParams params;
        FLNTF_GetParams(job.ruz, params);
        const std::int32_t passes = TarvQGFcache_RepeatCount(params);
        const bool twoLayers = params.ShiftedTrackRepeatMode == 3; // at once
        for (std::int32_t index = 0; index < FLNTF_AreaCount(job.ruz); index += twoLayers ? 2 : 1)
            for (std::int32_t pass = 0; pass < passes; ++pass) {
                Owned<FVmessage> message;
                auto area = TarvEngraveArea_Create(job.ruz, job.cache, index, pass, passes, message);
                ASSERT_TRUE(area) << TextOf(message);
                if (TarvEngraveArea_IsSkippable(area)) {
                    ASSERT_TRUE(TarvEngraveArea_SkipAll(area, message)) << TextOf(message);
                } else {
                    ASSERT_NO_FATAL_FAILURE(Engrave(area, params));
                }
            }
    }

    Owned<FVlog> log_;
    Owned<TarvBox> box_;
};

class Areas : public Engraving, public testing::WithParamInterface<const char*> {};

TEST_P(Areas, LeaveOnTheDrumWhatTheJobWants) {
    ASSERT_EQ(Output(std::string("make ") + GetParam()), "");
    Configure();
    for (const TarvJobSource source : {TarvJobSource::File, TarvJobSource::Online}) {
        std::filesystem::remove("board.record");
        Open();
        {
            Job job(source);
            ASSERT_NO_FATAL_FAILURE(Engrave(job));
        }
        EXPECT_EQ(Output("check board.record"), "") << (source == TarvJobSource::File ? "file" : "online");
        EXPECT_TRUE(std::filesystem::is_empty(std::getenv("TMP")));
    }
}
INSTANTIATE_TEST_SUITE_P(
    Engrave, Areas,
    testing::Values("OneBeam", "OneBeamInverse", "OneBeamBlocks", "OneBeamWithoutJumps", "ThreeBeams",
                    "ThreeInterleavedBeams", "InterleavedBlocks", "FourBeamsBecomeFive", "Mirrored",
                    "MirroredLayers", "OldMirroredLayers", "TwoAreas", "Layers", "InterleavedLayers",
                    "GreyLayers", "Repeated", "RepeatedAround", "FileRepeated", "TracksRepeated",
                    "TracksShared", "DistantTracksShared", "TwoHeads", "TwoHeadsOfOneBeam",
                    "TwoHeadsBackwards", "TwoHeadsShare", "TwoHeadsTwoLayers", "ShiftedForwards",
                    "ShiftedBackwards", "ShiftedBothWays", "ShiftedBlocks", "ShiftedLayers", "Offset",
                    "OffsetLayers", "Window", "Straightened", "StraightenedInverse", "StraightenedLayers",
                    "StraightenedAtRandom", "Blank", "BlankWithoutJumps"),
    [](const auto& test) { return test.param; });

TEST_F(Engraving, LayersOfAMirroredJobLieWhereItLiesWithoutThem) {
    ASSERT_EQ(Output("make MirroredApart"), "");
    Configure();
    auto ruz = FLNTF_Open("job.ruz", FLNTFAccess::Change);
    FLNTFParams params;
    FLNTF_GetParams(ruz, params);
    params.layer.layerCount = 2;
    params.layer.alternateDirection = true;
    FLNTF_SetParams(ruz, params);
    FLNTF_Close(ruz);
    Job job(TarvJobSource::File);
    ASSERT_NO_FATAL_FAILURE(Engrave(job));
    EXPECT_EQ(Output("layers board.record"), "");

    FVengravingParams wayBack;
    wayBack.mirrorImage = true;
    const auto request = TarvTask_CreateRequest(TarvTask_CreatePrepareEngraving(job.ruz, wayBack, false));
    bool leftToRight = false;
    EXPECT_TRUE(FVrequest_GetBool(request, "engraveLeftRight", leftToRight) && leftToRight);
}

TEST_F(Engraving, RefusesWhatWouldSpoilTheCylinder) {
    const std::pair<std::string, std::string> cases[] = {
        {"TooFewBeams", "Beam count has to be bigger than multi beam interleave factor (Beam count = 3, "
                        "Interleave factor = Beam distance/Advance = 3)"},
        {"TooManyBeams", "9 beams cannot be used together"},
        {"ThickCylinder",
         "Negative focus positions are not possible. Maybe the cylinder (radius = 300.01 mm) is "
         "too big for the machine (distance focus zero position <-> cylinder axis = 300.00 mm)"},
        {"NoLaserTable", "Missing LUT entry in RUZ file (LUT index 2)"},
        {"AlreadyStraightened", "Received engraving data already contains helix compensation"},
        {"AlreadyShifted", "Received engraving data already contains beam shift compensation"},
        {"BeyondTheCylinder", "The engraving data of area 1 do not fit around the cylinder"},
        {"OffsetBeyondTheCylinder", "TarvBuffer.Create(): circumference shift 70 >= circumference pixel 64"},
        {"NoAdvance", "Area 1 has an impossible advance"},
        {"NoData", "Area 1 has no QGF file"},
        {"NoRepeat", "Cannot open QGF file: file://localhost/job_1.qgf (implausible length of lines)"},
        {"FocusMoves", "Focus advance not supported yet: file://localhost/job_1.qgf"},
        {"MirroredFirst", "Cannot read mirrored from stream: file://localhost/job_1.qgf"},
    };
    for (const auto& [name, reason] : cases) {
        ASSERT_EQ(Output("make " + name), "");
        FVconfiguration_config.beamDistance = 0;
        Configure();
        const Job job(TarvJobSource::File);
        Owned<FVmessage> message;
        const auto area = TarvEngraveArea_Create(job.ruz, job.cache, 0, 0, 1, message);
        if (area) {
            TarvEngraveParameters parameters;
            TarvEngraveArea_GetTarvEngraveParameter(area, parameters);
            ASSERT_TRUE(TarvBox_PrepareEngraving(box_, parameters)) << BoxError();
            EXPECT_FALSE(TarvEngraveArea_CreateBuffer(area, FLNTFParams(), box_, message)) << name;
        }
        EXPECT_EQ(TextOf(message), reason);
    }
}

TEST_F(Engraving, StopsWhenTheDataEndTooEarly) {
    ASSERT_EQ(Output("make OneBeam"), "");
    std::filesystem::resize_file("job.stream", 1024 + 1024 + 60);
    const Job job(TarvJobSource::Online);
    Owned<FVmessage> message;
    const auto area = TarvEngraveArea_Create(job.ruz, job.cache, 0, 0, 1, message);
    TarvEngraveParameters parameters;
    TarvEngraveArea_GetTarvEngraveParameter(area, parameters);
    ASSERT_TRUE(TarvBox_PrepareEngraving(box_, parameters)) << BoxError();
    const auto ring = TarvEngraveArea_CreateBuffer(area, FLNTFParams(), box_, message);
    std::int32_t tracks = 0, repeats = 0;
    while (TarvEngraveArea_FillTarvBoxBuffer(box_, area, ring, tracks, repeats, message))
        ASSERT_LT(tracks, 9);
    EXPECT_EQ(TextOf(message), "Cannot read scan line: online (SQGF error 4). Current line = 1");
}

} // namespace
