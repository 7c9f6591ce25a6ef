// An engraving job, from its job file to the last rotation. There is at most one.
//
// Waiting. Everything that takes time happens inside TarvEngraving_Engrave, in passes that call the yield
// procedure (FVmachine.h). So the front-end is served all the time, and Pause, Resume and Cancel are called
// inside the job's own call stack; after every yield the job looks at its cancel mode before it does
// anything. Data that are late are waited for in the same way, inside the stream that OpenQgfCB gives.
//
// Stopping. TarvEngraving_Cancel stops the board before it returns, and then only sets the cancel mode; the
// loops of the job see that and leave. An emergency (the operator's, or a drive error that the yield
// procedure sees) is never replaced by a later reason, and no drive moves back after it. Whatever ends the
// program calls TarvBoxServer_StopMachine.
//
// Pausing. The operator's pause (status Suspended) and a pause because data are late are two things: only a
// job in status Running is resumed by itself. A pause that finds no rotation left on the board pauses only
// the machine; a suspended job neither ends an area nor prepares the next one.
//
// A null job is accepted, is idle, and does nothing. A job that could not be opened exists all the same:
// Engrave logs its message and returns FALSE before anything is sent to the machine. A job without a job file
// always has a message.
#pragma once

#include "base/Bytes.h"
#include "base/Owned.h"
#include "server/protocol/FVmachine.h"

#include <cstdint>
#include <string_view>

struct InputStream;
struct SocketConnection;

enum class TarvCancelMode : std::uint8_t {
    None = 0,
    Stop = 1,
    Emergency = 2,
    ByServer = 3 // a task failed, or data came too slowly
};

struct TarvEngraving;
void Free(TarvEngraving* job) noexcept;

// The job file has arrived; the engraving data follow on the connection.
Owned<TarvEngraving> TarvEngraving_CreateOnline(Owned<SocketConnection> connection, BytesIn ruz);

// "//host/path", or a path on this machine; the second host is tried when the first refuses. Only notes them:
// the files are opened by Engrave, which may wait.
Owned<TarvEngraving> TarvEngraving_CreateFTP(std::string_view ruzURI, std::string_view sourceHostIP);
void TarvEngraving_Destroy(Owned<TarvEngraving>& job);

// Runs the job to its end; it begins only when a front-end is connected. TRUE when all of it was engraved.
bool TarvEngraving_Engrave(TarvEngraving* job, TarvBox* box, FVmachine* machine, FVyield yield);

// Pause acts on a running job, Resume on a suspended one; in any other state they do nothing.
void TarvEngraving_Pause(TarvEngraving* job, bool external);
void TarvEngraving_Resume(TarvEngraving* job);
void TarvEngraving_Cancel(TarvEngraving* job, TarvCancelMode mode);

FVstatusCode TarvEngraving_JobStatus(const TarvEngraving* job); // Idle to Interrupting
TarvCancelMode TarvEngraving_CancelMode(const TarvEngraving* job);
void TarvEngraving_GetStatus(TarvEngraving* job, FVengravingStatus& status);
