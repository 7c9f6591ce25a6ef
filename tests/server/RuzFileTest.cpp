#include "JobFile.h"

#include "containers/streams/InputStream.h"
#include "containers/streams/OutputStream.h"
#include "ipc/Socket.h"
#include "server/ruz/FLNTFHandle.h"
#include "support/Loopback.h"

#include <cmath>
#include <cstring>
#include <limits>
#include <map>
#include <random>

namespace fs = std::filesystem;

namespace {

using Values = std::map<std::string, std::string>;

Values parse(const std::string& text) {
    Values values;
    std::istringstream lines(text);
    for (std::string line; std::getline(lines, line);) {
        const std::size_t equals = line.find('=');
        values[line.substr(0, equals)] = line.substr(equals + 1);
    }
    return values;
}

std::string text(double value) {
    char digits[40];
    std::snprintf(digits, sizeof digits, "%.17g", value);
    return digits;
}
std::string text(std::int32_t value) {
    return std::to_string(value);
}
std::string text(bool value) {
    return value ? "1" : "0";
}
std::string text(std::uint8_t value) {
    return std::to_string(value);
}
template <std::size_t N> std::string text(const Text<N>& value) {
    return value.str();
}
std::string text(FLEngraveKindSet kinds) {
    return std::to_string(kinds.bits());
}
template <class Enum>
    requires std::is_enum_v<Enum>
std::string text(Enum value) {
    return std::to_string(static_cast<int>(value));
}

Values headerValues(const FLNTFHandle* ruz) {
    FLNTFParams p;
    FLNTF_GetParams(ruz, p);
    const FLLayerParams& layer = p.layer;
    const FLBrushMode brush = layer.layerCount > 0 ? layer.extraPassBrushMode : p.brush.brushMode;
#define PARAM(NAME)                                                                                          \
    { #NAME, text(p.NAME) }
    return {PARAM(AdvanceMode),
            PARAM(AdvanceModeOverride),
            PARAM(DoBalance),
            PARAM(CheckVacuum),
            PARAM(WeekendMode),
            PARAM(NotInverse),
            PARAM(InverseOverride),
            PARAM(MultiChannel),
            PARAM(MirrorX),
            PARAM(MirrorY),
            PARAM(MirrorRotation),
            PARAM(ReturnMode),
            PARAM(Material),
            PARAM(LaserIntensity),
            PARAM(RotationSpeed),
            PARAM(CylinderRadius),
            PARAM(OffsetX),
            PARAM(OffsetY),
            PARAM(FocusOffset),
            PARAM(Description),
            PARAM(LaserLampCurrent),
            PARAM(BeamWidth),
            PARAM(BeamWidthOverride),
            PARAM(BeamDistance),
            PARAM(BeamIntensFacb0),
            PARAM(BeamIntensFaca1),
            PARAM(TrackRepeat),
            PARAM(TrackRepeatOverride),
            PARAM(HelixCompensation),
            PARAM(BeamShiftCount),
            PARAM(NoFastAdvance),
            PARAM(InterruptAfterTrack),
            PARAM(TrackOverlay),
            PARAM(TrackOverlayOverride),
            PARAM(NewAdvanceMode),
            PARAM(EngravingMode),
            PARAM(Channel2Signal),
            PARAM(Pulsed),
            PARAM(BaseIntensity),
            PARAM(ScaleX),
            PARAM(NoFocusReturn),
            PARAM(RandomizeHelixComp),
            PARAM(ShiftedTrackRepeatMode),
            PARAM(QGFMultiSend),
            PARAM(TrackRepeatMode),
            PARAM(HelixCompensationMode),
            PARAM(FocusTracking),
            PARAM(CrowningRadiusDelta),
            {"version", text(FLNTF_Version(ruz))},
            {"qgfCount", text(FLNTF_QGFCount(ruz))},
            {"areaCount", text(FLNTF_AreaCount(ruz))},
            {"tracksToEngrave", text(FLNTF_TracksToEngrave(ruz, -1))},
            {"EngraveKindSet", text(ruz->engraveKindSet)},
            {"EngravingWidth", text(ruz->engravingWidth)},
            {"LayerCount", text(layer.layerCount)},
            {"LayerFocusAdjust", text(layer.focusAdjust)},
            {"LayerInterruptAfter", text(layer.interruptAfter)},
            {"FirstLayer", text(layer.firstLayer)},
            {"LastLayer", text(layer.lastLayer)},
            {"AlternateDirection", text(layer.alternateDirection)},
            {"ExtraPassInterval", text(layer.extraPassInterval)},
            {"ExtraPassFocusOffset", text(layer.extraPassFocusOffset)},
            {"BrushMode", text(brush)},
            {"LayerCleanExhauster", text(layer.cleanExhauster)},
            {"ReverseLayers", text(layer.reverseLayers)},
            {"SlowBrushing", text(p.brush.slowBrushing)},
            {"LayerReturnFocus", text(layer.returnFocusOnInterrupt)}};
#undef PARAM
}

Values areaValues(const FLNTFHandle* ruz, std::int32_t number) {
    const FLNTFAreaInfo info = FLNTF_GetArea(ruz, number);
    FLNTFAreaParams p;
    FLNTF_GetAreaParams(ruz, number, p);
#define PARAM(NAME)                                                                                          \
    { #NAME, text(p.NAME) }
    return {PARAM(positionX),
            PARAM(positionY),
            PARAM(beamDistance),
            PARAM(beamIntensFacb0),
            PARAM(beamIntensFaca1),
            PARAM(focusOffset),
            PARAM(laserIntensFac),
            PARAM(interruptMode),
            PARAM(cleanExhauster),
            PARAM(engraveKindSet),
            PARAM(width),
            PARAM(inverse),
            PARAM(mirrorX),
            PARAM(brushMode),
            PARAM(returnFocusOnInterrupt),
            PARAM(rotationSpeedDelta),
            {"QGFNumber", text(info.qgfNumber)},
            {"LutEntry", text(info.lutEntry)},
            {"layerNumber", text(info.layerNumber)},
            {"imageMirrorX", text(info.imageMirrorX)}};
#undef PARAM
}

std::string rewritten(FLNTFHandle* ruz) {
    const BFileIO file = BFileIO_Create("rewritten.ruz", FileAccessMode::Write);
    auto stream = OutputStream_CreateFromFile(file, StreamFile::IsClosed);
    EXPECT_TRUE(FLNTF_WriteHeader(ruz, stream));
    EXPECT_TRUE(OutputStream_Destroy(stream));
    return job::load("rewritten.ruz");
}

void setInt(std::string& bytes, std::size_t at, std::int32_t value) {
    StoreNumber(&bytes[at], value, ByteOrder::BigEndian);
}
void setReal(std::string& bytes, std::size_t at, double value) {
    std::memcpy(&bytes[at], &value, sizeof value);
}

// One file, one area, nothing else.
std::string plainJob() {
    std::string bytes(FLNTF_headerSize, '\0');
    setInt(bytes, 0, FLNTF_magic);
    setInt(bytes, 4, 1);
    setInt(bytes, 8, 1);
    return bytes;
}

// 0 when it is accepted.
int errorOf(const std::string& bytes) {
    const ErrorLevel level;
    const auto ruz = FLNTF_OpenFromBytes(bytes);
    EXPECT_EQ(FLNTF_error == ntfNone, bool(ruz));
    return FLNTF_error;
}

} // namespace

TEST(RuzFile, ReadsAndWritesEveryVersionAsOthersDo) {
    for (const fs::path& path : job::samples()) {
        SCOPED_TRACE(path);
        const std::string bytes = job::load(path);
        Values expected = parse(job::load(fs::path(path).replace_extension(".values")));
        auto ruz = FLNTF_Open(path.string(), FLNTFAccess::Read);
        ASSERT_TRUE(ruz);
        for (const auto& [name, value] : headerValues(ruz)) EXPECT_EQ(value, expected.at(name)) << name;
        for (std::int32_t i = 1; i <= FLNTF_AreaCount(ruz); ++i) {
            const std::string prefix = std::to_string(i) + ".";
            if (!expected.contains(prefix + "QGFNumber")) {
                EXPECT_EQ(FLNTF_GetArea(ruz, i).qgfNumber, 0);
                continue;
            }
            for (const auto& [name, value] : areaValues(ruz, i))
                if (expected.contains(prefix + name)) {
                    EXPECT_EQ(value, expected.at(prefix + name)) << prefix + name;
                }
        }
        for (std::int32_t i = 1; i <= 2; ++i) {
            FLNTFLut lut;
            EXPECT_TRUE(FLNTF_GetLutEntry(ruz, i, lut));
            std::string levels;
            for (const std::int32_t level : lut)
                levels += (levels.empty() ? "" : " ") + std::to_string(level);
            EXPECT_EQ(levels, expected.at("lut" + std::to_string(i)));
        }
        EXPECT_TRUE(rewritten(ruz) == bytes);

        // From a stream, with the gravure data behind it.
        job::save("stream", bytes + "next");
        auto stream =
            InputStream_CreateFromFile(BFileIO_Open("stream", FileAccessMode::Read), StreamFile::IsClosed);
        ruz = FLNTF_OpenFromStream(stream);
        std::string next(4, '\0');
        ASSERT_TRUE(ruz && InputStream_Read(stream, next));
        EXPECT_EQ(next, "next");
        EXPECT_EQ(FLNTF_AnnouncedSize(bytes), bytes.size());
        EXPECT_EQ(FLNTF_AnnouncedSize({bytes.data(), 1023}), FLNTF_headerSize);
    }
}

TEST(RuzFile, CompletesWhatAHeaderLeavesOpen) {
    std::string bytes = plainJob();
    setInt(bytes, 8, 3);
    setReal(bytes, 28, 80.0);
    setInt(bytes, 439, 4); // layers
    bytes[390] = '\xFF';   // helix compensation
    bytes[483] = 4;        // no repeat mode that is known
    setInt(bytes, 407, 1); // a laser table with the factor 0
    setInt(bytes, 411, 1024);
    bytes.resize(1024 + 2048);
    const auto ruz = FLNTF_OpenFromBytes(bytes);
    FLNTFParams params;
    FLNTF_GetParams(ruz, params);
    EXPECT_EQ(params.ScaleX, 1.0);
    EXPECT_EQ(params.HelixCompensation, -128);
    EXPECT_EQ(params.TrackRepeatMode, FLTrackRepeatMode::Unknown);
    EXPECT_EQ(params.layer.firstLayer, 1);
    EXPECT_EQ(params.layer.lastLayer, 4);
    EXPECT_EQ(FLNTF_AreaCount(ruz), 3);
    EXPECT_FALSE(FLNTF_HasAreaDirectory(ruz));
    EXPECT_TRUE(FLNTF_HasLutDirectory(ruz));
    EXPECT_EQ(FLNTF_QGFRepeat(ruz, 2, true), 1);
    EXPECT_EQ(ruz->lutDir->at(0).params.IntensityFactor, 0.8);
    FLNTFLut lut;
    EXPECT_FALSE(FLNTF_GetLutEntry(ruz, 2, lut));
    EXPECT_EQ(lut[200], 200);
}

TEST(RuzFile, RefusesWhatCannotBeTrue) {
    EXPECT_EQ(errorOf(plainJob()), ntfNone);
    const struct {
        std::size_t at;
        std::int32_t value;
        FLNTFError error;
    } cases[] = {{0, 0x170698, ntfNoRuzFile}, {4, 7, ntfVersion},      {8, -1, ntfReadError},
                 {8, 65537, ntfReadError},    {353, -1, ntfReadError}, {353, 65537, ntfReadError}};
    for (const auto& c : cases) {
        std::string bytes = plainJob();
        setInt(bytes, c.at, c.value);
        EXPECT_EQ(errorOf(bytes), c.error) << c.at << ": " << c.value;
    }
    for (const double value : {std::nan(""), HUGE_VAL}) {
        std::string bytes = plainJob();
        setReal(bytes, 36, value); // of the drum's speed
        EXPECT_EQ(errorOf(bytes), ntfReadError);
    }
    std::string tables = plainJob(); // more than there ever are
    setInt(tables, 407, 1 << 30);
    setInt(tables, 411, 1024);
    EXPECT_EQ(errorOf(tables), ntfReadError);
    EXPECT_EQ(FLNTF_AnnouncedSize(tables), FLNTF_headerSize);
    EXPECT_EQ(errorOf("GET "), ntfNoRuzFile);

    ErrorLevel level;
    EXPECT_FALSE(FLNTF_Open("missing", FLNTFAccess::Read));
    job::save("cut.ruz", plainJob().substr(0, 700));
    EXPECT_FALSE(FLNTF_Open("cut.abc", FLNTFAccess::Change));
    EXPECT_EQ(job::lastReason(), "The job is damaged or incomplete.");
    EXPECT_EQ(job::load("cut.ruz").size(), 700u);

    std::string range = plainJob(); // the grey levels of a layer, which only a save needs
    setInt(range, 407, 1);
    setInt(range, 411, 1024);
    setInt(range, 439, 2);
    range.resize(1024 + 2048);
    setInt(range, 1024 + 1282, std::numeric_limits<std::int32_t>::min());
    job::save("range.ruz", range);
    EXPECT_TRUE(FLNTF_Open("range", FLNTFAccess::Read));
    EXPECT_FALSE(FLNTF_Open("range", FLNTFAccess::Change));
}

TEST(RuzFile, GoesOverAConnection) {
    const std::uint16_t port = FreePort();
    auto service = Socket_SetupService(port, 4096);
    Peer peer(port);
    ASSERT_TRUE(Socket_WaitForRequests(*service, 60000));
    auto connection = Socket_AcceptConn(*service);
    const std::string bytes = plainJob();
    auto ruz = FLNTF_OpenFromBytes(bytes);
    std::string written = rewritten(ruz);
    FLNTF_WriteOnSocket(ruz, connection);
    EXPECT_EQ(FLNTF_error, ntfNone);
    EXPECT_TRUE(peer.receive(FLNTF_headerSize) == written);
    Socket_CloseConn(connection);
    const ErrorLevel level;
    FLNTF_WriteOnSocket(ruz, connection);
    EXPECT_EQ(FLNTF_error, ntfNotConnected);
}

TEST(RuzFile, IsSentAsItIsSaved) {
    const std::uint16_t port = FreePort();
    auto service = Socket_SetupService(port, 4096);
    Peer peer(port);
    ASSERT_TRUE(Socket_WaitForRequests(*service, 60000));
    auto connection = Socket_AcceptConn(*service);

    auto ruz = FLNTF_Create("sent", 50000);
    FLNTFParams params;
    FLNTF_GetParams(ruz, params);
    params.layer.layerCount = 2;
    FLNTF_SetParams(ruz, params);
    FLNTFAreaParams area;
    area.engraveKindSet.add(FLEngraveKind::Kind3D);
    std::string name, message;
    FLNTF_AddQGF(ruz, name, area);
    FLNTF_WriteOnSocket(ruz, connection);
    EXPECT_EQ(FLNTF_error, ntfNone);
    ASSERT_TRUE(FLNTF_Save(ruz, message)) << message;
    const std::string saved = job::load("sent.ruz");
    EXPECT_GT(saved.size(), FLNTF_headerSize);

    const ErrorLevel level; // nothing else is sent
    params.LaserGradation = "missing.grd";
    FLNTF_SetParams(ruz, params);
    FLNTF_WriteOnSocket(ruz, connection);
    EXPECT_EQ(FLNTF_error, ntfGradation);
    params.layer.firstLayer = 3;
    FLNTF_SetParams(ruz, params);
    FLNTF_WriteOnSocket(ruz, connection);
    EXPECT_EQ(FLNTF_error, ntfWriteError);
    Socket_CloseConn(connection);
    EXPECT_TRUE(peer.receive(2 * saved.size()) == saved);

    // A job that was only read keeps its areas also where it could do without.
    std::string read = plainJob();
    setInt(read, 353, 1);
    setInt(read, 357, FLNTF_headerSize);
    read.resize(FLNTF_headerSize + 20);
    setInt(read, FLNTF_headerSize, 1);
    EXPECT_EQ(rewritten(FLNTF_OpenFromBytes(read)).size(), read.size());
}

TEST(RuzFile, SurvivesDamage) {
    const ErrorLevel level;
    std::mt19937 noise(1);
    std::size_t refused = 0;
    for (const fs::path& path : job::samples()) {
        const std::string bytes = job::load(path);
        for (std::size_t size = 0; size < bytes.size(); size += 499)
            EXPECT_NE(errorOf(bytes.substr(0, size)), ntfNone) << path << " cut at " << size;
        for (int i = 0; i < 30; ++i) {
            std::string damaged = bytes;
            for (int flips = 0; flips < 3; ++flips)
                damaged[noise() % (i % 2 ? 1024 : damaged.size())] ^= static_cast<char>(1 << noise() % 8);
            const auto ruz = FLNTF_OpenFromBytes(damaged);
            if (!ruz) ++refused;
            FLNTF_TracksToEngrave(ruz, -1);
            for (std::int32_t area = 1; ruz && area <= FLNTF_AreaCount(ruz); ++area)
                FLNTF_FindLastJobArea(ruz, area);
        }
    }
    EXPECT_GT(refused, 10u);
}
