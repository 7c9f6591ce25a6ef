// What the server tells its operator.
//
// How failures travel in the whole server: an operation that can fail takes `Owned<FVmessage>& message`
// last, sets it to null first, and gives the reason in it when it returns FALSE or a null handle. Whoever
// called it owns the message: logs it (FVlog_LogMessage, which also shows it on the front-end) or hands it
// on. A failure without a message is possible only where an operation says so.
//
// Texts are built in, in English, with a "%s" for every argument. The message catalogues translate them by
// section and number.
#pragma once

#include "base/Owned.h"
#include "base/Text.h"
#include "base/messages/SLanguage.h"

#include <cstdint>
#include <string_view>
#include <utility>

void FVmessage_Body();

enum class FVmessageCategory : std::uint8_t { Debug = 0, Info = 1, Warning = 2, Error = 3 };
inline constexpr std::uint32_t FVmessage_noNumber = 0xFFFFFFFF; // never translated

struct FVmessage;
void Free(FVmessage* message) noexcept;

Owned<FVmessage> FVmessage_Create(FVmessageCategory category, std::string_view section, std::uint32_t number,
                                  std::string_view text);

// Errors headed by "PEER request NAME: " and "FTP server HOST: ".
Owned<FVmessage> FVmessage_CreateRequestError(std::string_view peerName, std::string_view requestName,
                                              std::string_view section, std::uint32_t number,
                                              std::string_view text);
Owned<FVmessage> FVmessage_CreateFtpError(std::string_view host, std::string_view section,
                                          std::uint32_t number, std::string_view text);

// The arguments, in the order of the placeholders. An inserted text is never searched for placeholders.
void FVmessage_AddText(FVmessage* message, std::string_view text);
void FVmessage_AddTextInt(FVmessage* message, std::int32_t value);
void FVmessage_AddTextCard(FVmessage* message, std::uint32_t value);
void FVmessage_AddTextChar(FVmessage* message, char value);
void FVmessage_AddTextReal(FVmessage* message, std::int32_t decimals, double value);
void FVmessage_AddMessage(FVmessage* message, Owned<FVmessage> nested); // null is ignored

// The same in one expression: FVmessage_With(FVmessage_Create(...), path, count).
inline void FVmessage_Add(FVmessage* message, std::string_view text) {
    FVmessage_AddText(message, text);
}
inline void FVmessage_Add(FVmessage* message, std::int32_t value) {
    FVmessage_AddTextInt(message, value);
}
inline void FVmessage_Add(FVmessage* message, std::uint32_t value) {
    FVmessage_AddTextCard(message, value);
}
inline void FVmessage_Add(FVmessage* message, char value) {
    FVmessage_AddTextChar(message, value);
}
inline void FVmessage_Add(FVmessage* message, Owned<FVmessage> nested) {
    FVmessage_AddMessage(message, std::move(nested));
}
template <class... Arguments>
Owned<FVmessage> FVmessage_With(Owned<FVmessage> message, Arguments&&... arguments) {
    (FVmessage_Add(message.get(), std::forward<Arguments>(arguments)), ...);
    return message;
}

FVmessageCategory FVmessage_Category(const FVmessage* message);            // Error for null
void FVmessage_CategoryToString(FVmessageCategory category, TextOut text); // "D", "I", "W", "E"

// The whole text, prefix and nested messages included; translated into the module's language, or as built in.
void FVmessage_GetText(const FVmessage* message, bool translated, TextOut text);

// Arguments and prefix stay.
void FVmessage_ChangeText(FVmessage* message, std::string_view section, std::uint32_t number,
                          std::string_view text);

void FVmessage_SetLanguage(Language language); // the system's language at first
Owned<FVmessage> FVmessage_Copy(const FVmessage* message);
void FVmessage_Destroy(Owned<FVmessage>& message);
