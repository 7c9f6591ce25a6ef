// Rotations of 100,000 pixels, put together from the lines of one to eight beams: copying a whole buffer, and
// for the reader copying a line, are the bounds.
#include "base/Bytes.h"
#include "containers/InputStream.h"
#include "image/SScan.h"
#include "server/engrave/TarvBuffer.h"
#include "server/engrave/TarvQGF.h"
#include "server/protocol/FVconfiguration.h"
#include "server/protocol/FVmessage.h"

#include <benchmark/benchmark.h>

#include <cstring>
#include <numeric>
#include <vector>

namespace {

constexpr std::size_t pixels = 100000;

void CopyBuffer(benchmark::State& state) {
    const std::vector<std::uint8_t> from(8 * pixels, 1);
    std::vector<std::uint8_t> to(8 * pixels);
    for (auto _ : state) {
        std::memcpy(to.data(), from.data(), to.size());
        benchmark::ClobberMemory();
    }
}

void FillBuffer(benchmark::State& state) {
    FVconfiguration_InitConfig(FVconfiguration_config);
    if (state.range(1)) FVconfiguration_config.multiBeamIntensityFacBoth1 = 0.9;
    const auto beams = static_cast<std::size_t>(state.range(0));
    TarvBufferParameters parameters;
    parameters.size = 8 * pixels;
    parameters.beamCount = static_cast<std::uint32_t>(beams);
    parameters.bilevel = parameters.helix = true;
    parameters.circumferenceOffset = 1000;
    std::iota(parameters.beamMapping.begin(), parameters.beamMapping.end(), 0);
    Owned<FVmessage> message;
    const auto ring = TarvBuffer_Create(parameters, message);
    const std::vector<std::uint8_t> line(pixels, 255);
    for (auto _ : state) {
        for (std::size_t track = 0; track < beams; ++track) TarvBuffer_Fill(ring, track, line);
        TarvBuffer_CompensateBeamIntensities(ring);
        TarvBuffer_FillTarvBoxBuffer(nullptr, ring, true); // no board
    }
}

void CopyLine(benchmark::State& state) {
    const std::vector<std::uint8_t> from(pixels, 1);
    std::vector<std::uint8_t> to(pixels);
    for (auto _ : state) {
        std::memcpy(to.data(), from.data(), to.size());
        benchmark::ClobberMemory();
    }
}

// Grey lines that were too noisy to be packed.
struct Sender {
    static constexpr std::size_t headerSize = 1024, recordSize = 8 + pixels;
    std::vector<std::uint8_t> data = std::vector<std::uint8_t>(headerSize + recordSize, 77);
    std::size_t at = 0;

    Sender() {
        std::fill_n(data.begin(), headerSize, 0);
        const auto number = [this](std::size_t offset, std::int32_t value) {
            StoreNumber(&data[offset], value, ByteOrder::BigEndian);
        };
        const auto real = [this](std::size_t offset, double value) { std::memcpy(&data[offset], &value, 8); };
        number(0, 0x00070499);
        number(4, 5);
        number(8, 10'000'000);
        number(12, pixels);
        real(16, 1000);
        real(24, 1000);
        data[46] = 1; // grey
        real(48, 1);
        real(72, 10);
        number(388, 1);
        number(392, 1);
        number(headerSize, 0);
        number(headerSize + 4, -static_cast<std::int32_t>(pixels));
    }

    static bool Read(void* context, BytesOut buffer) {
        Sender& sender = *static_cast<Sender*>(context);
        if (sender.at == sender.data.size()) sender.at = headerSize;
        if (buffer.size() > sender.data.size() - sender.at) return false;
        std::memcpy(buffer.data(), &sender.data[sender.at], buffer.size());
        sender.at += buffer.size();
        return true;
    }
};

void ReadLine(benchmark::State& state) {
    Sender sender;
    Owned<FVmessage> message;
    const auto qgf =
        TarvQGF_Open(InputStream_CreateGeneric(Sender::Read, InputStream_NoopSkip,
                                               InputStream_AlwaysAvailable, InputStream_NoopClose, &sender),
                     "", message);
    FLNTFLut levels;
    for (std::int32_t v = 0; v < 256; ++v) levels[static_cast<std::size_t>(v)] = v / 2;
    TarvQGF_SetLUT(qgf, 0, levels);
    const auto scan = SScan_Create(1, pixels, false);
    for (auto _ : state)
        if (!TarvQGF_ReadScan(qgf, 0, scan, message)) state.SkipWithError("cannot read");
}

} // namespace

BENCHMARK(CopyBuffer);
BENCHMARK(FillBuffer)->ArgsProduct({{1, 3, 8}, {0, 1}})->ArgNames({"beams", "compensated"});
BENCHMARK(CopyLine);
BENCHMARK(ReadLine);
