// Rotations of 8 beams with 100,000 pixels each.
#pragma once

#include "server/engrave/TarvBuffer.h"

#include <cstdint>
#include <vector>

inline constexpr std::size_t rotationPixels = 100000, rotationBeams = 8;

enum class Picture : std::uint8_t {
    Grey,     // steps of tone
    Screened, // the same as dots that grow and shrink
    Noise,    // each pixel on or off by chance
};
void DrawLine(std::vector<std::uint8_t>& pixels, std::size_t line, Picture picture);

class Rotation {
public:
    explicit Rotation(bool compensated);
    void Fill(); // and hands it over to no board

private:
    std::vector<std::uint8_t> line_; // as in the server, where all lines come in the same memory
    Owned<TarvBuffer> ring_;
};
