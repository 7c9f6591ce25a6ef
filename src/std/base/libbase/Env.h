// Directories and language for the lower layer. An empty variable counts as unset.
//
// Each answer is computed once and stays valid until EnvReset; an empty one means that there is none.
#pragma once

#include "base/Text.h"

#include <string_view>

std::string_view EnvLookupNonEmpty(std::string_view name);
void EnvSetExecName(std::string_view path);
void EnvGetExecName(TextOut path);
std::string_view EnvGetDistribDir(std::string_view programPath = {}, bool fatal = false);
std::string_view EnvGetYOLTLIB();
std::string_view EnvGetYOLTENV();
std::string_view EnvGetVUDOVUR();
std::string_view EnvGetLANGUAGE(); // "eng"
void EnvCopyValue(std::string_view value, TextOut text);
void EnvReset();
