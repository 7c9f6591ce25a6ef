#include "support/Place.h"

#include <cstdlib>

extern "C" int LLVMFuzzerInitialize(int*, char***);

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    MakePlace();
    std::atexit(RemovePlace);
    return 0;
}
