#include "image/storage/STileFilParts.h"

#include <algorithm>
#include <cstring>

namespace {

std::size_t ColourSize(const STileFil& file) {
    return static_cast<std::size_t>(file.params.channels);
}

std::uint8_t LutIndex(STileFil& file, const SHypColPixel& colour) {
    const std::size_t size = ColourSize(file);
    for (std::size_t i = 0; i < file.colours; ++i) {
        if (std::memcmp(file.lut[i].data(), colour.data(), size) == 0) return static_cast<std::uint8_t>(i);
    }
    if (!file.lutGrows) return 0;
    if (file.colours == file.lut.size()) {
        file.lutOverflow = true;
        return 0;
    }
    file.lut[file.colours] = colour;
    return static_cast<std::uint8_t>(file.colours++);
}

// The colour of a scan's pixel. Channels that aren't selected stay white.
void GatherColour(const STileFil& file, const SScan& scan, std::size_t channels, std::size_t at,
                  SHypColPixel& colour) {
    for (std::size_t i = 0; i < channels; ++i) colour[file.selected[i]] = scan.channels[i][at];
}

std::size_t ColourChannels(const STileFil& file, const SScan& scan) {
    return std::min(file.selected.size(), static_cast<std::size_t>(std::max(scan.channelCount, 0)));
}

} // namespace

void STileFil_NeedLut(STileFil& file) {
    if (file.colours > 0) return;
    if (!STileFil_RetrieveBlock(file, file.lutBlock)) return;
    STileFilBlock& block = file.block;
    const std::int32_t count = block.getNumber();
    const std::size_t size = ColourSize(file);
    if (block.cut() || count < 0 || count > 256 || block.left() < static_cast<std::size_t>(count) * size) {
        STileFil_Fail(file, SBlckFilError::Damaged);
        return;
    }
    file.colours = static_cast<std::size_t>(count);
    for (std::size_t i = 0; i < file.colours; ++i) std::ranges::copy(block.take(size), file.lut[i].begin());
    file.storedColours = file.colours;
    file.lutGrows = file.mode == STileFilMode::Update;
}

bool STileFil_StoreLut(STileFil& file) {
    file.block.clear();
    file.block.putNumber(static_cast<std::int32_t>(file.colours));
    for (std::size_t i = 0; i < file.colours; ++i)
        file.block.putBytes({file.lut[i].data(), ColourSize(file)});
    file.storedColours = file.colours;
    return STileFil_StoreBlock(file, file.lutBlock);
}

// A scan with runs and one channel has indices; any other has colours.
void STileFil_ScanToIndices(STileFil& file, const SScan& scan, std::span<std::uint8_t> indices) {
    const std::size_t channels = ColourChannels(file, scan);
    const std::uint8_t* lengths = scan.rChannel;
    const bool areIndices = lengths && scan.channelCount == 1;
    if (!areIndices && !file.lutGrows) STileFil_NeedLut(file);
    const std::size_t entries = lengths ? std::min(scan.entries, scan.allocLength) : indices.size();

    SHypColPixel colour = {}, last = {};
    std::fill_n(colour.begin(), ColourSize(file), std::uint8_t{255});
    std::uint8_t index = 0;
    std::size_t done = 0;
    for (std::size_t entry = 0; entry < entries && done < indices.size(); ++entry) {
        if (areIndices) {
            index = scan.channels[0][entry];
        } else {
            GatherColour(file, scan, channels, entry, colour);
            if (entry == 0 || colour != last) index = LutIndex(file, colour);
            last = colour;
        }
        const std::size_t length = lengths ? std::min<std::size_t>(lengths[entry], indices.size() - done) : 1;
        std::memset(&indices[done], index, length);
        done += length;
    }
    std::ranges::fill(indices.subspan(done), std::uint8_t{0});
}

void STileFil_IndicesToScan(STileFil& file, std::span<const std::uint8_t> indices, bool asIndices,
                            SScan& scan) {
    const std::size_t channels = asIndices ? std::min(scan.channelCount, 1) : ColourChannels(file, scan);
    const auto deliver = [&](std::span<const std::uint8_t> entries) {
        for (std::size_t i = 0; i < channels; ++i) {
            std::uint8_t* to = scan.channels[i];
            if (asIndices) {
                std::ranges::copy(entries, to);
                continue;
            }
            std::array<std::uint8_t, 256> values;
            for (std::size_t v = 0; v < values.size(); ++v) values[v] = file.lut[v][file.selected[i]];
            for (std::size_t k = 0; k < entries.size(); ++k) to[k] = values[entries[k]];
        }
        scan.entries = entries.size();
    };
    if (!scan.rChannel) {
        deliver(indices);
        return;
    }
    std::uint8_t* lengths = scan.rChannel;
    std::vector<std::uint8_t>& runs = file.line; // may be where the indices are: runs never overtake them
    std::size_t count = 0;
    for (std::size_t i = 0; i < indices.size(); ++count) {
        const std::uint8_t index = indices[i];
        std::size_t length = 1;
        while (length < 255 && i + length < indices.size() && indices[i + length] == index) ++length;
        runs[count] = index;
        lengths[count] = static_cast<std::uint8_t>(length);
        i += length;
    }
    deliver({runs.data(), count});
}

// ---- For callers ----------------------------------------------------------------------------------------

void STileFil_GetLUT(STileFil& file, std::size_t& colours, std::size_t& channels, SImageLUT& lut) {
    colours = 0;
    SBlckFil_error = SBlckFilError::None;
    if (!file.params.indexed) return;
    channels = ColourSize(file);
    STileFil_Do(file, [&] { STileFil_NeedLut(file); });
    colours = file.colours;
    lut = file.lut;
}

void STileFil_SetLUT(STileFil& file, std::size_t colours, const SImageLUT& lut) {
    SBlckFil_error = SBlckFilError::None;
    if (!file.params.indexed) return;
    file.lut = lut;
    file.colours = std::min(colours, lut.size());
    file.lutGrows = false;
    STileFil_Do(file, [&] { STileFil_StoreLut(file); });
}

bool STileFil_LutOverflow(const STileFil* file) {
    return file && file->lutOverflow;
}
