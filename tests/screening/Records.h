// Records of the screening modules, to their text and back.
#pragma once

#include "containers/text/SDataIO.h"

#include <fstream>
#include <gtest/gtest.h>
#include <sstream>

template <class Record> std::string Written(const Record& record, void generate(SIdPoolId, const Record&)) {
    EXPECT_TRUE(SDataIO_Save("record", [&] { generate(SIdPool_EnterId("SCREEN"), record); }));
    return (std::stringstream() << std::ifstream("record").rdbuf()).str();
}

template <class Record> Record Parsed(const std::string& text, void parse(Record&)) {
    std::ofstream("record") << text;
    Record record;
    std::string message;
    EXPECT_TRUE(SDataIO_Load(
        "record", [&](SIdPoolId) { parse(record); }, message))
        << message;
    return record;
}

inline std::string WithoutSpace(std::string text) {
    std::erase_if(text, [](char c) { return c <= ' '; });
    return text;
}
