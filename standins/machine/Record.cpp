#include "machine/Record.h"

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <fstream>
#include <stdexcept>
#include <sys/uio.h>
#include <unistd.h>
#include <utility>

namespace {

// The length of the whole events at the start of the file.
off_t WholeLength(int file, off_t length) {
    off_t position = 0;
    EventHeader header;
    while (pread(file, &header, sizeof header, position) == static_cast<ssize_t>(sizeof header)) {
        const off_t next = position + static_cast<off_t>(sizeof header + header.size);
        if (next > length) break;
        position = next;
    }
    return position;
}

} // namespace

Record::Record(const std::string& path) {
    if (path.empty()) return;
    file_ = open(path.c_str(), O_RDWR | O_CREAT | O_APPEND | O_CLOEXEC, 0666);
    if (file_ < 0) throw std::runtime_error("cannot open the record " + path + ": " + std::strerror(errno));
    const off_t length = lseek(file_, 0, SEEK_END);
    const off_t whole = WholeLength(file_, length);
    if (whole < length && ftruncate(file_, whole) != 0) {
        const std::string reason = std::strerror(errno);
        close(file_);
        throw std::runtime_error("cannot repair the record " + path + ": " + reason);
    }
}

Record::~Record() {
    if (file_ >= 0) close(file_);
}

void Record::write(Event kind, std::uint64_t time, const std::array<std::int64_t, 6>& values,
                   std::span<const std::uint8_t> data) {
    if (file_ < 0) return;
    EventHeader header{static_cast<std::uint32_t>(kind), static_cast<std::uint32_t>(data.size()), time,
                       values};
    const iovec parts[] = {{&header, sizeof header}, {const_cast<std::uint8_t*>(data.data()), data.size()}};
    const ssize_t size = static_cast<ssize_t>(sizeof header + data.size());
    const off_t start = lseek(file_, 0, SEEK_END);
    ssize_t written;
    do written = writev(file_, parts, 2);
    while (written < 0 && errno == EINTR);
    if (written == size) return;
    std::fprintf(stderr, "machine: the record ends here, it cannot be written: %s\n",
                 written < 0 ? std::strerror(errno) : "no space left");
    if (written > 0 && ftruncate(file_, start) != 0)
        std::fprintf(stderr, "machine: its last event is incomplete\n");
    close(file_);
    file_ = -1;
}

std::vector<RecordedEvent> ReadRecord(const std::string& path) {
    std::vector<RecordedEvent> events;
    std::ifstream file(path, std::ios::binary);
    EventHeader header;
    while (file.read(reinterpret_cast<char*>(&header), sizeof header)) {
        std::vector<std::uint8_t> data(header.size);
        if (!file.read(reinterpret_cast<char*>(data.data()), header.size)) break;
        events.push_back({static_cast<Event>(header.kind), header.time, header.values, std::move(data)});
    }
    return events;
}
