// What the machine did, as a file that only grows.
//
// The file is a sequence of events. Each is a header of 64 bytes, followed by as many bytes of data as
// the header says; numbers are little endian. standins/drum/record.py reads it, too.
//
//     kind     four letters, see Event
//     size     bytes of data behind the header
//     time     microseconds since 1970
//     values   six signed numbers; 0 where the kind uses fewer
//
// Every event is written in one piece. After a crash the last one may be incomplete: readers stop
// there, and the next machine that opens the file cuts it off.
//
// A picture needs three kinds: PREP for the geometry, JUMP for the jumps of the advance, and ROTA for
// what each revolution burnt.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

constexpr std::uint32_t EventKind(const char (&letters)[5]) {
    std::uint32_t kind = 0;
    for (int i = 3; i >= 0; --i) kind = kind << 8 | static_cast<unsigned char>(letters[i]);
    return kind;
}

enum class Event : std::uint32_t {
    Power = EventKind("POWR"),     // format version 1, speed factor x 1000, drum speed in rpm x 1000, buffers
    Ticks = EventKind("TICK"),     // encoder ticks per revolution
    Prepare = EventKind("PREP"),   // drum pixels, flags (1 bilevel, 2 spiral), advance of a revolution in
                                   // 1/2^32 steps, settle time of the head
    Delay = EventKind("DLAY"),     // beam, whole pixels, parts of a pixel
    Intensity = EventKind("INTS"), // beam, intensity 0 to 4095 with no, one and both neighbours set
    Start = EventKind("STRT"),
    Close = EventKind("CLOS"), // no more data will come
    Pause = EventKind("PAUS"), // asked for; the running revolution is still burnt
    Resume = EventKind("RESU"),
    Stop = EventKind("STOP"),      // 1 when it cut off an engraving, rotations burnt whole
    Jump = EventKind("JUMP"),      // advance position before and after, in steps
    Rotation = EventKind("ROTA"),  // advance position in steps, flags (1 block done, 2 cut off by a stop),
                                   // the position in 1/2^32 steps, number from 0. Data: the pixels burnt,
                                   // eight bytes each, one for every beam
    Underrun = EventKind("UNDR"),  // the data ran out in mid-engraving; rotations burnt
    Finished = EventKind("DONE"),  // rotations burnt
    Direct = EventKind("DIRE"),    // direct access to the beams: 1 entered, 0 left; the beams are off at both
    Levels = EventKind("LEVL"),    // flags (1 block done). Data: eight levels of 16 bits, 0 to 4095
    Move = EventKind("MOVE"),      // drive (0 advance, 1 focus), from, to, 1 when slow
    Reference = EventKind("REFR"), // drive, from
    Halt = EventKind("HALT"),      // drive, position, 1 for an emergency stop
    Reset = EventKind("RSET"),     // drive, position
    Collision = EventKind("CRSH"), // drive, position, its error state
};

// Drives in the values of an event.
enum : std::int64_t { advanceDrive = 0, focusDrive = 1 };

struct EventHeader {
    std::uint32_t kind;
    std::uint32_t size;
    std::uint64_t time;
    std::array<std::int64_t, 6> values;
};
static_assert(sizeof(EventHeader) == 64);

class Record {
public:
    // Opens the file for appending, without one when the path is empty. Throws std::runtime_error.
    explicit Record(const std::string& path);
    ~Record();
    Record(const Record&) = delete;
    Record& operator=(const Record&) = delete;

    // When a write fails, says so on the standard error output and records nothing more: a file with a
    // gap would look like a machine that skipped something.
    void write(Event kind, std::uint64_t time, const std::array<std::int64_t, 6>& values,
               std::span<const std::uint8_t> data = {});

private:
    int file_ = -1;
};

// For tests: an event as it stands in a file, and all whole events of one.
struct RecordedEvent {
    Event kind;
    std::uint64_t time;
    std::array<std::int64_t, 6> values;
    std::vector<std::uint8_t> data;
};

std::vector<RecordedEvent> ReadRecord(const std::string& path);
