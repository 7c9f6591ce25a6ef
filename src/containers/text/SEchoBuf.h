// Reports of syntax errors: the source that was read last, a mark under the place, and the error's text.
//
// The lexer echoes here what it reads. Errors are always counted; three for each input are also shown, on
// standard error or by the caller's handler, when messages are on. Their texts come from the catalogue
// that YOLTERR names, else "yolterr.srf".
#pragma once

#include "base/Text.h"

#include <cstdint>
#include <string_view>

extern std::uint32_t SEchoBuf_errorCount; // since the input began

// At the current symbol. In the extended form the text replaces "@" in the message, and the line (0: none)
// ends it.
void SEchoBuf_Error(std::string_view section, std::uint32_t code);
void SEchoBuf_ExtendedError(std::string_view section, std::uint32_t code, std::string_view text,
                            std::uint32_t line);

bool SEchoBuf_MessageOnError(bool on); // as it was until now
using SEchoBufHandler = void (*)(std::string_view report);
void SEchoBuf_DefineErrorHandler(SEchoBufHandler handler);
void SEchoBuf_NopEH(std::string_view report); // the handler that stands for standard error
void SEchoBuf_EditorSupport(bool on, std::string_view sourceName); // the first error into "syntax.err"
void SEchoBuf_DebugOption(bool on); // the first error that is shown ends the program with status 2

// What the lexer tells.
void SEchoBuf_ClearBuffer(); // a new input: no source, no errors, line 1
void SEchoBuf_PutChar(char c);
void SEchoBuf_PutString(std::string_view text);
void SEchoBuf_Mark(); // a symbol begins here
void SEchoBuf_PushLineNr(std::string_view name);
void SEchoBuf_PopLineNr();

std::uint32_t SEchoBuf_CurrentLineNr();
void SEchoBuf_CurrentSource(TextOut name);
void SEchoBuf_EchoAll(); // the source and the mark, unless there is a handler
