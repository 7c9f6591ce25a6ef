#include "std/base/libbase/Env.h"

#include "base/Owned.h"

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <unistd.h>

namespace {

struct Kept { // empty until it is known
    std::string program;
    std::string installation;
    std::string searchPath;
    std::string data;
    std::string language;
};
constinit Lasting<Kept> kept;

bool isExecutable(const std::string& path) { // and no folder of the program's name
    std::error_code ignored;
    return access(path.c_str(), X_OK) == 0 && !std::filesystem::is_directory(path, ignored);
}

// Where the shell found the program; empty when nowhere.
std::string FindProgram(std::string path) {
    if (path.starts_with('/')) return path;
    if (path.starts_with("./")) path.erase(0, 2);
    if (!isExecutable(path)) {
        std::string found;
        std::string_view list = EnvLookupNonEmpty("PATH");
        while (!list.empty() && found.empty()) {
            const std::size_t end = std::min(list.find(':'), list.size());
            const std::string candidate = std::string(list.substr(0, end)) + "/" + path;
            if (end > 0 && isExecutable(candidate)) found = candidate;
            list.remove_prefix(std::min(end + 1, list.size()));
        }
        if (found.empty()) return {};
        path = found;
    }
    if (path.starts_with('/')) return path;
    std::error_code error;
    const std::string directory = std::filesystem::current_path(error).native();
    return error ? std::string() : directory + "/" + path;
}

// Two levels above the program; a build tree has its installation beside it.
std::string InstallationOf(std::string program) {
    for (int level = 0; level < 2; ++level) {
        const std::size_t slash = program.rfind('/');
        if (slash == npos) return {};
        program.erase(slash);
    }
    for (const char* tree : {"/yoltlib/", "/yoltbuild/", "/yolt/"}) {
        const std::size_t place = program.rfind(tree);
        if (place == npos) continue;
        const std::string built = program.substr(0, place) + "/yoltlib";
        if (access(built.c_str(), F_OK) == 0) program = built;
        break;
    }
    return program.empty() ? "/" : program;
}

} // namespace

std::string_view EnvLookupNonEmpty(std::string_view name) {
    const char* value = std::getenv(std::string(name).c_str());
    return value ? value : "";
}

void EnvSetExecName(std::string_view path) {
    kept->program = std::string(path);
}

void EnvGetExecName(TextOut path) {
    path.set(kept->program);
}

std::string_view EnvGetDistribDir(std::string_view programPath, bool fatal) {
    std::string& installation = kept->installation;
    if (installation.empty()) installation = EnvLookupNonEmpty("QUELOR_DISTRIBUTION");
    if (installation.empty()) installation = EnvLookupNonEmpty("YOLTLIB");
    if (installation.empty()) {
        const std::string program(programPath.empty() ? std::string_view(kept->program) : programPath);
        if (!program.empty()) installation = InstallationOf(FindProgram(program));
        if (installation.empty() && fatal) {
            std::fprintf(stderr, "EnvGetDistribDir: Can't determine installation directory of %s\n",
                         program.c_str());
            std::exit(1);
        }
    }
    return installation;
}

std::string_view EnvGetYOLTLIB() {
    return EnvGetDistribDir();
}

std::string_view EnvGetYOLTENV() {
    std::string& searchPath = kept->searchPath;
    if (searchPath.empty()) searchPath = EnvLookupNonEmpty("YOLTENV");
    if (searchPath.empty()) {
        const std::string_view customer = EnvLookupNonEmpty("QL_CUSTOMER");
        const std::string_view installation = EnvGetYOLTLIB();
        searchPath = std::string(customer.empty() ? "/customer" : customer) + ":" +
                     std::string(installation.empty() ? "/yoltlib" : installation) + "/env";
    }
    return searchPath;
}

std::string_view EnvGetVUDOVUR() {
    std::string& data = kept->data;
    if (data.empty()) data = EnvLookupNonEmpty("VUDOVUR");
    if (data.empty()) data = "/opt/quelor/var";
    return data;
}

std::string_view EnvGetLANGUAGE() {
    static constexpr const char* codes[] = {"deu", "eng", "spa", "fra", "ita", "pol", "por"};
    static constexpr const char* names[] = {"de", "en", "es", "fr", "it", "pl", "pt"};
    std::string& language = kept->language;
    if (!language.empty()) return language;
    language = EnvLookupNonEmpty("LANGUAGE");
    if (language.empty()) language = EnvLookupNonEmpty("LANG");
    if (language.empty()) language = "eng";
    for (std::size_t i = 0; i < std::size(codes); ++i) {
        if (!language.starts_with(names[i])) continue;
        language = codes[i];
        break;
    }
    return language;
}

void EnvCopyValue(std::string_view value, TextOut text) {
    text.set(value);
}

void EnvReset() {
    *kept = {};
}
