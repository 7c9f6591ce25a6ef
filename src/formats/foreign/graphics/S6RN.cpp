#include "formats/foreign/graphics/S6RN.h"

#include "formats/common/FormatInput.h"
#include "formats/common/FormatOutput.h"

#include <algorithm>

namespace {

constexpr ByteOrder order = ByteOrder::LittleEndian;
constexpr std::uint16_t magic = 0xE880;
constexpr std::size_t longestRun = 32765;
constexpr std::size_t makerField = 6, heightField = 160, widthField = 162;

using Header = std::array<std::uint8_t, 1024>;

} // namespace

struct S6RN {
    bool writing;
    std::int32_t width = 0, inLine = 0;
    S6RNPixel pixel{};      // of the current run
    std::size_t length = 0; // what it has collected, or has left
    FormatInput input{};
    FormatOutput output{};
};

namespace {

void EndRun(S6RN& rn6) {
    if (rn6.length == 0) return;
    for (const std::uint8_t byte : rn6.pixel) rn6.output.Byte(byte);
    rn6.output.Number(static_cast<std::uint16_t>(std::exchange(rn6.length, 0)), order);
}

// Tells how many of the next pixels have the current run's colour, run by run.
template <class Take> bool TakePixels(S6RN& rn6, std::size_t count, Take take) {
    while (count > 0) {
        if (rn6.length == 0) {
            for (std::uint8_t& byte : rn6.pixel) byte = rn6.input.Byte();
            rn6.length = rn6.input.Number<std::uint16_t>(order);
        }
        if (rn6.length == 0) {
            rn6.input.Close();
            return false;
        }
        const std::size_t some = std::min(count, rn6.length);
        take(some);
        rn6.length -= some;
        count -= some;
    }
    return true;
}

} // namespace

void Free(S6RN* rn6) noexcept {
    FreeRecord(rn6);
}

Owned<S6RN> S6RN_RN6createFile(std::string_view name, std::int32_t width, std::int32_t height) {
    if (!std::in_range<std::uint16_t>(width) || !std::in_range<std::uint16_t>(height)) {
        FileIO_ioError = ioTooLarge;
        return nullptr;
    }
    auto rn6 = MakeOwned<S6RN>(true, width);
    if (!rn6->output.Create(name)) return nullptr;
    Header header{};
    const std::pair<std::size_t, std::int32_t> fields[] = {
        {0, magic}, {4, 1}, {heightField, height}, {widthField, width}, {168, 11}, {176, 1024}};
    for (const auto& [at, value] : fields) StoreNumber(&header[at], static_cast<std::uint16_t>(value), order);
    std::ranges::copy(std::string_view("Quelor Yolt"), &header[makerField]);
    rn6->output.Write(header);
    return rn6;
}

bool S6RN_RN6writePixel(S6RN& rn6, S6RNPixel pixel) {
    if (rn6.inLine == rn6.width) {
        EndRun(rn6);
        rn6.inLine = 0;
    }
    ++rn6.inLine;
    return S6RN_RN6writePixels(rn6, pixel, 1);
}

bool S6RN_RN6writePixels(S6RN& rn6, S6RNPixel pixel, std::size_t count) {
    while (count > 0) {
        if (pixel != rn6.pixel || rn6.length == longestRun) EndRun(rn6);
        const std::size_t some = std::min(count, longestRun - rn6.length);
        rn6.pixel = pixel;
        rn6.length += some;
        count -= some;
    }
    return rn6.output.ok();
}

Owned<S6RN> S6RN_RN6openFile(std::string_view name, std::int32_t& width, std::int32_t& height) {
    auto rn6 = MakeOwned<S6RN>(false);
    if (!rn6->input.Open(name)) return nullptr;
    Header header;
    if (!rn6->input.Read(header) || LoadNumber<std::uint16_t>(&header[0], order) != magic) {
        rn6 = nullptr;
        FileIO_ioError = ioEndOfFile;
        return nullptr;
    }
    width = LoadNumber<std::uint16_t>(&header[widthField], order);
    height = LoadNumber<std::uint16_t>(&header[heightField], order);
    return rn6;
}

bool S6RN_RN6readPixel(S6RN& rn6, S6RNPixel& pixel) {
    return TakePixels(rn6, 1, [&](std::size_t) { pixel = rn6.pixel; });
}

bool S6RN_RN6Skip(S6RN& rn6, std::size_t count) {
    return TakePixels(rn6, count, [](std::size_t) {});
}

bool S6RN_RN6write(S6RN& source, S6RN& destination, std::size_t count) {
    return TakePixels(source, count,
                      [&](std::size_t some) { S6RN_RN6writePixels(destination, source.pixel, some); }) &&
           destination.output.ok();
}

bool S6RN_RN6finishRun(Owned<S6RN>& rn6) {
    const Owned<S6RN> file = std::move(rn6);
    if (!file || !file->writing) return true;
    EndRun(*file);
    return file->output.Close();
}
