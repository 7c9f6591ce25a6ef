// A freshly switched-on emulated board for each test, and engraving as the server does it.
#pragma once

#include "EmulatedBoard.h"
#include "board/TarvInterface.h"
#include "machine/Record.h"

#include <gtest/gtest.h>

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <vector>

using Bytes = std::vector<std::uint8_t>;

class BoardTest : public testing::Test {
protected:
    BoardTest();

    // Switches the board off and on with these settings in place of the usual ones, and opens it.
    void powerOn(const std::map<std::string, std::string>& settings = {});
    static void fault(const std::string& fault) { ASSERT_TRUE(emulated_board_fault(fault.c_str())) << fault; }

    // The data of one rotation; none is like another.
    Bytes rotation(unsigned number) const;

    // One area: prepares the board, fills it, starts it when it is half full, and waits for the end. A buffer
    // that is refused is handed over once more. Returns the failure that ended it, or nothing.
    std::string engrave(unsigned rotations, const std::function<void(unsigned)>& meanwhile = {});

    // The rotations burnt since the last call, by the numbers of their data; -1 for one that is damaged.
    std::vector<int> burnt();
    // Events of one kind that burnt() has not seen yet.
    static std::vector<RecordedEvent> events(Event kind);
    // The commands that the board was given since the last call.
    static std::vector<EmulatedBoardCommand> commands();

    TarvDeviceHandle board = nullptr;
    TarvEngraveParameters parameters{};
    bool ok = false;
};

std::vector<int> numbersTo(unsigned count);
