// Montages, ".mim": images side by side, each in a black frame, their tops in one line.
//
// The list's first line is 1; the others are the names, empty, or comments behind "#". A montage is only
// looked at, so a damaged image is no error: its frame closes early, and the others go on.
#include "base/messages/Messages.h"
#include "formats/drivers/Drivers.h"
#include "formats/own/ImageLists.h"

#include <algorithm>
#include <cstring>
#include <vector>

namespace {

constexpr std::size_t mostImages = 16;
constexpr std::size_t gap = 24; // between the frames

class File : public SImageFile {
public:
    struct Framed {
        ListMember image; // closed below its frame
        std::size_t x = 0, width = 0;
    };

    bool Read(SImage& image, const SImageSpan& span, SScan& scan) override {
        const ErrorLevel quiet;
        const auto channels = static_cast<std::size_t>(image.channels);
        const auto fill = [&](std::size_t x, std::size_t count, std::uint8_t value) {
            for (std::size_t c = 0; c < channels; ++c) std::memset(scan.channels[c] + x, value, count);
        };
        fill(0, scan.length, 255);
        for (auto& [member, x, width] : images) {
            if (!member) continue;
            fill(x - 1, width + 2, 0);
            if (IsTop(image, span)) continue;
            if (const SScan* row = member.Read()) {
                for (std::size_t c = 0; c < channels; ++c)
                    std::memcpy(scan.channels[c] + x, row->channels[c], width);
            } else { // the frame's bottom line, which lacks its right corner
                member.Close();
                fill(x + width, 1, 255);
            }
        }
        return true;
    }

    bool Skip(SImage& image, const SImageSpan& span) override {
        const ErrorLevel quiet;
        for (Framed& framed : images) {
            if (!IsTop(image, span) && !framed.image.Skip()) framed.image.Close();
        }
        return true;
    }

    std::vector<Framed> images;

private:
    static bool IsTop(const SImage& image, const SImageSpan& span) { return span.y == image.vertRes - 1; }
};

bool SImulti_Open(SImage& image, std::string_view) {
    ListText text(image.name);
    if (std::int32_t version = 0; !text.Next(version) || version != 1) return false;
    auto& images = SImage_Attach<File>(image).images;
    std::size_t left = 0; // of the next frame
    std::int32_t tallest = 0;
    for (std::string line; text.Next(line);) {
        const std::string_view name = List_WithoutIndent(line);
        if (name.empty() || name.starts_with('#')) continue;
        ListMember member;
        if (images.size() == mostImages || !member.Open(name) ||
            (!images.empty() && member->channels != images[0].image->channels)) {
            Messages_SupplyAdditionalInfo(name);
            return false;
        }
        const auto width = static_cast<std::size_t>(member->horiRes);
        tallest = std::max(tallest, member->vertRes);
        images.push_back({std::move(member), left + 1, width});
        left += width + 2 + gap;
    }
    if (!text || images.empty()) return false;

    const SImage& first = *images[0].image;
    image.sequence = SImageScanOrder::TopBottom; // whatever was asked for
    image.channels = first.channels;
    image.linesCMx = first.linesCMx;
    image.linesCMy = first.linesCMy;
    return List_Round(static_cast<double>(left - gap), image.horiRes) &&
           List_Round(tallest + 2.0, image.vertRes);
}

void SImulti_Capabilities(SImageAccess access, std::string_view options, SImageCaps& caps) {
    List_Capabilities(access, options, caps);
    caps.orders = {access == SImageAccess::Read};
}

} // namespace

constinit const SImageFormat SImulti_format{.reads = SImage_allOrders,
                                            .maxChannels = 16,
                                            .open = SImulti_Open,
                                            .create = List_Create,
                                            .inquire = SImulti_Capabilities};
