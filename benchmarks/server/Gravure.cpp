#include "server/Gravure.h"

#include "Bench.h"

#include "base/Bytes.h"
#include "base/messages/Messages.h"
#include "image/SScan.h"
#include "server/qgf/SQGFHandle.h"

#include <cstdio>
#include <cstring>
#include <fstream>
#include <memory>

Gravure::Gravure(std::int32_t version, Picture picture, std::size_t width, std::int32_t lines) {
    const ErrorLevel level;
    SQGFParams params;
    params.version = version;
    params.lines = lines;
    params.bytesPerLine = static_cast<std::int32_t>(width);
    params.coding = picture == Picture::Grey ? SQGFCoding::Greyscale : SQGFCoding::Bilevel;
    auto qgf = SQGF_Create(path, nullptr, params);
    const auto scan = SScan_Create(1, width, false);
    std::vector<std::uint8_t> pixels(width);
    for (std::int32_t line = 0; line < lines; ++line) {
        DrawLine(pixels, static_cast<std::size_t>(line), picture);
        std::memcpy(scan->channels[0], pixels.data(), width);
        SQGF_WriteScanLeftRight(qgf, scan);
    }
    Require(SQGF_Close(qgf), "cannot write engraving data");

    qgf = SQGF_Open(path, SQGFAccess::Read, SQGFOrder::Any);
    for (std::int32_t line = 0; line < lines; ++line) SQGF_GetRawTrack(qgf, line, records.emplace_back());
}

std::string Gravure::Header(std::int32_t lines) const {
    std::string header(SQGF_headerSize, '\0');
    std::ifstream(path, std::ios::binary).read(header.data(), SQGF_headerSize);
    StoreNumber(&header[8], lines, ByteOrder::BigEndian);
    return header;
}

std::string Gravure::Stream() const {
    std::string stream;
    for (const std::string& record : records) stream += record;
    return stream;
}

Inflating::Inflating() {
    inflateInit(&stream_);
}

Inflating::~Inflating() {
    inflateEnd(&stream_);
}

std::size_t Inflating::operator()(std::string& record, std::vector<std::uint8_t>& out) {
    constexpr std::size_t head = 8; // no skip, and the size
    inflateReset(&stream_);
    stream_.next_in = reinterpret_cast<Bytef*>(&record[head]);
    stream_.avail_in = static_cast<uInt>(record.size() - head);
    stream_.next_out = out.data();
    stream_.avail_out = static_cast<uInt>(out.size());
    inflate(&stream_, Z_SYNC_FLUSH);
    return out.size() - stream_.avail_out;
}

namespace {

constexpr std::size_t width = 8192;
constexpr std::int32_t lines = 500;

template <std::int32_t version, Picture picture> void ReadLines() {
    const ErrorLevel level;
    Gravure gravure(version, picture, width, lines);
    const auto scan = SScan_Create(1, width, false);
    std::vector<std::uint8_t> line(width), copy(width);
    Inflating inflating;
    Compare(
        [&] {
            const auto qgf = SQGF_Open(gravure.path, SQGFAccess::Read, SQGFOrder::FirstToLast);
            for (std::int32_t i = 0; i < lines; ++i)
                Require(SQGF_ReadScan(qgf, scan), "cannot read engraving data");
        },
        [&] {
            for (std::string& record : gravure.records) {
                inflating(record, line);
                std::memcpy(copy.data(), line.data(), width);
            }
        });
}

const Row bilevel("gravure: lines of a screened picture", "bare inflate, memcpy",
                  {1.05, "runs become pixels, too"}, ReadLines<3, Picture::Screened>);
const Row grey("gravure: grey lines", "bare inflate, memcpy", 1.05, ReadLines<3, Picture::Grey>);

const Row directory("gravure: a file of 1,000,000 lines opened", "one read of its bytes", 3, [] {
    const ErrorLevel level;
    constexpr std::int32_t many = 1'000'000;
    SQGFParams params;
    params.version = 3;
    params.lines = many;
    params.bytesPerLine = 1;
    params.coding = SQGFCoding::Greyscale;
    auto created = SQGF_Create("many.qgf", nullptr, params);
    SQGF_WriteNWhiteScans(created, many);
    SQGF_Close(created);
    Compare([] { Keep(SQGF_Open("many.qgf", SQGFAccess::Read, SQGFOrder::FirstToLast)); },
            [&] {
                constexpr std::size_t size = 4 * many;
                const auto bytes = std::make_unique_for_overwrite<char[]>(size);
                std::FILE* file = std::fopen("many.qgf", "rb");
                Require(std::fread(bytes.get(), 1, size, file) == size, "cannot read");
                std::fclose(file);
            });
});

} // namespace
