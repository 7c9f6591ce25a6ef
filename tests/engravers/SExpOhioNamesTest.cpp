#include "engravers/EngraverTest.h"
#include "engravers/ohio/SExpOhio.h"
#include "support/Loopback.h"
#include "support/Programs.h"

#include <iostream>
#include <list>
#include <set>

using enum SExpOhioLocking;

PROGRAM(AsksForFreeNames) {
    Put("ready/" + std::to_string(getpid()), "");
    while (FilesIn("ready") < 8) usleep(100);
    for (int i = 0; i < 25; ++i)
        std::cout << SExpOhio_GetFreeName("out", std::getenv("BY_LOCK_FILE") ? LockFile : OpenFile)
                  << std::endl;
}

TEST(SExpOhio, EightProcessesNeverGetTheSameName) {
    for (const char* setting : {"BY_OPEN_FILE=1", "BY_LOCK_FILE=1"}) {
        for (const char* directory : {"ready", "out"}) {
            std::filesystem::remove_all(directory);
            std::filesystem::create_directory(directory);
        }
        std::list<Child> children;
        for (int i = 0; i < 8; ++i)
            children.emplace_back("AsksForFreeNames", std::vector<std::string>{setting});
        std::set<std::string> names;
        for (Child& child : children) {
            child.status();
            std::istringstream output(child.output());
            for (std::string name; output >> name;) EXPECT_TRUE(names.insert(name).second) << name;
        }
        EXPECT_GE(names.size(), 190u) << setting; // a busy machine may keep one waiting for too long
        EXPECT_EQ(Contents("out/.counter"), std::to_string(1024 + names.size()));
        EXPECT_EQ(FilesIn("out"), 1);
    }
}

TEST(SExpOhio, FreeNamesSkipFilesAndStartAgain) {
    EXPECT_EQ(SExpOhio_GetFreeName("."), "./1025.elo");
    Put("1026.elo", "");
    Put("1027.elo", "");
    EXPECT_EQ(SExpOhio_GetFreeName("."), "./1028.elo");
    Put(".counter", "65535");
    EXPECT_EQ(SExpOhio_GetFreeName("."), "./1025.elo");
    EXPECT_EQ(SExpOhio_GetFreeName("missing"), "");

    if (!FullDisk({})) GTEST_SKIP() << "no disk can be mounted";
    EXPECT_EQ(SExpOhio_GetFreeName("full"), ""); // a number that isn't noted would be given again
}

TEST(SExpOhio, GivesUpWhenEveryNameIsTaken) {
    if (!MountSmallDisk("out", "size=1m,nr_inodes=70000")) GTEST_SKIP() << "no disk can be mounted";
    for (int number = 1025; number <= 65535; ++number)
        std::ofstream("out/" + std::to_string(number) + ".elo");
    EXPECT_EQ(SExpOhio_GetFreeName("out"), "");
}

TEST(SExpOhio, BreaksOnlyLocksThatAreLeftOver) {
    const std::tuple<std::string, int, bool> cases[] = {{"testhost 2147483647", 0, true},
                                                        {"testhost " + std::to_string(getpid()), 99, false},
                                                        {"far 1", 40, true},
                                                        {"far 1", 10, false}};
    for (const auto& [holder, age, broken] : cases) {
        Put(".counter.lock", holder + "\n");
        DirAcces_ChTime(".counter.lock", time(nullptr) - age);
        EXPECT_EQ(!SExpOhio_GetFreeName(".", LockFile).empty(), broken) << holder;
        EXPECT_EQ(FilesIn("."), broken ? 1 : 2);
    }
}

TEST(SExpOhio, ALayoutWithoutANameGetsTheSitesNextNumber) {
    setenv("PATH", (std::string(VADAZEV) + ":" + std::getenv("PATH")).c_str(), 1);
    setenv("QL_VADAZEV_PORT", std::to_string(FreePort()).c_str(), 1);
    const std::string counter = DirAcces_IncludeSpecialPath(SpecialPath::Customer, ".gs900.counter");
    const std::string directory = DirAcces_IncludeSpecialPath(SpecialPath::Projects, "gs900_layouts");
    Put(directory, "a file in its place");
    for (const char* name : {"/1.elo", "/2.elo"}) {
        ASSERT_TRUE(SExpOhio_WriteLayoutFile({}, ""));
        EXPECT_TRUE(std::filesystem::exists(directory + name));
    }
    EXPECT_EQ(std::filesystem::status(directory).permissions(), std::filesystem::perms::all);
    EXPECT_EQ(Contents(counter), "2\n");

    std::string path;
    Put(counter, "9999999\n");
    EXPECT_TRUE(SExpOhio_CreateLayoutName(path));
    EXPECT_EQ(path, directory + "/1.elo");
    Put(counter, "rubbish\n");
    EXPECT_FALSE(SExpOhio_CreateLayoutName(path));
    EXPECT_EQ(SExpOhio_error, ohioNoNumber);
}
