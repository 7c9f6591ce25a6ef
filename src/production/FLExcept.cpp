#include "production/FLExcept.h"

#include "base/Owned.h"
#include "base/files/BOutIn.h"
#include "base/messages/Messages.h"

#include <algorithm>
#include <deque>
#include <string>
#include <vector>

namespace {

struct Failure {
    std::string module, text;
};

constinit Lasting<std::vector<std::string>> frames;
constinit Lasting<std::deque<Failure>> failures; // the latest first
constinit FLExceptHandler current = FLExcept_DefaultDefaultHandler;
constinit FLExceptHandler saved = nullptr;

} // namespace

void FLExcept_Try(std::string_view module) {
    Messages_ForgetErrorReasons();
    frames->emplace_back(module);
}

void FLExcept_Throw(std::string_view module, std::uint32_t code, std::string_view text) {
    const auto raise = [&] {
        if (!text.empty()) Messages_SupplyAdditionalInfo("::" + std::string(text));
        Messages_Error(module, code);
    };
    if (std::ranges::find(*frames, module) != frames->end()) {
        Messages_ForgetErrorReasons();
        failures->push_front({std::string(module), std::string(text)});
    } else if (Messages_IgnoreLevel() > 0) {
        raise();
    } else {
        ErrorLevel level;
        raise();
        level.End();
        current();
    }
}

bool FLExcept_Catch(std::string_view module, TextOut text) {
    if (frames->empty() || frames->back() != module) {
        BOutIn_WriteStringLn(BFileIO_StdErr(), std::string(module) + " Unbalanced Catch/Try");
        text.set("Unbalanced Catch/Try");
        return true;
    }
    frames->pop_back();
    const auto failure = std::ranges::find(*failures, module, &Failure::module);
    if (failure == failures->end()) return false;
    text.set(failure->text);
    failures->erase(failure);
    return true;
}

void FLExcept_DefaultDefaultHandler() {
    Messages_TerminateIf(true);
}

void FLExcept_SetDefaultHandler(FLExceptHandler handler) {
    current = handler;
}

void FLExcept_SetTemporaryHandler(FLExceptHandler handler) {
    saved = std::exchange(current, handler);
}

void FLExcept_ResetDefaultHandler() {
    if (saved) current = saved;
}
