#include "formats/foreign/graphics/SRLA.h"

#include "formats/common/FormatInput.h"
#include "formats/common/FormatOutput.h"

#include <algorithm>
#include <vector>

namespace {

constexpr ByteOrder order = ByteOrder::BigEndian;
constexpr std::size_t longestRun = 127;

using Header = std::array<std::uint8_t, 740>;
enum Field : std::size_t {
    windowRight = 2,
    windowTop = 6,
    activeLeft = 8,
    activeRight = 10,
    activeBottom = 12,
    activeTop = 14,
    frame = 16,
    storageType = 18,
    colourChannels = 20,
    channelBits = 658 // 0 in old files, and in ours
};

} // namespace

struct SRLA {
    bool writing;
    std::vector<SRLAPixel> line;
    std::vector<std::uint32_t> offsets; // from the bottom
    std::size_t x = 0;                  // of the next pixel; after a skip it may lie lines ahead
    std::size_t linesLeft = 0;          // behind the one that is read, or with the one that is written
    FormatInput input{};
    FormatOutput output{};
    std::array<std::vector<std::uint8_t>, 3> records{};
};

namespace {

Owned<SRLA> NewHandle(bool writing, std::int32_t width, std::int32_t height) {
    auto rla = MakeOwned<SRLA>(writing, std::vector<SRLAPixel>(static_cast<std::size_t>(width)),
                               std::vector<std::uint32_t>(static_cast<std::size_t>(height)));
    rla->linesLeft = rla->offsets.size();
    return rla;
}

Header HeaderOf(std::string_view name, std::int32_t width, std::int32_t height) {
    Header header{};
    const std::pair<Field, std::int32_t> numbers[] = {{windowRight, width - 1},
                                                      {windowTop, height - 1},
                                                      {activeRight, width - 1},
                                                      {activeTop, height - 1},
                                                      {frame, 1},
                                                      {colourChannels, 3}};
    for (const auto& [at, value] : numbers) StoreNumber(&header[at], static_cast<std::int16_t>(value), order);
    const std::pair<std::size_t, std::string_view> texts[] = {
        {28, " 2.2000"},         // gamma
        {44, " 0.6400  0.3300"}, // the primaries and the white point
        {68, " 0.2900  0.6000"},
        {92, " 0.1500  0.0600"},
        {116, " 0.3130  0.3290"},
        {144, name.substr(0, 127)},
        {272, "Conversion from Quelor Yolt RGB image"},
        {400, "Quelor Yolt"},
        {464, "workstation"},
        {528, "Jul 23 11:11 1990"},
        {548, "         "}, // aspect
        {580, "rgb"},
        {738, "XX"}};
    for (const auto& [at, text] : texts) std::ranges::copy(text, &header[at]);
    return header;
}

// All channels get the same codes.
bool WriteLine(SRLA& rla) {
    if (!std::in_range<std::uint32_t>(rla.output.position())) return false;
    for (auto& record : rla.records) record.clear();
    for (std::size_t x = 0, length; x < rla.line.size(); x += length) {
        const std::size_t most = std::min(longestRun, rla.line.size() - x);
        for (length = 1; length < most && rla.line[x + length] == rla.line[x];) ++length;
        for (std::size_t c = 0; c < 3; ++c) {
            rla.records[c].push_back(static_cast<std::uint8_t>(length > 2 ? length - 1 : 256 - length));
            rla.records[c].push_back(rla.line[x][c]);
            if (length == 2) rla.records[c].push_back(rla.line[x][c]);
        }
    }
    rla.offsets[--rla.linesLeft] = static_cast<std::uint32_t>(rla.output.position());
    for (const auto& record : rla.records) {
        rla.output.Number(static_cast<std::uint16_t>(record.size()), order);
        rla.output.Write(record);
    }
    rla.x = 0;
    return rla.output.ok();
}

bool ReadRecord(SRLA& rla, std::size_t channel) {
    FormatInput& input = rla.input;
    const std::int64_t size = input.Number<std::uint16_t>(order), end = input.position() + size;
    auto pixel = rla.line.begin();
    while (pixel != rla.line.end() && input.ok()) {
        const std::uint8_t code = input.Byte();
        const bool repeats = code < 128;
        const std::uint8_t value = repeats ? input.Byte() : 0;
        for (int count = repeats ? code + 1 : 256 - code; count > 0 && pixel != rla.line.end(); --count)
            (*pixel++)[channel] = repeats ? value : input.Byte();
    }
    input.Seek(input.position() <= end ? end : -1);
    return input.ok();
}

bool ReadLine(SRLA& rla) {
    const std::size_t lines = rla.x / rla.line.size();
    if (lines > rla.linesLeft) return false;
    rla.input.Seek(rla.offsets[rla.linesLeft - lines]);
    if (!ReadRecord(rla, 0) || !ReadRecord(rla, 1) || !ReadRecord(rla, 2)) return false;
    rla.linesLeft -= lines;
    rla.x %= rla.line.size();
    return true;
}

} // namespace

void Free(SRLA* rla) noexcept {
    FreeRecord(rla);
}

Owned<SRLA> SRLA_RLAcreateFile(std::string_view path, std::string_view name, std::int32_t width,
                               std::int32_t height) {
    if (std::min(width, height) < 1 || std::max(width, height) > SRLA_longestSide) {
        FileIO_ioError = ioFailed;
        return nullptr;
    }
    auto rla = NewHandle(true, width, height);
    if (!rla->output.Create(path)) return nullptr;
    rla->output.Write(HeaderOf(name, width, height));
    rla->output.Fill(4 * rla->offsets.size());
    return rla;
}

bool SRLA_RLAwritePixel(SRLA& rla, SRLAPixel pixel) {
    if (rla.linesLeft == 0 || rla.x >= rla.line.size()) return false;
    rla.line[rla.x++] = pixel;
    return rla.x < rla.line.size() || WriteLine(rla);
}

bool SRLA_RLAwritePixels(SRLA& rla, SRLAPixel pixel, std::size_t count) {
    while (count > 0 && SRLA_RLAwritePixel(rla, pixel)) --count;
    return count == 0;
}

Owned<SRLA> SRLA_RLAopenFile(std::string_view name, std::int32_t& width, std::int32_t& height) {
    FormatInput input;
    if (!input.Open(name)) return nullptr;
    Header header;
    input.Read(header);
    const auto number = [&](Field field) { return LoadNumber<std::int16_t>(&header[field], order); };
    width = number(activeRight) - number(activeLeft) + 1;
    height = number(activeTop) - number(activeBottom) + 1;
    if (width < 2 || height < 2 || input.left() < 4 * height || number(storageType) != 0 ||
        number(colourChannels) < 3 || (number(channelBits) != 0 && number(channelBits) != 8)) {
        input.Close();
        FileIO_ioError = ioEndOfFile;
        return nullptr;
    }
    auto rla = NewHandle(false, width, height);
    for (std::uint32_t& offset : rla->offsets) offset = input.Number<std::uint32_t>(order);
    rla->input = std::move(input);
    rla->x = rla->line.size();
    return rla;
}

bool SRLA_RLAreadPixel(SRLA& rla, SRLAPixel& pixel) {
    if (rla.x >= rla.line.size() && !ReadLine(rla)) return false;
    pixel = rla.line[rla.x++];
    return true;
}

void SRLA_RLASkip(SRLA& rla, std::size_t pixels) {
    rla.x += pixels;
}

bool SRLA_RLAfinishRun(Owned<SRLA>& rla) {
    const Owned<SRLA> file = std::move(rla);
    if (!file || !file->writing) return true;
    file->output.Seek(sizeof(Header));
    for (const std::uint32_t offset : file->offsets) file->output.Number(offset, order);
    return file->output.Close() && file->linesLeft == 0;
}
