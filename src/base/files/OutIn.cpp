#include "base/files/OutIn.h"

#include "base/files/TextFiles.h"

bool OutIn_done = true;
char OutIn_ch = '\0';

namespace {

struct Layer {
    using File = FileIO;
    static constexpr bool& done = OutIn_done;
    static constexpr char& ch = OutIn_ch;
    static std::uint8_t& Error() { return FileIO_ioError; }
    static void ReadChar(File file) { FileIO_ReadChar(file, OutIn_ch); }
    static void Unget(File file) { FileIO_UngetChar(file); }
    static bool Write(File file, std::string_view text) {
        FileIO_Write(file, text.data(), text.size());
        return FileIO_ioError == ioNone && FileIO_bytesTransferred == text.size();
    }
    static bool WriteNumber(File file, std::string_view text) { return Write(file, text); }
};
using Files = TextFiles<Layer>;

} // namespace

bool OutIn_ReadCard(FileIO file, std::uint32_t& value) {
    return Files::ReadInteger(file, value);
}

bool OutIn_ReadCard64(FileIO file, std::uint64_t& value) {
    return Files::ReadInteger(file, value);
}

bool OutIn_ReadInt(FileIO file, std::int32_t& value) {
    return Files::ReadInteger(file, value);
}

bool OutIn_ReadInt64(FileIO file, std::int64_t& value) {
    return Files::ReadInteger(file, value);
}

bool OutIn_ReadReal(FileIO file, double& value) {
    return Files::ReadReal(file, value);
}

bool OutIn_ReadString(FileIO file, TextOut text) {
    return Files::ReadString(file, text);
}

bool OutIn_ReadLn(FileIO file) {
    return Files::ReadLn(file);
}

bool OutIn_WriteCard(FileIO file, std::uint32_t value, std::size_t width) {
    return Files::WriteInteger(file, value, width);
}

bool OutIn_WriteCard64(FileIO file, std::uint64_t value, std::size_t width) {
    return Files::WriteInteger(file, value, width);
}

bool OutIn_WriteInt(FileIO file, std::int32_t value, std::size_t width) {
    return Files::WriteInteger(file, value, width);
}

bool OutIn_WriteInt64(FileIO file, std::int64_t value, std::size_t width) {
    return Files::WriteInteger(file, value, width);
}

bool OutIn_WriteReal(FileIO file, std::int32_t width, std::int32_t digits, double value) {
    return Files::WriteReal(file, width, digits, value);
}

bool OutIn_WriteString(FileIO file, std::string_view text) {
    return Files::WriteString(file, text);
}

bool OutIn_WriteLn(FileIO file) {
    return Files::WriteLn(file);
}

bool OutIn_WriteCardLn(FileIO file, std::uint32_t value, std::size_t width) {
    return OutIn_WriteCard(file, value, width) && OutIn_WriteLn(file);
}

bool OutIn_WriteCard64Ln(FileIO file, std::uint64_t value, std::size_t width) {
    return OutIn_WriteCard64(file, value, width) && OutIn_WriteLn(file);
}

bool OutIn_WriteIntLn(FileIO file, std::int32_t value, std::size_t width) {
    return OutIn_WriteInt(file, value, width) && OutIn_WriteLn(file);
}

bool OutIn_WriteInt64Ln(FileIO file, std::int64_t value, std::size_t width) {
    return OutIn_WriteInt64(file, value, width) && OutIn_WriteLn(file);
}

bool OutIn_WriteRealLn(FileIO file, std::int32_t width, std::int32_t digits, double value) {
    return OutIn_WriteReal(file, width, digits, value) && OutIn_WriteLn(file);
}

bool OutIn_WriteStringLn(FileIO file, std::string_view text) {
    return OutIn_WriteString(file, text) && OutIn_WriteLn(file);
}
