#include "engravers/mdc/AdvanceList.h"

#include "base/files/DirAcces.h"
#include "base/files/FileReplacement.h"
#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "base/texts/StringOp.h"
#include "engravers/EngraverFiles.h"

bool AdvanceList_Open(AdvanceList& list, std::string_view path, FileAccessMode mode,
                      FunctionRef<bool(std::string_view line)> read) {
    list.path = path;
    list.writing = mode != FileAccessMode::Read;
    if (list.writing) {
        const ErrorLevel level;
        return static_cast<bool>(FileReplacement(path).file()); // a trial
    }
    std::vector<std::string> lines;
    if (!EngraverFiles_ReadLines(path, lines)) return false;
    for (const std::string& line : lines) {
        const std::string_view text = StringOp_Stripped(line);
        if (!text.empty() && !text.starts_with('#') && !read(text)) return false;
    }
    return true;
}

bool AdvanceList_ReadRows(std::string_view& line, SMDCAdvance& advance) {
    return BConvert_StrToInt(line, advance.from) && BConvert_StrToInt(line, advance.to);
}

bool AdvanceList_First(AdvanceList* list, SMDCAdvance& advance) {
    if (list) list->cursor = 0;
    return AdvanceList_Next(list, advance);
}

bool AdvanceList_Next(AdvanceList* list, SMDCAdvance& advance) {
    if (!list || list->cursor >= list->advances.size()) return false;
    advance = list->advances[list->cursor++];
    return true;
}

bool AdvanceList_Close(const AdvanceList& list, std::string_view text) {
    if (!list.writing) {
        const ErrorLevel level;
        DirAcces_ChMod(list.path, 0666);
        return true;
    }
    if (list.advances.empty()) return DirAcces_RemoveFile(list.path);
    if (EngraverFiles_Save(list.path, text)) return true;
    DirAcces_RemoveFile(list.path);
    return false;
}
