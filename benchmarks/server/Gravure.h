// Engraving data, drawn by DrawLine.
#pragma once

#include "server/Rotations.h"

#include <cstdint>
#include <string>
#include <vector>
#include <zlib.h>

struct Gravure {
    Gravure(std::int32_t version, Picture picture, std::size_t width, std::int32_t lines);

    std::string Header(std::int32_t lines) const; // of a stream that sends the records more often
    std::string Stream() const;                   // the records, one behind the other

    std::string path = "lines.qgf";
    std::vector<std::string> records;
};

// Unpacks a record of version 3 or later, with nothing around it.
class Inflating {
public:
    Inflating();
    ~Inflating();
    Inflating(const Inflating&) = delete;
    Inflating& operator=(const Inflating&) = delete;
    std::size_t operator()(std::string& record, std::vector<std::uint8_t>& out);

private:
    z_stream stream_ = {};
};
