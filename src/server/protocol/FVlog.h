// The server's log: one line for each message and each received request, in VUDOVUR/TarvBoxServer.log.
//
// Logging never fails visibly: a line that can't be written is lost, and the front-end still gets the
// message.
#pragma once

#include "base/Owned.h"

struct FVmessage;
struct FVrequest;

struct FVlog;
void Free(FVlog* log) noexcept;

extern FVlog* FVlog_log; // the one log; null until the main program has made it

Owned<FVlog> FVlog_Create();
void FVlog_Close(Owned<FVlog>& log);

// Told about every logged message. The main program sets it to what shows messages on the front-end.
using MessageLoggedCB = void (*)(const FVmessage& message);
void FVlog_SetMessageLoggedCB(FVlog* log, MessageLoggedCB callback);
void FVlog_NoopMessageLoggedCB(const FVmessage& message);

// A null log or message is ignored, so that a failure without a reason can be logged blindly.
// FVlog_LogMessage(FVlog_log, FVmessage_Create(...)) logs and frees a new message.
void FVlog_LogMessage(FVlog* log, const FVmessage* message);

// The value of "ftpPassword" never reaches the log.
void FVlog_LogRequest(FVlog* log, const FVrequest* request);
