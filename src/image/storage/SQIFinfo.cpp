#include "image/storage/SQIFinfo.h"

#include "base/files/DirAcces.h"
#include "base/files/SFilMisc.h"
#include "base/messages/Messages.h"
#include "base/process/Processe.h"
#include "base/texts/SPrintf.h"
#include "base/texts/StringOp.h"
#include "image/storage/SQIF.h"
#include "image/storage/TagValues.h"

#include <algorithm>

namespace {

// No slash of the caller's ends the pattern or the replacement.
std::string EscapeSlashes(std::string_view text) {
    std::string result;
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (text[i] == '/') result += '\\';
        if (text[i] == '\\' && i + 1 < text.size()) result += text[i++]; // escapes what follows
        result += text[i];
    }
    return result;
}

} // namespace

void SQIFinfo_SaveBuffer(SQIF* file, std::string_view name, BytesIn buffer) {
    if (!file) return;
    SQIF_TagInsertOrReplace(*file, name, TagValues_NotEmpty(buffer));
}

bool SQIFinfo_LoadBuffer(SQIF* file, std::string_view name, std::string& buffer) {
    return file && SQIF_TagRetrieve(*file, name, buffer);
}

void SQIFinfo_SaveString(SQIF* file, std::string_view name, std::string_view text) {
    if (file) SQIF_TagInsertOrReplace(*file, name, UpToNul(text));
}

bool SQIFinfo_LoadString(SQIF* file, std::string_view name, TextOut text) {
    std::string stored;
    if (!SQIFinfo_LoadBuffer(file, name, stored)) return false;
    text.set(stored);
    return true;
}

void SQIFinfo_SaveInteger(SQIF* file, std::string_view name, std::int32_t value) {
    SQIFinfo_SaveString(file, name, std::to_string(value));
}

bool SQIFinfo_LoadInteger(SQIF* file, std::string_view name, std::int32_t& value) {
    std::string text;
    return SQIFinfo_LoadString(file, name, text) && TagValues_ReadInteger(text, value);
}

void SQIFinfo_SaveReal(SQIF* file, std::string_view name, double value) {
    SQIFinfo_SaveString(file, name, TagValues_TextOf(value));
}

bool SQIFinfo_LoadReal(SQIF* file, std::string_view name, double& value) {
    std::string text;
    return SQIFinfo_LoadString(file, name, text) && TagValues_ReadReal(text, value);
}

void SQIFinfo_RemoveId(SQIF* file, std::string_view name) {
    if (file) SQIF_TagDestroy(*file, name);
}

bool SQIFinfo_SaveFileContent(SQIF* file, std::string_view name, std::string_view path) {
    std::string packed;
    if (!file || !TagValues_PackFile(path, packed)) return false;
    const ErrorLevel level;
    SQIFinfo_SaveBuffer(file, name, packed);
    return Messages_ErrorCount(true) == 0;
}

bool SQIFinfo_LoadFileContent(SQIF* file, std::string_view name, std::string_view path) {
    std::string packed;
    return SQIFinfo_LoadBuffer(file, name, packed) && TagValues_UnpackFile(packed, path);
}

bool SQIFinfo_PatchFileContent(SQIF* file, std::string_view name, std::string_view pattern,
                               std::string_view replacement) {
    std::string before, after;
    SFilMisc_CreateTmpName(before, ".dta");
    SFilMisc_CreateTmpName(after, ".dta");
    const std::string script =
        "1,$s/" + EscapeSlashes(UpToNul(pattern)) + "/" + EscapeSlashes(UpToNul(replacement)) + "/g";
    const std::string command = SPrintf_Format("sed --sandbox %s < %s > %s", ShellQuote(script),
                                               ShellQuote(before), ShellQuote(after));
    const bool patched = SQIFinfo_LoadFileContent(file, name, before) && !Processe_System(command) &&
                         SQIFinfo_SaveFileContent(file, name, after);
    DirAcces_RemoveFile(before);
    DirAcces_RemoveFile(after);
    return patched;
}
