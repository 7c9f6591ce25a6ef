#include "containers/text/SMacros.h"

#include "base/files/DirAcces.h"
#include "base/files/OutIn.h"
#include "base/messages/Messages.h"
#include "base/texts/SPrintf.h"
#include "base/texts/StringOp.h"
#include "containers/text/FileBuf.h"
#include "containers/text/SEchoBuf.h"

#include <algorithm>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

constinit char SMacros_currChar = ' ';
constinit bool SMacros_ended = false;
constinit bool SMacros_unreadable = false;
constinit bool SMacros_unclosed = false;
constinit SMacrosWindow SMacros_window;

constexpr std::array<bool, 256> SMacros_special = [] {
    std::array<bool, 256> special{};
    for (const char c : {' ', '\t', '\f', '('}) special[static_cast<unsigned char>(c)] = true;
    return special;
}();

namespace {

constexpr std::size_t mostIncludes = 16;
constexpr std::size_t mostParameters = 64;
constexpr std::size_t longestBody = 8192;
constexpr std::size_t mostCalls = 256;           // one inside the other
constexpr std::size_t mostExpanded = 32'000'000; // characters for each input: calls can double and double
constexpr std::size_t mostIncluded = 10'000;     // files for each input, for the same reason
constexpr int mostEnvironmentRounds = 16;        // a value may name its own variable

struct Macro {
    std::vector<std::string> parameters;
    std::string body;
};

struct Call {
    SIdPoolId name;
    const Macro* macro;
    std::vector<std::string> arguments;
    char resume;                 // the character behind the call
    std::size_t at = 0;          // in the body
    std::size_t argument = npos; // being read in place of its name
    std::size_t argumentAt = 0;
};

struct Source {
    FileIO file;
    Owned<FileBuf> buffer;
    char resume = ' ';        // the outer file's current character
    std::size_t calls = 0;    // running when it was included; they wait for its end
    std::string pushedBack{}; // the last one comes next
    bool inPair = false;      // that is the second of two backslashes
};

struct Input {
    std::vector<Source> sources; // the main file and its includes
    std::vector<Call> calls;
    std::unordered_map<SIdPoolId, Macro> macros;
    std::string includePath = "SDLLIB";
    std::optional<SMacrosMissing> missing;
};

constinit Lasting<Input> input;
constinit bool inString = false;  // comments and blanks are text
constinit bool declaring = false; // references to parameters are text
constinit std::size_t expanded = 0, included = 0;
constinit std::uint32_t echoMode = 7;
constinit bool echoing = true;
constinit bool umlautsKnown = false;
constinit bool umlauts = false;

bool Error(std::uint32_t code) {
    SEchoBuf_Error("SMacros", code);
    return false;
}

bool IsBlank(int c) {
    return c == ' ' || c == '\t' || c == '\f';
}

bool IsWhite(char c) {
    return IsBlank(c) || c == '\n' || c == '\r';
}

// A call of the current file, not one that waits for its end.
bool CallIsRunning() {
    return !input->calls.empty() &&
           (input->sources.empty() || input->calls.size() > input->sources.back().calls);
}

void UpdateEcho() {
    const bool inMain = input->sources.size() <= 1;
    const bool outside = !CallIsRunning();
    const bool modes[] = {false, inMain && outside, outside, inMain, true};
    echoing = modes[echoMode % 5];
}

bool TexUmlauts() {
    if (!std::exchange(umlautsKnown, true)) umlauts = DirAcces_CheckFlag("TEX_UMLAUTS");
    return umlauts;
}

// Takes the buffer back from the fast reader.
void CloseWindow() {
    if (SMacros_window.next)
        input->sources.back().buffer->index =
            static_cast<std::size_t>(SMacros_window.next - input->sources.back().buffer->bytes.data());
    SMacros_window = {};
}

void OpenWindow() {
    if (echoing || input->sources.empty() || CallIsRunning() || TexUmlauts()) return;
    const Source& source = input->sources.back();
    if (!source.pushedBack.empty() || source.buffer->index == source.buffer->filled) return;
    const char* bytes = source.buffer->bytes.data();
    SMacros_window = {bytes + source.buffer->index, bytes + source.buffer->filled};
}

// ---- The current file ------------------------------------------------------------------------------

constexpr int endOfFile = -1;

int PeekOfFile() {
    Source& source = input->sources.back();
    if (!source.pushedBack.empty()) return static_cast<unsigned char>(source.pushedBack.back());
    const char c = FileBuf_ReadCh(*source.buffer);
    if (FileIO_ioError != ioNone) {
        if (FileIO_ioError != ioEndOfFile) SMacros_unreadable = true;
        return endOfFile;
    }
    --source.buffer->index;
    return static_cast<unsigned char>(c);
}

int NextOfFile() {
    const int c = PeekOfFile();
    if (c == endOfFile) return c;
    Source& source = input->sources.back();
    if (!source.pushedBack.empty()) {
        source.pushedBack.pop_back();
        return c;
    }
    ++source.buffer->index;
    if (echoing) {
        if (c == '\n' && echoMode < 5) FileIO_WriteChar(FileIO_stderr, '.');
        SEchoBuf_PutChar(c == '\n' || (c >= ' ' && c < 127) ? static_cast<char>(c) : '?');
    }
    return c;
}

// Of a letter that was none after all.
void PushBack(int c) {
    if (c != endOfFile) input->sources.back().pushedBack += static_cast<char>(c);
}

// Behind a backslash: the letter that it makes with the next characters, else the backslash itself.
int AccentedLetter() {
    struct Accent {
        char mark;
        std::string_view letters, accented;
    };
    static constexpr Accent accents[] = {
        {'"', "AOUaous", "\xC4\xD6\xDC\xE4\xF6\xFC\xDF"},
        {'\'', "Eaeou", "\xC9\xE1\xE9\xF3\xFA"},
        {'^', "AEIOUaeiou", "\xC2\xCA\xCE\xD4\xDB\xE2\xEA\xEE\xF4\xFB"},
        {'<', "AEIOUaeiou<", "\xC2\xCA\xCE\xD4\xDB\xE2\xEA\xEE\xF4\xFB\xAB"},
        {'~', "Naenou", "\xD1\xE0\xE8\xF1\xF2\xF9"},
        {'>', ">", "\xBB"},
    };
    static constexpr std::string_view controls = "bfnrt", meanings = "\b\f\n\r\t";

    const int mark = NextOfFile();
    if (mark == endOfFile) return '\\';
    input->sources.back().inPair = mark == '\\';
    if (const std::size_t i = controls.find(static_cast<char>(mark)); i != npos)
        return static_cast<unsigned char>(meanings[i]);
    for (const Accent& accent : accents) {
        if (accent.mark != mark) continue;
        const int letter = NextOfFile();
        const std::size_t i = letter == endOfFile ? npos : accent.letters.find(static_cast<char>(letter));
        if (i != npos) return static_cast<unsigned char>(accent.accented[i]);
        PushBack(letter);
    }
    PushBack(mark);
    return '\\';
}

bool SkipComment() {
    int previous = 0;
    for (std::size_t depth = 1; depth > 0;) {
        const int c = NextOfFile();
        if (c == endOfFile) {
            SMacros_unclosed = true;
            return Error(13);
        }
        const bool opens = previous == '(' && c == '*', closes = previous == '*' && c == ')';
        if (opens) ++depth;
        if (closes) --depth;
        previous = opens || closes ? 0 : c;
    }
    return true;
}

int NextWithoutComments() {
    const bool inPair = std::exchange(input->sources.back().inPair, false);
    int c = NextOfFile();
    if (c == '\\' && !inPair && TexUmlauts()) c = AccentedLetter();
    if (inString) return c;
    while (c == '(' && PeekOfFile() == '*') {
        NextOfFile();
        if (!SkipComment()) return endOfFile;
        c = NextOfFile();
    }
    if (!IsBlank(c)) return c;
    while (IsBlank(PeekOfFile())) NextOfFile();
    return ' ';
}

// ---- Calls of macros -------------------------------------------------------------------------------

// TRUE when a reference to a parameter begins here; it is skipped, and its argument comes next.
bool TakeReference(Call& call) {
    const std::string& body = call.macro->body;
    const std::size_t end = std::min(body.find_first_of("%\n", call.at), body.size());
    const auto& parameters = call.macro->parameters;
    const auto found = std::find(parameters.begin(), parameters.end(), body.substr(call.at, end - call.at));
    if (found == parameters.end()) return false;
    call.argument = static_cast<std::size_t>(found - parameters.begin());
    call.argumentAt = 0;
    call.at = std::min(end + 1, body.size());
    return true;
}

char NextOfCall() {
    for (;;) {
        Call& call = input->calls.back();
        ++expanded;
        if (call.argument != npos) {
            const std::string& argument = call.arguments[call.argument];
            if (call.argumentAt < argument.size()) return argument[call.argumentAt++];
            call.argument = npos;
        }
        if (call.at == call.macro->body.size()) {
            const char resume = call.resume;
            input->calls.pop_back();
            UpdateEcho();
            if (echoing) {
                SEchoBuf_PutChar(resume);
                SEchoBuf_PutChar('!');
            }
            return resume;
        }
        const char c = call.macro->body[call.at++];
        if (c != '%' || declaring || !TakeReference(call)) return c;
    }
}

bool IsBeingCalled(SIdPoolId name) {
    return std::any_of(input->calls.begin(), input->calls.end(),
                       [&](const Call& call) { return call.name == name; });
}

// ---- Includes --------------------------------------------------------------------------------------

void Tell(std::uint32_t code, std::string_view otherwise, std::string_view path) {
    if (echoMode >= 5) return;
    std::string pattern;
    Messages_GetMsg("SMacros", code, pattern);
    if (pattern.empty() || pattern.front() == '*') pattern = otherwise;
    OutIn_WriteStringLn(FileIO_stderr, SPrintf_Format(pattern, input->sources.size() - 1, path));
}

char LeaveInclude() {
    Tell(101, "--- leave include [%d]", "");
    SEchoBuf_PopLineNr();
    Source& source = input->sources.back();
    const char resume = source.resume;
    FileIO_Close(source.file);
    input->sources.pop_back();
    UpdateEcho();
    return resume;
}

bool ExpandEnvironment(std::string& name) {
    for (int round = 0; round < mostEnvironmentRounds; ++round) {
        std::string result;
        std::size_t at = 0;
        for (std::size_t dollar; (dollar = name.find('$', at)) != npos;) {
            std::size_t end = dollar + 1;
            while (end < name.size() && (StringOp_IsDecimalNum(name[end]) || name[end] == '_' ||
                                         (name[end] < 128 && StringOp_IsAlpha(name[end]))))
                ++end;
            result.append(name, at, dollar - at);
            if (end > dollar + 1) result += DirAcces_EnvVar(name.substr(dollar + 1, end - dollar - 1));
            at = end;
        }
        if (at == 0) return true;
        name = result + name.substr(at);
    }
    return false;
}

// The reader goes on without it, and its caller must know.
void Miss(std::string_view name, std::uint32_t code) {
    if (!input->missing)
        input->missing = {std::string(UpToNul(name)), SMacros_IsInInclude() ? -1 : SMacros_GetPos()};
    Error(code);
}

void StartSource(FileIO file, char resume, std::size_t calls) {
    Source source{file, FileBuf_InitBuffer(4096), resume, calls};
    FileBuf_StartRead(*source.buffer, file, 1);
    input->sources.push_back(std::move(source));
}

// ---- Declarations of macros ------------------------------------------------------------------------

std::string ReadParameterName() {
    const auto isLetter = [](char c) { return c < 128 && StringOp_IsAlpha(c); };
    std::string name;
    SMacros_SkipWhite();
    while (isLetter(SMacros_currChar) ||
           (!name.empty() && (StringOp_IsDecimalNum(SMacros_currChar) || SMacros_currChar == '_'))) {
        name += SMacros_currChar;
        SMacros_GetChar();
    }
    SMacros_SkipWhite();
    return name;
}

void ReadHeader(Macro& macro) {
    SMacros_SkipWhite();
    if (SMacros_currChar == '(') {
        do {
            if (macro.parameters.size() == mostParameters) {
                Error(8);
                break;
            }
            SMacros_GetChar();
            macro.parameters.push_back(ReadParameterName());
        } while (SMacros_currChar == ',');
        if (SMacros_currChar == ')') {
            SMacros_GetChar();
        } else {
            Error(7);
        }
        const auto unnamed = std::find(macro.parameters.begin(), macro.parameters.end(), "");
        macro.parameters.erase(unnamed, macro.parameters.end());
        SMacros_SkipWhite();
    }
    if (SMacros_currChar == ';') {
        SMacros_GetChar();
    } else {
        Error(14);
    }
}

// Up to END MACRO, declarations inside the body included.
void ReadBody(std::string& body) {
    std::size_t end = 0; // of the body, should MACRO follow
    bool endIsNear = false;
    char quote = '\0';
    bool escaped = false;
    for (std::size_t depth = 1; depth > 0;) {
        if (body.size() == longestBody || SMacros_AtEnd()) {
            SMacros_unclosed = true;
            Error(9);
            break;
        }
        const char c = SMacros_currChar;
        body += c;
        if (quote == '\0') {
            if (c == '"' || c == '\'') quote = c;
        } else if (escaped && (c == '"' || c == '\\')) {
            escaped = false;
        } else {
            escaped = c == '\\';
            if (c == quote) quote = '\0';
        }
        if (body.ends_with("END")) {
            end = body.size() - 3;
            endIsNear = true;
        } else if (body.ends_with("MACRO")) {
            const std::string_view between =
                std::string_view(body).substr(end, body.size() - 5 - end).substr(endIsNear ? 3 : 0);
            endIsNear = endIsNear && std::all_of(between.begin(), between.end(), IsWhite);
            depth = endIsNear ? depth - 1 : depth + 1;
            endIsNear = false;
        }
        inString = quote != '\0' && depth > 0;
        SMacros_GetChar();
    }
    inString = false;
    body.resize(end);
    if (body.empty()) body = " ";
}

// Exactly as many quoted texts as there are parameters.
bool ReadArguments(std::size_t count, std::vector<std::string>& arguments) {
    SMacros_SkipWhite();
    if (SMacros_currChar != '(') return Error(11);
    for (std::size_t i = 0; i < count; ++i) {
        if (i > 0 && SMacros_currChar != ',') return Error(15);
        SMacros_GetChar();
        SMacros_SkipWhite();
        const char quote = SMacros_currChar;
        if (quote != '"' && quote != '\'') return Error(11);
        Text<127> argument;
        SMacros_GetString(argument, quote);
        arguments.push_back(argument.str());
        if (SMacros_currChar == quote) SMacros_GetChar();
        SMacros_SkipWhite();
    }
    if (SMacros_currChar != ')') return Error(16);
    SMacros_GetChar();
    return true;
}

} // namespace

void SMacros_SetInput(FileIO file) {
    CloseWindow();
    while (input->sources.size() > 1) {
        FileIO_Close(input->sources.back().file);
        input->sources.pop_back();
    }
    input->sources.clear();
    input->calls.clear();
    input->missing.reset();
    inString = declaring = SMacros_ended = SMacros_unreadable = SMacros_unclosed = false;
    expanded = included = 0;
    StartSource(file, ' ', 0);
    UpdateEcho();
    SEchoBuf_ClearBuffer();
}

void SMacros_GetSpecialChar() {
    if (!inString && SMacros_window.next != SMacros_window.end && IsBlank(*SMacros_window.next)) {
        const char* next = std::find_if_not(SMacros_window.next, SMacros_window.end, IsBlank);
        if (next != SMacros_window.end) {
            SMacros_window.next = next;
            SMacros_currChar = ' ';
            return;
        }
    }
    CloseWindow();
    if (input->sources.empty()) {
        Messages_Error("SMacros", 6);
        SMacros_currChar = SMacros_end;
        return;
    }
    if (CallIsRunning()) {
        SMacros_currChar = NextOfCall();
    } else if (const int c = NextWithoutComments(); c != endOfFile) {
        SMacros_currChar = static_cast<char>(c);
    } else if (input->sources.size() > 1) {
        SMacros_currChar = LeaveInclude();
    } else {
        SMacros_currChar = SMacros_end;
        SMacros_ended = true;
    }
    OpenWindow();
}

void SMacros_RawGetChar() {
    if (SMacros_window.next != SMacros_window.end) {
        SMacros_currChar = *SMacros_window.next++;
        return;
    }
    const bool before = std::exchange(inString, true);
    SMacros_GetChar();
    inString = before;
}

void SMacros_SkipWhite() {
    while (IsWhite(SMacros_currChar)) SMacros_GetChar();
}

void SMacros_GetString(TextOut text, char quote) {
    std::string read;
    SMacros_RawGetChar();
    while (SMacros_currChar != quote) {
        if (SMacros_AtEnd()) {
            Error(2);
            break;
        }
        if (read.size() == text.capacity()) {
            Error(18);
            break;
        }
        char c = SMacros_currChar;
        SMacros_RawGetChar();
        if (c == '\\' && (SMacros_currChar == '"' || SMacros_currChar == '\\')) {
            c = SMacros_currChar;
            SMacros_RawGetChar();
        }
        read += c;
    }
    text.set(read);
}

void SMacros_Include(std::string_view name) {
    std::string path(UpToNul(name));
    if (!ExpandEnvironment(path)) return Miss(name, 3);
    // A file that ends with an INCLUDE has already been left, so one that names itself there never nests.
    if (input->sources.size() > mostIncludes || included == mostIncluded) return Miss(name, 1);
    FileIO file;
    {
        const ErrorLevel level;
        file = DirAcces_PathLookup(input->includePath, path, FileAccessMode::Read);
    }
    if (!file) return Miss(name, 3);
    CloseWindow();
    ++included;
    StartSource(file, SMacros_currChar, input->calls.size());
    SEchoBuf_PushLineNr(DirAcces_LastFilePath());
    UpdateEcho();
    Tell(102, "--- enter include [%d] %s", DirAcces_LastFilePath());
    SMacros_GetChar();
}

const std::optional<SMacrosMissing>& SMacros_Missing() {
    return input->missing;
}

void SMacros_MacroDeclare(SIdPoolId name) {
    if (SMacros_IsMacro(name) && !SMacros_DeleteMacro(name)) {
        Error(17);
        return;
    }
    Macro macro;
    declaring = true;
    ReadHeader(macro);
    ReadBody(macro.body);
    declaring = false;
    input->macros[name] = std::move(macro);
}

bool SMacros_MacroExpand(SIdPoolId name) {
    const auto found = input->macros.find(name);
    if (found == input->macros.end()) return false;
    if (input->calls.size() == mostCalls || expanded > mostExpanded) return Error(10);
    const Macro& macro = found->second;
    std::vector<std::string> arguments;
    if (!macro.parameters.empty() && !ReadArguments(macro.parameters.size(), arguments)) return Error(11);
    CloseWindow();
    if (echoing) SEchoBuf_PutChar('!');
    input->calls.push_back({name, &macro, std::move(arguments), SMacros_currChar});
    UpdateEcho();
    SMacros_currChar = ' ';
    return true;
}

bool SMacros_IsMacro(SIdPoolId name) {
    return input->macros.contains(name);
}

bool SMacros_DeleteMacro(SIdPoolId name) {
    return !IsBeingCalled(name) && input->macros.erase(name) > 0;
}

bool SMacros_EOM() {
    return !CallIsRunning();
}

std::uint32_t SMacros_EchoMode(std::uint32_t mode) {
    CloseWindow();
    const std::uint32_t before = std::exchange(echoMode, mode);
    UpdateEcho();
    return before;
}

void SMacros_SetTexUmlauts(bool on) {
    CloseWindow();
    umlautsKnown = true;
    umlauts = on;
}

void SMacros_DefineInclPath(std::string_view variable) {
    input->includePath = UpToNul(variable);
}

double SMacros_GetPos() {
    if (input->sources.empty()) return 0;
    const Source& source = input->sources.back();
    const std::size_t ahead =
        SMacros_window.next ? static_cast<std::size_t>(SMacros_window.next - source.buffer->bytes.data())
                            : source.buffer->index;
    return source.buffer->start + static_cast<double>(ahead) - 1;
}

bool SMacros_IsInInclude() {
    return input->sources.size() > 1;
}
