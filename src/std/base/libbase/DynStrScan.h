// Dynamic strings taken apart: escapes, words, fields at a position, and paths.
//
// A position is a byte index; the next one comes back in a variable. Results follow the rules of DynStr.h.
#pragma once

#include "std/base/libbase/DynStr.h"

// ---- Backslashes ---------------------------------------------------------------------------------

void DSEscapeShMetaChars(const DynStr& source, Owned<DynStr>& result); // not for commands: see ShellQuote
void DSUnescapeShMetaChars(const DynStr& source, Owned<DynStr>& result);
void DSEscapeSpaces(const DynStr& source, Owned<DynStr>& result); // and backslashes
void DSUnescapeSpaces(const DynStr& source, Owned<DynStr>& result);
void DSEscapeChar(const DynStr& source, char c, Owned<DynStr>& result); // and backslashes
void DSShUnescape(const DynStr& source, Owned<DynStr>& result);         // quotes and escapes as in a shell

// ---- Scanning ------------------------------------------------------------------------------------

// FALSE when nothing is left.
bool DSSkipWhite(const DynStr& string, std::size_t position, std::size_t& next); // blanks and TABs
bool DSSkipSpace(const DynStr& string, std::size_t position, std::size_t& next); // blanks

// An item ends at white space outside quotes, a token at a blank without a backslash.
bool DSSkipItem(const DynStr& string, std::size_t position, std::size_t& next);
bool DSGetItem(const DynStr& string, bool unescape, std::size_t position, std::size_t& next,
               Owned<DynStr>& item);
bool DSSkipToken(const DynStr& string, std::size_t position, std::size_t& next);
bool DSGetToken(const DynStr& string, std::size_t position, std::size_t& next, Owned<DynStr>& token);
bool DSGetLine(const DynStr& string, std::size_t position, std::size_t& next, Owned<DynStr>& line);

// These take the part off the source. FALSE when it is empty.
bool DSStrFromStr(Owned<DynStr>& source, Owned<DynStr>& line);
bool DSFieldFromStr(Owned<DynStr>& source, Owned<DynStr>& field);
bool DSFieldFromStr1(Owned<DynStr>& source, Owned<DynStr>& field); // a backslash protects a blank

// ---- Placing in fields ---------------------------------------------------------------------------

inline constexpr std::size_t dsAtEnd = npos, dsCleared = npos - 1; // behind the text; as the whole text

// Overwrites what stands at the position. Width: 0 none, positive to the right, negative to the left,
// 1000 + n in the middle of n characters.
void DSFmtStrStr(Owned<DynStr>& string, std::size_t position, std::size_t& next, std::string_view text,
                 std::int32_t width, bool reversed = false);
void DSFmtStr(Owned<DynStr>& string, std::size_t position, std::size_t& next, const DynStr& source,
              std::int32_t width, bool reversed = false);

// ---- Paths and suffixes --------------------------------------------------------------------------

void DSExcludePath(const DynStr& path, Owned<DynStr>& directory, Owned<DynStr>& name);
void DSGetPathHead(const DynStr& path, Owned<DynStr>& head); // "a/" of "a/b", "/" of "/a"
void DSCutPathHead(Owned<DynStr>& path, Owned<DynStr>& head);
bool DSThisPathHead(const DynStr& path, const DynStr& head);
int DSPathHeadCmp(const DynStr& a, const DynStr& b);        // 0: b names leading directories of a
void DSSuffixOf(const DynStr& path, Owned<DynStr>& suffix); // ".gz" of "a.tar.gz", none of ".profile"
bool DSHasSuffix(const DynStr& path);
void DSStripSuffix(const DynStr& path, const DynStr& suffix, Owned<DynStr>& result); // in any case
void DSStripAnySuffix(const DynStr& path, Owned<DynStr>& result);
void DSRequireSuffix(const DynStr& path, const DynStr& suffix, Owned<DynStr>& result);
