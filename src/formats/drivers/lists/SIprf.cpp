// Print files, ".prf": for each channel a stack of images, all scaled to one resolution and width.
//
//     N                       images of each channel
//     C                       channels
//     N lines                 the lengths of the images' places, in mm
//     C x N lines             the names, channel by channel; a first name "null" leaves the channel white
//     C factors               by which the channels are shortened; this and what follows may be missing
//     skip=mm                 at the top of each channel, when there are factors
//     length anchor           in mm: what the factors are measured over, and where the channels meet
//
// Flags of the open: 2 and 4 the resolution across counts a half or a quarter, q pixels are picked and not
// smoothed. The clause r is the resolution.
#include "base/numbers/BConvert.h"
#include "formats/drivers/Drivers.h"
#include "formats/own/ImageLists.h"
#include "formats/own/Sprf.h"
#include "image/SIqifOptions.h"
#include "image/ScaleImg.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

namespace {

constexpr std::int32_t mostChannels = 128;
constexpr std::int32_t longestSide = 1 << 22; // 20 m at 5080 dpi; the scalers have tables of that length

struct PrintFile {
    std::vector<std::vector<SprfEntry>> stacks;
    std::vector<double> factors; // empty: none
    double skip = 0, length = 0, anchor = 0;
};

bool ReadStacks(ListText& text, PrintFile& print) {
    std::int32_t images = 0, channels = 0;
    if (!text.Next(images) || !text.Next(channels)) return false;
    if (channels > mostChannels) SImage_Error(imgWrongChannels);
    if (images < 1 || std::cmp_greater(images, Sprf_mostMembers) || channels < 1 || channels > mostChannels)
        return false;
    std::vector<SprfEntry> places(static_cast<std::size_t>(images));
    for (SprfEntry& place : places) {
        if (!text.Next(place.length)) return false;
        print.length += place.length;
    }
    print.stacks.assign(static_cast<std::size_t>(channels), places);
    for (auto& stack : print.stacks) {
        if (!std::ranges::all_of(stack, [&](SprfEntry& entry) { return text.Next(entry.name); }))
            return false;
    }
    return true;
}

bool ReadScaling(ListText& text, PrintFile& print) {
    std::string line;
    std::string_view rest;
    const auto next = [&] { rest = text.Next(line) ? std::string_view(line) : ""; };
    next();
    if (!List_WithoutIndent(rest).empty()) print.factors.resize(print.stacks.size());
    for (double& factor : print.factors) {
        if (!BConvert_StrToReal(rest, factor) || factor == 0 || !std::isfinite(factor)) return false;
    }
    if (std::ranges::any_of(print.factors, [](double factor) { return factor < 0; })) print.factors.clear();
    next();
    if (constexpr std::string_view key = "skip="; rest.starts_with(key)) {
        rest.remove_prefix(key.size());
        BConvert_StrToReal(rest, print.skip);
        next();
    }
    BConvert_StrToReal(rest, print.length);
    BConvert_StrToReal(rest, print.anchor);
    return true;
}

struct Channel {
    Owned<Sprf> stack; // null: white
    std::int32_t width = 0, height = 0;
    double linesCMx = 0, linesCMy = 0;
    Owned<ScaleImg> scaler;
    std::int32_t rowsLeft = 0, rowsToSkip = 0; // scaled ones
};

class File : public SImageFile {
public:
    bool Read(SImage&, const SImageSpan&, SScan& scan) override {
        for (std::size_t c = 0; c < channels.size(); ++c) {
            List_CopyRow(work->channels[0], NextRow(channels[c]) ? scan.length : 0, scan.channels[c],
                         scan.length);
        }
        return Whole();
    }

    bool Skip(SImage&, const SImageSpan&) override {
        for (Channel& channel : channels) NextRow(channel);
        return Whole();
    }

    std::vector<Channel> channels;
    Owned<SScan> work;

private:
    bool Whole() const {
        return std::ranges::none_of(channels,
                                    [](const Channel& channel) { return Sprf_Damaged(channel.stack); });
    }

    // Into the work scan; FALSE behind the channel's last.
    bool NextRow(Channel& channel) {
        for (; channel.rowsToSkip > 0; --channel.rowsToSkip) Pull(channel);
        if (channel.rowsLeft == 0) return false;
        Pull(channel);
        return true;
    }

    void Pull(Channel& channel) {
        while (!ScaleImg_DataReady(*channel.scaler)) {
            if (ScaleImg_DontCare(*channel.scaler)) {
                Sprf_SkipScan(channel.stack);
            } else if (!Sprf_ReadScan(channel.stack, work)) {
                std::memset(work->channels[0], 255, static_cast<std::size_t>(channel.width));
            }
            ScaleImg_PutScan(*channel.scaler, *work);
        }
        ScaleImg_GetScan(*channel.scaler, *work);
        --channel.rowsLeft;
    }
};

double Resolution(const std::vector<Channel>& channels, std::string_view options) {
    const double divisor = SIqif_SearchOpt(options, '2') ? 2 : SIqif_SearchOpt(options, '4') ? 4 : 1;
    double lines = 0;
    for (const Channel& channel : channels)
        lines = std::max({lines, channel.linesCMx / divisor, channel.linesCMy});
    char letter = 0;
    for (std::string_view value; SIqif_GetClause(options, letter, value);) {
        if (double given = 0; letter == 'r' && BConvert_StrToReal(value, given) && given > 0) lines = given;
    }
    return lines;
}

bool PrepareScaler(Channel& channel, const PrintFile& print, std::size_t c, const SImage& image, bool pick) {
    const double lines = image.linesCMy;
    double height = channel.height * (lines / channel.linesCMy), skipped = 0;
    if (!print.factors.empty()) {
        const double factor = print.factors[c], largest = std::ranges::max(print.factors);
        const double shift = (factor - 1) * print.anchor + (largest - factor) * print.length * 0.5;
        skipped = std::trunc(shift * lines / 10 / factor + 0.5) + std::trunc(print.skip / 10 * lines + 0.5);
        height /= factor;
    }
    if (!List_Round(height, channel.rowsLeft) || std::isnan(skipped) ||
        std::max({channel.width, channel.height, image.horiRes, channel.rowsLeft}) > longestSide) {
        return false;
    }
    channel.rowsToSkip = static_cast<std::int32_t>(std::clamp<double>(skipped, 0, channel.rowsLeft));
    pick = pick || (channel.width == image.horiRes && channel.height == channel.rowsLeft);
    channel.scaler = ScaleImg_Create(channel.width, channel.height, image.horiRes, channel.rowsLeft, 1,
                                     pick ? ScalQImgMethod::Nearest : ScalQImgMethod::Smooth);
    return bool(channel.scaler);
}

bool SIprf_Open(SImage& image, std::string_view options) {
    PrintFile print;
    if (ListText text(image.name); !ReadStacks(text, print) || !ReadScaling(text, print) || !text)
        return false;

    File& file = SImage_Attach<File>(image);
    file.channels.resize(print.stacks.size());
    const Channel* last = nullptr;
    for (std::size_t c = 0; c < print.stacks.size(); ++c) {
        if (print.stacks[c][0].name == "null") continue;
        Channel& channel = file.channels[c];
        channel.stack = Sprf_Open(static_cast<std::int32_t>(c), print.stacks[c], channel.width,
                                  channel.height, channel.linesCMx, channel.linesCMy);
        if (!channel.stack) return false;
        last = &channel;
    }
    image.channels = static_cast<std::int32_t>(file.channels.size());
    image.linesCMx = image.linesCMy = Resolution(file.channels, options);
    if (!last || !List_Round(last->width * (image.linesCMx / last->linesCMx), image.horiRes)) return false;

    std::int32_t widest = image.horiRes;
    for (std::size_t c = 0; c < file.channels.size(); ++c) {
        Channel& channel = file.channels[c];
        if (channel.stack && !PrepareScaler(channel, print, c, image, SIqif_SearchOpt(options, 'q')))
            return false;
        image.vertRes = std::max(image.vertRes, channel.rowsLeft);
        widest = std::max(widest, channel.width);
    }
    file.work = SScan_Create(1, static_cast<std::size_t>(widest), false);
    return bool(file.work);
}

} // namespace

constinit const SImageFormat SIprf_format{.reads = {SImageScanOrder::TopBottom},
                                          .open = SIprf_Open,
                                          .create = List_Create,
                                          .inquire = List_Capabilities};
