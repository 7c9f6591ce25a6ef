#include "containers/print/DIO.h"

#include "base/files/BOutIn.h"
#include "base/files/DirAcces.h"
#include "base/messages/BDebug.h"
#include "base/messages/DebugFile.h"

#include <algorithm>
#include <array>
#include <string>
#include <utility>

constinit bool DIO_io = false;
constinit bool DIO_debugOn = false;

namespace {

constinit std::array<bool, 3> enabled = {};
constinit DIOConsole console{};
constinit bool consoleCreated = false;

bool& Enabled(DIOSink sink) {
    return enabled[static_cast<std::size_t>(sink)];
}

void Enable(DIOSink sink, bool on) {
    Enabled(sink) = on;
    DIO_io = std::ranges::find(enabled, true) != enabled.end();
}

// The other sinks tell how it went, so it is off meanwhile.
void CreateConsole() {
    consoleCreated = true;
    Enable(DIOSink::Console, false);
    DIO_PutStr("Creating Console...");
    const bool created = console.create();
    DIO_Msg(created ? "succeed" : "failed");
    consoleCreated = created;
    if (created) Enable(DIOSink::Console, true);
}

bool ConsoleReady() {
    if (!Enabled(DIOSink::Console) || !console.create) return false;
    if (!consoleCreated) CreateConsole();
    return Enabled(DIOSink::Console);
}

template <class Convert> void Write(Convert convert) {
    if (!DIO_io) return;
    std::string text;
    convert(text);
    DIO_PutStr(text);
}

} // namespace

void DIO_Body() {
    static constinit bool done = false;
    if (done) return;
    done = true;
    DirAcces_Body();
    BDebug_Body();
    if (!DirAcces_EnvVar("DEBUG").empty()) DIO_EnableDebug();
}

void DIO_EnableOutput(DIOSink sink) {
    Enable(sink, true);
}

void DIO_DisableOutput(DIOSink sink) {
    Enable(sink, false);
}

bool DIO_OutputEnabled(DIOSink sink) {
    return Enabled(sink);
}

void DIO_EnableDebug() {
    DIO_debugOn = true;
    if (!DIO_io) DIO_EnableOutput(DIOSink::DebugLog);
}

void DIO_DisableDebug() {
    DIO_debugOn = false;
}

void DIO_DefConsIO(const DIOConsole& procedures) {
    console = procedures;
}

void DIO_PutStr(std::string_view text) {
    const bool withConsole = ConsoleReady(); // may itself write to the others
    if (Enabled(DIOSink::DebugLog)) BDebug_WriteString(text);
    if (withConsole) console.putStr(text);
    if (Enabled(DIOSink::ErrorStream)) BOutIn_WriteString(BFileIO_StdErr(), text);
}

void DIO_WrStr(std::string_view text) {
    DIO_PutStr(text);
}

void DIO_WrLn() {
    const bool withConsole = ConsoleReady();
    if (Enabled(DIOSink::DebugLog)) BDebug_WriteLn();
    if (withConsole) console.wrLn();
    if (Enabled(DIOSink::ErrorStream)) BOutIn_WriteLn(BFileIO_StdErr());
}

void DIO_Flush() {
    const bool withConsole = ConsoleReady();
    if (Enabled(DIOSink::DebugLog)) BDebug_Flush();
    if (withConsole) console.flush();
    if (Enabled(DIOSink::ErrorStream)) BFileIO_Flush(BFileIO_StdErr());
}

void DIO_Msg(std::string_view text) {
    DIO_PutStr(text);
    DIO_WrLn();
}

void DIO_PrLn() {
    DIO_WrLn();
}

void DIO_WrChar(char value) {
    Write([&](TextOut text) { BConv_CharToStr(text, value, 1); });
}

void DIO_WrItem(std::string_view item, std::int32_t width) {
    Write([&](TextOut text) { BConv_ItemToStr(text, item, width); });
}

void DIO_WrReal(double value, std::int32_t digits, std::int32_t width) {
    Write([&](TextOut text) { BConv_RealToStr(text, value, digits, width); });
}

void DIO_WrInt(std::int32_t value, std::int32_t width) {
    Write([&](TextOut text) { BConv_IntToStr(text, value, width); });
}

void DIO_WrCard(std::uint32_t value, std::int32_t width) {
    Write([&](TextOut text) { BConv_CardToStr(text, value, width); });
}

void DIO_WrBool(bool value, std::int32_t width) {
    Write([&](TextOut text) { BConv_BoolToStr(text, value, width); });
}

void DIO_WrBitset(std::uint32_t set, std::int32_t precision, std::int32_t width) {
    Write([&](TextOut text) { BConv_BitsetToStr(text, set, precision, width); });
}

void DIO_WrWord(std::uint32_t value, std::uint32_t base, std::int32_t width) {
    Write([&](TextOut text) { BConv_WordToStr(text, value, base, width); });
}

void DIO_WrNum(std::uint32_t value, const BConvNumber& form) {
    Write([&](TextOut text) { BConv_NumToStr(text, value, form); });
}

void DIO_WrAddr(const void* address, std::int32_t precision, std::int32_t width) {
    Write([&](TextOut text) { BConv_AddrToStr(text, address, precision, width); });
}

void DIO_WrTime() {
    Write([](TextOut text) { text.set(DebugStamp()); });
}

void DIO_PrN(std::string_view format, std::span<const CIOValue> values) {
    Write([&](TextOut text) { CIO_SPrN(text, format, values); });
}

void DIO_PrRecord(std::string_view format, BytesIn record) {
    Write([&](TextOut text) { CIO_SPrRecord(text, format, record); });
}

bool DIO_RdStr(TextOut text) {
    BOutIn_ReadString(BFileIO_StdIn(), text);
    return !text.view().empty();
}
