#include "server/board/TarvDebugImage.h"

#include "base/files/DirAcces.h"
#include "base/files/OutIn.h"
#include "base/messages/Messages.h"
#include "base/texts/SPrintf.h"
#include "image/SImage.h"
#include "image/SScan.h"

#include <algorithm>
#include <bitset>
#include <cmath>
#include <span>
#include <vector>

namespace {

// Where a beam's tracks come from, and where they go.
struct Beam {
    std::size_t lane = 0; // byte of each pixel in the buffer
    std::size_t image = 0;
    std::int64_t line = 0; // from the rotation's first one on
};

} // namespace

struct TarvDebugImage {
    std::size_t pixels = 0; // of a line
    std::int64_t height = 0;
    std::int64_t linesPerRotation = 1;
    double advancePerRotation = 0;
    std::vector<Beam> beams;           // those that are engraved
    std::vector<Owned<SImage>> images; // none after one of them failed
    Owned<SScan> scan;                 // one line
    std::int64_t rotations = 0;
    double advancePos = 0; // of the next rotation
};

void Free(TarvDebugImage* images) noexcept {
    for (auto& image : images->images) SImage_Discard(image); // they were never closed
    FreeRecord(images);
}

namespace {

void Warn(std::string_view text) {
    OutIn_WriteStringLn(FileIO_stderr, text);
}

std::string ImageDirectory() {
    const std::string directory = DirAcces_IncludeSpecialPath(SpecialPath::Temporary, "fotravo.debug");
    DirAcces_MkDir(directory);
    if (DirAcces_dirError == dirNone)
        DirAcces_ChMod(directory, 0777);
    else if (DirAcces_dirError != dirDirectoryExists)
        return DirAcces_GetSpecialPath(SpecialPath::Temporary);
    return directory;
}

// "job_1-repeat2-head0.qtf"; the ending tells the images of a set apart.
std::string ImageName(const ImageParameters& parameters, std::string_view ending) {
    std::string name = parameters.qgfName.str() + "_" + std::to_string(parameters.areaIndex + 1);
    if (parameters.repeatIndex >= 0) name += "-repeat" + std::to_string(parameters.repeatIndex + 1);
    return name.append(ending).append(".qtf");
}

bool AddImage(TarvDebugImage& set, const ImageParameters& parameters, std::string_view ending) {
    const std::string name = DirAcces_IncludePath(ImageDirectory(), ImageName(parameters, ending));
    SImage_SetLineRes(parameters.linesCMx, parameters.linesCMy);
    auto image =
        SImage_Create(name, static_cast<std::int32_t>(set.pixels), static_cast<std::int32_t>(set.height), 1,
                      SImageAccess::Write, SImageScanOrder::Random, "");
    if (!image) {
        Warn(SPrintf_Format("Cannot create debug image: %s (SImage.imgError = %d)", name,
                            unsigned{SImage_imgError}));
        return false;
    }
    set.images.push_back(std::move(image));
    return true;
}

bool AddImages(TarvDebugImage& set, const ImageParameters& parameters) {
    const auto lanes = std::span(parameters.beamMapping).first(parameters.beamCount);
    const std::size_t heads = parameters.twinHeadMode && !parameters.separateFiles ? 2 : 1;
    const std::size_t perImage = parameters.separateFiles ? 1 : lanes.size() / heads;
    set.linesPerRotation = static_cast<std::int64_t>(perImage);
    for (std::size_t i = 0; i < lanes.size(); ++i) {
        const std::size_t image = parameters.separateFiles ? i : i < perImage ? 0 : 1;
        const std::size_t line = (i - image * perImage) * std::max(parameters.interleave, 1u);
        if (lanes[i] >= 0 && lanes[i] < TarvNumBeams)
            set.beams.push_back({static_cast<std::size_t>(lanes[i]), image, static_cast<std::int64_t>(line)});
    }
    if (parameters.separateFiles)
        return std::ranges::all_of(lanes, [&](std::int32_t lane) {
            return AddImage(set, parameters, lane < 0 ? "" : "-beam" + std::to_string(lane));
        });
    if (heads == 1) return AddImage(set, parameters, "");
    return AddImage(set, parameters, "-head0") && AddImage(set, parameters, "-head1");
}

void Discard(TarvDebugImage& set) {
    for (auto& image : set.images) SImage_Discard(image);
    set.images.clear();
}

} // namespace

Owned<TarvDebugImage> TarvDebugImage_Create(const ImageParameters& parameters) {
    if (parameters.beamCount == 0 || parameters.beamCount > TarvNumBeams) return nullptr;
    const ErrorLevel level;
    auto set = MakeOwned<TarvDebugImage>();
    set->pixels = parameters.pixelX;
    set->height = parameters.pixelY;
    if (parameters.interleave > 1)
        set->height += std::int64_t{parameters.interleave - 1} * parameters.beamCount;
    set->advancePerRotation = parameters.advancePerRotation;
    set->scan = SScan_Create(1, set->pixels, false);
    if (set->scan && AddImages(*set, parameters)) return set;
    Discard(*set);
    return nullptr;
}

void TarvDebugImage_WriteBuffer(TarvDebugImage* images, BytesIn buffer) {
    if (!images || images->images.empty() || buffer.size() < images->pixels * TarvNumBeams) return;
    TarvDebugImage& set = *images;
    const auto* bytes = reinterpret_cast<const std::uint8_t*>(buffer.data());
    std::uint8_t* line = set.scan->channels[0];
    std::bitset<TarvNumBeams> used;
    bool written = true;
    const ErrorLevel level;
    for (const Beam& beam : set.beams) {
        used.set(beam.lane);
        for (std::size_t x = 0; x < set.pixels; ++x)
            line[x] = static_cast<std::uint8_t>(~bytes[x * TarvNumBeams + beam.lane]);
        const std::int64_t row = set.height - 1 - beam.line - set.rotations * set.linesPerRotation;
        if (row < 0) continue;
        SImage& image = *set.images[beam.image];
        image.putScan(image, 0, static_cast<std::int32_t>(row), image.horiRes, set.scan);
        written = written && SImage_imgError <= imgNoScan;
    }
    for (std::size_t lane = 0; lane < TarvNumBeams; ++lane) {
        std::uint8_t any = 0;
        for (std::size_t x = 0; x < set.pixels && !used[lane]; ++x) any |= bytes[x * TarvNumBeams + lane];
        if (any != 0)
            Warn(SPrintf_Format("Revolution %d: Engraving data of unused beam %d not empty!!!", set.rotations,
                                lane));
    }
    ++set.rotations;
    set.advancePos += set.advancePerRotation;
    if (written) return;
    Warn("Cannot write debug image: " + set.images[0]->name);
    Discard(set); // on a full disk others need the room
}

// Lines that nobody writes are white.
void TarvDebugImage_WriteSkip(TarvDebugImage* images, double position) {
    if (!images) return;
    constexpr double most = 2147483647;
    const double skipped =
        std::abs(position - images->advancePos) / std::abs(images->advancePerRotation) + 0.5;
    if (skipped >= 1) images->rotations += static_cast<std::int64_t>(std::min(skipped, most));
    images->advancePos = position;
}

void TarvDebugImage_SetCurrentAdvancePos(TarvDebugImage* images, double position) {
    if (images) images->advancePos = position;
}

void TarvDebugImage_GetFilename(const TarvDebugImage* images, TextOut name) {
    name.set(images && !images->images.empty() ? images->images[0]->name : "");
}

void TarvDebugImage_Close(Owned<TarvDebugImage>& images, bool remove) {
    if (!images) return;
    const ErrorLevel level;
    if (remove) Discard(*images);
    for (auto& image : images->images) {
        const std::string name = image->name;
        SImage_Close(image);
        if (SImage_imgError != imgNone) Warn("Cannot write debug image: " + name);
    }
    images = nullptr;
}
