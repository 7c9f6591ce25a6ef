// Records of the screening modules, to their text and back.
#pragma once

#include "containers/text/SDataIO.h"
#include "support/Files.h"

#include <gtest/gtest.h>

template <class Record> std::string Written(const Record& record, void generate(SIdPoolId, const Record&)) {
    EXPECT_TRUE(SDataIO_Save("record", [&] { generate(SIdPool_EnterId("SCREEN"), record); }));
    return ReadFile("record");
}

template <class Record> Record Parsed(const std::string& text, void parse(Record&)) {
    WriteFile("record", text);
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
