#include "containers/text/SEchoBuf.h"

#include "base/files/DirAcces.h"
#include "base/files/OutIn.h"
#include "base/messages/Catalog.h"
#include "base/messages/Messages.h"
#include "base/process/Processe.h"
#include "base/texts/SPrintf.h"

#include <array>
#include <string>
#include <utility>
#include <vector>

constinit std::uint32_t SEchoBuf_errorCount = 0;

namespace {

constexpr std::uint32_t mostShown = 3;
constexpr std::size_t mostNested = 17;

struct Place {
    std::uint32_t line = 1;
    std::string source = "ZZ";
};

// The characters read last; those never written are NUL.
struct Echo {
    std::array<char, 513> ring{};
    std::size_t next = 0;
    std::size_t mark = 0;
    Place place;
    std::vector<Place> outer;
    std::size_t depth = 0; // also counts what the list above had no room for
};

constinit Lasting<Echo> echo;
constinit bool messages = false;
constinit bool editorSupport = false;
constinit bool endAtError = false;
constinit SEchoBufHandler handler = SEchoBuf_NopEH;

// Takes the echoed source out of the ring, with the mark and the line number behind it.
std::string TakeSource() {
    std::string text;
    std::size_t lineStart = 0, column = npos;
    for (std::size_t i = 0; i < echo->ring.size(); ++i) {
        const std::size_t at = (echo->next + i) % echo->ring.size();
        if (i > 0 && at == echo->mark) column = text.size() - lineStart;
        const char c = std::exchange(echo->ring[at], '\0');
        if (c == '\n' || (c >= ' ' && c != 127)) text += c;
        if (c == '\n') lineStart = text.size();
    }
    if (column == npos) column = text.size() - lineStart; // nothing was read since the mark
    echo->next = echo->mark = 0;
    text += "\n" + std::string(column, ' ') + "^ *** \n";
    return text + SPrintf_Format("%3d : ", echo->place.line);
}

std::string MessageOf(std::string_view section, std::uint32_t code, std::string_view insertion,
                      std::uint32_t line) {
    std::string text;
    std::string name = DirAcces_EnvVar("YOLTERR");
    if (name.empty()) name = "yolterr.srf";
    const ErrorLevel level; // without a catalogue the numbers must do
    Owned<Catalogue> catalogue = Catalog_OpenCatalogue(name);
    if (catalogue) Catalog_GetString(catalogue, section, code, text);
    if (!catalogue || Catalog_catError != catNone)
        return SPrintf_Format("unknown Syntax Error (no message text availabel, %s, %d) !", section, code);
    if (line != 0) {
        if (const std::size_t at = text.find('@'); at != npos) text.replace(at, 1, insertion);
        text += std::to_string(line);
    }
    return text + " !";
}

void WriteForEditor(std::uint32_t line, std::string_view report) {
    const ErrorLevel level;
    const FileIO_Guard file(FileIO_Create("syntax.err", FileAccessMode::Write));
    if (!file) return;
    OutIn_WriteStringLn(file, echo->place.source);
    OutIn_WriteCardLn(file, line, 0);
    OutIn_WriteString(file, report);
}

} // namespace

void SEchoBuf_Error(std::string_view section, std::uint32_t code) {
    SEchoBuf_ExtendedError(section, code, "???", 0);
}

void SEchoBuf_ExtendedError(std::string_view section, std::uint32_t code, std::string_view text,
                            std::uint32_t line) {
    if (!messages || SEchoBuf_errorCount >= mostShown) {
        ++SEchoBuf_errorCount;
        return;
    }
    const std::string source = TakeSource();
    std::string report = MessageOf(section, code, text, line);
    if (handler == SEchoBuf_NopEH) {
        OutIn_WriteStringLn(FileIO_stderr, "\n" + source + report);
    } else {
        report.insert(0, source);
        handler(report);
    }
    ++SEchoBuf_errorCount;
    const std::uint32_t shownLine = line != 0 ? line : echo->place.line;
    if (editorSupport && SEchoBuf_errorCount == 1) WriteForEditor(shownLine, report);
    if (endAtError) {
        OutIn_WriteStringLn(FileIO_stderr, SPrintf_Format("source file:%s, line:%d\n------Program aborted",
                                                          echo->place.source, shownLine));
        Processe_SetExitStatus(ExitStatus::Fatal);
        Processe_Exit();
    }
}

bool SEchoBuf_MessageOnError(bool on) {
    return std::exchange(messages, on);
}

void SEchoBuf_DefineErrorHandler(SEchoBufHandler newHandler) {
    handler = newHandler;
}

void SEchoBuf_NopEH(std::string_view) {}

void SEchoBuf_EditorSupport(bool on, std::string_view sourceName) {
    editorSupport = on;
    echo->place.source = UpToNul(sourceName);
}

void SEchoBuf_DebugOption(bool on) {
    endAtError = on;
}

void SEchoBuf_ClearBuffer() {
    echo->ring.fill('\0');
    echo->next = echo->mark = 0;
    echo->place.line = 1;
    echo->outer.clear();
    echo->depth = 0;
    SEchoBuf_errorCount = 0;
}

void SEchoBuf_PutChar(char c) {
    if (c == '\n') ++echo->place.line;
    echo->ring[echo->next] = c;
    echo->next = (echo->next + 1) % echo->ring.size();
}

void SEchoBuf_PutString(std::string_view text) {
    for (const char c : UpToNul(text)) SEchoBuf_PutChar(c);
}

void SEchoBuf_Mark() {
    echo->mark = echo->next;
}

void SEchoBuf_PushLineNr(std::string_view name) {
    if (echo->outer.size() < mostNested) echo->outer.push_back(echo->place);
    ++echo->depth;
    echo->place = {1, std::string(UpToNul(name))};
}

void SEchoBuf_PopLineNr() {
    if (echo->depth == 0) return;
    if (--echo->depth >= echo->outer.size()) return;
    echo->place = std::move(echo->outer.back());
    echo->outer.pop_back();
}

std::uint32_t SEchoBuf_CurrentLineNr() {
    return echo->place.line;
}

void SEchoBuf_CurrentSource(TextOut name) {
    name.set(echo->place.source);
}

void SEchoBuf_EchoAll() {
    const std::string source = TakeSource();
    if (handler == SEchoBuf_NopEH) OutIn_WriteString(FileIO_stderr, source);
}
