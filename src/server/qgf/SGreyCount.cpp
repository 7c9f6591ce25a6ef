#include "server/qgf/SGreyCount.h"

#include "base/files/BOutIn.h"
#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "formats/drivers/own/SIqgf.h"
#include "image/SImgTag.h"
#include "image/SScan.h"

#include <algorithm>
#include <optional>
#include <string>
#include <vector>

namespace {

constexpr std::size_t mostChannels = 128;

} // namespace

struct SGreyCount {
    bool saveable = false;
    std::vector<std::optional<GreyLevelCount>> channels = {};
};

void Free(SGreyCount* counts) noexcept {
    FreeRecord(counts);
}

void SGreyCount_InitGreyLevelCount(GreyLevelCount& counts) {
    counts = {};
}

void SGreyCount_AddGreyLevelCount(GreyLevelCount& sum, const GreyLevelCount& counts) {
    for (std::size_t level = 0; level < sum.size(); ++level) sum[level] += counts[level];
}

bool SGreyCount_ParseGreyLevelCount(std::string_view text, GreyLevelCount& counts) {
    GreyLevelCount read = {};
    for (std::size_t level = 0; level < read.size() && !text.empty(); ++level)
        if (!BConvert_StrToInt64(text, read[level])) return false;
    counts = read;
    return true;
}

void SGreyCount_WriteGreyLevelCount(BFileIO file, const GreyLevelCount& counts) {
    std::string line;
    for (const std::int64_t count : counts) line += std::to_string(count) + " ";
    BOutIn_WriteStringLn(file, line);
}

Owned<SGreyCount> SGreyCount_Create(std::size_t channels) {
    auto counts = MakeOwned<SGreyCount>(true);
    counts->channels.resize(std::min(channels, mostChannels), GreyLevelCount{});
    return counts;
}

namespace {

void AddChannel(SGreyCount& counts, bool found, std::string_view text) {
    GreyLevelCount read;
    counts.channels.push_back(found && SGreyCount_ParseGreyLevelCount(text, read) ? std::optional(read)
                                                                                  : std::nullopt);
}

Owned<SGreyCount> LoadStored(SImage& image) {
    auto counts = MakeOwned<SGreyCount>();
    std::string text;
    if (image.format == SImageFormatCode::Qtf) {
        for (std::int32_t c = 0; c < image.channels; ++c) {
            const bool found = SImgTag_LoadString(&image, "GREYLEVELCOUNT_" + std::to_string(c), text);
            AddChannel(*counts, found, text);
        }
    } else if (image.format == SImageFormatCode::Qgf) {
        if (!SIqgf_GetGreyLevelCount(image, counts->channels.emplace_back().emplace())) return nullptr;
    } else {
        SGreyCount_GetFilename(image.name, text);
        const BFileIO_Guard file(BFileIO_Open(text, FileAccessMode::Read));
        if (!file) return nullptr;
        while (counts->channels.size() < mostChannels && BOutIn_NextLine(file, text))
            AddChannel(*counts, true, text);
        if (BFileIO_ioError > ioEndOfFile) return nullptr;
    }
    return counts;
}

Owned<SGreyCount> CountColours(SImage& image, const GreyLevelCount& indices) {
    auto counts = SGreyCount_Create(static_cast<std::size_t>(image.channels));
    counts->saveable = false;
    std::size_t colours = 0, channels = 0;
    SImageLUT lut;
    image.getLUT(image, colours, channels, lut);
    for (std::size_t index = 0; index < std::min(colours, lut.size()); ++index) {
        for (std::size_t c = 0; c < std::min(channels, mostChannels); ++c)
            SGreyCount_AddRun(counts, c, indices[index], lut[index][c]);
    }
    return counts;
}

} // namespace

Owned<SGreyCount> SGreyCount_Load(SImage* image) {
    if (!image) return nullptr;
    const ErrorLevel level;
    auto counts = LoadStored(*image);
    if (!counts || !image->indexed) return counts;
    GreyLevelCount indices;
    return SGreyCount_GetGreyLevelCount(counts, 0, indices) ? CountColours(*image, indices) : nullptr;
}

void SGreyCount_Destroy(Owned<SGreyCount>& counts) {
    counts = nullptr;
}

void SGreyCount_GetFilename(std::string_view imageName, TextOut name) {
    name.set(std::string(UpToNul(imageName)) + ".greyLevelCount");
}

bool SGreyCount_Save(const SGreyCount* counts, std::string_view imageName) {
    if (!counts || !counts->saveable) return false;
    const ErrorLevel level;
    std::string name;
    SGreyCount_GetFilename(imageName, name);
    BFileIO file = BFileIO_Create(name, FileAccessMode::Write);
    if (!file) return false;
    for (const auto& channel : counts->channels) SGreyCount_WriteGreyLevelCount(file, *channel);
    const bool written = !BFileIO_FError(file);
    BFileIO_Close(file);
    return written && BFileIO_ioError == ioNone;
}

void SGreyCount_AddScan(SGreyCount* counts, const SScan* scan) {
    if (!counts || !scan) return;
    const std::size_t channels =
        std::min(counts->channels.size(), static_cast<std::size_t>(std::max(scan->channelCount, 0)));
    for (std::size_t c = 0; c < channels; ++c) {
        if (!counts->channels[c]) continue;
        GreyLevelCount& count = *counts->channels[c];
        const std::uint8_t* pixels = scan->channels[c];
        const std::uint8_t* lengths = scan->rChannel;
        for (std::size_t i = 0; i < scan->entries; ++i) count[pixels[i]] += lengths ? lengths[i] : 1;
    }
}

void SGreyCount_AddRun(SGreyCount* counts, std::size_t channel, std::int64_t pixels, std::int32_t level) {
    if (!counts || channel >= counts->channels.size() || !counts->channels[channel]) return;
    (*counts->channels[channel])[static_cast<std::uint32_t>(level) % 256] += pixels;
}

bool SGreyCount_GetGreyLevelCount(const SGreyCount* counts, std::size_t channel, GreyLevelCount& result) {
    const bool found = counts && channel < counts->channels.size() && counts->channels[channel];
    result = found ? *counts->channels[channel] : GreyLevelCount{};
    return found;
}
