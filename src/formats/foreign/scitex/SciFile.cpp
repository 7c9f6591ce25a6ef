#include "formats/foreign/scitex/SciFile.h"

#include "base/files/SFilMisc.h"
#include "base/messages/Messages.h"
#include "base/texts/StringOp.h"
#include "formats/foreign/scitex/SciUFS.h"
#include "image/SScan.h"

#include <cmath>
#include <limits>

namespace {

// The records of a file, by their numbers.
constexpr std::size_t control = 0, parameters = 4, lwElement = 8, ctElement = 9;
using Header = std::array<SciRecord, 8>;
static_assert(sizeof(Header) == SciFile_headerSize);

bool Within(double value, double least, double most) {
    return value >= least && value <= most;
}

} // namespace

bool SciFile_Open(FormatInput& input, std::string_view name, SciPlace place, std::int64_t offset) {
    if (place == SciPlace::Disk) // a bare name lies on no disk; the list of formats asks for such
        return name.find('/') != npos && input.Take(SciUFS_Source(SciUFS_Open(name)));
    const ErrorLevel quiet;
    if (!input.Open(name)) return false;
    input.Seek(std::abs(std::max(offset, -std::numeric_limits<std::int64_t>::max())));
    return input.ok();
}

bool SciFile_ReadHeader(FormatInput& input, SciFileType type, SciImage& image, std::uint8_t& colours) {
    Header header;
    if (!input.Read({header.data(), sizeof header}) || SciSUPP_DecodeFCR(header[control]).type != type)
        return false;
    image = SciSUPP_DecodeParamBlockCT2(header[parameters], colours);
    const std::int32_t largest = type == SciFileType::CT ? SciFile_largestContone : SciFile_largestLinework;
    return Within(image.width, 1, largest) && Within(image.height, 1, largest) &&
           Within(image.channels, 1, SciFile_mostChannels);
}

bool SciFile_Create(FormatOutput& output, std::string_view path, std::string_view name, SciFileType type,
                    SciImage image, std::uint8_t colours) {
    if (image.width < 1 || image.height < 1 || !Within(image.channels, 1, SciFile_mostChannels)) return false;
    if (std::ssize(image.colourNames) < image.channels) image.colourNames = SciSUPP_colourLetters;
    image.colourNames.resize(static_cast<std::size_t>(image.channels));
    name.remove_suffix(SFilMisc_SuffixOf(name).size());

    Header header{};
    SciSUPP_CreateFCR(header[control], name.substr(name.rfind('/') + 1), type, 0);
    const ErrorLevel quiet;
    return SciSUPP_CreateParamBlockLW2(header[parameters], image, colours) && output.Create(path) &&
           output.Write({header.data(), sizeof header});
}

std::optional<Placement> SciPage::Place(const SciImage& picture, double (*whole)(double)) const {
    const auto pixels = [&](double resolution, double size) { return whole(resolution * size / 10 + 0.5); };
    const double across = pixels(picture.resX, width), down = pixels(picture.resY, height);
    const double left = pixels(picture.resX, x), top = pixels(picture.resY, y);
    constexpr double most = SciFile_largestContone;
    if (!Within(across, 1, most) || !Within(down, 1, most) || !Within(left, -most, most) ||
        !Within(top, -most, most)) {
        return {};
    }
    Placement placement{.width = static_cast<std::int32_t>(across),
                        .height = static_cast<std::int32_t>(down),
                        .ownWidth = picture.width,
                        .ownHeight = picture.height,
                        .x = static_cast<std::int64_t>(left),
                        .y = static_cast<std::int64_t>(top)};
    if (placement.HoldsPage(picture.resX * width / 10, picture.resY * height / 10))
        placement.x = placement.y = 0;
    return placement;
}

bool SciFile_ReadPage(FormatInput& input, SciPage& page) {
    std::array<SciRecord, ctElement + 1> records;
    if (!input.Read({records.data(), sizeof records}) || records[lwElement][0] != 5 ||
        records[ctElement][0] != 2) {
        return false;
    }
    const SciParamBlock block = SciSUPP_DecodeParamBlock(records[parameters]);
    const double unit = block.units == 1 ? 25.4 : 1;
    const auto nameIn = [&](std::size_t element) {
        return std::string(StringOp_Stripped(SciSUPP_GetString(records[element], 2, 80)));
    };
    page = {.channels = block.separations,
            .width = block.widthUnits * unit,
            .height = block.heightUnits * unit,
            .x = SciSUPP_GetReal(records[ctElement], 96) * unit,
            .y = SciSUPP_GetReal(records[ctElement], 82) * unit,
            .lwName = nameIn(lwElement),
            .ctName = nameIn(ctElement)};
    return true;
}

SciLines::SciLines(FormatInput input, const SciImage& picture, const std::optional<Placement>& placement)
    : input_(std::move(input)), start_(input_.position()), channels_(picture.channels),
      placement_(placement.value_or(Placement{picture.width, picture.height, picture.width, picture.height})),
      rowsLeft_(placement_.height) {}

bool SciLines::Read(SScan& scan) {
    const auto width = static_cast<std::size_t>(placement_.width);
    if (scan.channelCount < channels_ || scan.allocLength < width || !Skip()) return false;
    scan.length = scan.entries = width;
    scan.uniChannels = {};
    const std::int64_t line = placement_.LineOf(rowsLeft_);
    const std::int64_t stored = placement_.ownWidth + placement_.ownWidth % 2;
    const Placement::Part part = line < 0 ? Placement::Part{} : placement_.PartOf(0, placement_.width);
    for (std::int32_t c = 0; c < channels_; ++c) {
        std::uint8_t* pixels = scan.channels[static_cast<std::size_t>(c)];
        if (part.count > 0) {
            input_.Seek(start_ + (line * channels_ + c) * stored + static_cast<std::int64_t>(part.first));
            input_.Read({pixels + part.blank, part.count});
        }
        const std::size_t end = part.blank + (input_.ok() ? part.count : 0);
        std::memset(pixels, 255, part.blank);
        std::memset(pixels + end, 255, width - end);
    }
    return input_.ok();
}

bool SciLines::Skip() {
    if (rowsLeft_ == 0) return false;
    --rowsLeft_;
    return true;
}
