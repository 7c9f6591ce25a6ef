#include "engravers/hell/HellTools.h"

#include <algorithm>
#include <cstdio>
#include <fcntl.h>
#include <string>

namespace hell {

namespace {

// A record is made of fields of these sizes.
void SwapRecords(std::span<std::byte> bytes, std::initializer_list<std::size_t> sizes) {
    while (true) {
        for (const std::size_t size : sizes) {
            if (size > bytes.size()) return;
            std::ranges::reverse(bytes.first(size));
            bytes = bytes.subspan(size);
        }
    }
}

} // namespace

void DebugOut(std::string_view text) {
    const char* const path = "/tmp/report";
    const std::string line(text);
    const int flags = O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC | O_NOFOLLOW; // everybody may plant a link
    std::FILE* file = fdopen(open(path, flags, 0666), "a");
    if (!file) {
        std::fprintf(stderr, "%s konnte nicht erzeugt werden\n", path);
        return;
    }
    if (std::fprintf(file, "%s\n", line.c_str()) < 0)
        std::fprintf(stderr, "%s : konnte nicht in %s geschrieben werden\n", line.c_str(), path);
    if (std::fclose(file) != 0) std::fprintf(stderr, "%s konnte nicht geschlossen werden\n", path);
}

void DebugInt(std::int32_t value, std::string_view name) {
    DebugOut(std::string(name) + " \t=>\t " + std::to_string(value));
}

void mydump(BytesIn bytes) {
    for (const std::byte byte : bytes) std::printf(" %X ", std::to_integer<unsigned>(byte));
    std::putchar('\n');
}

void wordswap(std::span<std::byte> words) {
    SwapRecords(words, {2});
}

void dwordswap(std::span<std::byte> doubleWords) {
    SwapRecords(doubleWords, {4});
}

void swapQLFHeader(std::span<std::byte, 24> header) {
    SwapRecords(header, {2, 2, 2, 2, 2, 2, 4, 4, 4});
}

void swapQLFLineDir(std::span<std::byte> entries) {
    SwapRecords(entries, {4, 2});
}

void swapQLFColorTable(std::span<std::byte, 4096> table) {
    dwordswap(table);
}

void swapQLFTextLine(std::span<std::byte> line) {
    wordswap(line);
}

} // namespace hell
