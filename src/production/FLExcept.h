// Failures of the layouts' information, reported under the name of their module.
//
// Nothing unwinds: a throw returns, and its caller goes on with an empty result. It is handled by a frame of
// that name, or by an open ErrorLevel, which sees it raised. Without either the handler ends the program.
#pragma once

#include "base/Text.h"

#include <cstdint>
#include <string_view>

void FLExcept_Try(std::string_view module);
void FLExcept_Throw(std::string_view module, std::uint32_t code, std::string_view text);
bool FLExcept_Catch(std::string_view module, TextOut text); // closes the frame; TRUE: the latest failure
inline void FLExcept_Throws() {}                            // marks an operation that may throw

using FLExceptHandler = void (*)();
void FLExcept_DefaultDefaultHandler(); // shows the reasons and exits with status 1
void FLExcept_SetDefaultHandler(FLExceptHandler handler);
void FLExcept_SetTemporaryHandler(FLExceptHandler handler);
void FLExcept_ResetDefaultHandler(); // the one before the temporary one
