// Images of all formats. An input is files, so that lists and companions work: a name, a line feed and the
// bytes, with "=====" between them. The first is opened in every order.

#include "base/messages/Messages.h"
#include "image/SImage.h"
#include "image/SScan.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <spawn.h>

namespace fs = std::filesystem;

// Nothing that stands in a file may start a command.
extern "C" int posix_spawn(pid_t*, const char*, const posix_spawn_file_actions_t*, const posix_spawnattr_t*,
                           char* const[], char* const[]) {
    std::abort();
}

namespace {

constexpr std::int32_t longestLine = 100000, mostLines = 40;

// Answers the first one's name.
std::string StoreFiles(std::string_view input) {
    std::string first;
    while (!input.empty()) {
        const std::string_view file = input.substr(0, input.find("====="));
        input.remove_prefix(std::min(file.size() + 5, input.size()));
        const std::size_t end = file.find('\n');
        const std::string name(UpToNul(file.substr(0, end)));
        if (end == npos || name.find('/') != npos || name.ends_with(".dev") || name == "imgExtern.cfg")
            continue;
        std::ofstream(name, std::ios::binary) << file.substr(end + 1);
        if (first.empty()) first = name;
    }
    return first;
}

void Read(SImage& image, bool runs) {
    std::string name, data;
    for (bool more = image.getFirstTag(image, name, data); more;) more = image.getNextTag(image, name, data);
    image.getEmbeddedProfile(image);
    if (image.indexed) {
        static SImageLUT lut;
        std::size_t colours = 0, channels = 0;
        image.getLUT(image, colours, channels, lut);
    }
    const std::int32_t longest = std::max(image.horiRes, image.vertRes);
    if (longest > longestLine) return;
    const auto scan = SScan_Create(std::min(image.channels, 4), static_cast<std::size_t>(longest), runs);
    for (std::int32_t i = 0; i < mostLines; ++i) {
        const std::int32_t x = i * 37 % image.horiRes, y = i * 41 % image.vertRes;
        if (image.readScan != SImage_NullReadScan) {
            i % 4 == 2 ? image.skipScan(image) : image.readScan(image, scan);
        } else if (image.sequence == SImageScanOrder::RandomVert) {
            image.getScan(image, x, y, image.vertRes - y, scan);
        } else {
            image.getScan(image, x, y, image.horiRes - x, scan);
            if (image.sequence == SImageScanOrder::SuperRandom)
                image.getColumn(image, x, y, image.vertRes - y, scan);
        }
        if (SImage_imgError != imgNone) return;
    }
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string_view input(reinterpret_cast<const char*>(data), size);
    if (input.find("/dev/") != npos || input.find("/nfs/") != npos || input.find(".osc") != npos) return 0;

    const fs::path before = fs::current_path(), directory = fs::path(std::getenv("HOME")) / "images";
    fs::create_directory(directory);
    fs::current_path(directory);
    if (const std::string name = StoreFiles(input); !name.empty()) {
        for (int order = 0; order < 7; ++order) {
            for (const bool expand : {true, false}) {
                const ErrorLevel level;
                const auto image =
                    SImage_OpenStored(name, expand, SImageAccess::Read, static_cast<SImageScanOrder>(order));
                if (image) Read(*image, expand == (order % 2 == 1));
            }
        }
        const ErrorLevel level;
        SImageCaps caps;
        SImage_InquireCapabilities(name, SImageAccess::Read, "", 1, caps);
    }
    fs::current_path(before);
    fs::remove_all(directory);
    return 0;
}
