// The files of message catalogues: sections of numbered texts, without a header.
#pragma once

#include "base/Text.h"

#include <cstdint>
#include <cstdio>
#include <string>
#include <string_view>
#include <vector>

struct MsgSection {
    struct Entry {
        std::uint32_t code;
        std::uint32_t offset;
    };

    Text<16> name;
    std::vector<Entry> entries;
    std::string texts; // each ends at its NUL

    bool has(const Entry& entry) const { return entry.offset < texts.size(); }
    std::string_view text(const Entry& entry) const [[clang::lifetimebound]] {
        return UpToNul(std::string_view(texts).substr(entry.offset));
    }
};

// Reads up to the end, or to a section with more entries than allowed. FALSE when the file ends inside
// a section, which is then left out.
bool MsgReadSections(std::FILE* file, std::size_t mostEntries, std::vector<MsgSection>& sections);
