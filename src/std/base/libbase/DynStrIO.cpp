#include "std/base/libbase/DynStrIO.h"

#include "std/base/libbase/Msg.h"

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <cstring>
#include <string>

std::uint32_t dysError = 0;
std::int32_t dysErrno = 0;

namespace {

// FALSE when nothing came. The text behind a NUL is dropped, or with nulSafe kept behind a blank.
bool ReadText(std::FILE* stream, std::string& text, std::size_t most, bool nulSafe) {
    text.clear();
    bool dropping = false, any = false;
    errno = 0;
    for (int c; text.size() < most && (c = std::getc(stream)) != EOF;) {
        any = true;
        if (c == '\0' && !nulSafe) dropping = true;
        if (!dropping || c == '\n') text += c == '\0' ? ' ' : static_cast<char>(c);
        if (c == '\n') break;
    }
    if (std::ferror(stream) != 0) {
        dysErrno = errno;
        dysError = 1;
        char reason[64];
        std::snprintf(reason, sizeof reason, "::internal error in %s: %d (%s)\n", "DSReadString", dysErrno,
                      std::strerror(dysErrno));
        MsgAddInfo(reason);
        MsgError("DynStrIO", 1);
    }
    return any;
}

void RaiseOpenEnd(std::int32_t line) {
    MsgAddInfo("line " + std::to_string(line));
    dysError = 3;
    MsgError("DynStrIO", 3);
}

// What a physical line adds to the logical one.
struct Content {
    std::size_t end = 0;     // of the content, without comment and backslash
    std::size_t comment = 0; // where it begins, or the line's end
    bool goesOn = false;

    Content(std::string_view line, std::size_t at, char commentChar, char& quote) {
        for (; at < line.size() && line[at] != commentChar; ++at) {
            const char c = line[at];
            if (c == '\\') {
                if (++at < line.size()) continue;
                goesOn = true;
                end = comment = line.size() - 1;
                return;
            }
            if (quote == '\0' && (c == '"' || c == '\'')) {
                quote = c;
            } else if (c == quote) {
                quote = '\0';
            }
        }
        end = comment = std::min(at, line.size());
    }
};

bool IsSpace(char c) {
    return std::isspace(c) != 0;
}

void Append(Owned<DynStr>* text, std::string_view more) {
    if (text) DSConcatStr(**text, more, *text);
}

} // namespace

void DSXReadString(std::FILE* stream, Owned<DynStr>& string, std::size_t limit, bool nulSafe,
                   bool keepNewline) {
    std::string text;
    ReadText(stream, text, limit > 1 ? limit - 1 : npos, nulSafe);
    if (!keepNewline && text.ends_with('\n')) text.pop_back();
    if (!string) string = DSCreateStr("", 1024);
    DSAssignStr(text, string);
}

void DSReadString(std::FILE* stream, Owned<DynStr>& string, std::size_t limit) {
    DSXReadString(stream, string, limit, false, false);
}

void DSWriteString(std::FILE* stream, const DynStr* string, bool newline) {
    const std::string_view text = DSView(string);
    std::fwrite(text.data(), 1, text.size(), stream);
    if (newline) std::putc('\n', stream);
}

void DSXReadLine(std::FILE* stream, Owned<DynStr>& line, char commentChar, Owned<DynStr>* comments,
                 Owned<DynStr>* trailingComment, std::int32_t& startLine, std::int32_t& lineNo) {
    DSAssignStr("", line);
    if (comments) DSAssignStr("", *comments);
    if (trailingComment) DSAssignStr("", *trailingComment);
    startLine = -1;

    std::string result, physical;
    char quote = '\0'; // open at the end of the line before
    bool goesOn = false;
    while (dysError == 0) {
        const bool read = ReadText(stream, physical, npos, false);
        if (dysError != 0 || (!read && quote == '\0')) break;
        if (physical.ends_with('\n')) physical.pop_back();
        std::size_t start = 0;
        if (quote == '\0') {
            startLine = lineNo;
            start = static_cast<std::size_t>(std::find_if_not(physical.begin(), physical.end(), IsSpace) -
                                             physical.begin());
        }
        ++lineNo;
        if (quote == '\0' && (start == physical.size() || physical[start] == commentChar)) {
            Append(comments, physical + "\n");
            continue;
        }
        if (physical.empty()) {
            RaiseOpenEnd(lineNo - 1);
            break;
        }
        const Content content(physical, start, commentChar, quote);
        Append(trailingComment,
               std::string_view(physical).substr(content.comment + (content.goesOn ? 1 : 0)));
        std::string_view text = std::string_view(physical).substr(start, content.end - start);
        const bool inQuote = quote != '\0' && content.goesOn;
        while (!inQuote && !text.empty() && IsSpace(text.back())) text.remove_suffix(1);
        result += text;
        goesOn = content.goesOn;
        if (!goesOn) {
            if (quote != '\0') RaiseOpenEnd(lineNo - 1);
            break;
        }
        if (!inQuote) result += ' ';
    }
    DSAssignStr(result, line);
}

void DSReadLine(std::FILE* stream, Owned<DynStr>& line, std::int32_t& startLine, std::int32_t& lineNo) {
    DSXReadLine(stream, line, '#', nullptr, nullptr, startLine, lineNo);
}

void DSWriteLine(std::FILE* stream, const DynStr& string, std::size_t width) {
    std::string_view text = DSView(&string);
    for (width = std::max<std::size_t>(width, 1); text.size() > width; text.remove_prefix(width)) {
        std::fwrite(text.data(), 1, width, stream);
        std::fputs("\n\\", stream);
    }
    std::fwrite(text.data(), 1, text.size(), stream);
    std::putc('\n', stream);
}

void DSRead(std::FILE* stream, Owned<DynStr>& string, std::size_t count) {
    DSAssignStr("", string);
    if (DSSize(*string) < count) DSSetSize(*string, count);
    DSSetUsed(*string, std::fread(DSStr(*string), 1, count, stream));
}

int DSRunCmd(std::string_view command, Owned<DynStr>& output, std::size_t limit) {
    command = UpToNul(command);
    if (command.empty()) return 0;
    std::FILE* pipe = popen(std::string(command).c_str(), "r");
    if (!pipe) return -1;
    std::string text;
    char piece[4096];
    while (const std::size_t length = std::fread(piece, 1, sizeof piece, pipe)) {
        text.append(piece, std::min(length, limit - text.size())); // the rest is read, so that it can end
    }
    std::erase(text, '\0');
    if (!output) output = DSCreateStr("", 4096);
    DSAssignStr(text, output);
    return pclose(pipe);
}

void DSDumpStats(std::FILE* stream, const DynStrStats& stats) {
    const struct {
        const char* name;
        std::uint32_t value;
    } fields[] = {
#define FIELD(name) {#name, stats.name}
        FIELD(sizeOfHeapStruct),
        FIELD(sizeOfDynStrStruct),
        FIELD(numberOfHeaps),
        FIELD(numberOfHeapSegments),
        FIELD(sizeOfHeaps),
        FIELD(freeInHeaps),
        FIELD(unusedByStrings),
        FIELD(numberOfUsedStrings),
        FIELD(numberOfFreeStrings),
        FIELD(sizeOfStrings),
        FIELD(usedByStrings),
        FIELD(maxSize),
        FIELD(maxUsed),
        FIELD(maxRefCount),
        FIELD(numberOfDSRmGarbageCalls),
        FIELD(numberOfReallocs),
        FIELD(numberOfExpandsInFreeSpace),
        FIELD(numberOfCopies),
        FIELD(numberOfNews),
        FIELD(numberOfReuses),
        FIELD(numberOfUnlinks),
        FIELD(numberOfXXX0),
        FIELD(numberOfXXX1),
#undef FIELD
    };
    for (const auto& [name, value] : fields) {
        std::fprintf(stream, "%-27s = %9d\n", name, static_cast<int>(value));
    }
}
