#include "containers/print/DebTrace.h"

#include "base/messages/Debug.h"

constinit std::int32_t DebTrace_procLevel = 0;

namespace {

void WriteLevel() {
    Debug_WriteString("(");
    Debug_WriteInt(DebTrace_procLevel, 2);
    Debug_WriteString(")");
}

template <class Write> void WriteValue(std::string_view description, Write write) {
    if (!Debug_debug) return;
    WriteLevel();
    Debug_WriteString(description);
    Debug_WriteString(": \"");
    write();
    Debug_WriteStringLn("\"");
}

void WriteCall(std::string_view arrow, std::string_view name) {
    if (!Debug_debug) return;
    WriteLevel();
    Debug_WriteString(arrow);
    Debug_WriteStringLn(name);
}

} // namespace

void DebTrace_ProcIn(std::string_view name) {
    WriteCall("--> ", name);
    ++DebTrace_procLevel;
}

void DebTrace_ProcOut(std::string_view name) {
    WriteCall("<-- ", name);
    --DebTrace_procLevel;
}

void DebTrace_WriteCard(std::string_view description, std::uint32_t value, std::size_t width) {
    WriteValue(description, [&] { Debug_WriteCard(value, width); });
}

void DebTrace_WriteInt(std::string_view description, std::int32_t value, std::size_t width) {
    WriteValue(description, [&] { Debug_WriteInt(value, width); });
}

void DebTrace_WriteInt64(std::string_view description, std::int64_t value, std::size_t width) {
    WriteValue(description, [&] { Debug_WriteInt64(value, width); });
}

void DebTrace_WriteReal(std::string_view description, std::int32_t width, std::int32_t digits, double value) {
    WriteValue(description, [&] { Debug_WriteReal(value, width, digits); });
}

void DebTrace_WriteString(std::string_view description, std::string_view text) {
    WriteValue(description, [&] { Debug_WriteString(text); });
}

void DebTrace_WriteChar(std::string_view description, char value) {
    DebTrace_WriteString(description, {&value, 1});
}

void DebTrace_WriteBool(std::string_view description, bool value) {
    DebTrace_WriteString(description, value ? "TRUE" : "FALSE");
}

void DebTrace_WriteAdr(std::string_view description, const void* address) {
    const auto low = static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(address));
    WriteValue(description, [&] { Debug_WriteLongHex(low); });
}

void DebTrace_WriteMessage(std::string_view text) {
    WriteCall("", text);
}
