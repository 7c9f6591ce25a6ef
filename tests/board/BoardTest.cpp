#include "BoardTest.h"

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <numeric>
#include <thread>
#include <unistd.h>

BoardTest::BoardTest() {
    parameters.numDrumPixels = 101;
    parameters.spiral = true;
    parameters.advanceTicksPerRotation = 4;
    powerOn();
}

void BoardTest::powerOn(const std::map<std::string, std::string>& settings) {
    unlink("record");
    std::map<std::string, std::string> all{{"RECORD", "record"},
                                           {"SPEED", "1000"},
                                           {"BUFFERS", "16"},
                                           {"PATIENT", "1"},
                                           {"DEVICES", "c2h_0 h2c_0"}};
    for (const auto& [name, value] : settings) all[name] = value;
    for (const auto& [name, value] : all) setenv(("EMULATED_BOARD_" + name).c_str(), value.c_str(), 1);
    emulated_board_restart();
    board = tarv_open(0, &ok);
}

Bytes BoardTest::rotation(unsigned number) const {
    Bytes data(parameters.numDrumPixels * 8);
    for (std::size_t i = 0; i < data.size(); ++i) data[i] = static_cast<std::uint8_t>(number * 31 + i * 7);
    for (int i = 0; i < 4; ++i) data[i] = static_cast<std::uint8_t>(number >> i * 8);
    return data;
}

std::string BoardTest::engrave(unsigned rotations, const std::function<void(unsigned)>& meanwhile) {
    tarv_prepareEngraving(board, &parameters, &ok);
    if (!ok) return tarv_lastError();
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(60);
    bool started = false;
    for (unsigned i = 0; i < rotations;) {
        if (std::chrono::steady_clock::now() > deadline) return "no free buffer";
        const std::uint32_t free = tarv_getFreeBuffers(board, &ok);
        if (!started && free < 8) {
            tarv_startEngraving(board, &ok);
            if (!ok) return tarv_lastError();
            started = true;
        }
        if (free == 0) continue;
        if (meanwhile) meanwhile(i);
        const Bytes data = rotation(i);
        tarv_fillNextBuffer(board, data.data(), i % 5 == 4, &ok);
        if (!ok) tarv_fillNextBuffer(board, data.data(), i % 5 == 4, &ok);
        if (!ok) return tarv_lastError();
        ++i;
    }
    tarv_signalEndOfDownloads(board, &ok);
    for (int failures = 0; !tarv_allBuffersPlotted(board, &ok);) {
        failures = ok ? 0 : failures + 1;
        if (failures == 2) return tarv_lastError(); // the first may be an earlier command's
        if (std::chrono::steady_clock::now() > deadline) return "the buffers are not plotted";
    }
    return {};
}

std::vector<int> BoardTest::burnt() {
    std::vector<int> numbers;
    for (const RecordedEvent& event : events(Event::Rotation)) {
        int number = 0;
        for (int i = 3; i >= 0 && event.data.size() >= 4; --i) number = number << 8 | event.data[i];
        const bool whole = event.data == rotation(number) && event.values[1] == (number % 5 == 4);
        numbers.push_back(whole ? number : -1);
    }
    std::filesystem::resize_file("record", 0); // the board appends
    return numbers;
}

std::vector<RecordedEvent> BoardTest::events(Event kind) {
    std::vector<RecordedEvent> found = ReadRecord("record");
    std::erase_if(found, [kind](const RecordedEvent& event) { return event.kind != kind; });
    return found;
}

std::vector<EmulatedBoardCommand> BoardTest::commands() {
    std::vector<EmulatedBoardCommand> all(100000);
    all.resize(emulated_board_commands(all.data(), all.size()));
    return all;
}

std::vector<int> numbersTo(unsigned count) {
    std::vector<int> numbers(count);
    std::iota(numbers.begin(), numbers.end(), 0);
    return numbers;
}
