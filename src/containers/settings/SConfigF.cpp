#include "containers/settings/SConfigF.h"

#include "base/files/BFileIO.h"
#include "base/files/BOutIn.h"
#include "base/files/DirAcces.h"
#include "base/files/FileReplacement.h"
#include "base/files/OutIn.h"
#include "base/files/SFilMisc.h"
#include "base/messages/Messages.h"
#include "base/texts/StringOp.h"

#include <algorithm>
#include <optional>
#include <string>
#include <utility>

struct SConfigF {
    BFileIO file = {};       // that is read
    std::string target = {}; // of a file that is written; empty for one that is read
    std::optional<FileReplacement> replacement = {};
    bool wraps = false;
    std::string written = {};
    std::string line = {};
};

namespace {

constexpr std::size_t lineWidth = 80, tabWidth = 8;

std::string_view Unindented(std::string_view line) {
    line.remove_prefix(std::min(line.find_first_not_of(" \t"), line.size()));
    return line;
}

bool ReadLine(SConfigF& file, std::string& line) {
    ErrorLevel errors;
    return BOutIn_NextLine(file.file, line);
}

// Joins the lines that belong together and cuts the comment. What the scan has passed is not looked at again:
// a backslash may stand in front of the one that continues the line.
void Complete(SConfigF& file, std::string& line) {
    std::string next;
    for (std::size_t i = 0; i < line.size(); ++i) {
        if (line[i] == '#') {
            line.erase(i);
        } else if (line[i] == '\\' && i + 1 == line.size()) {
            line.erase(i);
            if (ReadLine(file, next)) line.append(Unindented(next));
            --i;
        } else if (line[i] == '\\' && line[i + 1] == '#') {
            line.erase(i, 1);
        } else if (line[i] == '\\' && line[i + 1] == ':') {
            ++i;
        }
    }
}

bool TakeField(std::string_view& text, TextOut field) {
    if (text.empty()) return false;
    std::string taken;
    std::size_t i = 0;
    for (; i < text.size() && text[i] != ':'; ++i) {
        if (text.substr(i).starts_with("\\:")) ++i;
        taken += text[i];
    }
    text.remove_prefix(std::min(i + 1, text.size()));
    field.set(taken);
    return true;
}

std::string Escaped(std::string_view field) {
    std::string text;
    for (const char c : UpToNul(field)) {
        if (c == ':' || c == '#' || c == '\n') text += '\\';
        text += c == '\n' ? 'n' : c;
    }
    return text;
}

std::size_t ColumnBehind(std::string_view line) {
    const std::size_t end = line.rfind('\n');
    return end == npos ? line.size() : line.size() - end - 1 + tabWidth;
}

} // namespace

void Free(SConfigF* file) noexcept {
    SConfigF_StartLine(*file);
    ErrorLevel errors;
    BFileIO_Close(file->file);
    if (auto& replacement = file->replacement; replacement && replacement->file()) {
        if (replacement->Finish(OutIn_WriteString(replacement->file(), file->written)))
            DirAcces_ChMod(file->target, 0666);
    }
    FreeRecord(file);
}

Owned<SConfigF> SConfigF_Open(std::string_view variable, std::string_view name) {
    ErrorLevel errors;
    BFileIO file = DirAcces_BPathLookup(variable, name, FileAccessMode::Read);
    if (!file) file = BFileIO_Open(name, FileAccessMode::Read);
    return file ? MakeOwned<SConfigF>(file) : nullptr;
}

Owned<SConfigF> SConfigF_Create(std::string_view variable, std::string_view name) {
    ErrorLevel errors;
    std::string target(name);
    if (!variable.empty()) {
        const std::string list = DirAcces_EnvVar(variable);
        target = DirAcces_IncludePath(std::string_view(list).substr(0, list.find(':')), name);
    }
    auto file = MakeOwned<SConfigF>();
    file->target = target;
    file->wraps = !SFilMisc_HasRightSuffix(name, ".jtp");
    if (!file->replacement.emplace(target).file()) return nullptr;
    return file;
}

void SConfigF_Close(Owned<SConfigF>& file) {
    file = nullptr;
}

void SConfigF_Rewind(SConfigF& file) {
    ErrorLevel errors;
    BFileIO_Seek64(file.file, 0, SeekOrigin::Start);
}

bool SConfigF_FirstField(SConfigF& file, TextOut field) {
    do {
        if (!ReadLine(file, file.line)) {
            file.line.clear();
            field.set("");
            return false;
        }
        const std::string_view content = Unindented(file.line);
        if (content.empty() || content[0] == '#') file.line.clear();
        Complete(file, file.line);
    } while (file.line.empty());
    return SConfigF_NextField(file, field);
}

bool SConfigF_NextField(SConfigF& file, TextOut field) {
    std::string_view rest = file.line;
    const bool found = TakeField(rest, field);
    file.line.erase(0, file.line.size() - rest.size());
    return found;
}

bool SConfigF_StrNextField(std::string_view& text, TextOut field) {
    text = UpToNul(text);
    text.remove_prefix(
        static_cast<std::size_t>(std::ranges::find_if_not(text, StringOp_IsWhiteOrLn) - text.begin()));
    return TakeField(text, field);
}

void SConfigF_SplitField(std::string_view field, TextOut key, TextOut value) {
    const std::string copy(UpToNul(field)); // either may be the field itself
    const std::size_t equals = copy.find('=');
    key.set(copy.substr(0, equals));
    value.set(equals == npos ? "" : copy.substr(equals + 1));
}

void SConfigF_AddField(SConfigF& file, std::string_view field) {
    if (file.target.empty()) return;
    const std::string text = Escaped(field);
    if (!file.line.empty()) {
        file.line += ':';
        if (file.wraps && ColumnBehind(file.line) + text.size() >= lineWidth) file.line += "\\\n\t";
    }
    file.line += text;
}

void SConfigF_StartLine(SConfigF& file) {
    if (file.target.empty() || file.line.empty()) return;
    std::string line = std::exchange(file.line, {});
    if (line.ends_with('\\')) line += "\\\n\t"; // or the next line would be read as this one's end
    file.written += line + "\n";
}

void SConfigF_Comment(SConfigF& file, std::string_view text) {
    if (!file.target.empty()) file.written += "#" + std::string(UpToNul(text)) + "\n";
}
