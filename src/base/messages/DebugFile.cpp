#include "base/messages/DebugFile.h"

#include "base/numbers/BConvert.h"
#include "base/process/Argument.h"
#include "base/process/Processe.h"
#include "base/process/Utility.h"
#include "base/texts/SPrintf.h"

#include <fcntl.h>

std::string DebugFileName() {
    std::string name = "/tmp/debuglog.";
    if (const char* program = Argument_Seek(0); program && *program) name += Argument_GetBinaryName() + ".";
    return name + std::to_string(Processe_GetPID());
}

FileIO DebugFileCreate(std::string_view path) {
    constexpr int flags = O_WRONLY | O_CREAT | O_TRUNC | O_NOFOLLOW | O_CLOEXEC;
    const int descriptor = open(std::string(path).c_str(), flags, 0666);
    if (descriptor >= 0) FileIO_SetOpen(descriptor, FileAccessMode::Write, true);
    return FileIO_IntToFile(descriptor);
}

BFileIO DebugFileCreateBuffered(std::string_view path) {
    const FileIO file = DebugFileCreate(path);
    return file ? BFileIO_FileDescOpen(file.descriptor, FileAccessMode::Write) : BFileIO{};
}

std::string DebugStamp() {
    DateRec date;
    TimeRec time;
    Utility_GetSysDateTime(date, time);
    return SPrintf_Format(" [%02d:%02d:%02d:%03d] ", time.hour, time.minute, time.second, time.millisecond);
}

std::string DebugHex(std::uint32_t value, std::size_t digits) {
    std::string text;
    BConvert_CardToStrInHex(text, value, digits);
    return text;
}
