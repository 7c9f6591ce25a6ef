#include "support/Programs.h"

#include "base/messages/Messages.h"
#include "base/process/Processe.h"
#include "support/Files.h"

#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <map>
#include <string_view>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace {

constexpr const char* variable = "TEST_PROGRAM";

struct Entry {
    Program::Kind kind;
    void (*body)();
};

std::map<std::string, Entry>& Programs() {
    static std::map<std::string, Entry> programs;
    return programs;
}

} // namespace

Program::Program(const char* name, Kind kind, void (*body)()) {
    Programs()[name] = {kind, body};
}

void Program::RunIfAsked() {
    const char* name = std::getenv(variable);
    if (!name) return;
    const auto program = Programs().find(name);
    if (program == Programs().end()) std::exit(97);
    unsetenv(variable); // children of the program are themselves
    const Entry entry = program->second;
    if (entry.kind == Whole) Messages_Body();
    entry.body();
    if (entry.kind == Whole) Processe_Exit();
    std::exit(0);
}

Child::Child(const std::string& program, const std::vector<std::string>& settings) : program_(program) {
    static int count = 0;
    files_ = std::string(std::getenv("TMP")) + "/" + program + std::to_string(++count);
    std::vector<std::string> environment{std::string(variable) + "=" + program};
    environment.insert(environment.end(), settings.begin(), settings.end());
    const std::string out = files_ + ".out", err = files_ + ".err";
    std::fflush(nullptr);
    pid_ = fork();
    if (pid_ != 0) return;
    dup2(open(out.c_str(), O_WRONLY | O_CREAT, 0666), STDOUT_FILENO);
    dup2(open(err.c_str(), O_WRONLY | O_CREAT, 0666), STDERR_FILENO);
    for (std::string& setting : environment) putenv(setting.data());
    execl("/proc/self/exe", program.c_str(), nullptr);
    _exit(96);
}

Child::~Child() {
    if (ended_) return;
    kill(pid_, SIGKILL);
    waitpid(pid_, nullptr, 0);
}

int Child::status() {
    using namespace std::chrono;
    for (const auto end = steady_clock::now() + 100s; !ended_; std::this_thread::sleep_for(1ms)) {
        int raw = 0;
        if (waitpid(pid_, &raw, WNOHANG) == pid_) {
            ended_ = true;
            status_ = WIFSIGNALED(raw) ? -WTERMSIG(raw) : WEXITSTATUS(raw);
        } else if (steady_clock::now() > end) {
            return -1000;
        }
    }
    return status_;
}

std::string Child::output() {
    status();
    return ReadFile(files_ + ".out");
}

std::string Child::errors() {
    status();
    return ReadFile(files_ + ".err");
}

std::string Child::runFile() const {
    return std::string(std::getenv("VUDOVUR")) + "/testhost-" + program_ + "-" + std::to_string(pid_) +
           ".pid";
}
