#include "formats/foreign/scitex/SSciCT.h"

#include "base/files/SFilMisc.h"
#include "formats/foreign/scitex/SciFile.h"
#include "image/SScan.h"

#include <cmath>

constinit bool SSciCT_done = false;

struct SSciCT {
    std::string name;
    bool reading = false;
    SciLines lines;
    FormatOutput output;
    std::size_t width = 0, channels = 0; // of what is written
};

namespace {

// The page of "JOB_I" may be called "JOB_F".
bool OpenPage(FormatInput& input, std::string name, SciPlace place) {
    const bool onDisk = place == SciPlace::Disk;
    SFilMisc_StripAnySuffix(name);
    if (onDisk) SFilMisc_StripAnySuffix(name);
    if (SciFile_Open(input, name + (onDisk ? ".P*.dummy" : ".Spg"), place) ||
        (onDisk && SciFile_Open(input, name + ".p*.dummy", place))) {
        return true;
    }
    if (!name.ends_with("_I")) return false;
    name.back() = 'F';
    return SciFile_Open(input, name + (onDisk ? ".ct*.dummy" : ".Spg"), place);
}

std::optional<Placement> GetCTOffset(std::string_view name, SciPlace place, const SciImage& picture) {
    FormatInput input;
    SciPage page;
    if (!OpenPage(input, std::string(name), place) || !SciFile_ReadPage(input, page)) return {};
    return page.Place(picture, [](double pixels) { return std::floor(pixels); });
}

} // namespace

void Free(SSciCT* file) noexcept {
    FreeRecord(file);
}

Owned<SSciCT> SSciCT_Open(std::string_view name, const SSciCTOptions& options, SciImage& image) {
    SSciCT_done = false;
    const std::string_view suffix = SFilMisc_SuffixOf(name);
    const SciPlace place = suffix == ".xct" || suffix == ".Xct" ? SciPlace::Disk : SciPlace::PlainFile;
    FormatInput input;
    std::uint8_t unused = 0;
    if (!SciFile_Open(input, name, place, options.headerOffset) ||
        !SciFile_ReadHeader(input, SciFileType::CT, image, unused)) {
        return nullptr;
    }
    std::optional<Placement> placement;
    if (!options.noPlacement && (suffix == ".Sct" || suffix == ".Xct"))
        placement = GetCTOffset(options.pageName.empty() ? name : options.pageName, place, image);

    auto file = MakeOwned<SSciCT>();
    file->name = name;
    file->reading = true;
    file->lines = SciLines(std::move(input), image, placement);
    if (placement) {
        image.width = placement->width;
        image.height = placement->height;
    }
    SSciCT_done = true;
    return file;
}

Owned<SSciCT> SSciCT_Create(std::string_view path, std::string_view name, const SciImage& image) {
    auto file = MakeOwned<SSciCT>();
    SSciCT_done = SciFile_Create(file->output, path, name, SciFileType::CT, image, 0);
    if (!SSciCT_done) return nullptr;
    file->name = name;
    file->width = static_cast<std::size_t>(image.width);
    file->channels = static_cast<std::size_t>(image.channels);
    return file;
}

bool SSciCT_Close(Owned<SSciCT>& file) {
    SSciCT_done = file && (file->reading || file->output.Close());
    file = nullptr;
    return SSciCT_done;
}

std::string SSciCT_GetName(const SSciCT* file) {
    return file ? file->name : "";
}

bool SSciCT_Read(SSciCT* file, SScan& scan) {
    return SSciCT_done = file && file->reading && file->lines.Read(scan);
}

bool SSciCT_Skip(SSciCT* file) {
    return SSciCT_done = file && file->reading && file->lines.Skip();
}

bool SSciCT_Write(SSciCT* file, const SScan& scan, std::size_t firstChannel) {
    if (!file || file->reading || scan.allocLength < file->width ||
        std::cmp_less(scan.channelCount, firstChannel + file->channels)) {
        return SSciCT_done = false;
    }
    for (std::size_t c = firstChannel; c < firstChannel + file->channels; ++c) {
        file->output.Write({scan.channels[c], file->width});
        if (file->width % 2 != 0) file->output.Byte(scan.channels[firstChannel][0]);
    }
    return SSciCT_done = file->output.ok();
}
