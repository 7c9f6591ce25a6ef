#include "server/protocol/FVmessage.h"

#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "base/texts/SPrintf.h"

#include <string>
#include <variant>
#include <vector>

struct FVmessage {
    FVmessageCategory category = FVmessageCategory::Error;
    std::string section;
    std::uint32_t number = 0;
    std::string text;
    std::vector<std::variant<std::string, Owned<FVmessage>>> arguments;
    Owned<FVmessage> prefix;
};

namespace {

constinit Text<128> language; // the three letters of the catalogues' directory

std::string Complete(const FVmessage& message, bool translated) {
    std::string text = message.text;
    if (translated && message.number != FVmessage_noNumber) {
        std::string foreign;
        if (Messages_GetForeignMsg(language, message.section, message.number, foreign)) text = foreign;
    }

    std::vector<std::string> arguments;
    arguments.reserve(message.arguments.size());
    for (const auto& argument : message.arguments) {
        const auto* plain = std::get_if<std::string>(&argument);
        arguments.push_back(plain ? *plain : Complete(*std::get<Owned<FVmessage>>(argument), translated));
    }
    const std::vector<SPrintfValue> values(arguments.begin(), arguments.end());
    text = SPrintf_Fill(text, values);
    return message.prefix ? Complete(*message.prefix, translated) + text : text;
}

Owned<FVmessage> CreateHeaded(Owned<FVmessage> prefix, std::string_view section, std::uint32_t number,
                              std::string_view text) {
    Owned<FVmessage> message = FVmessage_Create(FVmessageCategory::Error, section, number, text);
    message->prefix = std::move(prefix);
    return message;
}

} // namespace

void FVmessage_Body() {
    static constinit bool done = false;
    if (std::exchange(done, true)) return;
    Messages_Body();
    FVmessage_SetLanguage(SLanguage_SystemLanguage());
}

void Free(FVmessage* message) noexcept {
    FreeRecord(message);
}

Owned<FVmessage> FVmessage_Create(FVmessageCategory category, std::string_view section, std::uint32_t number,
                                  std::string_view text) {
    Owned<FVmessage> message = MakeOwned<FVmessage>();
    message->category = category;
    FVmessage_ChangeText(message, section, number, text);
    return message;
}

Owned<FVmessage> FVmessage_CreateRequestError(std::string_view peerName, std::string_view requestName,
                                              std::string_view section, std::uint32_t number,
                                              std::string_view text) {
    return CreateHeaded(
        FVmessage_With(FVmessage_Create(FVmessageCategory::Info, "FVmessage", 1, "%s request %s: "), peerName,
                       requestName),
        section, number, text);
}

Owned<FVmessage> FVmessage_CreateFtpError(std::string_view host, std::string_view section,
                                          std::uint32_t number, std::string_view text) {
    return CreateHeaded(
        FVmessage_With(FVmessage_Create(FVmessageCategory::Info, "FVmessage", 2, "FTP server %s: "), host),
        section, number, text);
}

void FVmessage_AddText(FVmessage* message, std::string_view text) {
    if (message) message->arguments.emplace_back(std::string(UpToNul(text)));
}

void FVmessage_AddTextInt(FVmessage* message, std::int32_t value) {
    FVmessage_AddText(message, std::to_string(value));
}

void FVmessage_AddTextCard(FVmessage* message, std::uint32_t value) {
    FVmessage_AddText(message, std::to_string(value));
}

void FVmessage_AddTextChar(FVmessage* message, char value) {
    FVmessage_AddText(message, std::string_view(&value, 1));
}

void FVmessage_AddTextReal(FVmessage* message, std::int32_t decimals, double value) {
    std::string text;
    BConvert_RealToStr(text, 0, decimals, value);
    FVmessage_AddText(message, text);
}

void FVmessage_AddMessage(FVmessage* message, Owned<FVmessage> nested) {
    if (message && nested) message->arguments.emplace_back(std::move(nested));
}

FVmessageCategory FVmessage_Category(const FVmessage* message) {
    return message ? message->category : FVmessageCategory::Error;
}

void FVmessage_CategoryToString(FVmessageCategory category, TextOut text) {
    const auto number = static_cast<std::uint8_t>(category);
    const char letter = number < 4 ? "DIWE"[number] : static_cast<char>('0' + number);
    text.set(std::string_view(&letter, 1));
}

void FVmessage_GetText(const FVmessage* message, bool translated, TextOut text) {
    text.set(message ? Complete(*message, translated) : std::string());
}

void FVmessage_ChangeText(FVmessage* message, std::string_view section, std::uint32_t number,
                          std::string_view text) {
    if (!message) return;
    message->section = UpToNul(section);
    message->number = number;
    message->text = UpToNul(text);
}

void FVmessage_SetLanguage(Language newLanguage) {
    SLanguage_LanguageToString3(newLanguage, language);
}

Owned<FVmessage> FVmessage_Copy(const FVmessage* message) {
    if (!message) return nullptr;
    Owned<FVmessage> copy =
        FVmessage_Create(message->category, message->section, message->number, message->text);
    for (const auto& argument : message->arguments) {
        if (const auto* text = std::get_if<std::string>(&argument))
            FVmessage_AddText(copy, *text);
        else
            FVmessage_AddMessage(copy, FVmessage_Copy(std::get<Owned<FVmessage>>(argument)));
    }
    copy->prefix = FVmessage_Copy(message->prefix);
    return copy;
}

void FVmessage_Destroy(Owned<FVmessage>& message) {
    message = nullptr;
}
