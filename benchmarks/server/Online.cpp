// Engraving data that arrive at the data connection.
#include "Bench.h"
#include "Peer.h"
#include "server/Board.h"
#include "server/Gravure.h"
#include "server/Rotations.h"

#include "base/messages/Messages.h"
#include "containers/streams/InputStream.h"
#include "image/SScan.h"
#include "server/TarvDataService.h"
#include "server/TarvEngravingJob.h"
#include "server/qgf/SQGFHandle.h"
#include "std/base/libbase/Memory.h"

#include <fstream>
#include <iterator>

namespace {

constexpr std::int32_t endless = 10'000'000; // lines

std::string JobFile() {
    auto ruz = FLNTF_Create("job", 100'000);
    FLNTFParams params;
    FLNTF_GetParams(ruz, params);
    params.MultiChannel = rotationBeams;
    params.LaserIntensity = 100;
    FLNTF_SetParams(ruz, params);
    std::string qgfName;
    FLNTF_AddQGFAndTracks(ruz, endless, qgfName, FLNTFAreaParams());
    FLNTF_Close(ruz);
    std::ifstream file("job.ruz", std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

class Job {
public:
    explicit Job(const Gravure& gravure)
        : peer_(gravure.Header(endless), gravure.Stream()),
          job_(TarvEngraving_CreateOnline(Socket_Connect("127.0.0.1", peer_.port(), TarvDataService_ringSize),
                                          JobFile())) {
        job_->yield = [](FVmachineStatus&) {}; // when the sender is late
        Require(!job_->message, "cannot open the job");
    }
    TarvEngraving* operator->() const { return job_; }
    operator TarvEngraving*() const { return job_; }

private:
    Peer peer_;
    Owned<TarvEngraving> job_;
};

const Goal received(1.2, "a system call for each 16 KiB, the data port's ring");
const Row noisy("gravure: noisy lines of version 2, as they arrive", "decoding them in memory", received, [] {
    const ErrorLevel level;
    constexpr std::size_t width = 8192;
    constexpr std::int32_t lines = 500;
    const Gravure gravure(2, Picture::Noise, width, lines);
    const Job job(gravure);
    Owned<FVmessage> message;
    const auto stream = TarvEngraving_OpenQgfCB(1, job, message);
    const auto qgf = SQGF_OpenFromStream(stream, "");
    const auto scan = SScan_Create(1, width, false);
    std::vector<std::uint8_t> line(width);
    Compare(
        [&] {
            for (std::int32_t i = 0; i < lines; ++i)
                Require(SQGF_ReadScan(qgf, scan), "cannot read engraving data");
        },
        [&] {
            for (const std::string& record : gravure.records) {
                SQGFWindow window{line};
                SQGF_BufferToScanRLC({reinterpret_cast<const std::uint8_t*>(&record[4]), record.size() - 4},
                                     SQGFCoding::Bilevel, window);
            }
        });
});

const Goal aim(1.3, "the emulated board copies it once more");
const Row road("server: a rotation from the connection to the board", "inflate, expand, interleave", aim, [] {
    const ErrorLevel level;
    const Owned<TarvBox> box = OpenEmulatedBoard();
    Gravure gravure(3, Picture::Screened, rotationPixels, 80);
    const Job job(gravure);
    const auto cache = TarvQGFcache_Create(job->ruz, job->source, TarvEngraving_OpenQgfCB, job);
    Owned<FVmessage> message;
    const auto area = TarvEngraveArea_Create(job->ruz, cache, 0, 0, 1, message);
    TarvEngraveParameters parameters;
    TarvEngraveArea_GetTarvEngraveParameter(area, parameters);
    TarvBox_PrepareEngraving(box, parameters);
    FLNTFParams params;
    FLNTF_GetParams(job->ruz, params);
    const auto ring = TarvEngraveArea_CreateBuffer(area, params, box, message);
    TarvBox_SkipToEngravingPosition(box, TarvEngraveArea_AxialPosition(area));
    TarvBox_StartEngraving(box);

    std::int32_t tracks = 0, repeats = 0;
    const auto fill = [&] {
        while (TarvBox_GetFreeBuffers(box) == 0) {
        }
        Require(TarvEngraveArea_FillTarvBoxBuffer(box, area, ring, tracks, repeats, message),
                "cannot fill the board's buffer");
    };
    const std::size_t buffers = TarvBox_GetTotalBuffers(box);
    for (std::size_t i = 0; i < 2 * buffers; ++i) fill(); // the board's memory is there then

    Inflating inflating;
    std::size_t line = 0, rotation = 0;
    std::vector<std::uint8_t> coded(2 * rotationPixels), lines(rotationBeams * rotationPixels);
    std::vector<std::uint8_t> memory(buffers * lines.size(), 1); // like the board's
    Compare(fill, [&] {
        for (std::size_t beam = 0; beam < rotationBeams; ++beam) {
            const std::size_t size = inflating(gravure.records[line++ % gravure.records.size()], coded);
            SQGFWindow window{std::span(lines).subspan(beam * rotationPixels, rotationPixels)};
            SQGF_BufferToScanRLC({coded.data(), size}, SQGFCoding::Bilevel, window);
        }
        ComposeEight(lines.data(), rotationPixels, &memory[rotation++ % buffers * lines.size()],
                     rotationPixels);
    });
});

} // namespace
