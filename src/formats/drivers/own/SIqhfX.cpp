// "a.qilf" is no file: it stands for "a.qif" refined by linework for each channel, "a_C.qlf" and so on.
#include "base/messages/Messages.h"
#include "formats/drivers/Drivers.h"
#include "formats/drivers/own/RefinedFile.h"
#include "formats/own/SQLF.h"

#include <vector>

namespace {

constexpr std::string_view channelLetters = "CMYK0123456789AB";

class File : public RefinedFile {
public:
    // Indices are the channel's values; 0 and 1 let the base show, as does what the linework doesn't cover.
    bool Refine(const SImageSpan& span, SScan& scan) override {
        for (std::size_t c = 0; c < channels.size(); ++c) {
            if (span.y >= channels[c].info.lines) continue;
            std::uint8_t* pixels = scan.channels[c];
            SQLF_ForEachRun(SQLF_GetRuns(*channels[c].linework, span.y), span.x, span.count,
                            [&](const SQLFRun& run, std::size_t from) {
                                if (run.index >= 2) std::fill_n(pixels + from, run.length, run.index);
                            });
            if (SQLF_qlfError != SQLFError::None) return false;
        }
        return true;
    }

    struct Channel {
        SQLFInfo info;
        Owned<SQLF> linework;
    };
    std::vector<Channel> channels;
};

bool SIqhfX_Open(SImage& image, std::string_view) {
    File& file = SImage_Attach<File>(image);
    const std::string stem = RefinedFile_Stem(image);
    if (!file.OpenBase(image, stem + ".qif") || image.channels > std::ssize(channelLetters)) return false;
    const ErrorLevel level;
    for (const char letter : channelLetters.substr(0, static_cast<std::size_t>(image.channels))) {
        File::Channel& channel = file.channels.emplace_back();
        channel.linework = SQLF_Open(stem + '_' + letter + ".qlf", channel.info);
        if (SQLF_qlfError != SQLFError::None) return false;
    }
    return true;
}

} // namespace

constinit const SImageFormat SIqhfX_format{
    .reads = SImage_rowOrders, .maxChannels = 16, .open = SIqhfX_Open, .create = RefinedFile::NoCreate};
