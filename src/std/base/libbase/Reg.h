// Regular expressions of the system library, and what dynamic strings do with them.
//
// Positions are counted from where the search began. What didn't work is left in RegError and RegErrno; only
// RegComp, and the operations that take a pattern's text and say so, raise it too (section "BRegEx").
#pragma once

#include "base/Owned.h"
#include "base/Text.h"
#include "std/base/libbase/DynStr.h"

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <vector>

struct RegPattern;
void Free(RegPattern* pattern) noexcept;

enum RegErrorCode : std::uint8_t { regNone = 0, regNoMemory = 2, regFailed = 3 };
std::uint8_t RegError();
int RegErrno(); // the library's own code

enum RegSyntax : int { regBasic = 0, regExtended = 1, regIgnoreCase = 2, regNewline = 4, regNoMatches = 8 };
enum RegSearch : int { regWholeLine = 0, regNotBegin = 1, regNotEnd = 2 };

struct RegRange { // npos for a part of the pattern that had no part in the match
    std::size_t start = npos;
    std::size_t end = npos;
};
using RegMatches = std::vector<RegRange>; // the whole match first

Owned<RegPattern> RegComp(std::string_view pattern, int syntax);
void RegFree(Owned<RegPattern>& pattern);
std::size_t RegNSubs(const RegPattern& pattern); // parts in parentheses, and one

bool RegExec(const RegPattern& pattern, std::string_view text, std::size_t offset, std::size_t count,
             RegMatches& matches, int search = regWholeLine);
bool RegExecPat(std::string_view pattern, std::string_view text, std::size_t count, RegMatches& matches);
bool RegMatch(const RegPattern& pattern, std::string_view text); // no match counts as an error
bool RegMatchPat(std::string_view pattern, std::string_view text);
void RegLimits(const RegMatches& matches, std::size_t index, std::size_t& start, std::size_t& end);
void RegMatchFree(RegMatches& matches);

// ---- Dynamic strings -----------------------------------------------------------------------------

Owned<RegPattern> DSRegComp(const DynStr& pattern, int syntax);
bool DSRegExec(const DynStr& string, const RegPattern& pattern, std::size_t offset, std::size_t count,
               RegMatches& matches, int search = regWholeLine);
bool DSRegExecPat(const DynStr& string, std::string_view pattern, std::size_t count, RegMatches& matches);
bool DSMatch(const DynStr& string, const RegPattern& pattern);
bool DSMatchPat(const DynStr& string, std::string_view pattern);
bool DSFnMatch(const DynStr& string, const DynStr& pattern, int flags); // file names, with fnmatch's flags
bool DSFnMatchPat(const DynStr& string, std::string_view pattern, int flags);

// The operations that take a pattern's text raise when it is malformed. An empty match ends the search.
std::size_t DSSubst(const DynStr& source, const RegPattern& pattern, const DynStr& replacement, bool strict,
                    Owned<DynStr>& result); // how many were replaced
std::size_t DSSubstPat(const DynStr& source, std::string_view pattern, const DynStr& replacement, bool strict,
                       Owned<DynStr>& result);
int DSDistrib(const DynStr& string, const RegPattern& pattern,
              DynStrArray& parts); // up to a part that is missing
int DSDistribPat(const DynStr& string, std::string_view pattern, DynStrArray& parts); // -1: malformed
int DSSplit(const DynStr& string, const RegPattern& separator, DynStrArray& pieces);
int DSSplitPat(const DynStr& string, std::string_view separator, DynStrArray& pieces);

// Words as a shell takes them: separators count outside quotes only. The default is white space.
int DSShWords(const DynStr& string, std::string_view separator, DynStrArray& words, bool unescape);
