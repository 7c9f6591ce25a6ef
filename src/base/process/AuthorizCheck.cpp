#include "base/process/Authoriz.h"

#include "base/process/UArgs.h"
#include "std/base/libbase/Digests.h"

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <dlfcn.h>
#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

// ---- PAM, as its interface defines it ------------------------------------------------------------

constexpr int pamSuccess = 0, pamConversationError = 19, pamSilent = 0x8000;
constexpr int pamUser = 2, pamConversation = 5;          // items
constexpr int pamPromptEchoOff = 1, pamPromptEchoOn = 2; // styles

struct PamMessage {
    int style;
    const char* text;
};
struct PamResponse {
    char* text;
    int code;
};
struct PamConversation {
    int (*procedure)(int, const PamMessage**, PamResponse**, void*);
    void* password;
};

// The library frees the answers itself.
int Answer(int count, const PamMessage** messages, PamResponse** responses, void* password) {
    if (count < 1) return pamConversationError;
    auto* answers =
        static_cast<PamResponse*>(std::calloc(static_cast<std::size_t>(count), sizeof(PamResponse)));
    if (!answers) return pamConversationError;
    for (int i = 0; i < count; ++i) {
        const int style = messages[i]->style;
        if (style == pamPromptEchoOff || style == pamPromptEchoOn) {
            answers[i].text = strdup(static_cast<const char*>(password));
        }
    }
    *responses = answers;
    return pamSuccess;
}

struct Pam {
    void* handle = nullptr; // null when there is no PAM to ask
    int (*authenticate)(void*, int) = nullptr;
    int (*setItem)(void*, int, const void*) = nullptr;

    Pam() {
        void* library = dlopen("libpam.so.0", RTLD_NOW | RTLD_GLOBAL);
        if (!library) return;
        using Start = int (*)(const char*, const char*, const PamConversation*, void**);
        const auto start = reinterpret_cast<Start>(dlsym(library, "pam_start"));
        authenticate = reinterpret_cast<int (*)(void*, int)>(dlsym(library, "pam_authenticate"));
        setItem = reinterpret_cast<int (*)(void*, int, const void*)>(dlsym(library, "pam_set_item"));
        const PamConversation conversation = {Answer, nullptr};
        if (!start || !authenticate || !setItem ||
            start("passwd", "", &conversation, &handle) != pamSuccess) {
            handle = nullptr;
            dlclose(library);
        }
    }
};

enum class Verdict { Yes, No, NotAsked };

Verdict AskPam(const std::string& login, std::string password) {
    static const Pam pam;
    if (!pam.handle) return Verdict::NotAsked;
    const PamConversation conversation = {Answer, password.data()};
    if (pam.setItem(pam.handle, pamConversation, &conversation) != pamSuccess ||
        pam.setItem(pam.handle, pamUser, login.c_str()) != pamSuccess) {
        return Verdict::NotAsked;
    }
    return pam.authenticate(pam.handle, pamSilent) == pamSuccess ? Verdict::Yes : Verdict::No;
}

// ---- The external checker ------------------------------------------------------------------------

constexpr char checker[] = "Mordact";

// A pipe that already holds the text, so that nobody waits for a checker that doesn't read.
int PipeWith(std::string_view text) {
    int ends[2];
    if (text.size() > 4096 || pipe2(ends, O_CLOEXEC) != 0) return -1;
    const bool whole = write(ends[1], text.data(), text.size()) == static_cast<ssize_t>(text.size());
    close(ends[1]);
    if (whole) return ends[0];
    close(ends[0]);
    return -1;
}

// The exit status, or -1 when it didn't run to its end.
int RunChecker(int input) {
    char name[] = "Mordact", noRunFile[] = "QL_NO_RUN_FILE=yes";
    char* arguments[] = {name, nullptr};
    std::vector<char*> environment = {noRunFile};
    for (char** entry = environ; entry && *entry; ++entry) environment.push_back(*entry);
    environment.push_back(nullptr);

    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_adddup2(&actions, input, STDIN_FILENO);
    pid_t pid = 0;
    const bool started = posix_spawnp(&pid, checker, &actions, nullptr, arguments, environment.data()) == 0;
    posix_spawn_file_actions_destroy(&actions);
    if (!started) return -1;
    int status = 0;
    while (waitpid(pid, &status, 0) < 0) {
        if (errno != EINTR) return -1;
    }
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

} // namespace

bool Authoriz_CheckPW(std::string_view login, std::string_view password) {
    PWDentry user;
    return Authoriz_GetUserEntry(login, user) && Authoriz_CheckEntry(user, password);
}

bool Authoriz_CheckEntry(const PWDentry& user, std::string_view password) {
    if (user.encryptedPassword == "x" || user.encryptedPassword == "*") {
        return Authoriz_CheckPW_ExternalCheck(user.login, password);
    }
    const Verdict verdict = AskPam(user.login, std::string(password));
    if (verdict != Verdict::NotAsked) return verdict == Verdict::Yes;
    return Authoriz_CheckPW_TraditionalCheck(password, user.encryptedPassword);
}

bool Authoriz_CheckPW_TraditionalCheck(std::string_view password, std::string_view encrypted) {
    std::string hash;
    Authoriz_CryptPW(password, encrypted, hash);
    return !hash.empty() && hash == encrypted;
}

bool Authoriz_CheckPW_ExternalCheck(std::string_view login, std::string_view password) {
    if (UArgs_argc > 0 && std::string_view(UArgs_argv[0]) == checker) return false; // it would ask itself
    std::string lines;
    lines.append(login).append("\n").append(password).append("\n");
    const int input = PipeWith(lines);
    if (input < 0) return false;
    const int status = RunChecker(input);
    close(input);
    return status == Authoriz_CryptedExitCode(login, password);
}

// Never a status that a shell or a failing program gives: 0, 1, 2, or 126 and above.
int Authoriz_CryptedExitCode(std::string_view login, std::string_view password) {
    Owned<CRC32> digest = CRC32Create();
    CRC32Update(*digest, login.data(), login.size());
    CRC32Update(*digest, "\n", 1);
    CRC32Update(*digest, password.data(), password.size());
    std::string text;
    CRC32Final(digest, text);
    return static_cast<int>(std::stoul(text) % 123) + 3;
}
