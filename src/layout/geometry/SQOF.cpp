// The file: a header of 1024 bytes with magic, version and number of paths; then for each path a line with
// its name, one with its number of points, the points, and a line of attributes that nobody reads.
// Numbers have their least byte first.
#include "layout/geometry/SQOF.h"

#include "base/Bytes.h"
#include "base/files/BOutIn.h"
#include "base/files/FileReplacement.h"
#include "base/messages/Messages.h"

#include <algorithm>
#include <bit>
#include <cmath>

constinit std::uint8_t SQOF_error = qofNone;

namespace {

constexpr ByteOrder order = ByteOrder::LittleEndian;
constexpr std::uint16_t magic = 0x6527;
constexpr std::size_t headerSize = 1024;
constexpr std::size_t pointSize = 17; // x, y and a byte of flags
constexpr std::size_t longestName = 128;
constexpr std::size_t mostPaths = 65535;

bool Fail(SQOFError code, std::string_view about) {
    SQOF_error = code;
    Messages_SupplyAdditionalInfo(about);
    Messages_Error("SQOF", code);
    return false;
}

// The name as a line of the file gives it back.
std::string KeyOf(std::string_view name) {
    std::string key(UpToNul(name).substr(0, longestName));
    std::ranges::replace_if(
        key, [](char c) { return std::string_view("\t\n\r\x1a").find(c) != npos; }, ' ');
    return key;
}

bool AreFinite(const SPath2D& path) {
    return std::ranges::all_of(
        path, [](const SPath2DPoint& point) { return std::isfinite(point.x) && std::isfinite(point.y); });
}

bool ReadPoints(BFileIO file, std::int64_t fileSize, std::uint32_t count, SPath2D& path) {
    if (count > (fileSize - BFileIO_GetPos64(file)) / std::int64_t{pointSize}) return false;
    path.resize(count);
    for (SPath2DPoint& point : path) {
        std::uint8_t bytes[pointSize];
        BFileIO_Read(file, bytes, sizeof bytes);
        if (BFileIO_ioError != ioNone) return false;
        const auto real = [&](std::size_t at) {
            return std::bit_cast<double>(LoadNumber<std::uint64_t>(bytes + at, order));
        };
        point = {{real(0), real(8)}, bytes[16]};
    }
    return AreFinite(path);
}

SQOFError Read(std::string_view fileName, SQOF& outlines) {
    const ErrorLevel level;
    const BFileIO_Guard file(BFileIO_Open(fileName, FileAccessMode::Read));
    if (!file) return qofNotOpened;
    BFileIO_Seek64(file, 0, SeekOrigin::End);
    const std::int64_t size = BFileIO_GetPos64(file);
    BFileIO_Seek64(file, 0, SeekOrigin::Start);

    std::uint8_t header[headerSize];
    BFileIO_Read(file, header, sizeof header);
    if (BFileIO_ioError != ioNone) return qofCut;
    if (LoadNumber<std::uint16_t>(header, order) != magic) return qofNoOutlines;
    if (LoadNumber<std::uint16_t>(header + 2, order) != 0) return qofWrongVersion;
    for (auto left = LoadNumber<std::uint16_t>(header + 4, order); left > 0; --left) {
        Text<longestName> name;
        std::uint32_t count = 0;
        if (!BOutIn_ReadString(file, name) || name.empty()) return qofCut;
        if (!BOutIn_ReadCard(file, count)) return qofNoOutlines;
        BOutIn_ReadLn(file);
        if (!ReadPoints(file, size, count, outlines.paths[name.str()])) return qofBadPoints;
        BOutIn_ReadLn(file);
    }
    return qofNone;
}

std::string BytesOf(const SQOF& outlines) {
    std::string bytes(headerSize, '\0');
    StoreNumber(&bytes[0], magic, order);
    StoreNumber(&bytes[4], static_cast<std::uint16_t>(outlines.paths.size()), order);
    for (const auto& [name, path] : outlines.paths) {
        bytes += name + '\n' + std::to_string(path.size()) + '\n';
        for (const SPath2DPoint& point : path) {
            char stored[pointSize];
            StoreNumber(stored, std::bit_cast<std::uint64_t>(point.x), order);
            StoreNumber(stored + 8, std::bit_cast<std::uint64_t>(point.y), order);
            stored[16] = static_cast<char>(point.flags);
            bytes.append(stored, sizeof stored);
        }
        bytes += "{ } ;\n";
    }
    return bytes;
}

} // namespace

std::optional<SQOF> SQOF_Load(std::string_view fileName) {
    SQOF_error = qofNone;
    SQOF outlines;
    const SQOFError error = Read(fileName, outlines);
    if (error == qofNone) return outlines;
    Fail(error, fileName);
    return std::nullopt;
}

bool SQOF_Save(const SQOF& outlines, std::string_view fileName) {
    SQOF_error = qofNone;
    if (outlines.paths.size() > mostPaths) return Fail(qofNotOpened, fileName);
    if (!std::ranges::all_of(outlines.paths, [](const auto& entry) { return AreFinite(entry.second); }))
        return Fail(qofBadPoints, fileName);
    ErrorLevel level;
    const bool saved = FileReplacement_Save(fileName, BytesOf(outlines));
    level.End();
    return saved || Fail(qofNotOpened, fileName);
}

SPath2D SQOF_GetPath(const SQOF& outlines, std::string_view name) {
    SQOF_error = qofNone;
    const std::string key = KeyOf(name);
    const auto found = key.empty() ? outlines.paths.begin() : outlines.paths.find(key);
    if (found != outlines.paths.end()) return found->second;
    Fail(qofNoSuchPath, name);
    return {};
}

void SQOF_PutPath(SQOF& outlines, std::string_view name, SPath2D path) {
    SQOF_error = qofNone;
    const std::string key = KeyOf(name);
    outlines.paths[key.empty() ? "<default>" : key] = std::move(path);
}

void SQOF_DeletePath(SQOF& outlines, std::string_view name) {
    SQOF_error = qofNone;
    if (outlines.paths.erase(KeyOf(name)) == 0) Fail(qofNoSuchPath, name);
}

bool SQOF_GetFirstId(SQOF& outlines, std::string& name) {
    outlines.lastName.clear(); // no path has that name
    return SQOF_GetNextId(outlines, name);
}

bool SQOF_GetNextId(SQOF& outlines, std::string& name) {
    SQOF_error = qofNone;
    const auto next = outlines.paths.upper_bound(outlines.lastName);
    if (next == outlines.paths.end()) return false;
    name = outlines.lastName = next->first;
    return true;
}
