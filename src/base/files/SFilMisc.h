// Names of files: their suffixes, arguments on a line, and temporary names.
//
// A suffix is the last component's text from its last "." on, with the dot.
#pragma once

#include "base/Text.h"

#include <string>
#include <string_view>

std::string_view SFilMisc_SuffixOf(std::string_view name [[clang::lifetimebound]]);
bool SFilMisc_HasSuffix(std::string_view name);
bool SFilMisc_HasRightSuffix(std::string_view name, std::string_view suffix); // exactly this one

// Upper and lower case are the same in these. Required extensions are written as they are passed.
void SFilMisc_StripExtension(TextOut name, std::string_view extension);
void SFilMisc_StripSuffix(TextOut name, std::string_view suffix);
void SFilMisc_StripAnySuffix(TextOut name);
void SFilMisc_RequireExtension(TextOut name, std::string_view extension);
void SFilMisc_RequireSuffix(TextOut name, std::string_view suffix);

// For names that are stored; arguments of commands go through ShellQuote.
void SFilMisc_EscapeShMetaChars(TextOut text); // empty without room, or for a line feed; see ShellQuote
void SFilMisc_UnescapeShMetaChars(TextOut text);
void SFilMisc_ReplaceShMetaChars(TextOut text, std::string_view replacement);

// Takes the next argument off the line: a word, or what stands in double quotes.
std::string_view SFilMisc_GetArg(std::string_view& line);

void SFilMisc_ChMod(std::string_view path, std::string_view octal); // "664"
bool SFilMisc_Newer(std::string_view a, std::string_view b);        // also when there is no b

// Why a file can't be used so, in the system's words: a line for the error that is raised next. Nothing when
// it can.
void SFilMisc_ExplainReading(std::string_view path);
void SFilMisc_ExplainWriting(std::string_view path); // of a file that is still to be made, too

// Temporary names, unique for each call, process and machine: "T001234-00001-host.tif".
void SFilMisc_CreateTmpNameWD(std::string& name, std::string_view extension);         // without a directory
void SFilMisc_CreateTmpName(std::string& path, std::string_view extension);           // in TMP
void SFilMisc_CreateUnresolvedTmpName(std::string& path, std::string_view extension); // in "${TMP}"
bool SFilMisc_IsUnresolvedTmpDir(std::string_view path);
void SFilMisc_CreateUniqueVarName(std::string& path, std::string_view extension); // in tmp of VUDOVUR
bool SFilMisc_IsTmpName(std::string_view path);
bool SFilMisc_IsOldTmpName(std::string_view path); // "T" and the process id are enough

std::string SFilMisc_IncludeYoltlibPath(std::string_view name);
void SFilMisc_CreateDemonRunFile(); // nothing: Processe writes the run files of all programs
