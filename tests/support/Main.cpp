// The main of every test program.

#include "base/messages/Messages.h"
#include "base/process/UArgs.h"
#include "support/Place.h"
#include "support/Programs.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <string_view>
#include <unistd.h>

namespace {

// Without this, code that calls exit(0) in the middle of a test would make it pass.
pid_t guarded = 0;

void RefuseEarlyExit() {
    if (getpid() != guarded) return; // over, or a child
    std::fputs("The program ended in the middle of a test.\n", stderr);
    RemovePlace();
    _exit(98);
}

} // namespace

int main(int argc, char** argv) {
    UArgs_Store(argc, argv, environ);
    Program::RunIfAsked();

    bool diesOnPurpose = false;
    for (int i = 1; i < argc; ++i) {
        if (std::string_view(argv[i]).starts_with("--gtest_internal_run_death_test")) diesOnPurpose = true;
    }
    testing::InitGoogleTest(&argc, argv);
    if (GTEST_FLAG_GET(list_tests)) return RUN_ALL_TESTS();

    if (!diesOnPurpose) { // else it was started in its parent's place
        MakePlace();
        guarded = getpid();
    }
    std::atexit(RefuseEarlyExit);
    Messages_Body(); // and with it the bodies of the whole base
    const int result = RUN_ALL_TESTS();
    guarded = 0;
    RemovePlace();
    return result;
}
