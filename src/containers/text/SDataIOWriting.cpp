#include "containers/text/SDataIO.h"

#include "base/Owned.h"
#include "base/files/FileReplacement.h"
#include "base/files/OutIn.h"
#include "base/numbers/BConvert.h"
#include "base/texts/SPrintf.h"
#include "base/texts/StringOp.h"
#include "image/ChannelSet.h"

#include <algorithm>
#include <cmath>
#include <concepts>
#include <utility>

namespace {

constexpr std::size_t nameColumns = 9;
constexpr std::size_t longestText = 5119;
constexpr std::size_t longestCommentLine = 73;
constexpr std::size_t channels = 128; // without the mask
constexpr std::size_t bufferSize = 65536;

struct Generator {
    FileIO file;
    std::string text; // not yet written
    std::size_t indent = 0;
    std::size_t step = 4;
    bool suppressDefaults = false;
    std::size_t openComments = 0;
    bool written = true; // so far
};

constinit Lasting<Generator> generator;

void Flush() {
    if (generator->text.empty()) return;
    FileIO_Write(generator->file, generator->text.data(), generator->text.size());
    if (FileIO_ioError != ioNone) generator->written = false;
    generator->text.clear();
}

// The line up to its value; the value is appended to what this returns.
std::string& StartLine(SIdPoolId field) {
    if (generator->text.size() > bufferSize) Flush();
    if (field == SIdPool_NoName) generator->written = false; // the pool is full
    std::string& text = generator->text;
    text.append(generator->indent, ' ');
    std::string name = SIdPool_GetId(field);
    if (name.size() < nameColumns) name.resize(nameColumns, ' ');
    return text.append(name).append(" = ");
}

void WriteLine(SIdPoolId field, std::string_view value) {
    StartLine(field).append(value).append(";\n");
}

bool IsSuppressed(bool isDefault) {
    return isDefault && generator->suppressDefaults;
}

std::string TextOf(std::integral auto value) {
    return std::to_string(value);
}

// What is no number has no text, which would make the whole file unreadable.
std::string TextOf(double value) {
    std::string text;
    BConvert_PrettyRealToStr(text, std::isnan(value) ? 0 : value);
    return text;
}

// A text inside a comment must not end it.
std::string InComment(std::string text) {
    for (const char* mark : {"(*", "*)"})
        for (std::size_t at = 0; (at = text.find(mark, at)) != npos; at += 2) text.insert(at + 1, " ");
    return text;
}

void WriteText(SIdPoolId field, std::string text) {
    WriteLine(field, generator->openComments > 0 ? InComment(std::move(text)) : text);
}

template <class Value> void WriteArray(SIdPoolId field, std::span<const Value> values) {
    if (IsSuppressed(values.empty())) return;
    const std::size_t perLine = std::same_as<Value, double> ? 8 : 16;
    std::string& text = StartLine(field).append("[");
    for (std::size_t i = 0; i < values.size(); ++i) {
        if (i > 0) text += ", ";
        if (i > 0 && i % perLine == 0)
            text.append("\n").append(generator->indent + SIdPool_GetId(field).size() + 4, ' ');
        if constexpr (std::same_as<Value, std::uint32_t>) {
            text += TextOf(static_cast<std::int32_t>(values[i]));
        } else {
            text += TextOf(values[i]);
        }
    }
    text += "];\n";
}

template <class Set> void WriteSet(SIdPoolId field, bool isEmpty, std::size_t size, Set has) {
    if (IsSuppressed(isEmpty)) return;
    std::string members;
    for (std::size_t member = 0; member < size; ++member)
        if (has(member)) members.append(members.empty() ? "" : ",").append(std::to_string(member));
    WriteLine(field, "{" + members + "}");
}

} // namespace

bool SDataIO_Save(std::string_view path, SDataIOWriteProc writeFields, std::size_t indentStep) {
    FileReplacement replacement(path);
    if (!replacement.file()) return false;
    SDataIO_StartGenerate(replacement.file(), indentStep);
    writeFields();
    return replacement.Finish(SDataIO_FinishGenerateWithoutClose());
}

void SDataIO_StartGenerate(FileIO file, std::size_t indentStep) {
    *generator = Generator{};
    generator->file = file;
    generator->step = indentStep;
    SDataIO_error = SDataIOError::None;
}

bool SDataIO_FinishGenerate() {
    FileIO file = generator->file;
    const bool written = SDataIO_FinishGenerateWithoutClose();
    FileIO_Close(file);
    return written && FileIO_ioError == ioNone;
}

bool SDataIO_FinishGenerateWithoutClose() {
    while (generator->openComments > 0) SDataIO_EndComment();
    Flush();
    generator->file = {};
    return generator->written;
}

void SDataIO_AttachGenerator(BFileIO file, std::size_t indentStep) {
    BFileIO_Flush(file);
    const FileIO descriptor = FileIO_IntToFile(BFileIO_FileDesc(file));
    FileIO_Seek64(descriptor, BFileIO_GetPos64(file), SeekOrigin::Start);
    SDataIO_StartGenerate(descriptor, indentStep);
}

bool SDataIO_DetachGenerator(BFileIO file) {
    const FileIO descriptor = generator->file;
    const bool written = SDataIO_FinishGenerateWithoutClose();
    BFileIO_Seek64(file, FileIO_GetPos64(descriptor), SeekOrigin::Start);
    return written && BFileIO_ioError == ioNone;
}

void SDataIO_SurpressDefault(bool on) {
    generator->suppressDefaults = on;
}

bool SDataIO_IsSurpressionOn() {
    return generator->suppressDefaults;
}

void SDataIO_WriteInt(SIdPoolId field, std::int32_t value) {
    SDataIO_WriteInt64(field, value);
}

void SDataIO_WriteCard(SIdPoolId field, std::uint32_t value) {
    SDataIO_WriteInt64(field, static_cast<std::int32_t>(value));
}

void SDataIO_WriteInt64(SIdPoolId field, std::int64_t value) {
    if (!IsSuppressed(value == 0)) WriteLine(field, TextOf(value));
}

void SDataIO_WriteReal(SIdPoolId field, double value) {
    if (!IsSuppressed(value == 0)) WriteLine(field, TextOf(value));
}

void SDataIO_WriteStr(SIdPoolId field, std::string_view text) {
    text = UpToNul(text).substr(0, longestText);
    if (IsSuppressed(text.empty())) return;
    std::string escaped(text);
    StringOp_Escape(escaped, "\"\\");
    WriteText(field, '"' + escaped + '"');
}

void SDataIO_WriteBool(SIdPoolId field, bool value) {
    WriteLine(field, value ? "true" : "false");
}

void SDataIO_WriteBitset(SIdPoolId field, std::uint32_t set) {
    WriteSet(field, set == 0, 32, [&](std::size_t member) { return (set >> member & 1) != 0; });
}

void SDataIO_WriteChannelSet(SIdPoolId field, const ChannelSet& set) {
    WriteSet(field, set.empty(), channels, [&](std::size_t member) { return set.has(member); });
}

void SDataIO_WriteEnum(SIdPoolId field, std::size_t value, SDataIONames names) {
    if (value < names.size() && names[value] != SIdPool_NoName) {
        WriteLine(field, SIdPool_GetId(names[value]));
        return;
    }
    generator->written = false; // nobody could read it back
    OutIn_WriteStringLn(FileIO_stderr,
                        SPrintf_Format("SDataIO.WriteEnum(): missing identifier for value %d of field %s",
                                       value, SIdPool_GetId(field)));
}

void SDataIO_WriteCardArray(SIdPoolId field, std::span<const std::uint32_t> values) {
    WriteArray(field, values);
}

void SDataIO_WriteIntArray(SIdPoolId field, std::span<const std::int32_t> values) {
    WriteArray(field, values);
}

void SDataIO_WriteInt64Array(SIdPoolId field, std::span<const std::int64_t> values) {
    WriteArray(field, values);
}

void SDataIO_WriteRealArray(SIdPoolId field, std::span<const double> values) {
    WriteArray(field, values);
}

void SDataIO_WriteSub(SIdPoolId field, SDataIOWriteProc writeFields) {
    StartLine(field).append("{\n");
    generator->indent += generator->step;
    writeFields();
    generator->indent -= generator->step;
    generator->text.append(generator->indent, ' ').append("};\n");
}

void SDataIO_WriteLiterally(SIdPoolId field, std::string_view value) {
    if (value.starts_with(' ')) value.remove_prefix(1); // the one behind "="
    WriteText(field, std::string(value));
}

void SDataIO_WriteUnknown(const SDataIOUnknownList& list) {
    for (const SDataIOUnknown& unknown : list) SDataIO_WriteLiterally(unknown.field, unknown.value);
}

void SDataIO_WriteComment(std::string_view text) {
    std::string line;
    const auto finishLine = [&] {
        if (!line.empty()) generator->text.append("(* ").append(InComment(line)).append(" *)\n");
        line.clear();
    };
    for (text = StringOp_Stripped(UpToNul(text)); !text.empty(); text = StringOp_Stripped(text)) {
        const std::string_view word(text.begin(),
                                    std::find_if(text.begin(), text.end(), StringOp_IsWhiteOrLn));
        text.remove_prefix(word.size());
        if (line.size() + word.size() > longestCommentLine) finishLine();
        line.append(line.empty() ? "" : " ").append(word);
    }
    finishLine();
}

void SDataIO_WriteEmptyLine() {
    generator->text += '\n';
}

void SDataIO_BeginComment() {
    generator->text += "(********************\n";
    ++generator->openComments;
}

void SDataIO_EndComment() {
    if (generator->openComments == 0) return;
    --generator->openComments;
    generator->text += "********************)\n";
}
