#include "formats/own/SRunRLD.h"

#include "image/SScan.h"

#include <algorithm>

std::size_t SRunRLD_Expand(std::span<const std::uint8_t> code, bool framed, std::size_t width,
                           std::uint8_t* runLengths, std::span<std::uint8_t> indices) {
    std::size_t entries = 0, pixels = 0;
    const auto put = [&](std::uint8_t index, std::size_t length) {
        if (width > 0) length = std::min(length, width - pixels);
        pixels += length;
        while (length > 0 && entries < indices.size()) {
            const std::size_t part =
                std::min<std::size_t>(length, runLengths ? 255 : indices.size() - entries);
            const std::size_t made = runLengths ? 1 : part;
            if (runLengths) runLengths[entries] = static_cast<std::uint8_t>(part);
            std::fill_n(&indices[entries], made, index);
            entries += made;
            length -= part;
        }
    };
    if (framed) code = code.size() < 4 ? code.first(0) : code.subspan(2, code.size() - 4);
    while (code.size() >= 2) {
        const bool extended = code[1] == 0;
        const std::size_t length = !extended ? code[1]
                                   : code.size() >= 4
                                       ? LoadNumber<std::uint16_t>(&code[2], ByteOrder::BigEndian)
                                       : 0u;
        if (length == 0) break;
        put(code[0], length);
        code = code.subspan(extended ? 4 : 2);
    }
    if (pixels < width) put(0, width - pixels);
    return entries;
}

void SRunRLD_GetColors(std::span<const std::uint8_t> indices, const SImageLUT& lut, std::size_t channels,
                       SScan& scan) {
    const std::size_t entries = std::min(indices.size(), scan.allocLength);
    // Channel 0 last: it may hold the indices.
    for (std::size_t c = std::min({channels, lut[0].size(), static_cast<std::size_t>(scan.channelCount)});
         c-- > 0;) {
        std::uint8_t* values = scan.channels[c];
        for (std::size_t i = 0; i < entries; ++i) values[i] = lut[indices[i]][c];
        scan.uniChannels.remove(c);
    }
    scan.entries = entries;
}
