// How the resource manager "Vadazev" is spoken to: by a request protocol over TCP, or by messages through
// named pipes.
#pragma once

#include "base/Owned.h"
#include "base/texts/SRegExpr.h"

#include <cstdint>
#include <string>
#include <string_view>

struct SProtocol; // ipc/SProtocol.h

bool SRMproto_UseSocketService(); // unless the site has switched VADAZEV_USE_SCIPC_SERVICES on
Owned<SProtocol> SRMproto_CreateProtocol();

// Messages through named pipes.
inline constexpr std::string_view SRMproto_serviceID = "RM2.2.6";

enum class SRMOpcode : char {
    QLDemon = 'A',
    Debug = 'D', // "+" starts the manager's debug log, "-" stops it, a file's name is for its table
    Free = 'F',
    Release = 'L',
    Reserve = 'R', // the only one that is answered
    Use = 'U'
};
struct SRMRequest {
    SRMOpcode opcode = SRMOpcode::QLDemon;
    bool trap = false;        // drop the reservation when the process dies
    bool wantsHolder = false; // if it is refused
    std::string host;         // at most 16 characters; this machine when empty
    int pid = 0;              // always the sender's own
    std::string pattern;
};
std::string SRMproto_BuildRequest(const SRMRequest& request);
bool SRMproto_SplitRequest(std::string_view message, SRMRequest& request); // FALSE for a damaged one

// Matches the names that a pattern with "*" and "?" stands for.
Owned<SRegExpr> SRMproto_RegExpr(std::string_view pattern);
