#include "board/xdma/PciEDevice.h"

#include "board/DriverLog.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <stdexcept>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

constexpr const char* source = "xdma";

std::string InPath(int channel) {
    return "/dev/xdma0_c2h_" + std::to_string(channel);
}
std::string OutPath(int channel) {
    return "/dev/xdma0_h2c_" + std::to_string(channel);
}

int OpenChannel(const std::string& path) {
    return ::open(path.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC);
}

bool Seek(int file, unsigned address) {
    const off_t position = address; // above 0x80000000 for most of the board's memory
    return ::lseek(file, position, SEEK_SET) == position;
}

bool Tracing() {
    static const bool on = std::getenv("LOGDMA") != nullptr;
    return on;
}

void Dump(const void* data, unsigned size) {
    const auto* bytes = static_cast<const std::uint8_t*>(data);
    for (unsigned start = 0; start < std::min(size, 32u); start += 16) {
        char line[16 * 3 + 1] = "";
        for (unsigned i = start; i < std::min({size, 32u, start + 16}); ++i)
            std::snprintf(line + (i - start) * 3, 4, "%02x ", bytes[i]);
        logging_wrn(source, line);
    }
}

} // namespace

std::string throw_info(const std::string& message, const std::string& file, int line) {
    return Formatted("%s [%s:%i]", message, file.substr(file.find_last_of("/\\") + 1), line);
}

bool path_exists(const std::string& path) {
    const bool separator = !path.empty() && (path.back() == '/' || path.back() == '\\');
    struct stat status;
    return ::stat(path.substr(0, path.size() - separator).c_str(), &status) == 0;
}

void PciEDevice::open() {
    logging_dbg(source, "Open device ...");
    if (!path_exists(InPath(index_)))
        throw std::runtime_error(throw_info("c2h device not found.", __FILE__, __LINE__));
    if (!path_exists(OutPath(index_)))
        throw std::runtime_error(throw_info("h2c device not found.", __FILE__, __LINE__));
    close();
    in_ = OpenChannel(InPath(index_));
    if (in_ < 0) throw std::runtime_error(throw_info("Failed to open IN device.", __FILE__, __LINE__));
    out_ = OpenChannel(OutPath(index_));
    if (out_ < 0) throw std::runtime_error(throw_info("Failed to open OUT device.", __FILE__, __LINE__));
}

void PciEDevice::close() {
    for (int* file : {&in_, &out_}) {
        if (*file >= 0) ::close(*file);
        *file = -1;
    }
}

void PciEDevice::writeDma(unsigned address, const void* data, unsigned size, const char* label) {
    xferDma(address, const_cast<void*>(data), size, Direction::write, label);
}
void PciEDevice::readDma(unsigned address, void* data, unsigned size, const char* label) {
    xferDma(address, data, size, Direction::read, label);
}
void PciEDevice::writeDma(unsigned address, std::vector<std::uint8_t>& data, const char* label) {
    xferDma(address, data.data(), data.size(), Direction::write, label);
}
void PciEDevice::readDma(unsigned address, std::vector<std::uint8_t>& data, const char* label) {
    xferDma(address, data.data(), data.size(), Direction::read, label);
}

void PciEDevice::xferDma(unsigned address, void* data, unsigned size, Direction direction,
                         const char* label) {
    const bool writing = direction == Direction::write;
    if (Tracing()) {
        logging_wrn(source, "%s DMA xfer, addr: 0x%08x, size: %i bytes --> %s", writing ? ">>>" : "<<<",
                    address, size, label);
        if (writing) Dump(data, size);
    }
    if (writing) {
        if (!Seek(out_, address))
            throw std::runtime_error(throw_info("Seeking<Out> failed.", __FILE__, __LINE__));
        if (::write(out_, data, size) != static_cast<ssize_t>(size))
            throw std::runtime_error(throw_info("Writing failed.", __FILE__, __LINE__));
    } else {
        if (!Seek(in_, address))
            throw std::runtime_error(throw_info("Seeking<In> failed.", __FILE__, __LINE__));
        if (::read(in_, data, size) != static_cast<ssize_t>(size))
            throw std::runtime_error(throw_info("Reading failed.", __FILE__, __LINE__));
        if (Tracing()) Dump(data, size);
    }
}

PciEInterface& PciEInterface::instance() {
    [[clang::no_destroy]] static PciEInterface instance;
    return instance;
}

std::vector<std::shared_ptr<PciEDevice>> PciEInterface::search() {
    return instance()._search();
}

std::vector<std::shared_ptr<PciEDevice>> PciEInterface::_search() {
    std::vector<std::shared_ptr<PciEDevice>> devices;
    logging_inf(source, "Scan for devices ...");
    for (int channel = 0; path_exists(InPath(channel)) && path_exists(OutPath(channel)); ++channel)
        devices.push_back(std::make_shared<PciEDevice>(channel));
    logging_inf(source, "Devices found: %i", devices.size());
    return devices;
}
