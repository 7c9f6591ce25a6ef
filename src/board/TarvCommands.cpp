#include "board/TarvCommands.h"

#include "board/TarvDevice.h"

#include <algorithm>
#include <iterator>

namespace {

struct Name {
    std::uint16_t code;
    const char* text;
};

// Both tables are sorted by code.
constexpr Name commands[] = {
#define TARV_NAME(name, code) {code, #name},
    TARV_CMD_CODES(TARV_NAME)
#undef TARV_NAME
};

constexpr Name results[] = {
    {0x0000, "not started"},
    {0x0001, "in progress"},
    {0x0002, "blocked by host"},
    {0x0003, "success"},
    {0x8000, "command code unknown"},
    {0x8001, "not yet implemented"},
    {0x8002, "illegal argument"},
    {0x8003, "unauthorized operation"},
    {0x8004, "internal error"},
    {0x8005, "aborted"},
    {0x8006, "device busy"},
    {0x8007, "unsupported feature"},
    {0x8008, "inconsistent command number"},
    {0x9000, "illegal plot state for command"},
    {0x9001, "plot data state inconsistent"},
    {0x9002, "plot data buffer full"},
    {0x9003, "plot data hardware failure"},
    {0x9004, "plot DMA buffer full"},
    {0x9005, "plot data multiple starts"},
    {0x9006, "insufficient plot data for start"},
    {0x9007, "plot buffer underrun"},
    {0x9008, "plot recording parameter array full"},
    {0x9009, "plot recording parameter entry empty"},
    {0x900A, "plot skip table overflow"},
    {0x900B, "plot axial move error"},
    {0x900C, "plot early continue"},
    {0xA000, "flash read error"},
    {0xA001, "flash erase error"},
    {0xA002, "flash program error"},
    {0xA003, "flash verify error"},
    {0xB000, "LCD EEPROM update error"},
    {0xC000, "focus busy"},
    {0xD000, "axial busy"},
    {0xE000, "cannot reboot in fallback mode"},
    {0xFFFF, "booted"},
};

template <std::size_t N> const char* Find(const Name (&names)[N], std::uint16_t code, const char* unknown) {
    const auto found = std::ranges::lower_bound(names, code, {}, &Name::code);
    return found != std::end(names) && found->code == code ? found->text : unknown;
}

// In the order of TarvCmdFifoId.
constexpr TarvCmdFifoRegisters registers[] = {
    {0x44A900E0, 0x44A900F0, 0x44A90110, "CFPI_STATS_BASE_ADDRESS", "CFPI_INPUT_CMD_BASE_ADDRESS",
     "CFPI_INPUT_CMD_BASE_ADDRESS + 16", "CFPI_INPUT_CTRL_BASE_ADDRESS"},
    {0x44A90150, 0x44A90190, 0x44A901B0, "CFPO_STATS_BASE_ADDRESS", "CFPO_OUTPUT_CMD_BASE_ADDRESS",
     "CFPO_OUTPUT_CMD_BASE_ADDRESS + 16", "CFPO_OUTPUT_CTRL_BASE_ADDRESS"},
    {0x44A90000, 0x44A90010, 0x44A90030, "CFNI_STATS_BASE_ADDRESS", "CFNI_INPUT_CMD_BASE_ADDRESS",
     "CFNI_INPUT_CMD_BASE_ADDRESS + 16", "CFNI_INPUT_CTRL_BASE_ADDRESS"},
    {0x44A90070, 0x44A900B0, 0x44A900D0, "CFNO_STATS_BASE_ADDRESS", "CFNO_OUTPUT_CMD_BASE_ADDRESS",
     "CFNO_OUTPUT_CMD_BASE_ADDRESS + 16", "CFNO_OUTPUT_CTRL_BASE_ADDRESS"},
};

} // namespace

const TarvCmdFifoRegisters& RegistersOf(TarvCmdFifoId id) {
    return registers[static_cast<int>(id)];
}

const char* TarvDevice::getCmdCodeString(std::uint16_t code) {
    return Find(commands, code, "invalid command");
}

const char* TarvDevice::getCmdResultString(std::uint16_t result) {
    return Find(results, result, "invalid command result code");
}

const char* TarvDevice::getTarvCmdFifoIdString(TarvCmdFifoId id) {
    switch (id) {
    case TarvCmdFifoId::PriorityInput:
        return "CmdFifoPriorityInput";
    case TarvCmdFifoId::PriorityOutput:
        return "CmdFifoPriorityOutput";
    case TarvCmdFifoId::NormalInput:
        return "CmdFifoNormalInput";
    case TarvCmdFifoId::NormalOutput:
        return "CmdFifoNormalOutput";
    }
    return "invalid command FIFO ID";
}
