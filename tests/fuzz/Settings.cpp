// Settings files: loaded leniently and strictly, merged and saved, and the result loaded again.

#include "containers/settings/SrcFile.h"

#include "base/messages/Messages.h"

#include <cstdint>
#include <cstdio>

static bool flag;
static std::uint8_t mode;
static std::int32_t number;
static double real;
static SrcFileText text;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const ErrorLevel level;
    std::FILE* const file = std::fopen(".fuzzrc", "wb");
    if (!file) return 0;
    std::fwrite(data, 1, size, file);
    std::fclose(file);

    if (!SrcFile_IsDefined("b")) {
        SrcFile_DefineBool("b", flag);
        SrcFile_DefineEnum("e", mode, 5);
        SrcFile_DefineInt("i", number);
        SrcFile_DefineReal("r", real);
        SrcFile_DefineString("s", text);
    }
    SrcFile_LoadFromLocationAndName("fuzz", SrcFileLocation::Current);
    SrcFile_LoadFromLocation("fuzz", SrcFileLocation::Current);
    if (mode > 5) __builtin_trap();
    SrcFile_Save(SrcFileLocation::Current);
    SrcFile_LoadFromLocationAndName("fuzz", SrcFileLocation::Current);
    if (SrcFile_error != srcNone) __builtin_trap(); // what was saved is sound
    return 0;
}
