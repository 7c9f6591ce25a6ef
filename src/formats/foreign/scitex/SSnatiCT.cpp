#include "formats/foreign/scitex/SSnatiCT.h"

#include "formats/foreign/scitex/SciFile.h"

constinit bool SSnatiCT_done = false;

struct SSnatiCT {
    SciLines lines;
};

void Free(SSnatiCT* file) noexcept {
    FreeRecord(file);
}

Owned<SSnatiCT> SSnatiCT_Open(std::string_view name, std::int64_t offset, SciImage& image) {
    FormatInput input;
    std::array<std::uint8_t, 12288> header;
    SSnatiCT_done = false;
    if (!SciFile_Open(input, name, SciPlace::PlainFile, offset) || !input.Read(header)) return nullptr;
    const auto sizeAt = [&](std::size_t at) {
        return LoadNumber<std::int32_t>(&header[at], ByteOrder::LittleEndian) & 0xFFFFFF;
    };
    image = {.width = sizeAt(24), .height = sizeAt(20), .channels = 4};
    if (image.width < 1 || image.height < 1 || image.channels * image.width > input.left()) return nullptr;
    SSnatiCT_done = true;
    return MakeOwned<SSnatiCT>(SciLines(std::move(input), image, {}));
}

void SSnatiCT_Close(Owned<SSnatiCT>& file) {
    SSnatiCT_done = bool(file);
    file = nullptr;
}

bool SSnatiCT_Read(SSnatiCT* file, SScan& scan) {
    return SSnatiCT_done = file && file->lines.Read(scan);
}

bool SSnatiCT_Skip(SSnatiCT* file) {
    return SSnatiCT_done = file && file->lines.Skip();
}
