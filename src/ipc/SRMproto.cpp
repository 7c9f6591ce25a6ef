#include "ipc/SRMproto.h"

#include "base/files/DirAcces.h"
#include "base/process/BSysInfo.h"
#include "base/process/Processe.h"
#include "ipc/SProtocol.h"

#include <initializer_list>

namespace {

constexpr std::size_t hostLength = 16; // one more byte follows, for a NUL or the question for the holder

using enum SReqObjType;
struct Parameter {
    SReqObjType type;
    std::string_view name;
};
constexpr Parameter host{String, "hostname"}, pid{Int, "clientPID"}, trap{Bool, "trapPrematureDeath"},
    pattern{String, "resourcePattern"};

void Add(SProtocol* protocol, std::string_view name, bool hasResult,
         std::initializer_list<Parameter> parameters) {
    SProtocolRequest* request = SProtocol_AddRequest(protocol, name, 1, parameters.size(), hasResult);
    std::size_t index = 0;
    for (const Parameter& parameter : parameters)
        SProtocol_SetParameter(request, index++, parameter.type, parameter.name);
}

} // namespace

bool SRMproto_UseSocketService() {
    return !DirAcces_CheckFlag("VADAZEV_USE_SCIPC_SERVICES");
}

Owned<SProtocol> SRMproto_CreateProtocol() {
    Owned<SProtocol> protocol = SProtocol_Create(5624, 8192, "Vadazev");
    Add(protocol, "RESERVE", true, {host, pid, trap, pattern});
    Add(protocol, "USE", false, {host, pid, trap, pattern});
    Add(protocol, "RELEASE", false, {host, pid, pattern});
    Add(protocol, "FREE", false, {host, pid, pattern});
    Add(protocol, "QLDEMON", false, {host});
    Add(protocol, "DEBUG", false, {{Bool, "debug"}});
    Add(protocol, "DUMP", false, {{String, "fileName"}});
    return protocol;
}

// Opcode, flag, pid with its least significant byte first, host, pattern.
std::string SRMproto_BuildRequest(const SRMRequest& request) {
    std::string message{static_cast<char>(request.opcode), request.trap ? '\xFF' : '\0'};
    for (std::size_t i = 0; i < BSysInfo_PIDSize(); ++i)
        message += static_cast<char>(Processe_GetPID() >> (8 * i));
    std::string sender = request.host.empty() ? DirAcces_GetMachineName() : request.host;
    sender.resize(hostLength);
    const bool asks = request.wantsHolder && sender.back() == '\0';
    message.append(sender) += asks ? '\1' : '\0';
    return message.append(request.pattern).append(request.pattern.empty() ? 2 : 1, '\0');
}

bool SRMproto_SplitRequest(std::string_view message, SRMRequest& request) {
    const std::size_t hostAt = 2 + BSysInfo_PIDSize(), patternAt = hostAt + hostLength + 1;
    request = {};
    if (message.size() <= patternAt || message.back() != '\0') return false;
    request.opcode = static_cast<SRMOpcode>(message[0]);
    request.trap = message[1] != '\0';
    for (std::size_t i = hostAt; i-- > 2;)
        request.pid = request.pid << 8 | static_cast<unsigned char>(message[i]);
    request.host = UpToNul(message.substr(hostAt, hostLength));
    request.wantsHolder = message[patternAt - 1] != '\0';
    request.pattern = UpToNul(message.substr(patternAt));
    return true;
}

Owned<SRegExpr> SRMproto_RegExpr(std::string_view text) {
    std::string expression = "^";
    for (const char c : UpToNul(text)) {
        if (c == '*') expression += '.';
        if (std::string_view("$()+.[]^|").find(c) != npos) expression += '\\';
        expression += c == '?' ? '.' : c;
    }
    return SRegExpr_Create(expression + '$');
}
