// Failures that the workflow shows and keeps, instead of raising them: a message of the catalogue with the
// values of its placeholders. Operations hand one out through a std::optional<FLError>&.
#pragma once

#include "base/Text.h"
#include "base/messages/SLanguage.h"
#include "containers/tables/SIdPool.h"
#include "production/FLAction.h"

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

enum class FLErrorKind : std::uint8_t { Unknown = 0, Action = 1, Import = 2 };
std::string FLError_ErrorKindToString(FLErrorKind kind);
bool FLError_StringToErrorKind(std::string_view text, FLErrorKind& kind); // FALSE: Unknown

struct FLError;
using FLErrorValue = std::variant<std::int32_t, double, std::string, FLError>; // "%d", "%f", "%s", "%s"

struct FLError {
    Text<128> section;
    std::int32_t number = -1; // none
    std::vector<FLErrorValue> values;
    std::string logFilename; // of details; may be empty
    FLErrorKind kind = FLErrorKind::Unknown;
    FLAction action = FLAction::Unknown; // of an action's error
    std::string importFilename;          // these two of an import's
    std::int64_t time = 0;
};

FLError FLError_Create(FLErrorKind kind, std::string_view section, std::int32_t number);
FLError FLError_CreateUnknownError(std::string_view section, std::int32_t number);
FLError FLError_CreateActionError(FLAction action, std::string_view section, std::int32_t number);
FLError FLError_CreateImportError(std::string_view section, std::int32_t number, std::int64_t time,
                                  std::string_view importFilename);

void FLError_AddValue(FLError& error, FLErrorValue value);
void FLError_AddString(FLError& error, std::string_view text);
void FLError_AddInt(FLError& error, std::int32_t value);
void FLError_AddReal(FLError& error, double value);
void FLError_AddError(FLError& error, const std::optional<FLError>& nested);

// The usual end of a failed operation: sets the error, with texts as its values, and answers FALSE.
template <class... Texts> bool FLError_Fail(std::optional<FLError>& error, std::string_view section,
                                            std::int32_t number, const Texts&... texts) {
    error = FLError_CreateUnknownError(section, number);
    (FLError_AddString(*error, texts), ...);
    return false;
}

bool FLError_GetImportFilename(const FLError& error, std::string& name); // FALSE: it has none
std::int64_t FLError_Time(const FLError& error);

// Of nested errors only kind, section and number count.
bool FLError_Equal(const FLError& a, const FLError& b);
bool FLError_EqualText(const FLError& a, const FLError& b);

std::string FLError_GetText(const FLError& error);
std::string FLError_GetTextI2N(const FLError& error, Language language); // Unknown: the user's

// In one line: KIND=unknownError TEXT/SECTION=FLServer TEXT/MSGNUM=3 TEXT/ADDTEXT_STRING=A\ B
std::string FLError_ToString(const FLError& error);
std::optional<FLError> FLError_CreateFromString(std::string_view text);

void FLError_Generate(SIdPoolId key, const std::optional<FLError>& error);
void FLError_Parse(std::optional<FLError>& error); // none when it names no message

// ---- The file error.db of a directory ------------------------------------------------------------

struct FLErrorDatabase {
    std::string path;
    std::vector<FLError> errors;
    bool modified = false;
    bool unread = false; // the file holds more than could be read, and won't be saved over
};

// A missing file is an empty database, and an empty database removes its file.
bool FLError_LoadDatabase(std::string_view directory, FLErrorDatabase& database,
                          std::optional<FLError>& error);
bool FLError_SaveDatabase(FLErrorDatabase& database, std::optional<FLError>& error);
const FLError* FLError_GetError(const FLErrorDatabase& database, std::size_t index); // null behind the last

// The file of a failed import is moved beside the database, which keeps only its latest error.
void FLError_AppendError(FLErrorDatabase& database, FLError error);
void FLError_ResetImportErrors(FLErrorDatabase& database, std::string_view importFilename);
std::string FLError_GetMyImportFilename(const FLErrorDatabase& database, std::string_view importFilename);
