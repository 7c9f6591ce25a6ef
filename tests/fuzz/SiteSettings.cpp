// A site's two files of settings, which people edit by hand: reziz.cfg and reziz.conf.

#include "base/files/DirAcces.h"
#include "production/FLConfig.h"
#include "production/defaults/FLDefault.h"

#include <cstdint>
#include <cstdlib>
#include <fstream>
#include <iterator>

namespace {

std::string write(std::string_view name, const std::uint8_t* data, std::size_t size) {
    static std::int64_t time = 1'000'000'000; // the files are followed by it
    const std::string path = DirAcces_IncludeSpecialPath(SpecialPath::Customer, name);
    std::ofstream(path, std::ios::binary)
        .write(reinterpret_cast<const char*>(data), static_cast<std::streamsize>(size));
    DirAcces_ChTime(path, ++time);
    return path;
}

std::string saved(const std::string& path) {
    FLConfigSettings settings;
    FLConfig_LoadSettings(settings);
    if (!FLConfig_SaveSettings(settings)) std::abort();
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size);

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    write("reziz.conf", data, size);
    FLEngraveParams params;
    FLDefault_LoadEngraveParams(params);
    std::string text;
    FLDefault_LoadLaserGradation(text);

    const std::string path = write("reziz.cfg", data, size);
    FLConfigSettings settings;
    FLConfig_LoadSettings(settings);
    if (FLConfig_GetLoadError(text)) return 0;
    const std::string first = saved(path);
    if (saved(path) != first) std::abort();
    return 0;
}
