// Texture maps, as one channel. The whole map is in memory; a new one has 8 bits and is saved at the close.
#include "formats/drivers/Drivers.h"
#include "formats/foreign/graphics/STexBase.h"

#include <algorithm>

namespace {

class File : public SImageFile {
public:
    File() { anywhere = true; }

    bool Read(SImage&, const SImageSpan& span, SScan& scan) override {
        const auto x = static_cast<std::size_t>(span.x), y = static_cast<std::size_t>(span.y);
        const std::uint32_t most = STexBase_MaxValue(map->bits);
        for (std::size_t i = 0; i < scan.length; ++i)
            scan.channels[0][i] =
                static_cast<std::uint8_t>((STexBase_GetAccess(*map, x + i, y) * 255 + most / 2) / most);
        return true;
    }
    bool Write(SImage&, const SImageSpan& span, const SScan& scan) override {
        const auto x = static_cast<std::size_t>(span.x), y = static_cast<std::size_t>(span.y);
        for (std::size_t i = 0; i < scan.length; ++i) STexBase_PutAccess(*map, x + i, y, scan.channels[0][i]);
        return true;
    }
    bool Finish(SImage& image) override {
        return !SImage_IsNew(image) || STexBase_SaveTextureMap(output, *map);
    }

    Owned<STexBaseMap> map;
    FormatOutput output;
};

bool SItf_Open(SImage& image, std::string_view) {
    STexBaseDescriptor descriptor;
    FormatInput input;
    if (!STexBase_OpenTextureFile(image.name, descriptor, input)) return false;
    image.horiRes = static_cast<std::int32_t>(descriptor.width);
    image.vertRes = static_cast<std::int32_t>(descriptor.height);
    image.channels = 1;
    File& file = SImage_Attach<File>(image);
    file.map = STexBase_CreateTextureMap(descriptor);
    return file.map && STexBase_LoadTextureMap(input, *file.map);
}

bool SItf_Create(SImage& image, std::string_view) {
    const STexBaseDescriptor descriptor{.width = static_cast<std::uint32_t>(image.horiRes),
                                        .height = static_cast<std::uint32_t>(image.vertRes)};
    File& file = SImage_Attach<File>(image);
    file.map = STexBase_CreateTextureMap(descriptor);
    if (!file.map) return false;
    std::ranges::fill(file.map->bytes, file.white);
    return STexBase_CreateTextureFile(SImage_NewFile(image, image.name), file.output, descriptor);
}

} // namespace

constinit const SImageFormat SItf_format{.reads = SImage_rowOrders,
                                         .writes = SImage_rowOrders,
                                         .maxChannels = 1,
                                         .maxWidth = 1024,
                                         .maxHeight = 1024,
                                         .open = SItf_Open,
                                         .create = SItf_Create};
