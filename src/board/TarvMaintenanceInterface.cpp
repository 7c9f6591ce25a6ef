// The functions of the C interface that maintain a board.
#include "board/TarvCall.h"

#include <algorithm>
#include <cstdlib>

void tarv_updateLcdEeprom(TarvDeviceHandle handle, const uint8_t* data, uint64_t size, bool* ok) {
    TarvCall(__func__, handle, ok, [=](TarvDevice& device) { device.updateLcdEeprom({data, size}); });
}

double tarv_measurePcieTransferSpeed(TarvDeviceHandle handle, uint32_t blockSizeMiB, uint32_t repetitions,
                                     bool verify, bool* ok) {
    double rates = 0; // also returned when a repetition fails
    TarvCall(__func__, handle, ok, [&](TarvDevice& device) {
        if (blockSizeMiB == 0 || blockSizeMiB > 128)
            throw std::runtime_error("PCIe speed test block size must be between 1 and 128 MBytes!");
        const std::size_t size = std::size_t{blockSizeMiB} * 1048576 - 16;
        std::vector<uint8_t> written(size), read(size);
        for (uint8_t& byte : written) byte = static_cast<uint8_t>(std::rand());

        constexpr double mibPerSecond = 0.95367431640625; // one byte per microsecond
        uint64_t time = 0, bytes = 0;
        uint32_t errors = 0;
        for (uint32_t i = 0; i < repetitions; ++i) {
            uint64_t duration;
            bool mismatch;
            device.measurePcieTransferSpeed(duration, mismatch, read, written, verify);
            time += std::max<uint64_t>(duration, 1);
            bytes += 2 * size;
            errors += mismatch;
            if ((i & 16) == 0 || i + 1 == repetitions)
                rates += static_cast<double>(bytes) * mibPerSecond / static_cast<double>(time);
        }
        if (errors != 0)
            throw std::runtime_error(repetitions == 1 ? "Error while testing the PCIe speed."
                                                      : "errors while testing the PCIe speed");
    });
    return repetitions == 0 ? 0.0 : rates / repetitions;
}
