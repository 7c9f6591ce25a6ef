// Small programs that a test starts as processes of their own, written beside the test:
//
//     PROGRAM(FailsToOpen) {
//         FileIO_Open("missing", FileAccessMode::Read);
//     }
//     TEST(...) {
//         Child child("FailsToOpen");
//         EXPECT_EQ(child.status(), 2);
//         EXPECT_EQ(child.errors(), "...");
//     }
//
// A program that returns ends by Processe_Exit. It has the test's directories and environment. What
// happens before the modules' bodies have run is seen by a BARE_PROGRAM, which does without them.
#pragma once

#include <string>
#include <vector>

class Program {
public:
    enum Kind { Whole, Bare };
    Program(const char* name, Kind kind, void (*body)());

    static void RunIfAsked(); // for main
};

#define PROGRAM(Name) PROGRAM_OF_KIND(Name, Whole)
#define BARE_PROGRAM(Name) PROGRAM_OF_KIND(Name, Bare)
#define PROGRAM_OF_KIND(Name, kind)                                                                          \
    static void Name##Body();                                                                                \
    static const Program Name##Program(#Name, Program::kind, Name##Body);                                    \
    static void Name##Body()

class Child {
public:
    // Settings are "NAME=value" for its environment.
    explicit Child(const std::string& program, const std::vector<std::string>& settings = {});
    ~Child(); // kills what still runs
    Child(const Child&) = delete;
    Child& operator=(const Child&) = delete;

    int pid() const { return pid_; }
    int status(); // waits for its end: the exit status, the negative signal, or -1000 when it hangs
    std::string output();
    std::string errors();
    std::string runFile() const; // where it lies while the program runs

private:
    std::string program_;
    std::string files_;
    int pid_;
    int status_ = 0;
    bool ended_ = false;
};
