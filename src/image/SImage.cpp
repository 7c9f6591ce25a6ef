#include "image/SImage.h"

#include "base/files/DirAcces.h"
#include "base/files/SFilMisc.h"
#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "base/numbers/RealText.h"
#include "colour/SICCbase.h"
#include "image/SImageParts.h"

#include <array>
#include <cctype>
#include <cmath>
#include <utility>

constinit std::uint8_t SImage_imgError = imgNone;

namespace {

constexpr double defaultLineRes = 120;
constexpr std::string_view outputIntent = "OUTPUT_INTENT";

constinit double nextLinesCMx = defaultLineRes;
constinit double nextLinesCMy = defaultLineRes;
constinit Lasting<std::string> nextCreator;

// The next number that is more than nothing.
bool TakeLineRes(std::string_view& text, double& lines) {
    double number = 0;
    if (!BConvert_StrToReal(text, number) || std::abs(number) <= 0.0001) return false;
    lines = number;
    return true;
}

// Numbers in front of the first "/" or ":"; one alone is for both directions.
void ReadLineRes(std::string_view options, SImage& image) {
    std::string numbers(options.substr(0, options.find_first_of("/:")));
    for (char& c : numbers) {
        if (!std::isdigit(static_cast<unsigned char>(c)) && c != '.') c = ' ';
    }
    std::string_view rest = numbers;
    if (TakeLineRes(rest, image.linesCMx) && !TakeLineRes(rest, image.linesCMy))
        image.linesCMy = image.linesCMx;
}

std::string FormatText(SImageFormatCode format) {
    switch (format) {
    case SImageFormatCode::Qif:
        return "QIF";
    case SImageFormatCode::Qlf:
        return "QLF";
    case SImageFormatCode::Tiff:
        return "TIF";
    case SImageFormatCode::Pipe:
        return "PNF (pipe)";
    case SImageFormatCode::Qtf:
        return "QTF";
    default:
        return std::to_string(static_cast<int>(format));
    }
}

} // namespace

// ---- Failures -------------------------------------------------------------------------------------------

void SImage_Error(std::uint8_t code) {
    SImage_imgError = code;
    Messages_Error("SImage", code);
}

void SImage_SupplyErrorInfos(const SImage& image) {
    static constexpr std::array accesses{"read", "write", "update"};
    static constexpr std::array orders{"topBottom", "bottomTop",  "random",     "leftRight",
                                       "rightLeft", "randomVert", "superRandom"};
    Messages_SupplyAdditionalInfo("*** image = " + image.name);
    Messages_SupplyAdditionalInfo(std::string("*** acces = ") +
                                  accesses[static_cast<std::size_t>(image.access)] +
                                  "  sequence = " + orders[static_cast<std::size_t>(image.sequence)]);
    Messages_SupplyAdditionalInfo("*** format = " + FormatText(image.format));
    Messages_SupplyAdditionalInfo("*** horiRes, vertRes, channels = " + std::to_string(image.horiRes) +
                                  " x " + std::to_string(image.vertRes) + " x " +
                                  std::to_string(image.channels));
    Messages_SupplyAdditionalInfo("*** linesCMx, linesCMy = " + FormatExactReal(5, image.linesCMx) + ", " +
                                  FormatExactReal(5, image.linesCMy));
}

// ---- What a driver doesn't serve ------------------------------------------------------------------------

void SImage_NullReadScan(SImage&, SScan*) {
    SImage_Error(imgNotSupported);
}
void SImage_NullWriteScan(SImage&, const SScan*) {
    SImage_Error(imgNotSupported);
}
ShrScan* SImage_NullReadHRScan(SImage&) {
    SImage_Error(imgNotSupported);
    return nullptr;
}
void SImage_NullSkipScan(SImage&) {
    SImage_Error(imgNotSupported);
}
void SImage_NullGetRandomScan(SImage&, std::int32_t, std::int32_t, std::int32_t, SScan*) {
    SImage_Error(imgNotSupported);
}
void SImage_NullPutRandomScan(SImage&, std::int32_t, std::int32_t, std::int32_t, const SScan*) {
    SImage_Error(imgNotSupported);
}
void SImage_NullAddChannels(SImage&, std::int32_t) {
    SImage_Error(imgNotSupported);
}
void SImage_NullGetLUTproc(SImage&, std::size_t&, std::size_t&, SImageLUT&) {
    SImage_Error(imgNoLUT);
}
void SImage_NullSetLUTproc(SImage&, std::size_t, std::size_t, const SImageLUT&) {
    SImage_Error(imgNoLUT);
}
std::span<const std::byte> SImage_NullGetEmbeddedProfile(SImage&) {
    return {};
}
void SImage_NullPutTag(SImage&, std::string_view, BytesIn) {}
bool SImage_NullGetTag(SImage&, std::string_view, std::string& data) {
    data.clear();
    return false;
}
void SImage_NullDestroyTag(SImage&, std::string_view) {}
bool SImage_NullGetFirstTag(SImage&, std::string&, std::string& data) {
    data.clear();
    return false;
}
bool SImage_NullGetNextTag(SImage&, std::string&, std::string& data) {
    data.clear();
    return false;
}
std::size_t SImage_NullTagSize(SImage&) {
    return 0;
}

void SImage_GetOutputIntent(SImage& image, TextOut text) {
    if (const std::span<const std::byte> profile = image.getEmbeddedProfile(image); !profile.empty()) {
        const ErrorLevel level;
        std::string path;
        SFilMisc_CreateTmpName(path, ".icc");
        FileIO_Write(FileIO_Guard(FileIO_CreatePrivate(path)), profile.data(), profile.size());
        SICCbase_GetProfileName(path, text);
        DirAcces_RemoveFile(path);
        return;
    }
    std::string data;
    image.getTag(image, outputIntent, data);
    text.set(data);
}

void SImage_SetOutputIntent(SImage& image, std::string_view text) {
    image.putTag(image, outputIntent, text);
}

// ---- Records --------------------------------------------------------------------------------------------

void SImage_SetLineRes(double x, double y) {
    nextLinesCMx = x;
    nextLinesCMy = y;
}

void SImage_SetCreator(std::string_view text) {
    *nextCreator = UpToNul(text).substr(0, SImage_creatorLength);
}

std::string SImage_TakeCreator() {
    return std::exchange(*nextCreator, {});
}

Owned<SImage> SImage_NewRecord(std::string_view specialOptions) {
    auto image = MakeOwned<SImage>();
    image->specialOptions = UpToNul(specialOptions).substr(0, 1024);
    image->linesCMx = std::exchange(nextLinesCMx, defaultLineRes);
    image->linesCMy = std::exchange(nextLinesCMy, defaultLineRes);
    ReadLineRes(specialOptions, *image);
    return image;
}

void SImage_SelectChannels(SImage* image, const ChannelSet& set) {
    SImage_imgError = imgNone;
    if (!image || !image->channelSelectable) {
        SImage_Error(imgNotSupported);
        return;
    }
    if (image->inner && image->inner->channelSelectable) {
        SImage_SelectChannels(image->inner, set);
        SImage_Follow(*image);
        return;
    }
    image->selectedChannels = {};
    for (std::int32_t c = 0; c < image->channels; ++c) {
        if (const auto channel = static_cast<std::size_t>(c); set.has(channel))
            image->selectedChannels.add(channel);
    }
    if (image->file) image->file->Selected(*image);
}

bool SImage_SequencePossible(const SImage* image, SImageScanOrder order) {
    if (!image) return false;
    const auto served = [&](bool reading, bool writing) {
        return (image->access == SImageAccess::Write || reading) &&
               (image->access == SImageAccess::Read || writing);
    };
    switch (order) {
    case SImageScanOrder::TopBottom:
    case SImageScanOrder::BottomTop:
    case SImageScanOrder::LeftRight:
    case SImageScanOrder::RightLeft:
        return order == image->sequence &&
               served(image->readScan != SImage_NullReadScan, image->writeScan != SImage_NullWriteScan);
    case SImageScanOrder::Random:
        return served(image->getScan != SImage_NullGetRandomScan, image->putScan != SImage_NullPutRandomScan);
    case SImageScanOrder::RandomVert:
        return served(image->getColumn != SImage_NullGetRandomScan,
                      image->putColumn != SImage_NullPutRandomScan);
    case SImageScanOrder::SuperRandom:
        break;
    }
    return false;
}
