#include "base/memory/BStorage.h"

#include "base/Owned.h"
#include "base/messages/Messages.h"
#include "base/process/Processe.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <unistd.h>
#include <utility>

constinit std::uint64_t BStorage_usedMem = 0;
constinit bool BStorage_initTest = false;

namespace {

constinit bool done = false;
constinit void* reserve = nullptr; // for the way out when nothing else is left
constinit bool asked = false;      // blocks are allocated before the body has run

void AskForFilling() {
    if (!asked) BStorage_initTest = std::getenv("MALLOC_CHECK_") != nullptr;
    asked = true;
}

} // namespace

void BStorage_Body() {
    if (done) return;
    done = true;
    reserve = std::malloc(65536);
    Messages_Body();
    AskForFilling();
}

void* BStorage_Allocate(std::size_t size) {
    AskForFilling();
    if (size == 0) {
        Messages_Error("BStorage", 1);
        return nullptr;
    }
    void* block = std::malloc(size);
    if (!block) {
        Messages_Error("BStorage", 0);
        return nullptr;
    }
    if (BStorage_initTest) std::memset(block, 0x55, size);
    BStorage_usedMem += size;
    return block;
}

void BStorage_Free(void* block, std::size_t size) {
    if (!block) return;
    std::free(block);
    BStorage_usedMem -= size;
}

void OutOfMemory() noexcept {
    std::free(std::exchange(reserve, nullptr));
    std::fputs("*** Out of memory\n", stderr);
    Processe_SetExitStatus(ExitStatus::Fatal);
    Processe_Exit();
    _exit(static_cast<int>(ExitStatus::Fatal)); // it happened during the exit
}
