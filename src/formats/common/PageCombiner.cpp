#include "formats/common/PageCombiner.h"

#include "base/files/DirAcces.h"
#include "base/numbers/BConvert.h"
#include "base/texts/StringOp.h"
#include "formats/common/Runs.h"
#include "image/SIqifOptions.h"

#include <algorithm>

namespace {

constexpr std::size_t mostEnlargementValues = 1000;

std::vector<double> Numbers(std::string_view text) {
    std::vector<double> numbers;
    for (double number = 0; numbers.size() < mostEnlargementValues; numbers.push_back(number)) {
        text.remove_prefix(std::min(text.find_first_not_of(", "), text.size()));
        if (!BConvert_StrToReal(text, number)) break;
    }
    numbers.resize(mostEnlargementValues);
    return numbers;
}

} // namespace

PageOptions PageOptions_Parse(std::string_view text) {
    PageOptions options;
    char letter;
    for (std::string_view value; SIqif_GetClause(text, letter, value);) {
        options.indexed |= letter == 'L';
        options.lineworkOnly |= letter == 'l';
        options.contoneOnly |= letter == 'o';
        options.scaleLinework |= letter == 'q';
        if (letter == 'a') options.flags.add(SCombineFlag::KeepContone);
        if (letter == 'h') options.flags.add(SCombineFlag::HighResolution);
        if (letter == 'n' || letter == 'm' || letter == 'v') options.flags.add(SCombineFlag::Enlarge);
        if (letter == 'm') options.distances = StringOp_Stripped(value);
        if (letter == 'v') options.enlargementColour = Numbers(value);
        if (letter == 'k' && BConvert_StrToInt(value, options.clip))
            options.clip = std::clamp(options.clip, -100, 100);
    }
    return options;
}

void Page_Capabilities(SImageAccess, std::string_view options, SImageCaps& caps) {
    caps.indexed = options.find(":L") != npos;
    if (caps.indexed) caps.indexedOrders = caps.orders;
}

std::string Page_Beside(std::string_view page, std::string_view name) {
    std::string directory, own;
    DirAcces_ExcludePath(page, directory, own);
    return DirAcces_IncludePath(directory, name);
}

bool Page_Finds(std::string_view page, std::string_view name) {
    return name.empty() || DirAcces_Access(Page_Beside(page, name), AccessMode::Exists);
}

std::string Page_FilePart(std::string_view path) {
    return std::string(path.substr(path.rfind('/') + 1));
}

void Page_BlankLinework(SScan& indices, std::int32_t width) {
    constexpr std::uint8_t transparent = 0;
    const auto count = static_cast<std::size_t>(width);
    RunSink(indices, {0}, count).Put(count, &transparent);
}

bool PageCombiner::Start(const PageOptions& options, SCombineParams sizes, SImage& lineworkImage,
                         SImgRFrk& linework, SImgRFrk& contone) {
    linework_ = &linework;
    contone_ = &contone;
    linesLeft_ = sizes.lwHeight;
    if (options.scaleLinework) {
        scaler_ = ScaleImg_Create(sizes.lwWidth, sizes.lwHeight, sizes.ctWidth, sizes.ctHeight, 1,
                                  ScalQImgMethod::Nearest);
        unscaled_ = SScan_Create(1, static_cast<std::size_t>(sizes.lwWidth), false);
        if (!scaler_ || !unscaled_) return false;
        sizes.lwWidth = sizes.ctWidth;
        sizes.lwHeight = sizes.ctHeight;
    }
    width_ = sizes.lwWidth;
    sizes.flags = options.flags;
    SImageLUT lut;
    lineworkImage.getLUT(lineworkImage, sizes.colourCount, sizes.tableChannels, lut);
    combiner_ = SCombine_CreateEnl(sizes, lut, options.enlargementColour, line_);
    skipped_ = SScan_Create(sizes.outChannels, static_cast<std::size_t>(sizes.ctWidth), false);
    if (!combiner_ || !skipped_) return false;
    if (options.clip != 0) SCombine_SetAAClip(*combiner_, options.clip);
    if (!options.distances.empty()) SCombine_DefineEnlargements(*combiner_, options.distances);
    return true;
}

bool PageCombiner::NextLinework() {
    while (scaler_ && !ScaleImg_DataReady(*scaler_) && linesLeft_ > 0) {
        --linesLeft_;
        if (!SImgRFrk_ReadScan(linework_, *unscaled_)) return false;
        ScaleImg_PutScan(*scaler_, *unscaled_);
    }
    if (scaler_ && ScaleImg_DataReady(*scaler_)) {
        ScaleImg_GetScan(*scaler_, *line_);
    } else if (linesLeft_ > 0) {
        --linesLeft_;
        return SImgRFrk_ReadScan(linework_, *line_);
    } else { // the combiner may ask for a few lines more than there are
        Page_BlankLinework(*line_, width_);
    }
    return true;
}

bool PageCombiner::Read(SScan& scan) {
    while (!SCombine_DataReady(*combiner_)) {
        if (!NextLinework()) return false;
        SCombine_PutScan(combiner_, *line_);
        if (SCombine_error != SCombineError::None) return false;
    }
    if (!SImgRFrk_ReadScan(contone_, scan)) return false;
    SCombine_GetScan(combiner_, scan);
    return SCombine_error == SCombineError::None;
}

// Linework that is skipped may still reach into the next line, so it is combined like any other.
bool PageCombiner::Skip() {
    return Read(*skipped_);
}

ShrScan* PageCombiner::HRScan() {
    return combiner_ ? SCombine_GetHRScanRef(combiner_) : nullptr;
}
