// The board's memory through the character devices of the DMA driver: one pair of devices for each channel.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

class PciEDevice {
public:
    explicit PciEDevice(int index) : index_(index) {}
    ~PciEDevice() { close(); }
    PciEDevice(const PciEDevice&) = delete;
    PciEDevice& operator=(const PciEDevice&) = delete;

    void open();
    void close();

    // Each transfer is one seek and one read or write; a shortened one is a failure. The label is for the
    // trace that the environment variable LOGDMA turns on.
    void writeDma(unsigned address, const void* data, unsigned size, const char* label);
    void readDma(unsigned address, void* data, unsigned size, const char* label);
    void writeDma(unsigned address, std::vector<std::uint8_t>& data, const char* label);
    void readDma(unsigned address, std::vector<std::uint8_t>& data, const char* label);

private:
    enum class Direction { write, read };
    void xferDma(unsigned address, void* data, unsigned size, Direction direction, const char* label);

    int index_;
    int in_ = -1;  // card to host
    int out_ = -1; // host to card
};

// Finds the channels that the DMA driver offers.
class PciEInterface {
public:
    static PciEInterface& instance();
    static std::vector<std::shared_ptr<PciEDevice>> search(); // closed devices, in channel order
    virtual ~PciEInterface() { deInit(); }

private:
    PciEInterface() { init(); }
    void init() {}   // the character devices need no set-up ...
    void deInit() {} // ... and no farewell
    std::vector<std::shared_ptr<PciEDevice>> _search();
};

// The text of this unit's exceptions: the message and where it was thrown.
std::string throw_info(const std::string& message, const std::string& file, int line);

bool path_exists(const std::string& path);
