// Identifier pools from files, in both forms.

#include "base/messages/Messages.h"
#include "containers/tables/SIdPool.h"

#include <cstddef>
#include <cstdint>
#include <fstream>

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size);

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    std::ofstream("pool", std::ios::binary)
        .write(reinterpret_cast<const char*>(data), static_cast<std::streamsize>(size));
    ErrorLevel level;
    FileIO_Guard raw(FileIO_Open("pool", FileAccessMode::Read));
    SIdPool_LoadPool(raw);
    BFileIO_Guard portable(BFileIO_Open("pool", FileAccessMode::Read));
    SIdPool_LoadPoolB(portable);
    return 0;
}
