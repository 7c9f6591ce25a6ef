// Message catalogues, which sites translate and edit themselves.

#include "std/base/libbase/MsgFile.h"

#include <cstddef>
#include <cstdint>

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    if (size == 0) return 0;
    std::FILE* file = fmemopen(const_cast<std::uint8_t*>(data), size, "rb");
    std::vector<MsgSection> sections;
    MsgReadSections(file, 15000, sections);
    std::fclose(file);
    std::size_t length = 0;
    for (const MsgSection& section : sections) {
        for (const MsgSection::Entry& entry : section.entries) {
            if (section.has(entry)) length += section.text(entry).size();
        }
    }
    return length > (std::size_t{1} << 40) ? -1 : 0;
}
