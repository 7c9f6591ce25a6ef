// Requests of a front-end: read, written, and read again as the same; and taken as a configuration.

#include "server/protocol/FVrequest.h"
#include "base/messages/Messages.h"
#include "server/protocol/FVconfiguration.h"
#include "server/protocol/FVmessage.h"
#include "server/protocol/FVrecord.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const ErrorLevel level;
    FVconfiguration_Body();
    const std::string_view bytes(reinterpret_cast<const char*>(data), size);
    Owned<FVrequest> request, again;
    Owned<FVmessage> message;
    if (!FVrequest_Parse(bytes, "TarvBoxServer", request, message)) {
        if (!message || request) __builtin_trap();
        return 0;
    }
    std::string text, second;
    FVrequest_ToString(request, text);
    if (!FVrequest_Parse(text, "TarvBoxServer", again, message)) __builtin_trap();
    if (FVrequest_ParameterCount(again) != FVrequest_ParameterCount(request)) __builtin_trap();

    FVconfiguration configuration;
    FVrequest_GetRecord(request, FVconfiguration_configDef, &configuration, message);
    return 0;
}
