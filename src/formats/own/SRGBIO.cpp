#include "formats/own/SRGBIO.h"

#include "formats/common/FormatOutput.h"
#include "formats/common/Runs.h"
#include "formats/common/SBuffIO.h"

#include <algorithm>
#include <vector>

namespace {

constexpr ByteOrder order = ByteOrder::BigEndian;
constexpr std::size_t longestRun = 256;

struct Run {
    std::array<std::uint8_t, 3> colour;
    std::size_t length;
};

} // namespace

struct SRGBIO {
    std::size_t width;
    bool reverse;
    Owned<SBuffIO> input{};
    FormatOutput output{};
    Run rest{};              // what the last line has left over
    std::vector<Run> line{}; // from the left
};

namespace {

Run NextRun(SRGBIO& rgb) {
    std::array<std::uint8_t, SRGBIO_runSize> bytes;
    for (std::uint8_t& byte : bytes)
        byte = rgb.reverse ? SBuffIO_BufGetREV(*rgb.input) : SBuffIO_BufGetFWD(*rgb.input);
    if (rgb.reverse) std::ranges::reverse(bytes);
    return {{bytes[0], bytes[1], bytes[2]}, bytes[3] + std::size_t{1}};
}

bool NextLine(SRGBIO& rgb) {
    if (!rgb.input) return false;
    rgb.line.clear();
    for (std::size_t left = rgb.width; left > 0;) {
        if (rgb.rest.length == 0) rgb.rest = NextRun(rgb);
        if (SBuffIO_BufEOF(*rgb.input)) return false;
        const std::size_t length = std::min(rgb.rest.length, left);
        rgb.line.push_back({rgb.rest.colour, length});
        rgb.rest.length -= length;
        left -= length;
    }
    if (rgb.reverse) std::ranges::reverse(rgb.line);
    return true;
}

std::nullptr_t Refuse() {
    FileIO_ioError = ioFailed;
    return nullptr;
}

} // namespace

void Free(SRGBIO* rgb) noexcept {
    FreeRecord(rgb);
}

Owned<SRGBIO> SRGBIO_Open(std::string_view name, SRGBIODirection direction, std::int32_t& width,
                          std::int32_t& height) {
    Owned<SBuffIO> input = SBuffIO_OpenBufFile(name);
    if (!input) return nullptr;
    std::uint8_t header[SRGBIO_headerSize];
    for (std::uint8_t& byte : header) byte = SBuffIO_BufGetFWD(*input);
    const bool reverse = direction == SRGBIODirection::Reverse;
    if (SBuffIO_BufEOF(*input) || (reverse && input->input.size() % SRGBIO_runSize != 0)) {
        input = nullptr;
        return Refuse();
    }
    height = LoadNumber<std::uint16_t>(header, order);
    width = LoadNumber<std::uint16_t>(header + 2, order);
    SBuffIO_DefBufDataWindow(*input, SRGBIO_headerSize, -1);
    return MakeOwned<SRGBIO>(static_cast<std::size_t>(width), reverse, std::move(input));
}

Owned<SRGBIO> SRGBIO_Create(std::string_view name, SRGBIODirection direction, std::int32_t width,
                            std::int32_t height) {
    if (direction == SRGBIODirection::Reverse || !std::in_range<std::uint16_t>(width) ||
        !std::in_range<std::uint16_t>(height)) {
        return Refuse();
    }
    auto rgb = MakeOwned<SRGBIO>(static_cast<std::size_t>(width), false);
    if (!rgb->output.Create(name)) return Refuse();
    rgb->output.Number(static_cast<std::uint16_t>(height), order);
    rgb->output.Number(static_cast<std::uint16_t>(width), order);
    return rgb;
}

bool SRGBIO_Read(SRGBIO& rgb, const ChannelSet& selected, SScan& scan) {
    if (!NextLine(rgb)) return false;
    ChannelSet colours = selected;
    for (std::size_t c = 3; c < ChannelSet_size; ++c) colours.remove(c);
    RunSink sink(scan, colours, rgb.width);
    for (const Run& run : rgb.line) {
        const std::size_t half = run.length == longestRun ? longestRun / 2 : 0; // too long for a scan's run
        if (half > 0) sink.Put(half, run.colour.data());
        sink.Put(run.length - half, run.colour.data());
    }
    return true;
}

bool SRGBIO_Skip(SRGBIO& rgb) {
    return NextLine(rgb);
}

bool SRGBIO_Write(SRGBIO& rgb, const SScan& scan) {
    if (scan.channelCount < 3) return false;
    Runs_ForEach(scan, 3, rgb.width, longestRun, [&](std::size_t entry, std::size_t length) {
        for (std::size_t c = 0; c < 3; ++c) rgb.output.Byte(scan.channels[c][entry]);
        rgb.output.Byte(static_cast<std::uint8_t>(length - 1));
    });
    return rgb.output.ok();
}

bool SRGBIO_Close(Owned<SRGBIO>& rgb) {
    const bool whole = !rgb || rgb->input || rgb->output.Close();
    rgb = nullptr;
    return whole;
}
