// The board's answers to a command, by their numbers.
#pragma once

#include <cstdint>

enum class Result : std::uint16_t {
    Success = 0x0003,
    UnknownCommand = 0x8000,
    IllegalArgument = 0x8002,
    Aborted = 0x8005,
    InconsistentNumber = 0x8008,
    IllegalPlotState = 0x9000,
    InconsistentData = 0x9001,
    BufferFull = 0x9002,
    MultipleStarts = 0x9005,
    InsufficientData = 0x9006,
    Underrun = 0x9007,
    AxialMoveError = 0x900B,
    FocusBusy = 0xC000,
    AxialBusy = 0xD000,
};
