#include "image/linework/SClassif.h"

#include "base/files/BOutIn.h"
#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "image/SScan.h"

#include <algorithm>
#include <utility>
#include <vector>

namespace {

struct Settings {
    std::size_t boxWidth = 0; // 0: off
    std::size_t boxHeight = 0;
    std::int64_t fewChanges = 0;
};
constinit Settings settings;

struct Box {
    std::array<std::uint32_t, 256> pixels = {}; // by colour
    std::uint32_t changes = 0;
};

} // namespace

struct SClassif {
    std::size_t lines = 0;
    std::vector<Box> boxes;    // as the last whole row of them was
    std::vector<Box> counting; // the next row
    Owned<SImage> picture;
};

void SClassif_Body() {
    static constinit bool done = false;
    if (std::exchange(done, true)) return;
    const ErrorLevel level;
    const BFileIO_Guard file(
        BFileIO_Open(DirAcces_IncludeSpecialPath(SpecialPath::Customer, "ENLCLASSIF"), FileAccessMode::Read));
    if (!file) return;
    std::string line;
    BOutIn_ReadString(file, line);
    std::string_view text = line;
    std::int32_t width = 501, height = 128, changes = 100;
    if (BConvert_StrToInt(text, width) && BConvert_StrToInt(text, height)) BConvert_StrToInt(text, changes);
    if (width < 0 || height < 1) return;
    settings = {static_cast<std::size_t>(std::min(width | 1, 1001)),
                static_cast<std::size_t>(std::min(height, 128)), changes};
}

void Free(SClassif* classifier) noexcept {
    const ErrorLevel level;
    FreeRecord(classifier);
}

Owned<SClassif> SClassif_Create(std::int32_t width, std::int32_t height, SImageLUT& colours,
                                std::size_t channels, std::size_t& colourCount) {
    SClassif_Body();
    if (settings.boxWidth == 0 || colourCount >= colours.size() || channels < 4) return nullptr;
    for (std::size_t i = 1; i < colourCount; ++i) {
        const auto nearlyWhite = [](std::uint8_t value) { return value >= 252 && value != 255; };
        if (std::all_of(colours[i].data(), colours[i].data() + channels, nearlyWhite)) colours[i][2] = 246;
    }
    std::fill_n(colours[colourCount++].begin(), channels, 254);
    std::fill_n(colours[0].begin(), channels, 254);
    std::fill_n(colours[1].begin(), channels, 0);

    auto classifier = MakeOwned<SClassif>();
    classifier->counting.resize(static_cast<std::size_t>(width) / settings.boxWidth);
    const ErrorLevel level;
    classifier->picture = SImage_Create("classif.qlf", width, height, static_cast<std::int32_t>(channels),
                                        SImageAccess::Write, SImageScanOrder::TopBottom, "");
    if (classifier->picture) classifier->picture->setLUT(*classifier->picture, 2, channels, colours);
    return classifier;
}

void SClassif_Destroy(Owned<SClassif>& classifier) {
    classifier = nullptr;
}

void SClassif_Classify(SClassif* classifier, SScan& line) {
    const std::size_t width = settings.boxWidth, length = std::min(line.length, line.allocLength);
    if (!classifier || length < 2 * width) return;
    std::uint8_t* pixels = line.channels[0];
    const std::size_t boxes = std::min(classifier->counting.size(), length / width);
    for (std::size_t b = 0; b < boxes; ++b) {
        Box& box = classifier->counting[b];
        for (std::size_t x = b * width; x < (b + 1) * width; ++x) {
            ++box.pixels[pixels[x]];
            if (x > b * width && pixels[x] != pixels[x - 1]) ++box.changes;
        }
    }
    if (++classifier->lines % settings.boxHeight == 0) {
        classifier->boxes = classifier->counting;
        std::ranges::fill(classifier->counting, Box());
    }
    if (classifier->lines < settings.boxHeight) return;

    const std::size_t rare = width * settings.boxHeight / 2;
    for (std::size_t x = 0; x < boxes * width; ++x) {
        const Box& box = classifier->boxes[x / width];
        pixels[x] = box.pixels[pixels[x]] <= rare && box.changes > settings.fewChanges;
    }
    std::fill(pixels + boxes * width, pixels + length, 0);
    line.uniChannels = {};
    const ErrorLevel level;
    if (classifier->picture) classifier->picture->writeScan(*classifier->picture, &line);
}
