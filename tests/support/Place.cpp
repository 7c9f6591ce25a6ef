#include "support/Place.h"

#include "base/messages/DebugFile.h"
#include "support/SmallDisk.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <string>
#include <unistd.h>
#include <vector>

namespace fs = std::filesystem;

namespace {

std::string root;
std::string debugLog; // its name, taken before a test stores arguments of its own

// Switches and settings of the developer's own shell would change what is tested.
void ForgetEnvironment() {
    std::vector<std::string> names;
    for (char** entry = environ; *entry; ++entry) {
        const std::string name(*entry, std::strcspn(*entry, "="));
        if (name.starts_with("QL_") || name.starts_with("QUELOR_")) names.push_back(name);
    }
    for (const char* name :
         {"DEBUG", "TEST", "MALLOC_CHECK_", "LANG", "LC_ALL", "ICONS", "MOVRL", "LOGDMA"}) {
        names.push_back(name);
    }
    for (const std::string& name : names) unsetenv(name.c_str());
}

} // namespace

void MakePlace() {
    std::string pattern = fs::temp_directory_path() / "yolt-test-XXXXXX";
    if (!mkdtemp(pattern.data())) {
        std::perror("No directory for the tests");
        std::exit(1);
    }
    root = pattern;
    debugLog = DebugFileName();
    ForgetEnvironment();

    const auto directory = [](const char* variable, const char* name) {
        const std::string path = root + "/" + name;
        fs::create_directory(path);
        setenv(variable, path.c_str(), 1);
        return path;
    };
    directory("VUDOVUR", "var");
    directory("QL_PROJECTS", "projects");
    directory("TMP", "tmp");
    directory("HOME", "home");
    const std::string customer = directory("QL_CUSTOMER", "customer");
    const std::string installation = directory("YOLTLIB", "yoltlib");
    fs::create_directory_symlink(CATALOGUES, installation + "/env");
    fs::create_directory_symlink(CATALOGUES "/../postscript", installation + "/postscript");
    setenv("YOLTENV", (customer + ":" + installation + "/env").c_str(), 1);
    setenv("HOST", "testhost", 1);
    setenv("LANGUAGE", "eng", 1);

    directory("PWD", "here");
    fs::current_path(root + "/here");
}

void RemovePlace() {
    for (const std::string& disk : mountedDisks) umount2(disk.c_str(), MNT_DETACH);
    std::error_code ignored; // a child may still be writing there
    if (!root.empty()) fs::remove_all(root, ignored);
    root.clear();
    for (const char* ending : {"", ".B"}) fs::remove(debugLog + ending, ignored); // lie in /tmp
}
