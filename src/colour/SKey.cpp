#include "colour/SKey.h"

#include "base/files/DirAcces.h"
#include "colour/SKeySmoo.h"
#include "colour/SNoisDit.h"
#include "image/SScan.h"

#include <algorithm>
#include <numeric>
#include <optional>

struct SKey {
    Owned<SGrads> gradation{}; // in place of the table
};

namespace {

constexpr std::int32_t white = 255;
constexpr std::string_view neutralName = "Schwarzgradation";

// Shared by all.
struct Black {
    SKeySmooTable table;
    Owned<SNoisDit> ditherer = SNoisDit_Create(32767, white, SNoisDitNoise::Symmetric);
    bool loaded = false;
};
constinit Lasting<Black> black;

bool ReadTable(SKeySmooRaw& table) {
    const FileIO_Guard file(DirAcces_PathLookup("YOLTENV", "sprnBLCK.SET", FileAccessMode::Read));
    if (file) {
        FileIO_Read(file, table.data(), table.size());
        if (FileIO_ioError == ioNone) return true;
        if (FileIO_ioError == ioEndOfFile) FileIO_IOError(ioFailed, "sprnBLCK.SET");
    }
    std::iota(table.begin(), table.end(), std::uint8_t{0});
    return false;
}

} // namespace

void Free(SKey* generator) noexcept {
    FreeRecord(generator);
}

Owned<SKey> SKey_Create() {
    if (!black->loaded) {
        SKeySmooRaw raw;
        black->loaded = ReadTable(raw);
        SKeySmoo_SmoothLUT(raw, black->table);
    }
    return MakeOwned<SKey>();
}

void SKey_Destroy(Owned<SKey>& generator) {
    generator = nullptr;
}

void SKey_Key(SKey* generator, const SScan& input, SScan& output, std::int32_t channel) {
    if (!generator || input.channelCount < 3 || channel < 0 || channel >= output.channelCount ||
        std::min(input.allocLength, output.allocLength) < input.length) {
        return;
    }
    const std::uint8_t *cyan = input.channels[0], *magenta = input.channels[1], *yellow = input.channels[2];
    std::uint8_t* key = output.channels[static_cast<std::size_t>(channel)];
    SNoisDit& ditherer = *black->ditherer;
    SGrads* gradation = generator->gradation;
    for (std::size_t i = 0; i < input.length; ++i) {
        const std::uint8_t weakest = std::max({cyan[i], magenta[i], yellow[i]});
        const std::int32_t value = gradation
                                       ? white - SGrads_Value(gradation, SGradsNoise::Dither, white - weakest)
                                       : SNoisDit_ScaleAndDither(ditherer, black->table[weakest]);
        key[i] = static_cast<std::uint8_t>(value);
    }
    output.uniChannels.remove(static_cast<std::size_t>(channel));
}

Owned<SGrads> SKey_GetGradation(SKeyGradation kind) {
    if (kind == SKeyGradation::Neutral) return SGrads_Create(neutralName);
    SKeySmooRaw raw;
    ReadTable(raw);
    auto gradation = SGrads_Create("Quelor Standard Schwarzgradation");
    for (const std::size_t i : {0, 64, 128, 192, 255})
        SGrads_NewPoint(gradation, white - static_cast<std::int32_t>(i), white - raw[i]);
    return gradation;
}

void SKey_PutGradation(SKey* generator, const SGrads* gradation) {
    if (generator) generator->gradation = SGrads_Copy(gradation, neutralName);
}

std::uint8_t SKey_Sample(SGrads* gradation, std::int32_t cyan, std::int32_t magenta, std::int32_t yellow,
                         std::int32_t& least) {
    least = std::min({cyan, magenta, yellow});
    return SGrads_Value(gradation, SGradsNoise::None, least);
}
