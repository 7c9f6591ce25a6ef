#include "formats/foreign/prepress/SSTORK.h"

#include "base/files/BOutIn.h"
#include "base/files/DirAcces.h"
#include "base/files/SFilMisc.h"
#include "base/messages/Debug.h"
#include "base/messages/Messages.h"
#include "base/texts/SPrintf.h"
#include "formats/common/FormatInput.h"
#include "formats/common/FormatOutput.h"
#include "formats/common/Runs.h"

#include <algorithm>
#include <vector>

constinit SSTORKError SSTORK_storkError = SSTORKError::None;

namespace {

using enum SSTORKError;

constexpr ByteOrder order = ByteOrder::LittleEndian;
constexpr std::int32_t most16 = 65535, plainType = 100, runLengthType = 101;
constexpr std::size_t storedChannels[] = {3, 0, 1, 2};

using Index = std::array<std::uint8_t, 452>;
enum Field : std::size_t { lineSize = 170, lineCount = 172, type = 180, heightField = 182, widthField = 184 };

} // namespace

struct SSTORK {
    bool writing, runLength;
    std::size_t width;
    std::vector<std::uint8_t> line = std::vector<std::uint8_t>(runLength ? 0 : 4 * width);
    FormatInput input{};
    FormatOutput output{};
};

namespace {

std::nullptr_t Fail(SSTORKError error, std::uint32_t message, std::string_view name) {
    SSTORK_storkError = error;
    Messages_SupplyAdditionalInfo(name);
    Messages_Error("SSTORK", message);
    return nullptr;
}

bool WriteIndex(std::string_view name, const SSTORKPicture& picture) {
    const std::pair<std::size_t, std::int32_t> fields[] = {
        {0, 1},
        {lineSize, std::min(picture.width * (picture.runLength ? 6 : 4), most16)},
        {lineCount, picture.height},
        {174, 1},
        {type, picture.runLength ? runLengthType : plainType},
        {heightField, picture.height},
        {widthField, picture.width}};
    Index index{};
    for (const auto& [at, value] : fields) StoreNumber(&index[at], static_cast<std::uint16_t>(value), order);
    FormatOutput output;
    return output.Create(name) && output.Write(index) && output.Close();
}

// Without a sink the line is passed over.
bool ReadRuns(SSTORK& stork, RunSink* sink) {
    for (std::size_t left = stork.width; left > 0;) {
        const std::size_t length = stork.input.Number<std::uint16_t>(order);
        std::uint8_t colour[4];
        for (const std::size_t c : storedChannels) colour[c] = 255 - stork.input.Byte();
        if (length == 0 || length > left) return false;
        if (sink) sink->Put(length, colour);
        left -= length;
    }
    return stork.input.ok();
}

} // namespace

void Free(SSTORK* stork) noexcept {
    FreeRecord(stork);
}

std::string SSTORK_IndexName(std::string_view name) {
    std::string index(name);
    SFilMisc_StripExtension(index, ".pre");
    SFilMisc_RequireExtension(index, ".idx");
    return index;
}

Owned<SSTORK> SSTORK_Open(std::string_view name, SSTORKPicture& picture) {
    SSTORK_storkError = None;
    FormatInput input, indexFile;
    if (!input.Open(name)) return Fail(CannotOpen, 1, name);
    const std::string indexName = SSTORK_IndexName(name);
    Index index{};
    if (indexFile.Open(indexName)) indexFile.Read(index);
    const auto number = [&](Field field) { return LoadNumber<std::uint16_t>(&index[field], order); };
    if (number(widthField) == 0 || number(heightField) == 0) return Fail(BadIndex, 2, indexName);
    if (number(type) != plainType && number(type) != runLengthType) return Fail(WrongType, 3, indexName);

    picture = {number(widthField), number(heightField), number(type) == runLengthType};
    if (Debug_debug) {
        BOutIn_WriteString(BFileIO_StdErr(),
                           SPrintf_Format("Stork File Type : %s\nAufloesung      : %d x %d\n",
                                          picture.runLength ? "32_KCMY_RLC" : "32_KCMY", picture.width,
                                          picture.height));
    }
    auto stork = MakeOwned<SSTORK>(false, picture.runLength, static_cast<std::size_t>(picture.width));
    stork->input = std::move(input);
    return stork;
}

Owned<SSTORK> SSTORK_Create(std::string_view name, const SSTORKPicture& picture) {
    SSTORK_storkError = None;
    if (std::min(picture.width, picture.height) < 1 || std::max(picture.width, picture.height) > most16)
        return Fail(CannotCreate, 7, name);
    auto stork = MakeOwned<SSTORK>(true, picture.runLength, static_cast<std::size_t>(picture.width));
    if (!stork->output.Create(name)) return Fail(CannotCreate, 7, name);
    if (!WriteIndex(SSTORK_IndexName(name), picture)) return Fail(CannotWriteIndex, 8, name);
    return stork;
}

bool SSTORK_ReadScan(SSTORK& stork, SScan& scan) {
    SSTORK_storkError = None;
    if (scan.channelCount < 4 || scan.allocLength < stork.width) return false;
    if (stork.runLength) {
        RunSink sink(scan, {0, 1, 2, 3}, stork.width);
        return ReadRuns(stork, &sink);
    }
    stork.input.Read(stork.line);
    const std::uint8_t* __restrict stored = stork.line.data();
    std::uint8_t *cyan = scan.channels[0], *magenta = scan.channels[1], *yellow = scan.channels[2],
                 *black = scan.channels[3];
    for (std::size_t x = 0, width = stork.width; x < width; ++x) {
        black[x] = 255 - stored[4 * x];
        cyan[x] = 255 - stored[4 * x + 1];
        magenta[x] = 255 - stored[4 * x + 2];
        yellow[x] = 255 - stored[4 * x + 3];
    }
    scan.length = scan.entries = stork.width;
    scan.uniChannels = {};
    return stork.input.ok();
}

bool SSTORK_SkipScan(SSTORK& stork) {
    SSTORK_storkError = None;
    if (stork.runLength) return ReadRuns(stork, nullptr);
    stork.input.Skip(std::ssize(stork.line));
    return stork.input.ok();
}

bool SSTORK_WriteScan(SSTORK& stork, const SScan& scan) {
    SSTORK_storkError = None;
    if (scan.channelCount < 4) return false;
    if (stork.runLength) {
        Runs_ForEach(scan, 4, stork.width, stork.width, [&](std::size_t entry, std::size_t length) {
            stork.output.Number(static_cast<std::uint16_t>(length), order);
            for (const std::size_t c : storedChannels) stork.output.Byte(255 - scan.channels[c][entry]);
        });
        return stork.output.ok();
    }
    std::uint8_t* __restrict stored = stork.line.data();
    const std::uint8_t *cyan = scan.channels[0], *magenta = scan.channels[1], *yellow = scan.channels[2],
                       *black = scan.channels[3];
    for (std::size_t x = 0, width = stork.width; x < width; ++x) {
        stored[4 * x] = 255 - black[x];
        stored[4 * x + 1] = 255 - cyan[x];
        stored[4 * x + 2] = 255 - magenta[x];
        stored[4 * x + 3] = 255 - yellow[x];
    }
    return stork.output.Write(stork.line);
}

bool SSTORK_Close(Owned<SSTORK>& stork) {
    SSTORK_storkError = None;
    const Owned<SSTORK> file = std::move(stork);
    return !file || !file->writing || file->output.Close();
}

void SSTORK_Remove(std::string_view name) {
    if (!name.ends_with(".pre") && !name.ends_with(".idx")) return;
    const std::string stem(name.substr(0, name.rfind('.')));
    DirAcces_RemoveFile(stem + ".pre");
    DirAcces_RemoveFile(stem + ".idx");
}
