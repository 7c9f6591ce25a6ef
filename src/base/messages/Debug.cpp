#include "base/messages/Debug.h"

#include "base/files/DirAcces.h"
#include "base/files/FileIO.h"
#include "base/files/OutIn.h"
#include "base/messages/DebugFile.h"
#include "base/numbers/BConvert.h"
#include "base/process/Processe.h"
#include "base/texts/StringOp.h"

#include <string>

bool Debug_debug = false;
std::int32_t Debug_debuglevel = 0;

namespace {

constinit bool done = false;
constinit FileIO output;
constinit int owner = 0; // the process that opened the file

// Every process writes a file of its own, forked ones too.
FileIO Ready() {
    if (output == FileIO_stdout || output == FileIO_stderr || owner == Processe_GetPID()) return output;
    if (output) FileIO_Close(output);
    output = DebugFileCreate(DebugFileName());
    owner = output ? Processe_GetPID() : 0;
    if (!output) output = FileIO_stderr;
    OutIn_WriteStringLn(output, "Starting logfile at " + DebugStamp());
    return output;
}

} // namespace

void Debug_Body() {
    if (done) return;
    done = true;
    const std::string topics = DirAcces_EnvVar("DEBUG");
    std::string_view number = topics;
    BConvert_StrToInt(number, Debug_debuglevel);
    Debug_debug = !topics.empty();
    if (Debug_IsEnabled("stdout")) {
        output = FileIO_stdout;
    } else if (Debug_IsEnabled("stderr")) {
        output = FileIO_stderr;
    }
}

bool Debug_IsEnabled(std::string_view topic) {
    return Debug_debug && Debug_HoldsTopic(DirAcces_EnvVar("DEBUG"), topic);
}

bool Debug_HoldsTopic(std::string_view topics, std::string_view topic) {
    while (!topics.empty()) {
        const std::size_t end = std::min(topics.find(','), topics.size());
        const std::string_view item = StringOp_Stripped(topics.substr(0, end));
        for (const std::string_view wanted : {topic, std::string_view("ALL")})
            if (StringOp_CompareStrIgnoreCase(item, wanted) == 0) return true;
        topics.remove_prefix(std::min(end + 1, topics.size()));
    }
    return false;
}

void Debug_WriteCard(std::uint32_t value, std::size_t width) {
    OutIn_WriteCard(Ready(), value, width);
}

void Debug_WriteInt(std::int32_t value, std::size_t width) {
    OutIn_WriteInt(Ready(), value, width);
}

void Debug_WriteInt64(std::int64_t value, std::size_t width) {
    OutIn_WriteInt64(Ready(), value, width);
}

void Debug_WriteHex(std::uint32_t value) {
    Debug_WriteString(DebugHex(value & 0xFFFF, 4));
}

void Debug_WriteLongHex(std::uint32_t value) {
    Debug_WriteString(DebugHex(value, 8));
}

void Debug_WriteReal(double value, std::int32_t width, std::int32_t digits) {
    OutIn_WriteReal(Ready(), width, digits, value);
}

void Debug_WriteString(std::string_view text) {
    OutIn_WriteString(Ready(), text);
}

void Debug_WriteBool(bool value) {
    Debug_WriteString(value ? "TRUE" : "FALSE");
}

void Debug_WriteLn() {
    OutIn_WriteLn(Ready());
}

void Debug_WriteCardLn(std::uint32_t value, std::size_t width) {
    Debug_WriteCard(value, width);
    Debug_WriteLn();
}

void Debug_WriteIntLn(std::int32_t value, std::size_t width) {
    Debug_WriteInt(value, width);
    Debug_WriteLn();
}

void Debug_WriteInt64Ln(std::int64_t value, std::size_t width) {
    Debug_WriteInt64(value, width);
    Debug_WriteLn();
}

void Debug_WriteRealLn(double value, std::int32_t width, std::int32_t digits) {
    Debug_WriteReal(value, width, digits);
    Debug_WriteLn();
}

void Debug_WriteStringLn(std::string_view text) {
    Debug_WriteString(text);
    Debug_WriteLn();
}

void Debug_WriteBoolLn(bool value) {
    Debug_WriteBool(value);
    Debug_WriteLn();
}

void Debug_StopLogging() {
    if (owner != Processe_GetPID() || !output) return;
    OutIn_WriteStringLn(output, "Stopp logging again at " + DebugStamp());
    FileIO_Close(output);
    owner = 0;
}
