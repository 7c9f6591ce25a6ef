#include "base/files/BOutIn.h"

#include "base/files/TextFiles.h"

bool BOutIn_done = true;
char BOutIn_ch = '\0';

namespace {

struct Layer {
    using File = BFileIO;
    static constexpr bool& done = BOutIn_done;
    static constexpr char& ch = BOutIn_ch;
    static std::uint8_t& Error() { return BFileIO_ioError; }
    static void ReadChar(File file) { BFileIO_ReadChar(file, BOutIn_ch); }
    static void Unget(File file) { BFileIO_UngetChar(file); }
    static bool Write(File file, std::string_view text) {
        BFileIO_Write(file, text.data(), text.size());
        return BFileIO_ioError == ioNone && BFileIO_bytesTransferred == text.size();
    }
    // Character by character, as only that raises the error of a full disk.
    static bool WriteNumber(File file, std::string_view text) {
        for (const char c : text) {
            BFileIO_WriteChar(file, c);
            if (BFileIO_ioError != ioNone) return false;
        }
        return true;
    }
};
using Files = TextFiles<Layer>;

} // namespace

bool BOutIn_ReadCard(BFileIO file, std::uint32_t& value) {
    return Files::ReadInteger(file, value);
}

bool BOutIn_ReadCard64(BFileIO file, std::uint64_t& value) {
    return Files::ReadInteger(file, value);
}

bool BOutIn_ReadInt(BFileIO file, std::int32_t& value) {
    return Files::ReadInteger(file, value);
}

bool BOutIn_ReadInt64(BFileIO file, std::int64_t& value) {
    return Files::ReadInteger(file, value);
}

bool BOutIn_ReadReal(BFileIO file, double& value) {
    return Files::ReadReal(file, value);
}

bool BOutIn_ReadString(BFileIO file, TextOut text) {
    return Files::ReadString(file, text);
}

bool BOutIn_NextLine(BFileIO file, std::string& line) {
    return BOutIn_ReadString(file, line) || (!line.empty() && BFileIO_ioError <= ioEndOfFile);
}

bool BOutIn_ReadLn(BFileIO file) {
    return Files::ReadLn(file);
}

bool BOutIn_WriteCard(BFileIO file, std::uint32_t value, std::size_t width) {
    return Files::WriteInteger(file, value, width);
}

bool BOutIn_WriteCard64(BFileIO file, std::uint64_t value, std::size_t width) {
    return Files::WriteInteger(file, value, width);
}

bool BOutIn_WriteInt(BFileIO file, std::int32_t value, std::size_t width) {
    return Files::WriteInteger(file, value, width);
}

bool BOutIn_WriteInt64(BFileIO file, std::int64_t value, std::size_t width) {
    return Files::WriteInteger(file, value, width);
}

bool BOutIn_WriteReal(BFileIO file, std::int32_t width, std::int32_t digits, double value) {
    return Files::WriteReal(file, width, digits, value);
}

bool BOutIn_WriteString(BFileIO file, std::string_view text) {
    return Files::WriteString(file, text);
}

bool BOutIn_WriteStringCBR(BFileIO file, std::string_view text) {
    return Files::WriteString(file, text);
}

bool BOutIn_WriteLn(BFileIO file) {
    return Files::WriteLn(file);
}

bool BOutIn_WriteCardLn(BFileIO file, std::uint32_t value, std::size_t width) {
    return BOutIn_WriteCard(file, value, width) && BOutIn_WriteLn(file);
}

bool BOutIn_WriteCard64Ln(BFileIO file, std::uint64_t value, std::size_t width) {
    return BOutIn_WriteCard64(file, value, width) && BOutIn_WriteLn(file);
}

bool BOutIn_WriteIntLn(BFileIO file, std::int32_t value, std::size_t width) {
    return BOutIn_WriteInt(file, value, width) && BOutIn_WriteLn(file);
}

bool BOutIn_WriteInt64Ln(BFileIO file, std::int64_t value, std::size_t width) {
    return BOutIn_WriteInt64(file, value, width) && BOutIn_WriteLn(file);
}

bool BOutIn_WriteRealLn(BFileIO file, std::int32_t width, std::int32_t digits, double value) {
    return BOutIn_WriteReal(file, width, digits, value) && BOutIn_WriteLn(file);
}

bool BOutIn_WriteStringLn(BFileIO file, std::string_view text) {
    return BOutIn_WriteString(file, text) && BOutIn_WriteLn(file);
}
