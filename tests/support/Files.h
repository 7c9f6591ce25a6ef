// Whole files as texts.
#pragma once

#include <fstream>
#include <sstream>
#include <string>
#include <string_view>

inline std::string ReadFile(const std::string& path) { // empty when it is missing
    std::ostringstream bytes;
    bytes << std::ifstream(path, std::ios::binary).rdbuf();
    return bytes.str();
}

inline void WriteFile(const std::string& path, std::string_view bytes) {
    std::ofstream(path, std::ios::binary).write(bytes.data(), static_cast<std::streamsize>(bytes.size()));
}
