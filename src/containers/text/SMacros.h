// The characters that the lexer reads: from the input, the files it includes and the macros it calls,
// without comments, and with each run of blanks as one.
//
// There is one input at a time. Character 26 is its end.
#pragma once

#include "base/Text.h"
#include "base/files/FileIO.h"
#include "containers/tables/SIdPool.h"

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

inline constexpr char SMacros_end = 26;
extern char SMacros_currChar;
extern bool SMacros_ended;
inline bool SMacros_AtEnd() { // and not only at such a character in a text
    return SMacros_currChar == SMacros_end && SMacros_ended;
}

// The file stays the caller's. Macros outlive the input; open includes and calls end with it.
void SMacros_SetInput(FileIO file);
extern bool SMacros_unreadable; // reading failed somewhere, which looks like the file's end
extern bool SMacros_unclosed;   // a comment or a macro has swallowed the rest of a file

void SMacros_GetChar();
void SMacros_RawGetChar(); // the next character as it stands, as within quotes
void SMacros_SkipWhite();

// A text whose opening quote is the current character; at its end the closing one is. Characters that don't
// fit are an error, and are read as ordinary ones.
void SMacros_GetString(TextOut text, char quote);

// Behind the words MACRO and INCLUDE, and behind the name of a macro. The next character is then the first
// one of the file or the macro; a failure is reported and leaves the input as it was.
void SMacros_Include(std::string_view name); // "$NAME" in it stands for the environment's value
struct SMacrosMissing {
    std::string name; // as it stands there
    double position;  // -1: not in the input itself
};
const std::optional<SMacrosMissing>& SMacros_Missing(); // the first INCLUDE that failed
void SMacros_MacroDeclare(SIdPoolId name);
bool SMacros_MacroExpand(SIdPoolId name);
bool SMacros_IsMacro(SIdPoolId name);
bool SMacros_DeleteMacro(SIdPoolId name); // FALSE while it is being called
bool SMacros_EOM();                       // no call is being read

// Which characters the reports of errors show: 0 none, 1 the main file's, 2 also those of included files,
// 3 the main file's with macros, 4 all. 5 more keeps messages about includes off standard error.
std::uint32_t SMacros_EchoMode(std::uint32_t mode); // the one until now
void SMacros_SetTexUmlauts(bool on);                // \"a is a letter
void SMacros_DefineInclPath(std::string_view variable);
double SMacros_GetPos();    // in the file, of the current character
bool SMacros_IsInInclude(); // that file isn't the input

// Most characters need no look at any of this: they come straight from the file's buffer.
struct SMacrosWindow {
    const char* next = nullptr;
    const char* end = nullptr;
};
extern SMacrosWindow SMacros_window;
extern const std::array<bool, 256> SMacros_special; // blanks, and what may begin a comment
void SMacros_GetSpecialChar();

inline void SMacros_GetChar() {
    if (SMacros_window.next != SMacros_window.end &&
        !SMacros_special[static_cast<unsigned char>(*SMacros_window.next)]) {
        SMacros_currChar = *SMacros_window.next++;
    } else {
        SMacros_GetSpecialChar();
    }
}
