// Dynamic strings on standard streams: lines, logical lines of settings files, and the output of commands.
//
// Failures are raised in section "DynStrIO". At the end of a stream, feof tells so.
#pragma once

#include "std/base/libbase/DynStr.h"

#include <cstdint>
#include <cstdio>

extern std::uint32_t
    dysError; // 1: reading failed; 3: a quote or a line that goes on has no end. Callers clear it.
extern std::int32_t dysErrno;

// A limit above 1 is the most room that the line may take, its NUL included; the rest is read next.
void DSXReadString(std::FILE* stream, Owned<DynStr>& string, std::size_t limit, bool nulSafe,
                   bool keepNewline);
void DSReadString(std::FILE* stream, Owned<DynStr>& string, std::size_t limit = 0);
void DSWriteString(std::FILE* stream, const DynStr* string, bool newline);

// One line of settings: comments left out, lines that end in a backslash joined. Where it began comes back
// in startLine (-1 when the stream had ended); lineNo counts on.
void DSXReadLine(std::FILE* stream, Owned<DynStr>& line, char commentChar, Owned<DynStr>* comments,
                 Owned<DynStr>* trailingComment, std::int32_t& startLine, std::int32_t& lineNo);
void DSReadLine(std::FILE* stream, Owned<DynStr>& line, std::int32_t& startLine, std::int32_t& lineNo);
void DSWriteLine(std::FILE* stream, const DynStr& string, std::size_t width); // in pieces of so many bytes

void DSRead(std::FILE* stream, Owned<DynStr>& string, std::size_t count); // DSUsed is what came; no NUL

// The first bytes of a command's output, which is read to its end. The status of pclose, or -1.
int DSRunCmd(std::string_view command, Owned<DynStr>& output, std::size_t limit = npos);

void DSDumpStats(std::FILE* stream, const DynStrStats& stats);
