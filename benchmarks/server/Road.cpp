// The whole road of a job's data, from the connection to the board.
#include "Bench.h"
#include "Peer.h"
#include "server/Board.h"
#include "server/Gravure.h"
#include "server/Rotations.h"

#include "base/Messages.h"
#include "containers/InputStream.h"
#include "ipc/Socket.h"
#include "server/engrave/TarvEngraveArea.h"
#include "server/protocol/FVconfiguration.h"
#include "server/protocol/FVmessage.h"
#include "server/qgf/SQGFHandle.h"
#include "std/base/libbase/Memory.h"

namespace {

Owned<FLNTFHandle> MakeJob(std::int32_t tracks) {
    auto job = FLNTF_Create("job", 100'000);
    FLNTFParams params;
    FLNTF_GetParams(job, params);
    params.MultiChannel = rotationBeams;
    params.LaserIntensity = 100;
    params.HelixCompensationMode = FLHelixCompensationMode::None;
    FLNTF_SetParams(job, params);
    std::string qgfName;
    FLNTF_AddQGFAndTracks(job, tracks, qgfName, FLNTFAreaParams());
    FLNTF_Close(job);
    return FLNTF_Open("job", FLNTFAccess::Read);
}

Owned<InputStream> Connect(std::int32_t, void* peer, Owned<FVmessage>&) {
    return InputStream_CreateFromSocket(
        Socket_Connect("127.0.0.1", static_cast<Peer*>(peer)->port(), 64 << 10));
}

const Row road("server: a rotation from the connection to the board", "inflate, expand, interleave", 1.3, [] {
    const ErrorLevel level;
    constexpr std::int32_t endless = 10'000'000;
    const Owned<TarvBox> box = OpenEmulatedBoard();
    Gravure gravure(3, false, rotationPixels, 80);
    Peer peer(gravure.Header(endless), gravure.Stream());
    const auto job = MakeJob(endless);
    const auto cache = TarvQGFcache_Create(job, TarvJobSource::FTP, Connect, &peer);
    Owned<FVmessage> message;
    const auto area = TarvEngraveArea_Create(job, cache, 0, 0, 1, message);
    if (message) {
        std::string text;
        FVmessage_GetText(message, false, text);
        Require(false, text.c_str());
    }
    TarvEngraveParameters parameters;
    TarvEngraveArea_GetTarvEngraveParameter(area, parameters);
    TarvBox_PrepareEngraving(box, parameters);
    FLNTFParams params;
    FLNTF_GetParams(job, params);
    const auto ring = TarvEngraveArea_CreateBuffer(area, params, box, message);
    TarvBox_SkipToEngravingPosition(box, TarvEngraveArea_AxialPosition(area));
    TarvBox_StartEngraving(box);

    std::int32_t tracks = 0, repeats = 0;
    std::size_t line = 0, rotation = 0;
    Inflating inflating;
    std::vector<std::uint8_t> coded(2 * rotationPixels), lines(rotationBeams * rotationPixels);
    const std::size_t buffers = TarvBox_GetTotalBuffers(box);
    std::vector<std::uint8_t> memory(buffers * lines.size(), 1); // like the board's
    const auto fill = [&] {
        while (TarvBox_GetFreeBuffers(box) == 0) {
        }
        Require(TarvEngraveArea_FillTarvBoxBuffer(box, area, ring, tracks, repeats, message),
                "cannot fill the board's buffer");
    };
    for (std::size_t i = 0; i < 2 * buffers; ++i) fill(); // the board's memory is there then
    Compare(fill, [&] {
        for (std::size_t beam = 0; beam < rotationBeams; ++beam) {
            const std::size_t size = inflating(gravure.records[line++ % gravure.records.size()], coded);
            SQGFWindow window{std::span(lines).subspan(beam * rotationPixels, rotationPixels)};
            SQGF_BufferToScanRLC({coded.data(), size}, SQGFCoding::Bilevel, window);
        }
        ComposeEight(lines.data(), &memory[rotation++ % buffers * lines.size()], rotationPixels);
    });
});

} // namespace
