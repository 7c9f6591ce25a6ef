#include "std/base/libbase/DynStrRecord.h"
#include "std/base/libbase/DynStrScan.h"
#include "std/base/libbase/Reg.h"

#include <fnmatch.h>
#include <string>

namespace {

void Add(DynStrArray& array, const DynStr& string, std::size_t start, std::size_t end) {
    Owned<DynStr> part;
    DSCopy(string, start, end - start, part);
    array.push_back(std::move(part));
}

int Count(const DynStrArray& array) {
    return static_cast<int>(array.size());
}

// The next match at or behind the offset, in the whole text's positions. Empty ones would never end.
bool Next(std::string_view text, const RegPattern& pattern, std::size_t offset, RegRange& match) {
    RegMatches matches;
    if (!RegExec(pattern, text, offset, 1, matches, offset == 0 ? regWholeLine : regNotBegin)) return false;
    match = {matches[0].start + offset, matches[0].end + offset};
    return match.end > match.start;
}

} // namespace

Owned<RegPattern> DSRegComp(const DynStr& pattern, int syntax) {
    return RegComp(DSView(&pattern), syntax);
}

bool DSRegExec(const DynStr& string, const RegPattern& pattern, std::size_t offset, std::size_t count,
               RegMatches& matches, int search) {
    return RegExec(pattern, DSView(&string), offset, count, matches, search);
}

bool DSRegExecPat(const DynStr& string, std::string_view pattern, std::size_t count, RegMatches& matches) {
    return RegExecPat(pattern, DSView(&string), count, matches);
}

bool DSMatch(const DynStr& string, const RegPattern& pattern) {
    return RegMatch(pattern, DSView(&string));
}

bool DSMatchPat(const DynStr& string, std::string_view pattern) {
    return RegMatchPat(pattern, DSView(&string));
}

bool DSFnMatch(const DynStr& string, const DynStr& pattern, int flags) {
    return DSFnMatchPat(string, DSView(&pattern), flags);
}

bool DSFnMatchPat(const DynStr& string, std::string_view pattern, int flags) {
    return fnmatch(std::string(pattern).c_str(), std::string(DSView(&string)).c_str(), flags) == 0;
}

std::size_t DSSubst(const DynStr& source, const RegPattern& pattern, const DynStr& replacement, bool strict,
                    Owned<DynStr>& result) {
    const std::string text(DSView(&source)), inserted(DSView(&replacement));
    std::string changed;
    std::size_t count = 0, offset = 0;
    for (RegRange match; Next(text, pattern, offset, match); offset = match.end) {
        changed.append(text, offset, match.start - offset).append(inserted);
        ++count;
    }
    DynStr_Require(!strict || RegError() == regNone);
    changed.append(text, offset);
    if (!result) result = DSCreateHStr(DSHeap(source), "");
    DSAssignStr(changed, result);
    return count;
}

std::size_t DSSubstPat(const DynStr& source, std::string_view pattern, const DynStr& replacement, bool strict,
                       Owned<DynStr>& result) {
    const Owned<RegPattern> compiled = RegComp(pattern, regExtended);
    return compiled ? DSSubst(source, *compiled, replacement, strict, result) : 0;
}

int DSDistrib(const DynStr& string, const RegPattern& pattern, DynStrArray& parts) {
    parts.clear();
    RegMatches matches;
    if (!RegExec(pattern, DSView(&string), 0, RegNSubs(pattern), matches)) {
        DynStr_Require(RegError() == regNone);
        return 0;
    }
    for (const RegRange& match : matches) {
        if (match.start == npos) break;
        Add(parts, string, match.start, match.end);
    }
    return Count(parts);
}

int DSDistribPat(const DynStr& string, std::string_view pattern, DynStrArray& parts) {
    const Owned<RegPattern> compiled = RegComp(pattern, regExtended);
    return compiled ? DSDistrib(string, *compiled, parts) : -1;
}

int DSSplit(const DynStr& string, const RegPattern& separator, DynStrArray& pieces) {
    pieces.clear();
    std::size_t offset = 0;
    for (RegRange match; Next(DSView(&string), separator, offset, match); offset = match.end) {
        Add(pieces, string, offset, match.start);
    }
    Add(pieces, string, offset, DSLength(&string));
    return Count(pieces);
}

int DSSplitPat(const DynStr& string, std::string_view separator, DynStrArray& pieces) {
    const Owned<RegPattern> compiled = RegComp(separator, regExtended);
    return compiled ? DSSplit(string, *compiled, pieces) : 0;
}

int DSShWords(const DynStr& string, std::string_view separator, DynStrArray& words, bool unescape) {
    words.clear();
    const Owned<RegPattern> pattern =
        RegComp("^" + std::string(separator.empty() ? "[ \t]+" : separator), regExtended);
    if (!pattern) return -1;
    const std::string text(DSView(&string));
    std::size_t word = 0, at = 0;
    char quote = '\0';
    while (at < text.size()) {
        const char c = text[at];
        RegMatches match;
        if (c == '\\' && quote != '\'') {
            at = DynStr_Behind(text, at);
        } else if (quote != '\0' || c == '"' || c == '\'') {
            quote = quote == '\0' ? c : c == quote ? '\0' : quote;
            ++at;
        } else if (RegExec(*pattern, text, at, 1, match) && match[0].end > 0) {
            Add(words, string, word, at);
            word = at += match[0].end;
        } else {
            ++at;
        }
    }
    if (word < text.size()) Add(words, string, word, text.size());
    for (Owned<DynStr>& each : words) {
        if (unescape) DSShUnescape(*each, each);
    }
    return Count(words);
}
