#include "server/protocol/FVlog.h"

#include "base/messages/SLog.h"
#include "server/protocol/FVmessage.h"
#include "server/protocol/FVrequest.h"

#include <string>
#include <utility>

struct FVlog {
    Owned<SLog> file;
    MessageLoggedCB messageLogged = FVlog_NoopMessageLoggedCB;
};

constinit FVlog* FVlog_log = nullptr;

namespace {

// One line, whatever the text holds.
void Write(const FVlog& log, std::string text) {
    for (char& c : text)
        if (c == '\0' || c == '\n' || c == '\r') c = ' ';
    SLog_WriteDT(log.file, std::string_view(text).substr(0, 5119));
}

} // namespace

void Free(FVlog* log) noexcept {
    if (FVlog_log == log) FVlog_log = nullptr;
    FreeRecord(log);
}

Owned<FVlog> FVlog_Create() {
    Owned<FVlog> log = MakeOwned<FVlog>();
    log->file = SLog_Use("TarvBoxServer");
    SLog_IncludeSeconds(log->file);
    SLog_SetLockMode(log->file, SLogLock::None);
    return log;
}

void FVlog_Close(Owned<FVlog>& log) {
    log = nullptr;
}

void FVlog_SetMessageLoggedCB(FVlog* log, MessageLoggedCB callback) {
    if (log) log->messageLogged = callback;
}

void FVlog_NoopMessageLoggedCB(const FVmessage&) {}

void FVlog_LogMessage(FVlog* log, const FVmessage* message) {
    if (!log || !message) return;
    std::string text;
    FVmessage_GetText(message, false, text);
    Write(*log, std::move(text));
    log->messageLogged(*message);
}

void FVlog_LogRequest(FVlog* log, const FVrequest* request) {
    if (!log || !request) return;
    std::string text;
    FVrequest_ToString(request, text, "ftpPassword");
    Write(*log, "Received request: " + text);
}
