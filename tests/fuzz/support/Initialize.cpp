#include "support/Place.h"

#include <cstdlib>
#include <filesystem>

extern "C" int LLVMFuzzerInitialize(int*, char***);

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    const std::filesystem::path here = std::filesystem::current_path();
    MakePlace();
    std::filesystem::current_path(here); // the fuzzer's arguments are relative to it
    std::atexit(RemovePlace);
    return 0;
}
