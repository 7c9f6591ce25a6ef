// The linework of a PostScript file: equal runs of neighbouring lines are one rectangle, stored when it ends.
//
// The stream is made of blocks and ends with six zeros. Numbers have their highest byte first.
//     block:  x / 65536 of its records (2 bytes), lines from the last block's end line to its own (2), the
//             number of its records (2), then groups
//     group:  index (1), number of records (1), then these
//     record: x mod 65536 (2), width (2), height up to the end line (1)
// Index 1 is stored as 0, and 255 not at all.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

class SpsLinework {
public:
    explicit SpsLinework(std::uint32_t width) : width_(width) {}

    // Both answer the next bytes of the stream, which last until the next call. Runs are cut at the width.
    std::span<const std::uint8_t> AddLine(std::span<const std::uint8_t> colours,
                                          std::span<const std::uint8_t> lengths);
    std::span<const std::uint8_t> End(); // further lines make a new stream

private:
    struct Rectangle {
        std::uint32_t x, width, startLine;
        std::uint8_t colour;
    };
    void Retire(const Rectangle& rectangle);
    std::span<const std::uint8_t> StoreEnded();
    void StoreBlock(std::span<const Rectangle> block);
    void Store16(std::size_t number);

    std::uint32_t width_;
    std::uint32_t line_ = 0;        // the one that comes next
    std::uint32_t flushedLine_ = 0; // the end line of the last block
    std::vector<Rectangle> open_, runs_, ended_;
    std::vector<std::uint8_t> bytes_;
};
