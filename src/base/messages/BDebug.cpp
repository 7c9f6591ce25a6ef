#include "base/messages/BDebug.h"

#include "base/files/BFileIO.h"
#include "base/files/BOutIn.h"
#include "base/messages/Debug.h"
#include "base/messages/DebugFile.h"
#include "base/process/Processe.h"

#include <string>

bool BDebug_debug = false;
std::int32_t BDebug_debuglevel = 0;

namespace {

constinit bool done = false;
constinit BFileIO output;
constinit int owner = 0; // the process that opened the file

BFileIO Ready() {
    if (output == BFileIO_StdErr() || owner == Processe_GetPID()) return output;
    if (output) BFileIO_Close(output);
    output = DebugFileCreateBuffered(DebugFileName() + ".B");
    owner = output ? Processe_GetPID() : 0;
    if (!output) output = BFileIO_StdErr();
    BOutIn_WriteStringLn(output, "Starting logfile at " + DebugStamp());
    return output;
}

} // namespace

void BDebug_Body() {
    if (done) return;
    done = true;
    Debug_Body();
    BDebug_debug = Debug_debug;
    BDebug_debuglevel = Debug_debuglevel;
    Processe_InstallTerminationProcedure(BDebug_Terminate);
}

bool BDebug_IsEnabled(std::string_view topic) {
    return BDebug_debug && Debug_IsEnabled(topic);
}

void BDebug_WriteCard(std::uint32_t value, std::size_t width) {
    BOutIn_WriteCard(Ready(), value, width);
}

void BDebug_WriteInt(std::int32_t value, std::size_t width) {
    BOutIn_WriteInt(Ready(), value, width);
}

void BDebug_WriteHex(std::uint32_t value) {
    BDebug_WriteString(DebugHex(value & 0xFFFF, 4));
}

void BDebug_WriteLongHex(std::uint32_t value) {
    BDebug_WriteString(DebugHex(value, 8));
}

void BDebug_WriteReal(double value, std::int32_t width, std::int32_t digits) {
    BOutIn_WriteReal(Ready(), width, digits, value);
}

void BDebug_WriteString(std::string_view text) {
    BOutIn_WriteString(Ready(), text);
}

void BDebug_WriteLn() {
    BOutIn_WriteLn(Ready());
}

void BDebug_Flush() {
    if (output) BFileIO_Flush(output);
}

void BDebug_StopLogging() {
    if (owner == 0) return;
    BOutIn_WriteStringLn(output, "Stop logging again at " + DebugStamp());
    BDebug_Terminate();
}

void BDebug_Terminate() {
    if (owner != 0) BFileIO_Close(output);
    owner = 0;
}
