// Options of the command line: single letters, each with values for the program's own variables.
//
//     SOption2_DefineOption('l', logFile, "-l <file> : log file name");
//     if (!SOption2_GetOptions()) ...      // has told the user what was wrong
//
// Reading stops at the first argument that is no option, and behind "--". Each option can be given once.
#pragma once

#include "base/Text.h"

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <variant>

// Where the value goes. A flag has no value: it turns its variable round.
using SOption2Target = std::variant<bool*, std::uint32_t*, std::int32_t*, double*, std::string*>;

extern bool SOption2_error; // the last declaration that took its text from a catalogue failed

// A second declaration of a letter adds a further value to that option, and answers FALSE. The letters "-",
// "0" and "?" can't be declared.
bool SOption2_DefineOption(char letter, SOption2Target target, std::string_view help);

// The help comes from the catalogues; DefOpt takes the letter from it, too ("-l <file> : ...").
void SOption2_DefOpt(std::string_view section, std::uint32_t number, SOption2Target target);
void SOption2_DefineOpt(char letter, std::string_view section, std::uint32_t number, SOption2Target target);

void SOption2_DefineUsage(std::string_view text); // stands behind the title of the usage text
void SOption2_DefUsage(std::string_view section, std::uint32_t number);
void SOption2_Usage(std::string_view complaint); // on standard error; one that begins with "?" isn't shown

bool SOption2_GetOptions();
std::size_t SOption2_ArgsLeft();
bool SOption2_GetArg(TextOut argument);
