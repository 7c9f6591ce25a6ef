#include "containers/print/DIO.h"

#include "containers/print/DebTrace.h"
#include "support/Programs.h"

#include <gtest/gtest.h>

namespace {

std::string console;

PROGRAM(Traces) {
    DebTrace_ProcIn("Init");
    DebTrace_WriteInt("count", 5, 1);
    DebTrace_WriteBool("ready", true);
    DebTrace_ProcOut("Init");
    DebTrace_WriteMessage("done");
}

TEST(DebTrace, MarksTheDepthOfCalls) {
    Child child("Traces", {"DEBUG=stdout"});
    EXPECT_EQ(child.status(), 0);
    EXPECT_NE(
        child.output().find("( 0)--> Init\n( 1)count: \"5\"\n( 1)ready: \"TRUE\"\n( 1)<-- Init\n( 0)done\n"),
        std::string::npos)
        << child.output();
    Child quiet("Traces");
    EXPECT_EQ(quiet.status(), 0);
    EXPECT_EQ(quiet.output(), "");
}

PROGRAM(WritesDebugOutput) {
    DIO_Body();
    DIO_WrStr(DIO_debugOn ? "on" : "off"); // no sink: nothing
    DIO_EnableOutput(DIOSink::ErrorStream);
    DIO_EnableOutput(DIOSink::Console);
    DIO_Pr("%s%s\\n", "one", "two");
    DIO_DefConsIO({.create = [] { return false; }, .putStr = [](auto) {}, .wrLn = [] {}, .flush = [] {}});
    DIO_WrInt(7, 3);
    DIO_PrLn();
}

TEST(DIO, WritesToTheEnabledSinks) {
    Child child("WritesDebugOutput");
    EXPECT_EQ(child.status(), 0);
    EXPECT_EQ(child.errors(), "onetwo\nCreating Console...failed\n  7\n");
}

TEST(DIO, UsesTheProgramsConsole) {
    DIO_EnableOutput(DIOSink::Console);
    DIO_DefConsIO({.create = [] { return true; },
                   .putStr = [](std::string_view text) { console += text; },
                   .wrLn = [] { console += '\n'; },
                   .flush = [] {}});
    DIO_Msg("hello");
    DIO_WrReal(1.5, 1, 0);
    EXPECT_EQ(console, "hello\n1.5");
    DIO_DisableOutput(DIOSink::Console);
    DIO_Msg("silence");
    EXPECT_EQ(console, "hello\n1.5");
}

} // namespace
