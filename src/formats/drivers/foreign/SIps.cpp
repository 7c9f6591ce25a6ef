#include "formats/drivers/foreign/SIps.h"

#include "base/numbers/BConvert.h"
#include "formats/drivers/Drivers.h"
#include "formats/foreign/postscript/Sps.h"
#include "image/SIqifOptions.h"

#include <vector>

namespace {

class File : public SImageFile {
public:
    bool Write(SImage& image, const SImageSpan& span, const SScan& scan) override {
        for (std::size_t c = 0; std::cmp_less(c, image.channels); ++c) {
            if (!Sps_PutScan(*ps, span.y, c, scan.channels[c])) return false;
            if (!rowsAreLinework) continue;
            if (!scan.rChannel) ones_.resize(scan.entries, 1);
            const std::uint8_t* indices = scan.channels[c];
            const std::uint8_t* lengths = scan.rChannel ? scan.rChannel : ones_.data();
            if (!Sps_PuthrLWscan(*ps, c, {indices, scan.entries}, {lengths, scan.entries})) return false;
        }
        return true;
    }
    bool Finish(SImage&) override { return Sps_Close(ps); }

    Owned<Sps> ps;
    bool rowsAreLinework = false;

private:
    std::vector<std::uint8_t> ones_;
};

// FALSE for a number that is none.
bool TakeClause(char letter, std::string_view value, SpsOptions& options) {
    const auto text = [&](std::string& field) {
        field = value;
        return true;
    };
    switch (letter) {
    case 'D':
        return text(options.device);
    case 'S':
        return text(options.screenFile);
    case 'L':
        return text(options.colourLabel);
    case 'V':
        return text(options.deviceDir);
    case 'O':
        return text(options.profileDir);
    case 'R':
        return BConvert_StrToInt(value, options.rotate) &&
               (options.rotate == 0 || options.rotate == 90 || options.rotate == -90);
    case 'P':
        return BConvert_StrToInt(value, options.separation);
    case 'N':
        return BConvert_StrToCard(value, options.copies);
    case 'X':
        return BConvert_StrToInt(value, options.lwHoriRes);
    case 'Y':
        return BConvert_StrToInt(value, options.lwVertRes);
    case 'B':
        return BConvert_StrToReal(value, options.nettoLeft) &&
               BConvert_StrToReal(value, options.nettoBottom) &&
               BConvert_StrToReal(value, options.nettoRight) && BConvert_StrToReal(value, options.nettoTop);
    case 'W':
        return BConvert_StrToReal(value, options.webDist);
    default:
        return true;
    }
}

bool ParseOptions(const SImage& image, std::string_view text, SpsOptions& options) {
    const auto flag = [&](char letter) { return SIqif_SearchOpt(text, letter); };
    options = {.device = image.format == SImageFormatCode::Eps ? "eps" : "ps",
               .binary = !flag('h'),
               .invert = flag('n'),
               .separateFiles = flag('f'),
               .margin = flag('m'),
               .linework = flag('l'),
               .mirror = flag('r'),
               .centre = flag('c'),
               .plain = flag('p'),
               .fullTitle = flag('t'),
               .twoPages = flag('d'),
               .linesPerCmX = image.linesCMx,
               .linesPerCmY = image.linesCMy};
    if (options.linework) {
        options.lwHoriRes = image.horiRes;
        options.lwVertRes = image.vertRes;
    }
    char letter;
    for (std::string_view value; SIqif_GetClause(text, letter, value);) {
        if (!TakeClause(letter, value, options)) return false;
    }
    if (options.lwHoriRes > 0 && options.lwVertRes < 1) return false;
    if (options.twoPages && (image.vertRes < 2 || options.lwHoriRes > 0)) return false;
    return options.device != "eps" || (!options.twoPages && options.rotate == 0); // it has one upright box
}

ChannelSet ChannelCounts(std::string_view options) {
    ChannelSet counts{0, 2, 3};
    if (SIqif_SearchOpt(options, 'l')) counts = {0};
    if (SIqif_SearchOpt(options, 'f')) SScan_GetChannelSet(Sps_mostFiles, counts);
    return counts;
}

bool SIps_Create(SImage& image, std::string_view text) {
    const auto channels = static_cast<std::size_t>(image.channels);
    if (!ChannelCounts(text).has(channels - 1)) {
        SImage_imgError = imgWrongChannels;
        return false;
    }
    SpsOptions options;
    if (!ParseOptions(image, text, options)) return false;
    const std::size_t files = options.separateFiles ? channels : 1;
    for (std::size_t c = 0; c < files; ++c) SImage_NewFileInPlace(image, Sps_FileName(image.name, c, files));

    File& file = SImage_Attach<File>(image);
    file.runs = options.linework;
    file.padded = !options.linework; // missing linework is transparent
    file.rowsAreLinework =
        options.linework && options.lwHoriRes == image.horiRes && options.lwVertRes == image.vertRes;
    file.ps = Sps_Create(image.name, image.horiRes, image.vertRes, channels, options);
    return bool(file.ps);
}

void SIps_Capabilities(SImageAccess, std::string_view options, SImageCaps& caps) {
    caps.channelCounts = ChannelCounts(options);
}

} // namespace

void SIps_PuthrLWscan(SImage& image, std::size_t channel, std::span<const std::uint8_t> colours,
                      std::span<const std::uint8_t> runLengths) {
    SImage_imgError = imgNone;
    auto* file = dynamic_cast<File*>(image.file.get());
    if (!file) return SImage_Error(imgNotSupported);
    if (Sps_PuthrLWscan(*file->ps, channel, colours, runLengths)) return;
    SImage_SupplyErrorInfos(image);
    SImage_Error(imgWriteFailed);
}

constinit const SImageFormat SIps_format{.writes = {SImageScanOrder::TopBottom},
                                         .maxChannels = Sps_mostFiles,
                                         .create = SIps_Create,
                                         .inquire = SIps_Capabilities};
