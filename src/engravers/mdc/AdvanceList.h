// What the three kinds of lists share that tell an engraver where there is nothing to engrave: SMDCfa,
// SMDCsvs and SMDClfs. A list is read whole when it is opened, or written whole when it is closed.
#pragma once

#include "base/FunctionRef.h"
#include "base/files/FileIO.h"

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

struct SMDCAdvance {
    std::int32_t from = 0; // rows, both included
    std::int32_t to = 0;
    double start = 0; // centimetres; only fast skips have them
    double end = 0;

    double Rows() const { return static_cast<double>(to) - from + 1; }
    bool operator==(const SMDCAdvance&) const = default;
};

struct AdvanceList {
    std::string path;
    bool writing = false;
    std::vector<SMDCAdvance> advances;
    std::size_t cursor = 0;
};

// The procedure gets each line that is neither empty nor a comment, and answers FALSE to a damaged one.
bool AdvanceList_Open(AdvanceList& list, std::string_view path, FileAccessMode mode,
                      FunctionRef<bool(std::string_view line)> read);
bool AdvanceList_ReadRows(std::string_view& line, SMDCAdvance& advance); // takes two numbers off the line
bool AdvanceList_First(AdvanceList* list, SMDCAdvance& advance);
bool AdvanceList_Next(AdvanceList* list, SMDCAdvance& advance);

// The text is that of a list being written. Without entries, or when it can't be written (FALSE), no file of
// its name stays: the list of an earlier image would make the engraver skip rows of this one.
bool AdvanceList_Close(const AdvanceList& list, std::string_view text);
