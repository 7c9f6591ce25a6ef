// A file server that is away for a moment: programs load a file, change it and save it, while a call for it
// fails. What they haven't got must still be there afterwards.
#include "base/messages/Messages.h"
#include "base/texts/StringOp.h"
#include "colour/SImgGrad.h"
#include "containers/settings/SImgInfo.h"
#include "containers/settings/SrcFile.h"
#include "layout/LDparts.h"
#include "layout/geometry/SQOF.h"
#include "production/machines/FLEngCtrl.h"
#include "support/Files.h"
#include "support/Programs.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>

PROGRAM(NotesAnEloFile) {
    FLEngCtrl_SaveEloFilename("art.tif", "new.elo", {});
}
PROGRAM(MarksAnImage) {
    LDparts_MarkImageAsDHQimage("art.tif", true);
}
PROGRAM(SavesSettings) {
    const ErrorLevel level;
    SrcFile_Load("art");
    SrcFile_SaveToLocation("art", SrcFileLocation::Current);
}
PROGRAM(SavesAGradation) {
    SImgGrad_Save(SImgGrad_Load("art.grd"));
}
PROGRAM(SavesInks) {
    SColSepaTable table;
    SColSepa_Load("art.ldl", 5, table);
    SColSepa_SaveAlways("art.ldl", 5, table);
}
PROGRAM(SavesAnOutline) {
    const auto part = LDparts_Create(LDpartKind::Colour);
    part->outlineName = "art.qof|mine";
    part->outlineFromFile = true;
    LDparts_SaveQOF(part);
}

TEST(FileServer, WhatItHasntGivenIsntLost) {
    std::string infoName = "art.tif", owners = "1.elo\n\n", info, settings;
    SImgInfo_InfoFilename(infoName);
    for (int i = 1000; i < 1400; ++i) {
        const std::string number = std::to_string(i);
        owners += "CYLNUMBER " + number + ": " + number + ".elo\n";
        info += "key" + number + "=value\n";
        settings += "I setting" + number + "= 1\n";
    }
    WriteFile(".art.elo.ref", owners);
    WriteFile(infoName, info);
    WriteFile(".artrc", settings);
    const Owned<SImgGrad> gradation = SImgGrad_Create("art.grd", false);
    for (std::size_t channel = 0; channel < 8; ++channel)
        SImgGrad_SetRef(gradation, channel, SRGrada_Create("curve" + std::to_string(channel), {0, 1, 0, 1}));
    ASSERT_TRUE(SImgGrad_Save(gradation));
    SColSepaTable table;
    SColSepa_Default(5, table);
    table[4].name = "Gold";
    SColSepa_SaveAlways("art.ldl", 5, table);
    SQOF outlines;
    SQOF_PutPath(outlines, "theirs", {});
    ASSERT_TRUE(SQOF_Save(outlines, "art.qof"));

    const std::string status = "access,stat,lstat,newfstatat";
    const struct {
        const char* program;
        std::string file, kept, calls;
        int firstFailure;
    } cases[] = {{"NotesAnEloFile", ".art.elo.ref", "1399", "read", 2},
                 {"MarksAnImage", infoName, "1399", "read", 2},
                 {"SavesSettings", ".artrc", "1399", "read", 2},
                 {"SavesAGradation", "art.grd", "curve7", "read", 200},
                 {"SavesInks", "art.qks", "Gold", status, 1},
                 {"SavesAnOutline", "art.qof", "theirs", status, 1}};
    const std::string self = std::filesystem::read_symlink("/proc/self/exe");
    for (const auto& [program, file, kept, calls, firstFailure] : cases) {
        ASSERT_NE(ReadFile(file).find(kept), npos);
        const std::string command =
            std::string("TEST_PROGRAM=") + program + " ASAN_OPTIONS=detect_leaks=0 strace -o trace -P " +
            file + " -e trace=" + calls + " -e inject=" + calls +
            ":error=EIO:when=" + std::to_string(firstFailure) + "+ " + ShellQuote(self);
        EXPECT_EQ(std::system(command.c_str()), 0) << program;
        EXPECT_NE(ReadFile("trace").find("INJECTED"), npos) << program;
        EXPECT_NE(ReadFile(file).find(kept), npos) << program;
    }
}
