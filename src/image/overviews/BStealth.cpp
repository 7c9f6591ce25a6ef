#include "image/overviews/BStealth.h"

#include "image/SScan.h"
#include "image/overviews/Stealth.h"

#include <algorithm>
#include <utility>

struct BStealth {
    std::size_t length = 0;
    std::vector<Owned<ste_Encoder>> encoders{};
};

void Free(BStealth* marker) noexcept {
    FreeRecord(marker);
}

Owned<BStealth> BStealth_Create(std::string_view path, std::size_t length, std::size_t lines,
                                std::size_t channels) {
    auto marker = MakeOwned<BStealth>(length);
    marker->encoders.resize(std::min<std::size_t>(channels, 128));
    for (auto& encoder : marker->encoders) encoder = ste_Create(path, length, lines);
    return marker;
}

void BStealth_EncodeScan(BStealth* marker, SScan& scan) {
    if (!marker || scan.allocLength < marker->length) return;
    for (std::size_t c = 0; c < marker->encoders.size() && std::cmp_less(c, scan.channelCount); ++c) {
        if (!marker->encoders[c]) continue;
        ste_EncodeScanline(*marker->encoders[c], scan.channels[c]);
        scan.uniChannels.remove(c);
    }
}

void BStealth_Destroy(Owned<BStealth>& marker) {
    marker = nullptr;
}
