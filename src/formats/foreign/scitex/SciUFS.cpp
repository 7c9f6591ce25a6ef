#include "formats/foreign/scitex/SciUFS.h"

#include "base/files/SFilMisc.h"
#include "base/messages/Messages.h"
#include "ipc/SDevAllo.h"

#include <algorithm>
#include <optional>

namespace {

constexpr std::string_view volumeText = "UNIFORM SCITEX DISK";
constexpr std::uint32_t blockSize = 512, unitSize = 120 * blockSize, mostUnits = 65536, lastRun = 65535;
constexpr std::size_t entrySize = 128, nameLength = 60;

constinit Lasting<std::optional<std::vector<std::string>>> disks;

template <class T> T Field(std::string_view bytes, std::size_t at) {
    return LoadNumber<T>(&bytes[at], ByteOrder::LittleEndian);
}

struct Entry {
    bool directory = true;
    std::uint32_t entries = 0; // of a directory
    std::uint32_t firstUnit = 0;
};

bool Matches(std::string_view wanted, std::string_view name, bool directory) {
    if (wanted.ends_with('*') && wanted.size() <= nameLength) {
        wanted.remove_suffix(1);
        if (!directory && !wanted.empty()) name = name.substr(0, wanted.size());
    }
    return wanted == name || std::ranges::equal(wanted, name, {}, [](char c) { return c == '_' ? ' ' : c; });
}

} // namespace

struct SciUFS : FormatSource {
    bool Open(std::string_view device, std::string_view path) {
        std::string header(blockSize, '\0');
        if (!device_.Open(device) || !device_.Read(header) || !header.starts_with(volumeText) ||
            Field<std::uint16_t>(header, 68) != unitSize) {
            return false;
        }
        mapOffset_ = Field<std::uint32_t>(header, 60);
        unitsOffset_ = Field<std::uint32_t>(header, 64);
        Entry entry{.entries = Field<std::uint16_t>(header, 126)};
        if (!FollowChain(entry.firstUnit)) return false;
        while (!path.empty()) {
            if (path.starts_with('/')) path.remove_prefix(1);
            const std::string_view component = path.substr(0, path.find('/'));
            path.remove_prefix(std::min(component.size() + 1, path.size()));
            if (!Search(component, entry) || entry.directory == path.empty() || !FollowChain(entry.firstUnit))
                return false;
        }
        return true;
    }

    std::int64_t Size() override { return std::ssize(chain_) * unitSize; }

    // An image may end within its last unit.
    std::size_t ReadAt(std::int64_t position, BytesOut bytes) override {
        if (position < 0 || position >= Size()) return 0;
        const std::uint32_t unitAt = chain_[static_cast<std::size_t>(position / unitSize)] * unitSize +
                                     unitsOffset_; // in 32 bits, as the disk's own system has it
        const std::int64_t within = position % unitSize;
        device_.Seek(unitAt + within);
        const auto count =
            std::min(bytes.size(), static_cast<std::size_t>(std::min(unitSize - within, device_.left())));
        return device_.Read({bytes.data(), count}) ? count : 0;
    }

    std::int64_t next = 0; // of SciUFS_ReadBlocks

private:
    // The map has the length of each run of units, and where the next begins. Links only lead forwards.
    bool FollowChain(std::uint32_t unit) {
        chain_.clear();
        for (;;) {
            device_.Seek(mapOffset_ + 4 * std::int64_t{unit});
            const std::uint32_t link = device_.Number<std::uint16_t>(ByteOrder::LittleEndian);
            const std::uint32_t count = device_.Number<std::uint16_t>(ByteOrder::LittleEndian) % 32768u;
            if (count == 0 || unit + count > mostUnits) return false;
            for (const std::uint32_t end = unit + count; unit < end; ++unit) chain_.push_back(unit);
            if (link == lastRun) return true;
            unit = std::max(unit, link);
        }
    }

    // In the first unit of the directory that the chain and the entry belong to.
    bool Search(std::string_view wanted, Entry& entry) {
        std::string unit(unitSize, '\0');
        ReadAt(0, unit);
        std::uint32_t left = entry.entries;
        for (std::size_t at = 0; at < unit.size() && left > 0; at += entrySize) {
            const std::string_view bytes = std::string_view(unit).substr(at, entrySize);
            if (bytes[0] == 0 && bytes[1] == 0) continue;
            --left;
            const bool directory = Field<std::uint16_t>(bytes, 88) == 0;
            if (!Matches(wanted, UpToNul(bytes.substr(0, nameLength)), directory)) continue;
            entry = {directory, Field<std::uint32_t>(bytes, 60), Field<std::uint16_t>(bytes, 98)};
            return true;
        }
        return false;
    }

    FormatInput device_;
    std::uint32_t mapOffset_ = 0, unitsOffset_ = 0;
    std::vector<std::uint32_t> chain_;
};

void Free(SciUFS* file) noexcept {
    FreeRecord(file);
}

Owned<SciUFS> SciUFS_Open(std::string_view name) {
    const ErrorLevel quiet;
    if (!*disks) *disks = SDevAllo_GetDeviceNames(SDevAlloClass::Mod270);
    name.remove_suffix(SFilMisc_SuffixOf(name).size());
    for (const std::string& disk : **disks) {
        if (name != disk && !name.starts_with(disk + '/')) continue;
        auto file = MakeOwned<SciUFS>();
        if (!file->Open(disk, name.substr(std::min(disk.size() + 1, name.size())))) break;
        return file;
    }
    return nullptr;
}

void SciUFS_Close(Owned<SciUFS>& file) {
    file = nullptr;
}

bool SciUFS_ReadBlocks(SciUFS& file, BytesOut buffer, std::int32_t blocks) {
    std::span<std::byte> rest =
        buffer.first(std::min(buffer.size(), static_cast<std::size_t>(std::max(blocks, 0)) * blockSize));
    while (const std::size_t count = file.ReadAt(file.next, rest)) {
        file.next += static_cast<std::int64_t>(count);
        rest = rest.subspan(count);
    }
    std::ranges::fill(rest, std::byte{0});
    return rest.empty();
}

Owned<FormatSource> SciUFS_Source(Owned<SciUFS> file) {
    return Owned<FormatSource>(file.release());
}
