// Errors of the lower layer. Until Messages connects itself they go to a small stack of their own.
#pragma once

#include "base/Text.h"

#include <cstdint>
#include <string_view>

void MsgError(std::string_view section, std::uint32_t code);
void MsgSupplyAdditionalInfo(std::string_view text);
void MsgAddInfo(std::string_view text);
void MsgAddIInfo(std::string_view text); // with "::" in front
void MsgIgnoreErrors(bool on);
std::uint32_t MsgIgnoreLevel();
std::uint32_t MsgErrorCount(bool onlyThisLevel);
bool MsgErrorReason(TextOut reason);
void MsgForgetErrorReasons();
void MsgUseMsgCat(std::string_view name);
void MsgGetMessage(std::string_view section, std::uint32_t code, TextOut text);
void ShowErrors();                       // every reason as a line on standard error
void FShowErrors(std::string_view path); // the same, appended to a file

// What Messages offers, in its own words.
struct MsgModules {
    void (*error)(std::string_view, std::uint32_t);
    void (*ignoreErrors)(bool);
    std::uint32_t (*ignoreLevel)();
    std::uint32_t (*errorCount)(bool);
    bool (*errorReason)(TextOut);
    void (*supplyAdditionalInfo)(std::string_view);
    void (*forgetErrorReasons)();
    void (*useMsgCat)(std::string_view);
    void (*getMsg)(std::string_view, std::uint32_t, TextOut);
};
void MsgPlugModules(const MsgModules& modules);

void MsgTest(); // raises, nests and forgets, and prints what is left each time
