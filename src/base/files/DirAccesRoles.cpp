// The directory roles, their defaults, and the environment that carries them to child processes.
#include "base/files/DirAcces.h"

#include "base/process/Processe.h"
#include "base/process/UArgs.h"

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <sys/utsname.h>
#include <unistd.h>

namespace {

constinit Lasting<std::string> nodeName;

std::string FirstWritable(std::initializer_list<const char*> directories, std::string otherwise) {
    for (const char* directory : directories)
        if (DirAcces_Access(directory, AccessMode::Write)) return directory;
    return otherwise;
}

std::string FirstSearchable(std::string directory, const char* otherwise) {
    return DirAcces_Access(directory, AccessMode::Execute) ? directory : otherwise;
}

std::string InProjects(std::string_view name) {
    return DirAcces_IncludeSpecialPath(SpecialPath::Projects, name);
}

std::string InInstallation(std::string_view name) {
    return DirAcces_IncludeSpecialPath(SpecialPath::Installation, name);
}

constexpr struct {
    std::string_view name;
    std::string (*make)();
} defaults[] = {
    {"YOLTLIB", DirAcces_DetermineDistLocation},
    {"QL_CUSTOMER",
     [] {
         return FirstWritable({"/etc/opt/quelor", "/opt/quelor/customer"}, "/customer");
     }},
    {"QL_NODE", [] { return DirAcces_EnvVar("QL_CUSTOMER"); }},
    {"QL_PROJECTS", [] { return FirstSearchable("/projects", "/opt/quelor/projects"); }},
    {"YOLTENV", [] { return DirAcces_EnvVar("QL_CUSTOMER") + ":" + DirAcces_EnvVar("YOLTLIB") + "/env"; }},
    {"VUDOVUR",
     [] {
         return FirstWritable({"/opt/quelor/var", "/var/opt/quelor"}, InInstallation("dat"));
     }},
    {"QUELOR_INSTANCE_HOME", [] { return std::string("/etc/opt/quelor"); }},
    {"QUELOR_INSTANCE", [] { return std::string("default"); }},
    {"MOVRL", [] { return InInstallation("postscript"); }},
    {"HOST", DirAcces_GetNodeName},
    {"ICONS", [] { return InProjects("icons") + ":" + InInstallation("icons"); }},
    {"TMP", [] { return FirstSearchable(InProjects("tmp"), "/tmp"); }},
};

std::string ValueOrDefault(const std::string& name) {
    if (const char* value = std::getenv(name.c_str())) return value;
    for (const auto& known : defaults) {
        if (known.name != name) continue;
        std::string value = known.make();
        DirAcces_PutEnvVar(name, value);
        return value;
    }
    return {};
}

// Without its data directory a program can't say that it runs. One that is ending keeps its own status.
void RequireWritable(const std::string& directory) {
    if (DirAcces_Access(directory, AccessMode::Write) || Processe_ExitUnderWay()) return;
    std::fprintf(stderr, "*** Fatal: Can't write to directory $VUDOVUR==%s\n", directory.c_str());
    Processe_SetExitStatus(ExitStatus::Error);
    Processe_Exit();
}

void WarnOfInstanceFile() {
    const std::string file = DirAcces_GetInstanceFilename();
    if (DirAcces_Access(file, AccessMode::Exists))
        std::fprintf(stderr, "Warning: instance file available but ignored: %s\n", file.c_str());
}

std::string ProgramPath() {
    std::string path, directory, name;
    UArgs_GetParam(0, path);
    // Started by its bare name, the program may be elsewhere than a folder of that name.
    std::error_code ignored;
    if (DirAcces_Access(path, AccessMode::Execute) && !std::filesystem::is_directory(path, ignored))
        return path;
    DirAcces_ExcludePath(path, directory, name);
    if (name.empty() || !DirAcces_Lookup("PATH", ".", name, AccessMode::Execute, path)) {
        std::fputs("Cant't find program along $PATH. Aborting", stderr);
        Processe_SetExitStatus(ExitStatus::Error);
        Processe_Exit();
    }
    return path;
}

std::string ParentOf(const std::string& path) {
    std::string parent, name;
    DirAcces_ExcludePath(path, parent, name);
    return parent;
}

} // namespace

std::string DirAcces_EnvVar(std::string_view name) {
    std::string value = ValueOrDefault(std::string(name));
    if (name == "VUDOVUR") RequireWritable(value);
    DirAcces_dirError = dirNone;
    return value;
}

void DirAcces_PutEnvVar(std::string_view name, std::string_view value) {
    DirAcces_dirError = dirNone;
    if (setenv(std::string(name).c_str(), std::string(value).c_str(), 1) != 0) DirAcces_DirError(dirFailed);
}

bool DirAcces_GetNthEnvVar(std::size_t index, TextOut name, TextOut value) {
    char** entry = environ;
    for (; *entry && index > 0; --index) ++entry;
    if (!*entry) return false;
    const std::string_view text = *entry;
    const std::size_t equals = text.find('=');
    name.set(equals == npos ? "" : text.substr(0, equals));
    value.set(equals == npos ? "" : text.substr(equals + 1));
    return true;
}

std::string DirAcces_GetSpecialPath(SpecialPath role) {
    static constexpr const char* variables[] = {"QL_PROJECTS", "QL_CUSTOMER", "QL_NODE", "YOLTENV",
                                                "YOLTLIB",     "VUDOVUR",     "TMP"};
    const auto index = static_cast<std::size_t>(role);
    return index < std::size(variables) ? DirAcces_EnvVar(variables[index]) : "/";
}

std::string DirAcces_IncludeSpecialPath(SpecialPath role, std::string_view name) {
    const std::string directories = DirAcces_GetSpecialPath(role);
    std::string_view list = directories, first = "/";
    DirAcces_GetPath(list, first);
    return DirAcces_IncludePath(first, name);
}

bool DirAcces_AccessSpecial(SpecialPath role, std::string_view name, AccessMode mode, std::string& path) {
    return DirAcces_Lookup("", DirAcces_GetSpecialPath(role), name, mode, path);
}

bool DirAcces_GetPath(std::string_view& list, std::string_view& element) {
    if (list.empty()) return false;
    const std::size_t end = std::min(list.find(':', 1), list.size()); // never an empty element
    element = list.substr(0, end);
    list.remove_prefix(std::min(end + 1, list.size()));
    return true;
}

bool DirAcces_ContainsPath(std::string_view variable, std::string_view directory) {
    const std::string value = DirAcces_EnvVar(variable);
    for (std::string_view list = value, element; DirAcces_GetPath(list, element);)
        if (element == directory) return true;
    return false;
}

bool DirAcces_Lookup(std::string_view variable, std::string_view defaultList, std::string_view name,
                     AccessMode mode, std::string& path) {
    const std::string value = variable.empty() ? "" : DirAcces_EnvVar(variable);
    DirAcces_dirError = dirNone;
    std::string_view list = value.empty() ? defaultList : std::string_view(value);
    for (std::string_view directory; DirAcces_GetPath(list, directory);) {
        std::string candidate = DirAcces_IncludePath(directory, name);
        if (!DirAcces_Access(candidate, mode)) continue;
        path = std::move(candidate);
        return true;
    }
    return false;
}

std::string DirAcces_DetermineDistLocation() {
    WarnOfInstanceFile();

    std::string directory, program;
    DirAcces_ExcludePath(ProgramPath(), directory, program);
    if (program == "Drelsin") directory = ParentOf(directory); // lies one level deeper
    if (directory.empty() || directory == ".") {
        directory = DirAcces_CanonicalCurrentDir();
    } else {
        DirAcces_RealPath(directory, directory);
    }
    if (!DirAcces_ContainsPath("PATH", directory)) {
        const std::string path = DirAcces_EnvVar("PATH");
        DirAcces_PutEnvVar("PATH", path.empty() ? directory : path + ":" + directory);
    }

    std::string location = ParentOf(directory);
    if (const std::size_t tree = location.find("/yoltbuild/"); tree != npos) {
        const std::string built = location.substr(0, tree) + "/yoltlib";
        if (DirAcces_Access(built, AccessMode::Exists)) location = built;
    }
    DirAcces_PutEnvVar("QUELOR_DISTRIBUTION", location);
    return location;
}

std::string DirAcces_GetInstanceFilename() {
    const std::string home = DirAcces_EnvVar("QUELOR_INSTANCE_HOME");
    const std::string instance = DirAcces_EnvVar("QUELOR_INSTANCE");
    return DirAcces_IncludePath(home.empty() ? "/etc/opt/quelor" : home,
                                "instance." + (instance.empty() ? "default" : instance));
}

void DirAcces_CheckForInstanceDefaults(std::string_view) {} // instance files are no longer read

std::string DirAcces_GetNodeName() {
    if (nodeName->empty()) {
        utsname names;
        if (uname(&names) == 0) {
            const std::string_view node = names.nodename;
            *nodeName = node.substr(0, node.find('.'));
        } else {
            *nodeName = "NONAME";
            DirAcces_DirError(dirNotPermitted);
        }
    }
    return *nodeName;
}

std::string DirAcces_GetMachineName() {
    return DirAcces_EnvVar("HOST");
}
