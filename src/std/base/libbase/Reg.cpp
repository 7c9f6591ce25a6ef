#include "std/base/libbase/Reg.h"

#include "std/base/libbase/Msg.h"

#include <regex.h>
#include <string>

struct RegPattern {
    regex_t compiled = {};
};

static_assert(regExtended == REG_EXTENDED && regIgnoreCase == REG_ICASE && regNewline == REG_NEWLINE &&
              regNoMatches == REG_NOSUB && regNotBegin == REG_NOTBOL && regNotEnd == REG_NOTEOL);

namespace {

constinit std::uint8_t lastError = regNone;
constinit int lastCode = 0;

bool Fail(int code) {
    lastError = regFailed;
    lastCode = code;
    return false;
}

Owned<RegPattern> Compile(std::string_view text, int syntax) {
    lastError = regNone;
    Owned<RegPattern> pattern = MakeOwned<RegPattern>();
    const int code = regcomp(&pattern->compiled, std::string(UpToNul(text)).c_str(), syntax & 15);
    if (code == 0) return pattern;
    Fail(code);
    FreeRecord(pattern.release()); // holds nothing
    return nullptr;
}

} // namespace

void Free(RegPattern* pattern) noexcept {
    regfree(&pattern->compiled);
    FreeRecord(pattern);
}

std::uint8_t RegError() {
    return lastError;
}

int RegErrno() {
    return lastCode;
}

Owned<RegPattern> RegComp(std::string_view pattern, int syntax) {
    Owned<RegPattern> result = Compile(pattern, syntax);
    if (!result) MsgError("BRegEx", regFailed);
    return result;
}

void RegFree(Owned<RegPattern>& pattern) {
    pattern = nullptr;
}

std::size_t RegNSubs(const RegPattern& pattern) {
    return pattern.compiled.re_nsub + 1;
}

bool RegExec(const RegPattern& pattern, std::string_view text, std::size_t offset, std::size_t count,
             RegMatches& matches, int search) {
    lastError = regNone;
    text = UpToNul(text);
    text.remove_prefix(std::min(offset, text.size()));
    std::vector<regmatch_t> found(std::max<std::size_t>(count, 1));
    found[0] = {.rm_so = 0, .rm_eo = static_cast<regoff_t>(text.size())};
    const int code = regexec(&pattern.compiled, text.data() ? text.data() : "", count, found.data(),
                             (search & (regNotBegin | regNotEnd)) | REG_STARTEND);
    if (code == REG_NOMATCH) return false;
    if (code != 0) return Fail(code);
    matches.clear();
    for (std::size_t i = 0; i < count; ++i) {
        const bool there = found[i].rm_so >= 0;
        matches.push_back(there ? RegRange{static_cast<std::size_t>(found[i].rm_so),
                                           static_cast<std::size_t>(found[i].rm_eo)}
                                : RegRange{});
    }
    return true;
}

bool RegExecPat(std::string_view pattern, std::string_view text, std::size_t count, RegMatches& matches) {
    const Owned<RegPattern> compiled = Compile(pattern, regExtended);
    return compiled && RegExec(*compiled, text, 0, count, matches);
}

bool RegMatch(const RegPattern& pattern, std::string_view text) {
    RegMatches none;
    return RegExec(pattern, text, 0, 0, none) || (lastError == regNone && Fail(REG_NOMATCH));
}

bool RegMatchPat(std::string_view pattern, std::string_view text) {
    const Owned<RegPattern> compiled = Compile(pattern, regExtended | regNoMatches);
    return compiled && RegMatch(*compiled, text);
}

void RegLimits(const RegMatches& matches, std::size_t index, std::size_t& start, std::size_t& end) {
    const RegRange range = index < matches.size() ? matches[index] : RegRange{};
    start = range.start;
    end = range.end;
}

void RegMatchFree(RegMatches& matches) {
    matches.clear();
}
