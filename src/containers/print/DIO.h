// Debug output to several places at once, with the formats of CIO.
//
// Nothing is written until a sink is enabled; with DEBUG set the debug log is, from the start. Callers test
// DIO_debugOn before they make output.
#pragma once

#include "base/Text.h"
#include "containers/print/BConv.h"
#include "containers/print/CIO.h"

#include <cstddef>
#include <cstdint>
#include <string_view>

void DIO_Body();

extern bool DIO_io;      // a sink is enabled
extern bool DIO_debugOn; // debugging is wanted

enum class DIOSink : std::uint8_t { DebugLog = 0, Console = 1, ErrorStream = 2 };
void DIO_EnableOutput(DIOSink sink);
void DIO_DisableOutput(DIOSink sink);
bool DIO_OutputEnabled(DIOSink sink);
void DIO_EnableDebug(); // with the debug log, when no sink is enabled
void DIO_DisableDebug();

// A console of the program's own. It is created when it is first written to.
struct DIOConsole {
    bool (*create)() = nullptr;
    void (*putStr)(std::string_view text) = nullptr;
    void (*wrLn)() = nullptr;
    void (*flush)() = nullptr;
};
void DIO_DefConsIO(const DIOConsole& console);

void DIO_PutStr(std::string_view text);
void DIO_WrStr(std::string_view text);
void DIO_WrLn();
void DIO_Flush();
void DIO_Msg(std::string_view text); // a line
void DIO_PrLn();

// As the operations of BConv.
void DIO_WrChar(char value);
void DIO_WrItem(std::string_view item, std::int32_t width);
void DIO_WrReal(double value, std::int32_t digits, std::int32_t width);
void DIO_WrInt(std::int32_t value, std::int32_t width);
void DIO_WrCard(std::uint32_t value, std::int32_t width);
void DIO_WrBool(bool value, std::int32_t width);
void DIO_WrBitset(std::uint32_t set, std::int32_t precision, std::int32_t width);
void DIO_WrWord(std::uint32_t value, std::uint32_t base, std::int32_t width);
void DIO_WrNum(std::uint32_t value, const BConvNumber& form);
void DIO_WrAddr(const void* address, std::int32_t precision, std::int32_t width);
void DIO_WrTime(); // " [09:05:07:042] "

void DIO_PrN(std::string_view format, std::span<const CIOValue> values);
template <class... T> void DIO_Pr(std::string_view format, const T&... values) {
    DIO_PrN(format, std::array<CIOValue, sizeof...(T)>{CIOValue(values)...});
}
void DIO_PrRecord(std::string_view format, BytesIn record);

bool DIO_RdStr(TextOut text); // a line of standard input; FALSE for an empty one
