// Files of lines with fields between colons. "#" begins a comment, and a backslash at a line's end continues
// it on the next one. In a field "\:" and "\#" stand for the characters themselves.
#pragma once

#include "base/Owned.h"
#include "base/Text.h"

#include <string_view>

struct SConfigF;
void Free(SConfigF* file) noexcept; // as SConfigF_Close does

// Null when it can't be opened; nothing is raised. The variable names a list of directories: reading tries
// the name alone first and then all of them, writing uses the first one.
Owned<SConfigF> SConfigF_Open(std::string_view variable, std::string_view name);
Owned<SConfigF> SConfigF_Create(std::string_view variable, std::string_view name);
void SConfigF_Close(Owned<SConfigF>& file); // what was written takes the old file's place now

void SConfigF_Rewind(SConfigF& file);
bool SConfigF_FirstField(SConfigF& file, TextOut field); // of the next line that isn't empty
bool SConfigF_NextField(SConfigF& file, TextOut field);
bool SConfigF_StrNextField(std::string_view& text, TextOut field);
void SConfigF_SplitField(std::string_view field, TextOut key, TextOut value); // "key=value"

// Long lines are continued behind column 80, but not in files with the suffix ".jtp".
void SConfigF_AddField(SConfigF& file, std::string_view field);
void SConfigF_StartLine(SConfigF& file);
void SConfigF_Comment(SConfigF& file, std::string_view text); // before the line that is being made
