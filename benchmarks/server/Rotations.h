// Rotations of 8 beams with 100,000 pixels each.
#pragma once

#include "server/engrave/TarvBuffer.h"

#include <cstdint>
#include <vector>

inline constexpr std::size_t rotationPixels = 100000, rotationBeams = 8;

// Something like a screened picture: dots that grow and shrink.
void DrawLine(std::vector<std::uint8_t>& pixels, std::size_t line, bool grey);

class Rotation {
public:
    explicit Rotation(bool compensated);
    void Fill(); // and hands it over to no board

private:
    std::vector<std::uint8_t> line_; // as in the server, where all lines come in the same memory
    Owned<TarvBuffer> ring_;
};
