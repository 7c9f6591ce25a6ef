#include "formats/foreign/prepress/SDRAS.h"

#include "base/files/BOutIn.h"
#include "base/messages/Debug.h"
#include "base/messages/Messages.h"
#include "base/texts/SPrintf.h"
#include "formats/common/FormatInput.h"
#include "formats/common/FormatOutput.h"
#include "formats/common/Runs.h"

#include <algorithm>
#include <vector>

constinit SDRASError SDRAS_drasError = SDRASError::None;

namespace {

using enum SDRASError;

constexpr ByteOrder order = ByteOrder::LittleEndian;
constexpr std::size_t mostChannels = 6, longestRun = 256;

using Header = std::array<std::uint8_t, 128>;
enum Field : std::size_t {
    xOrigin = 6,
    yOrigin = 8,
    horiRes = 10,
    vertRes = 12,
    scaledWidth = 14,
    channelCount = 16,
    runLengthFlag = 17,
    indexFlag = 18
};

enum Type : std::uint8_t { pseudo = 0, red = 1, green = 2, blue = 3 };

struct Channel {
    std::uint8_t type = pseudo;
    std::size_t entrySize = 0, entries = 0;
    std::vector<std::uint8_t> lut;
};

} // namespace

struct SDRAS {
    bool writing, runLength;
    std::size_t width;
    std::vector<Channel> channels{};
    FormatInput input{};
    FormatOutput output{};
};

namespace {

std::nullptr_t Fail(SDRASError error, std::uint32_t message, std::string_view name) {
    SDRAS_drasError = error;
    Messages_SupplyAdditionalInfo(name);
    Messages_Error("SDRAS", message);
    return nullptr;
}

bool Refuse(std::uint32_t message) {
    Messages_Error("SDRAS", message);
    return false;
}

std::uint16_t Number(const Header& header, Field field) {
    return LoadNumber<std::uint16_t>(&header[field], order);
}

// A header without a scaled width has square pixels.
double XScale(const Header& header) {
    return Number(header, scaledWidth) == 0 ? 1
                                            : double(Number(header, scaledWidth)) / Number(header, horiRes);
}

bool IsIndexed(const SDRAS& dras) {
    return !dras.channels.empty() && dras.channels[0].type == pseudo;
}

std::size_t Delivered(const SDRAS& dras) {
    return IsIndexed(dras) ? 1 : 3;
}

bool ReadChannels(SDRAS& dras, std::size_t count) {
    if (count > mostChannels) return false;
    dras.channels.resize(count);
    for (Channel& channel : dras.channels) {
        channel.type = dras.input.Byte();
        channel.entrySize = dras.input.Byte();
        channel.entries = dras.input.Number<std::uint16_t>(order);
        if (channel.type == pseudo ? channel.entrySize != 3 && channel.entrySize != 6 : channel.entrySize > 2)
            return Refuse(4);
    }
    for (Channel& channel : dras.channels) {
        channel.lut.resize(channel.entries * channel.entrySize);
        if (!dras.input.Read(channel.lut)) return false;
    }
    for (std::size_t c = 0; c < Delivered(dras); ++c) {
        if (!IsIndexed(dras) && (c >= count || dras.channels[c].type != red + c)) return Refuse(6);
        if (dras.channels[c].entrySize > 0 && dras.channels[c].entries < 256) return Refuse(4);
    }
    return true;
}

void Describe(const Header& header, const SDRAS& dras) {
    constexpr const char* types[] = {"pseudo", "red", "green", "blue", "alpha", "unknown"};
    std::string text = SPrintf_Format(
        "xOrigin, yOrigin   = %d, %d\nhoriRes, vertRes   = %d, %d\nxScale             = %5.3f\n"
        "Runlength coding   = %s\nIndex present      = %s\nNumber of Channels = %d\n",
        Number(header, xOrigin), Number(header, yOrigin), Number(header, horiRes), Number(header, vertRes),
        XScale(header), dras.runLength ? "yes" : "no", header[indexFlag] == 1 ? "yes" : "no",
        dras.channels.size());
    for (const Channel& channel : dras.channels) {
        text += SPrintf_Format("--> Channel type \"%s\"\nBytes per LUT entry = %d / LUT size = %d\n",
                               types[std::min<std::size_t>(channel.type, 5)], channel.entrySize,
                               channel.lut.size());
    }
    BOutIn_WriteString(BFileIO_StdErr(), text);
}

// Without room for pixels the record is passed over.
bool ReadRecord(SDRAS& dras, std::uint8_t* pixels) {
    FormatInput& input = dras.input;
    input.Byte();
    if (!dras.runLength && pixels) input.Read({pixels, dras.width});
    if (!dras.runLength && !pixels) input.Skip(static_cast<std::int64_t>(dras.width));
    for (std::size_t x = 0; dras.runLength && x < dras.width;) {
        const std::uint8_t value = input.Byte(), count = input.Byte();
        const std::size_t length = count == 0 ? longestRun : count;
        if (!input.ok()) return false;
        if (length > dras.width - x) return Refuse(1);
        if (pixels) std::memset(pixels + x, value, length);
        x += length;
    }
    return input.ok();
}

void WriteRuns(SDRAS& dras, const SScanChannel& pixels) {
    SScan channel{.channelCount = 1, .allocLength = dras.width};
    channel.channels[0] = pixels;
    Runs_ForEach(channel, 1, dras.width, longestRun, [&](std::size_t entry, std::size_t length) {
        dras.output.Byte(pixels[entry]);
        dras.output.Byte(static_cast<std::uint8_t>(length));
    });
}

} // namespace

void Free(SDRAS* dras) noexcept {
    FreeRecord(dras);
}

Owned<SDRAS> SDRAS_Open(std::string_view name, SDRASPicture& picture) {
    SDRAS_drasError = None;
    FormatInput input;
    if (!input.Open(name)) return Fail(CannotOpen, 1, name);
    Header header;
    input.Read(header);
    const std::uint16_t width = Number(header, horiRes), height = Number(header, vertRes);
    if (std::memcmp(header.data(), "DRAS", 4) != 0 || width == 0 || height == 0)
        return Fail(BadHeader, 2, name);

    auto dras = MakeOwned<SDRAS>(false, header[runLengthFlag] == 1, width);
    dras->input = std::move(input);
    if (!ReadChannels(*dras, header[channelCount])) return Fail(BadChannels, 3, name);
    if (header[indexFlag] == 1) dras->input.Skip(2 * header[channelCount] * height);
    if (Debug_debug) Describe(header, *dras);

    const double scale = XScale(header);
    picture = {.width = width,
               .height = height,
               .runLength = dras->runLength,
               .indexed = IsIndexed(*dras),
               .scaledWidth = static_cast<std::uint32_t>(width * std::max(scale, 1.0) + 0.5),
               .scaledHeight = static_cast<std::uint32_t>(height / std::min(scale, 1.0) + 0.5)};
    return dras;
}

void SDRAS_GetLUT(const SDRAS& dras, SDRASColours& colours) {
    SDRAS_drasError = IsIndexed(dras) ? None : NotIndexed;
    if (SDRAS_drasError != None) return Messages_Error("SDRAS", 5);
    const Channel& channel = dras.channels[0];
    for (std::size_t i = 0; i < 3 * colours.size(); ++i)
        colours[i / 3][i % 3] = channel.lut[i * (channel.entrySize / 3)];
}

Owned<SDRAS> SDRAS_Create(std::string_view name, const SDRASPicture& picture) {
    SDRAS_drasError = None;
    auto dras = MakeOwned<SDRAS>(true, picture.runLength, static_cast<std::size_t>(picture.width));
    FormatOutput& output = dras->output;
    if (std::min(picture.width, picture.height) < 1 || std::max(picture.width, picture.height) > 65535 ||
        !output.Create(name)) {
        return Fail(CannotCreate, 7, name);
    }
    Header header{'D', 'R', 'A', 'S', ' ', 'A'};
    StoreNumber(&header[horiRes], static_cast<std::uint16_t>(picture.width), order);
    StoreNumber(&header[vertRes], static_cast<std::uint16_t>(picture.height), order);
    StoreNumber(&header[scaledWidth], static_cast<std::uint16_t>(picture.width), order);
    header[channelCount] = 3;
    header[runLengthFlag] = picture.runLength;
    output.Write(header);
    for (const Type type : {red, green, blue}) output.Write(std::array<std::uint8_t, 4>{type, 0, 255, 0});
    return dras;
}

bool SDRAS_ReadScan(SDRAS& dras, SScan& scan) {
    SDRAS_drasError = None;
    if (std::cmp_less(scan.channelCount, Delivered(dras)) || scan.allocLength < dras.width) return false;
    for (std::size_t c = 0; c < dras.channels.size(); ++c) {
        const Channel& channel = dras.channels[c];
        std::uint8_t* pixels = c < Delivered(dras) ? scan.channels[c] : SScanChannel();
        if (!ReadRecord(dras, pixels)) return false;
        if (!pixels || channel.type == pseudo || channel.entrySize == 0) continue;
        for (std::size_t x = 0; x < dras.width; ++x) pixels[x] = channel.lut[pixels[x] * channel.entrySize];
    }
    scan.length = scan.entries = dras.width;
    scan.uniChannels = {};
    return dras.input.ok();
}

bool SDRAS_SkipScan(SDRAS& dras) {
    SDRAS_drasError = None;
    return std::ranges::all_of(dras.channels, [&](const Channel&) { return ReadRecord(dras, nullptr); });
}

bool SDRAS_WriteScan(SDRAS& dras, const SScan& scan) {
    SDRAS_drasError = None;
    if (scan.channelCount < 3) return false;
    for (std::size_t c = 0; c < 3; ++c) {
        dras.output.Byte(dras.runLength);
        if (dras.runLength) {
            WriteRuns(dras, scan.channels[c]);
        } else {
            dras.output.Write({scan.channels[c], dras.width});
        }
    }
    return dras.output.ok();
}

bool SDRAS_Close(Owned<SDRAS>& dras) {
    SDRAS_drasError = None;
    const Owned<SDRAS> file = std::move(dras);
    return !file || !file->writing || file->output.Close();
}
