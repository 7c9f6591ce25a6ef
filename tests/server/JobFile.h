// Jobs made and read by the Python tools, which share nothing with the code under test.
#pragma once

#include "Python.h"
#include "base/messages/Messages.h"
#include "server/ruz/FLNTF.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <sstream>
#include <string>
#include <vector>

namespace job {

inline std::string load(const std::filesystem::path& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

inline void save(const std::filesystem::path& path, std::string_view bytes) {
    std::ofstream(path, std::ios::binary) << bytes;
}

inline bool python(const std::string& words) {
    return std::system(PythonCommand(words).c_str()) == 0;
}

inline bool tool(const std::string& arguments) { // see job_data.py
    return python("job_data.py " + arguments);
}

// The job files of all versions, each with a file ".values" beside it.
inline std::vector<std::filesystem::path> samples() {
    std::filesystem::create_directory("samples");
    EXPECT_TRUE(tool("make samples"));
    std::vector<std::filesystem::path> files;
    for (const auto& entry : std::filesystem::directory_iterator("samples"))
        if (entry.path().extension() == ".ruz") files.push_back(entry.path());
    EXPECT_GT(files.size(), 50u);
    return files;
}

inline std::string lastReason() {
    std::string reason;
    Messages_ErrorReason(reason);
    return reason;
}

} // namespace job
