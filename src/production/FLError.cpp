#include "production/FLError.h"

#include "base/Near.h"
#include "base/files/DirAcces.h"
#include "base/files/FileReplacement.h"
#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "base/texts/SPrintf.h"
#include "containers/text/SDataIOFields.h"
#include "production/FLNames.h"

#include <deque>

namespace {

constexpr std::string_view kinds[] = {"unknownError", "actionError", "importError"};

bool NamesAMessage(const FLError& error) {
    return !error.section.empty() && error.number >= 0;
}

bool EqualValues(const FLErrorValue& a, const FLErrorValue& b) {
    const auto equal = [&]<class Value>(const Value& x) {
        const Value& y = std::get<Value>(b);
        if constexpr (std::same_as<Value, double>)
            return Near(x, y, 1e-7);
        else if constexpr (std::same_as<Value, FLError>)
            return x.kind == y.kind && x.number == y.number && x.section == y.section;
        else
            return x == y;
    };
    return a.index() == b.index() && std::visit(equal, a);
}

auto IsImportOf(std::string file) {
    return [file](const FLError& error) {
        return error.kind == FLErrorKind::Import && error.importFilename == file;
    };
}

// ---- The line --------------------------------------------------------------------------------------

void AppendPair(std::string& line, std::string_view key, std::string value) {
    if (value.empty()) return;
    StringOp_Escape(value, " \\");
    line.append(line.empty() ? "" : " ").append(key).append("=").append(value);
}

bool NextPair(std::string_view& line, std::string_view& key, std::string& value) {
    line.remove_prefix(std::min(line.find_first_not_of(' '), line.size()));
    const std::string_view token = StringOp_NextToken(line, ' ');
    const std::size_t sign = token.find('=');
    if (sign == npos || sign == 0) return false;
    key = token.substr(0, sign);
    value = token.substr(sign + 1);
    StringOp_Unescape(value);
    return true;
}

void TakePair(FLError& error, std::string_view key, std::string_view value) {
    if (key == "TEXT/SECTION") {
        error.section.set(value);
    } else if (key == "TEXT/MSGNUM") {
        BConvert_StrToInt(value, error.number);
    } else if (key == "TEXT/ADDTEXT_INTEGER") {
        BConvert_StrToInt(value, std::get<std::int32_t>(error.values.emplace_back(0)));
    } else if (key == "TEXT/ADDTEXT_REAL") {
        BConvert_StrToReal(value, std::get<double>(error.values.emplace_back(0.0)));
    } else if (key == "TEXT/ADDTEXT_STRING") {
        FLError_AddString(error, value);
    } else if (key == "TEXT/ADDTEXT_ERROR") {
        FLError_AddError(error, FLError_CreateFromString(value));
    } else if (key == "LOGFILENAME") {
        error.logFilename = value;
    } else if (key == "ACTION" && error.kind == FLErrorKind::Action) {
        FLAction_StringToAction(value, error.action);
    } else if (key == "IMPORTFILENAME" && error.kind == FLErrorKind::Import) {
        error.importFilename = value;
    } else if (key == "TIME" && error.kind == FLErrorKind::Import) {
        BConvert_StrToInt64(value, error.time);
    }
}

// ---- The record ------------------------------------------------------------------------------------

void Fields(SDataIOFields& io, FLError& error);

bool ValueField(SDataIOFields& io, FLErrorValue& value) {
    return io.one<std::int32_t>("ADD_VALUE_INTEGER", value) || io.one<double>("ADD_VALUE_REAL", value) ||
           io.one<std::string>("ADD_VALUE_STRING", value) ||
           (io.one<FLError>("ADD_VALUE_ERROR", value, Fields) && NamesAMessage(std::get<FLError>(value)));
}

void TextFields(SDataIOFields& io, FLError& error) {
    io("SECTION", error.section);
    io("MSG_NUM", error.number);
    if (io.writing()) {
        for (FLErrorValue& value : error.values) ValueField(io, value);
    } else if (FLErrorValue value; ValueField(io, value)) {
        error.values.push_back(std::move(value));
    }
}

void Fields(SDataIOFields& io, FLError& error) {
    io("TEXT", error, TextFields);
    if (io.when(!error.logFilename.empty())) io("LOG_FILENAME", error.logFilename);
    if (std::string name = FLError_ErrorKindToString(error.kind); io("KIND", name)) {
        if (FLErrorKind kind; FLError_StringToErrorKind(name, kind)) error.kind = kind;
    }
    if (error.kind == FLErrorKind::Action) {
        if (std::string name = FLAction_ActionToString(error.action); io("ACTION", name)) {
            if (FLAction action; FLAction_StringToAction(name, action)) error.action = action;
        }
    } else if (error.kind == FLErrorKind::Import) {
        io("IMPORT_FILENAME", error.importFilename);
        io("TIME", error.time);
    }
}

} // namespace

std::string FLError_ErrorKindToString(FLErrorKind kind) {
    return NameOf(kind, kinds, "errorKind-");
}

bool FLError_StringToErrorKind(std::string_view text, FLErrorKind& kind) {
    return FindByName(text, kinds, kind);
}

FLError FLError_Create(FLErrorKind kind, std::string_view section, std::int32_t number) {
    FLError error;
    error.kind = kind;
    error.section.set(section);
    error.number = number;
    return error;
}

FLError FLError_CreateUnknownError(std::string_view section, std::int32_t number) {
    return FLError_Create(FLErrorKind::Unknown, section, number);
}

FLError FLError_CreateActionError(FLAction action, std::string_view section, std::int32_t number) {
    FLError error = FLError_Create(FLErrorKind::Action, section, number);
    error.action = action;
    return error;
}

FLError FLError_CreateImportError(std::string_view section, std::int32_t number, std::int64_t time,
                                  std::string_view importFilename) {
    FLError error = FLError_Create(FLErrorKind::Import, section, number);
    error.importFilename = importFilename;
    error.time = time;
    return error;
}

void FLError_AddValue(FLError& error, FLErrorValue value) {
    error.values.push_back(std::move(value));
}

void FLError_AddString(FLError& error, std::string_view text) {
    FLError_AddValue(error, std::string(text));
}

void FLError_AddInt(FLError& error, std::int32_t value) {
    FLError_AddValue(error, value);
}

void FLError_AddReal(FLError& error, double value) {
    FLError_AddValue(error, value);
}

void FLError_AddError(FLError& error, const std::optional<FLError>& nested) {
    if (nested) FLError_AddValue(error, *nested);
}

bool FLError_GetImportFilename(const FLError& error, std::string& name) {
    name = error.kind == FLErrorKind::Import ? error.importFilename : "";
    return !name.empty();
}

std::int64_t FLError_Time(const FLError& error) {
    return error.kind == FLErrorKind::Import ? error.time : 0;
}

bool FLError_Equal(const FLError& a, const FLError& b) {
    return FLError_EqualText(a, b) && a.logFilename == b.logFilename && a.kind == b.kind &&
           (a.kind != FLErrorKind::Action || a.action == b.action) &&
           (a.kind != FLErrorKind::Import || (a.time == b.time && a.importFilename == b.importFilename));
}

bool FLError_EqualText(const FLError& a, const FLError& b) {
    return a.number == b.number && a.section == b.section &&
           std::ranges::equal(a.values, b.values, EqualValues);
}

std::string FLError_GetText(const FLError& error) {
    return FLError_GetTextI2N(error, Language::Unknown);
}

std::string FLError_GetTextI2N(const FLError& error, Language language) {
    if (!NamesAMessage(error)) return "";
    const auto code = static_cast<std::uint32_t>(error.number);
    std::string pattern;
    if (language == Language::Unknown) {
        Messages_GetMsg(error.section, code, pattern);
    } else {
        std::string name;
        SLanguage_LanguageToString3(language, name);
        Messages_GetForeignMsg(name, error.section, code, pattern);
    }

    std::deque<std::string> nested; // the values only point to their texts
    std::vector<SPrintfValue> values;
    const auto add = [&]<class Value>(const Value& value) {
        if constexpr (std::same_as<Value, FLError>)
            values.emplace_back(nested.emplace_back(FLError_GetTextI2N(value, language)));
        else
            values.emplace_back(value);
    };
    for (const FLErrorValue& value : error.values) std::visit(add, value);
    values.emplace_back(""); // an error kept by an older version lacks what its message has told since
    const std::string text = SPrintf_Fill(pattern, values);
    return error.kind == FLErrorKind::Import ? error.importFilename + ": " + text : text;
}

std::string FLError_ToString(const FLError& error) {
    std::string line;
    AppendPair(line, "KIND", FLError_ErrorKindToString(error.kind));
    AppendPair(line, "TEXT/SECTION", error.section.str());
    AppendPair(line, "TEXT/MSGNUM", std::to_string(error.number));
    for (const FLErrorValue& value : error.values) {
        if (const auto* integer = std::get_if<std::int32_t>(&value)) {
            AppendPair(line, "TEXT/ADDTEXT_INTEGER", std::to_string(*integer));
        } else if (const auto* real = std::get_if<double>(&value)) {
            std::string digits;
            BConvert_RealToStr(digits, 10, 8, *real);
            AppendPair(line, "TEXT/ADDTEXT_REAL", digits);
        } else if (const auto* text = std::get_if<std::string>(&value)) {
            AppendPair(line, "TEXT/ADDTEXT_STRING", *text);
        } else {
            AppendPair(line, "TEXT/ADDTEXT_ERROR", FLError_ToString(std::get<FLError>(value)));
        }
    }
    AppendPair(line, "LOGFILENAME", error.logFilename);
    if (error.kind == FLErrorKind::Action) AppendPair(line, "ACTION", FLAction_ActionToString(error.action));
    if (error.kind == FLErrorKind::Import) {
        AppendPair(line, "IMPORTFILENAME", error.importFilename);
        AppendPair(line, "TIME", std::to_string(error.time));
    }
    return line;
}

std::optional<FLError> FLError_CreateFromString(std::string_view text) {
    FLError error;
    std::string_view key;
    std::string value;
    if (!NextPair(text, key, value) || key != "KIND" || !FLError_StringToErrorKind(value, error.kind))
        return {};
    while (NextPair(text, key, value)) TakePair(error, key, value);
    return error;
}

void FLError_Generate(SIdPoolId key, const std::optional<FLError>& error) {
    if (error) SDataIO_Generate(key, *error, Fields);
}

void FLError_Parse(std::optional<FLError>& error) {
    SDataIO_Parse(*(error = FLError{}), Fields);
    if (!NamesAMessage(*error)) error.reset();
}

bool FLError_LoadDatabase(std::string_view directory, FLErrorDatabase& database,
                          std::optional<FLError>& error) {
    error.reset();
    database = {};
    database.path = DirAcces_IncludePath(directory, "error.db");
    ErrorLevel level;
    const FileIO file = FileIO_Open(database.path, FileAccessMode::Read);
    if (!file) {
        const bool isLink = DirAcces_ReadLink(database.path) != database.path; // to what is out of reach
        database.unread = FileIO_ioError != ioNotFound || isLink;
        return !database.unread || FLError_Fail(error, "FLError", 4, database.path);
    }
    SDataIO_StartParse(file);
    SDataIO_ParseFields([&](SIdPoolId field) {
        if (field != SIdPool_EnterId("ERROR")) return SDataIO_UnknownAttribute(field);
        SDataIO_Parse(database.errors.emplace_back(), Fields);
    });
    std::string unknown;
    SDataIO_FinishParse(unknown);
    database.unread = SDataIO_error != SDataIOError::None;
    level.CatchLogAndIgnore();
    return !database.unread || FLError_Fail(error, "FLError", 5, database.path);
}

bool FLError_SaveDatabase(FLErrorDatabase& database, std::optional<FLError>& error) {
    error.reset();
    const std::string& path = database.path;
    if (database.unread) return FLError_Fail(error, "FLError", 5, path);
    if (database.errors.empty()) return DirAcces_RemoveFile(path) || FLError_Fail(error, "FLError", 1, path);

    ErrorLevel level;
    FileReplacement replacement(path);
    bool written = bool(replacement.file());
    if (written) {
        SDataIO_StartGenerate(replacement.file(), 2);
        for (const FLError& entry : database.errors)
            SDataIO_Generate(SIdPool_EnterId("ERROR"), entry, Fields);
        written = SDataIO_FinishGenerateWithoutClose();
    }
    const bool saved = replacement.Finish(written);
    if (saved) {
        DirAcces_ChMod(path, 0666);
        database.modified = false;
    }
    level.CatchLogAndIgnore();
    if (!written) return FLError_Fail(error, "FLError", 2, path);
    return saved || FLError_Fail(error, "FLError", 3, path, path);
}

const FLError* FLError_GetError(const FLErrorDatabase& database, std::size_t index) {
    return index < database.errors.size() ? &database.errors[index] : nullptr;
}

void FLError_AppendError(FLErrorDatabase& database, FLError error) {
    if (error.kind == FLErrorKind::Import) {
        const std::string kept = FLError_GetMyImportFilename(database, error.importFilename);
        if (DirAcces_MoveFile(error.importFilename, kept)) error.importFilename = kept;
        const auto earlier = std::ranges::find_if(database.errors, IsImportOf(error.importFilename));
        if (earlier != database.errors.end()) database.errors.erase(earlier);
    }
    database.errors.push_back(std::move(error));
    database.modified = true;
}

void FLError_ResetImportErrors(FLErrorDatabase& database, std::string_view importFilename) {
    if (importFilename.empty()) return;
    if (std::erase_if(database.errors, IsImportOf(FLError_GetMyImportFilename(database, importFilename))) > 0)
        database.modified = true;
}

std::string FLError_GetMyImportFilename(const FLErrorDatabase& database, std::string_view importFilename) {
    std::string directory, name, other;
    DirAcces_ExcludePath(database.path, directory, other);
    DirAcces_ExcludePath(importFilename, other, name);
    return DirAcces_IncludePath(directory, name);
}
