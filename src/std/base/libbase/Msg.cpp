#include "std/base/libbase/Msg.h"

#include "base/Owned.h"
#include "std/base/libbase/Env.h"
#include "std/base/libbase/MsgFile.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <string>
#include <vector>

namespace {

constexpr std::uint32_t mostReasons = 32;
constexpr std::uint32_t savedLevels = 33;

struct Reason {
    bool isError = false;
    Text<15> section;
    std::uint32_t code = 0;
    Text<128> text;
};

struct Own {
    std::vector<Reason> reasons;
    std::uint32_t level = 0;
    std::array<std::size_t, savedLevels> depths{}; // the reasons there were when each level was opened
    std::vector<std::string> loaded;
    std::vector<MsgSection> sections;
};

constinit Lasting<Own> own;
constinit bool started = false;
constinit bool plugged = false;
constinit MsgModules modules{};

void Load(std::string_view name) {
    if (std::ranges::find(own->loaded, name) != own->loaded.end()) return;
    own->loaded.emplace_back(name);

    const std::string file = std::string(name) + ".srf";
    std::string_view list = EnvGetYOLTENV();
    for (bool more = true; more;) {
        const std::size_t end = list.find(':');
        std::string directory(list.substr(0, end));
        more = end != npos;
        if (more) list.remove_prefix(end + 1);
        if (directory.empty()) directory = ".";

        for (const std::string& path :
             {directory + "/" + std::string(EnvGetLANGUAGE()) + "/" + file, directory + "/" + file}) {
            std::FILE* catalogue = std::fopen(path.c_str(), "rbe");
            if (!catalogue) continue;
            MsgReadSections(catalogue, std::numeric_limits<std::size_t>::max(), own->sections);
            std::fclose(catalogue);
            return;
        }
    }
    std::fprintf(stderr, "Can't open message-catalogue '%s'\n", std::string(name).c_str());
    std::exit(1);
}

void LoadOwnTexts() {
    MsgIgnoreErrors(true);
    MsgUseMsgCat("LBASEmsg");
    MsgIgnoreErrors(false);
}

void Start() {
    if (started) return;
    started = true;
    std::atexit(ShowErrors);
    LoadOwnTexts();
}

std::string TextOf(std::string_view section, std::uint32_t code) {
    for (const MsgSection& candidate : own->sections) {
        if (candidate.name != section) continue;
        for (const MsgSection::Entry& entry : candidate.entries) {
            if (entry.code == code && candidate.has(entry)) return std::string(candidate.text(entry));
        }
        break; // the first catalogue that has the section decides
    }
    return "(" + std::string(section) + ", " + std::to_string(code) + "): *** ERROR: no message in file ***";
}

void Push(const Reason& reason) {
    if (own->reasons.size() < mostReasons) {
        own->reasons.push_back(reason);
        return;
    }
    Reason& top = own->reasons.back();
    top.isError = false;
    top.text.set("error stack overflow. sp=" + std::to_string(mostReasons + 1) +
                 "/max=" + std::to_string(mostReasons));
}

// The reasons there were when a level was opened, the outermost being 1.
std::size_t Depth(std::uint32_t level) {
    if (level == 0 || level > savedLevels) return 0;
    return std::min(own->depths[level - 1], own->reasons.size());
}

} // namespace

void MsgPlugModules(const MsgModules& connected) {
    modules = connected;
    plugged = started = true;
    LoadOwnTexts(); // Messages doesn't know those that were loaded before
}

void MsgError(std::string_view section, std::uint32_t code) {
    Start();
    if (plugged) return modules.error(section, code);
    Reason reason{.isError = true, .section = {}, .code = code, .text = {}};
    reason.section.set(section);
    Push(reason);
    if (own->level > 0) return;

    ShowErrors();
    const char* debug = std::getenv("DEBUG");
    if (debug && *debug) {
        std::fputs("debug mode exit\n", stderr);
        std::abort();
    }
    std::exit(1);
}

void MsgSupplyAdditionalInfo(std::string_view text) {
    Start();
    if (plugged) return modules.supplyAdditionalInfo(text);
    Reason reason;
    reason.text.set(text);
    Push(reason);
}

void MsgAddInfo(std::string_view text) {
    MsgSupplyAdditionalInfo(text);
}

void MsgAddIInfo(std::string_view text) {
    MsgSupplyAdditionalInfo("::" + std::string(UpToNul(text).substr(0, 125)));
}

void MsgIgnoreErrors(bool on) {
    Start();
    if (plugged) return modules.ignoreErrors(on);
    if (on) {
        if (own->level < savedLevels) own->depths[own->level] = own->reasons.size();
        ++own->level;
    } else if (own->level > 0) {
        --own->level;
    } else {
        std::fputs("::MyIgnoreErrors: ignore stack underflow\n", stderr);
    }
}

std::uint32_t MsgIgnoreLevel() {
    Start();
    return plugged ? modules.ignoreLevel() : own->level;
}

std::uint32_t MsgErrorCount(bool onlyThisLevel) {
    Start();
    if (plugged) return modules.errorCount(onlyThisLevel);
    return static_cast<std::uint32_t>(own->reasons.size() - (onlyThisLevel ? Depth(own->level) : 0));
}

bool MsgErrorReason(TextOut reason) {
    Start();
    if (plugged) return modules.errorReason(reason);
    if (own->reasons.empty()) return false;
    const Reason& top = own->reasons.back();
    if (top.isError) {
        reason.set("(" + top.section.str() + ", " + std::to_string(top.code) +
                   ") : " + TextOf(top.section, top.code));
    } else {
        reason.set(top.text);
    }
    own->reasons.pop_back();
    return true;
}

void MsgForgetErrorReasons() {
    Start();
    if (plugged) return modules.forgetErrorReasons();
    own->reasons.resize(Depth(own->level + 1)); // that of the level closed last
}

void MsgUseMsgCat(std::string_view name) {
    Start();
    if (plugged) return modules.useMsgCat(name);
    Load(name);
}

void MsgGetMessage(std::string_view section, std::uint32_t code, TextOut text) {
    Start();
    if (plugged) return modules.getMsg(section, code, text);
    text.set(TextOf(section, code));
}

void ShowErrors() {
    std::string reason;
    while (MsgErrorReason(reason)) std::fprintf(stderr, "%s\n", reason.c_str());
}

void FShowErrors(std::string_view path) {
    const std::string name(path);
    std::FILE* file = std::fopen(name.c_str(), "ae");
    if (!file) {
        std::fprintf(stderr, "FShowErrors: cannot open '%s' (%s)\n", name.c_str(), std::strerror(errno));
        return;
    }
    std::string reason;
    while (MsgErrorReason(reason)) std::fprintf(file, "%s\n", reason.c_str());
    std::fclose(file);
}

void MsgTest() {
    const auto dump = [] {
        std::puts("--- Start DumpErrors ---");
        Text<128> reason;
        for (int i = 0; MsgErrorReason(reason); ++i) std::printf("%d : %s\n", i, reason.str().c_str());
        std::puts("--- End DumpErrors ---\n");
    };
    const auto add = [](std::initializer_list<const char*> texts) {
        for (const char* text : texts) MsgAddInfo(text);
    };

    MsgUseMsgCat("LBASEmsg");
    MsgIgnoreErrors(true);
    MsgError("cfgFile", 8);
    MsgAddInfo("BLA");
    MsgError("dynStr", 3);
    MsgIgnoreErrors(false);
    dump();

    for (const bool forget : {true, false}) {
        MsgIgnoreErrors(true);
        add({"1.1", "1.2", "1.3"});
        MsgIgnoreErrors(true);
        add({"2.1", "2.2", "2.3"});
        MsgIgnoreErrors(false);
        if (forget) {
            MsgForgetErrorReasons();
            dump();
        }
        MsgIgnoreErrors(false);
    }
    MsgIgnoreErrors(true);
    add({"3.1", "3.2", "3.3"});
    MsgIgnoreErrors(false);
    dump();
}
