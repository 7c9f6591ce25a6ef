#include "image/overviews/Stealth.h"

#include "base/process/Processe.h"

#include <algorithm>
#include <array>
#include <cstdio>

namespace {

constexpr std::array<std::uint8_t, 3> mark{'Q', 'F', 0};
constexpr std::size_t numberAt = 3, countAt = 4, textAt = 5;
constexpr std::size_t mostCharacters = 7, longestPacket = 14;
constexpr std::size_t mostPackets = ste_longestPath / mostCharacters + 1;

constexpr int lineDepth = 2;
constexpr std::size_t pixelsPerByte = 8 / lineDepth;

constinit int chosenDepth = lineDepth;

[[noreturn]] void Quit(const std::string& reason) {
    std::fputs(reason.c_str(), stderr);
    Processe_SetExitStatus(ExitStatus::Error);
    Processe_CleanupAndExit();
}

std::uint8_t* Embed(std::span<const std::uint8_t> data, std::uint8_t* pixels, std::size_t stride, int depth) {
    const int mask = (1 << depth) - 1;
    for (const std::uint8_t byte : data) {
        for (int shift = 0; shift < 8; shift += depth, pixels += stride) {
            int value = (*pixels & ~mask) | (byte >> shift & mask);
            // No line ends, inverted or not: programs that pass the pixels on may change those.
            if (depth == 2 && (value == 0x0A || value == 0x0D || value == 0xF2 || value == 0xF5)) value ^= 4;
            *pixels = static_cast<std::uint8_t>(value);
        }
    }
    return pixels;
}

void Extract(std::span<std::uint8_t> data, const std::uint8_t* pixels, std::size_t stride, int depth,
             bool complemented) {
    const int mask = (1 << depth) - 1;
    std::size_t at = 0;
    for (std::uint8_t& byte : data) {
        int value = 0;
        for (int shift = 0; shift < 8; shift += depth, at += stride) value |= (pixels[at] & mask) << shift;
        byte = static_cast<std::uint8_t>(complemented ? ~value : value);
    }
}

struct Packet {
    std::size_t characters() const { return bytes[countAt]; }
    bool last() const { return characters() < mostCharacters; }
    std::span<const std::uint8_t> checked() const { return {bytes.data(), textAt + characters()}; }
    std::span<const std::uint8_t> whole() const { return {bytes.data(), textAt + characters() + 2}; }

    std::array<std::uint8_t, longestPacket> bytes{};
};

Packet PacketOf(std::string_view path, std::size_t number) {
    const std::string_view text = path.substr(number * mostCharacters, mostCharacters);
    Packet packet;
    std::ranges::copy(mark, packet.bytes.begin());
    packet.bytes[numberAt] = static_cast<std::uint8_t>(number);
    packet.bytes[countAt] = static_cast<std::uint8_t>(text.size());
    std::ranges::copy(text, &packet.bytes[textAt]);
    const std::uint16_t crc = ste_GenerateCRC(packet.checked());
    packet.bytes[textAt + text.size()] = static_cast<std::uint8_t>(crc);
    packet.bytes[textAt + text.size() + 1] = static_cast<std::uint8_t>(crc >> 8);
    return packet;
}

bool IsSound(const Packet& packet) {
    if (packet.characters() > mostCharacters) return false;
    const auto crc = packet.whole().last(2);
    return ste_CheckCRC(packet.checked(), static_cast<std::uint16_t>(crc[0] | crc[1] << 8));
}

// ---- The search -----------------------------------------------------------------------------------------

constexpr std::size_t widestStride = 4;
constexpr std::size_t leastToLookAt = mark.size() * pixelsPerByte * widestStride;
constexpr std::size_t patience = 10000;

struct Search {
    std::array<std::optional<std::string>, mostPackets> texts;
    std::size_t packets = 0; // of the path; 0 until its last one has come
    std::size_t examined = 0;
    bool anyPacket = false, givenUp = false;
};
constinit Lasting<Search> search;

struct Layout {
    std::size_t stride;
    bool complemented;
};

std::optional<Layout> MarkAt(const std::uint8_t* pixels) {
    static constexpr Layout layouts[] = {{1, false}, {1, true}, {3, false}, {3, true}, {4, false}, {4, true}};
    for (const Layout layout : layouts) {
        std::array<std::uint8_t, mark.size()> found;
        Extract(found, pixels, layout.stride, lineDepth, layout.complemented);
        if (found == mark) return layout;
    }
    return std::nullopt;
}

void Keep(const Packet& packet) {
    const std::size_t number = packet.bytes[numberAt];
    if (number >= mostPackets) return;
    const auto text = packet.checked().subspan(textAt);
    search->texts[number].emplace(text.begin(), text.end());
    search->anyPacket = true;
    if (packet.last()) search->packets = number + 1;
}

std::optional<std::string> WholePath() {
    if (search->packets == 0) return std::nullopt;
    std::string path;
    for (const auto& text : std::span(search->texts).first(search->packets)) {
        if (!text) return std::nullopt;
        path += *text;
    }
    return path;
}

} // namespace

struct ste_Encoder {
    std::string path;
    std::size_t width = 0;
    std::size_t number = 0; // of the next packet
    Packet packet{};
    std::size_t pending = 0; // its last bytes, for which the line had no room
};

void Free(ste_Encoder* encoder) noexcept {
    FreeRecord(encoder);
}

Owned<ste_Encoder> ste_Create(std::string_view path, std::size_t width, std::size_t height) {
    ste_SetBitDepth(lineDepth);
    if (path.size() > ste_longestPath || width < pixelsPerByte * longestPacket ||
        pixelsPerByte * path.size() > width * height) {
        return nullptr;
    }
    return MakeOwned<ste_Encoder>(std::string(path), width);
}

// The pixels that make no whole byte are left out in front of a packet, so that the one that is cut by the
// line's end goes on in the next line without a gap.
void ste_EncodeScanline(ste_Encoder& encoder, std::uint8_t* line) {
    std::uint8_t* const end = line + encoder.width;
    std::uint8_t* at = encoder.pending == 0
                           ? line + encoder.width % pixelsPerByte
                           : Embed(encoder.packet.whole().last(encoder.pending), line, 1, lineDepth);
    encoder.pending = 0;
    while (at < end) {
        encoder.packet = PacketOf(encoder.path, encoder.number);
        encoder.number = encoder.packet.last() ? 0 : encoder.number + 1;
        auto bytes = encoder.packet.whole();
        if (const auto room = static_cast<std::size_t>(end - at); bytes.size() * pixelsPerByte >= room) {
            at += room % pixelsPerByte;
            encoder.pending = bytes.size() - room / pixelsPerByte;
            bytes = bytes.first(room / pixelsPerByte);
        }
        at = Embed(bytes, at, 1, lineDepth);
    }
}

void ste_Destroy(Owned<ste_Encoder>& encoder) {
    encoder = nullptr;
}

void ste_InitDecodePath() {
    *search = {};
}

std::optional<std::string> ste_DecodePath(std::vector<std::uint8_t>& pixels) {
    if (search->givenUp) pixels.clear();
    std::size_t at = 0;
    bool atPacket = false;
    for (; pixels.size() - at >= leastToLookAt; ++at) {
        const auto layout = MarkAt(&pixels[at]);
        if (!layout) continue;
        const std::size_t step = pixelsPerByte * layout->stride;
        atPacket = pixels.size() - at < longestPacket * step; // its rest is still to come
        if (atPacket) break;
        Packet packet;
        Extract(packet.bytes, &pixels[at], layout->stride, lineDepth, layout->complemented);
        atPacket = IsSound(packet);
        if (!atPacket) continue;
        Keep(packet);
        at += std::max<std::size_t>(packet.characters() * step, 1); // an empty one must be passed, too
        break;
    }
    pixels.erase(pixels.begin(), pixels.begin() + static_cast<std::ptrdiff_t>(at));
    search->examined += at;
    search->givenUp = search->examined > patience && !search->anyPacket;
    return atPacket ? WholePath() : std::nullopt;
}

void ste_SetBitDepth(int depth) {
    if (depth != 1 && depth != 2 && depth != 4 && depth != 8)
        Quit("Illegal bitcount " + std::to_string(depth) + ".\n");
    chosenDepth = depth;
}

std::uint8_t* ste_EncodeData(std::span<const std::uint8_t> data, std::uint8_t* pixels, std::size_t stride) {
    return Embed(data, pixels, stride, chosenDepth);
}

std::uint8_t* ste_EncodePath(std::string_view path, std::uint8_t* pixels) {
    if (path.size() > ste_longestPath) Quit("Pathname is to long for encoding\n");
    for (std::size_t number = 0; number <= path.size() / mostCharacters; ++number)
        pixels = ste_EncodeData(PacketOf(path, number).whole(), pixels, widestStride);
    return pixels;
}

void ste_DecodeData(std::span<std::uint8_t> data, const std::uint8_t* pixels, std::size_t stride,
                    bool complemented) {
    Extract(data, pixels, stride, chosenDepth, complemented);
}

std::vector<std::uint8_t> ste_GetComplement(std::span<const std::uint8_t> data) {
    std::vector<std::uint8_t> complement(data.size());
    std::ranges::transform(data, complement.begin(),
                           [](std::uint8_t byte) { return static_cast<std::uint8_t>(~byte); });
    return complement;
}

std::uint16_t ste_GenerateCRC(std::span<const std::uint8_t> data) {
    static constexpr auto table = [] {
        std::array<std::uint16_t, 256> remainders{};
        for (unsigned byte = 0; byte < remainders.size(); ++byte) {
            unsigned value = byte;
            for (int bit = 0; bit < 8; ++bit) value = value >> 1 ^ (value & 1 ? 0xA001 : 0);
            remainders[byte] = static_cast<std::uint16_t>(value);
        }
        return remainders;
    }();
    std::uint16_t crc = 0;
    for (const std::uint8_t byte : data)
        crc = static_cast<std::uint16_t>(crc >> 8 ^ table[(crc ^ byte) & 255]);
    return crc;
}

bool ste_CheckCRC(std::span<const std::uint8_t> data, std::uint16_t crc) {
    return ste_GenerateCRC(data) == crc;
}
