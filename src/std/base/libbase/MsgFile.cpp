#include "std/base/libbase/MsgFile.h"

#include <utility>

namespace {

std::uint32_t Card16(const unsigned char* bytes) {
    return bytes[0] | std::uint32_t{bytes[1]} << 8;
}

} // namespace

bool MsgReadSections(std::FILE* file, std::size_t mostEntries, std::vector<MsgSection>& sections) {
    unsigned char header[20];
    while (std::fread(header, 1, sizeof header, file) == sizeof header) {
        MsgSection section;
        section.name.set({reinterpret_cast<const char*>(header), 16});
        const std::size_t count = Card16(header + 16);
        const std::size_t textSize = Card16(header + 18);
        if (count > mostEntries) return true;

        std::vector<unsigned char> entries(4 * count);
        section.texts.resize(textSize);
        if (std::fread(entries.data(), 1, entries.size(), file) != entries.size() ||
            std::fread(section.texts.data(), 1, textSize, file) != textSize) {
            return false;
        }
        section.entries.reserve(count);
        for (std::size_t i = 0; i < count; ++i) {
            section.entries.push_back({Card16(&entries[4 * i]), Card16(&entries[4 * i + 2])});
        }
        sections.push_back(std::move(section));
    }
    return true;
}
