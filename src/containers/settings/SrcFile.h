// Settings of programs: typed variables with names, kept in small text files from one run to the next.
//
//     static constinit bool verbose = false;
//     SrcFile_DefineBool("verbose", verbose);
//     SrcFile_Load("engraver");            // .engraverrc: here, at home, or of the site
//     SrcFile_AutoSave(SrcFileLocation::Home);
//
// A file holds a line for each setting, "B verbose= ON", its type first. Saving takes over what others have
// changed in the file meanwhile and keeps settings that this program doesn't know.
//
// Bound variables are written by loads, saves and at the program's end, so they are global ones. Settings of
// the file that all programs share have names that begin with "[global]".
//
// Failures are raised in section "SrcFile".
#pragma once

#include "base/Text.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

void SrcFile_Body(); // loads the shared file

enum SrcFileError : std::uint8_t {
    srcNone = 0,
    srcDefinedAlready = 1,
    srcUnknown = 2, // also: known from a file only
    srcOtherType = 3,
    srcUnreadable = 4,
    srcRefused = 5, // by the check of a value, or when saving failed
    srcNoFile = 6
};
extern std::uint8_t SrcFile_error; // of the last operation

enum class SrcFileTypeKey : std::uint8_t {
    Bool = 0,
    Enum = 1,
    Card = 2,
    Int = 3,
    Real = 4,
    String = 5, // the first of four kinds of texts
    StringP = 6,
    StringF = 7,
    StringM = 8
};
enum class SrcFileTextKind : std::uint8_t { S = 0, P = 1, F = 2, M = 3 };
enum class SrcFileLocation : std::uint8_t { Customer = 0, Home = 1, Current = 2 };
using SrcFileText = Text<5120>;

// ---- Defining. The variable's value is the default; one that was loaded before replaces it. --------------

void SrcFile_DefineBool(std::string_view name, bool& variable);
void SrcFile_DefineEnum(std::string_view name, std::uint8_t& variable, std::uint8_t maximum);
void SrcFile_DefineCard(std::string_view name, std::uint32_t& variable);
void SrcFile_DefineInt(std::string_view name, std::int32_t& variable);
void SrcFile_DefineReal(std::string_view name, double& variable);
void SrcFile_DefineString(std::string_view name, SrcFileText& variable);

// With a description for the user; "<<group>>" may stand in front of it. The check, which may be null, can
// refuse values that the program sets.
template <class Value> using SrcFileCheck = bool (*)(Value value, void* clientData);
void SrcFile_SDefineBool(std::string_view name, std::string_view description, bool& variable);
void SrcFile_SDefineEnum(std::string_view name, std::string_view description, std::uint8_t& variable,
                         std::uint8_t maximum);
void SrcFile_SDefineCard(std::string_view name, std::string_view description,
                         SrcFileCheck<std::uint32_t> check, void* clientData, std::uint32_t& variable);
void SrcFile_SDefineInt(std::string_view name, std::string_view description, SrcFileCheck<std::int32_t> check,
                        void* clientData, std::int32_t& variable);
void SrcFile_SDefineReal(std::string_view name, std::string_view description, SrcFileCheck<double> check,
                         void* clientData, double& variable);
void SrcFile_SDefineString(std::string_view name, std::string_view description,
                           SrcFileCheck<std::string_view> check, void* clientData, SrcFileText& variable);
void SrcFile_SDefineStringS(std::string_view name, std::string_view description, SrcFileTextKind kind,
                            SrcFileCheck<std::string_view> check, void* clientData, SrcFileText& variable);

template <class E>
    requires(std::is_enum_v<E> && sizeof(E) == 1)
void SrcFile_SDefineEnum(std::string_view name, std::string_view description, E& variable, E maximum) {
    SrcFile_SDefineEnum(name, description, reinterpret_cast<std::uint8_t&>(variable),
                        static_cast<std::uint8_t>(maximum));
}
template <class E>
    requires(std::is_enum_v<E> && sizeof(E) == 1)
void SrcFile_DefineEnum(std::string_view name, E& variable, E maximum) {
    SrcFile_SDefineEnum(name, "", variable, maximum);
}

bool SrcFile_IsDefined(std::string_view name);
void SrcFile_SUndefine(std::string_view name); // also one that only a file knows
void SrcFile_UndefineI(std::string_view name);

// Called whenever the program sets the setting or a file brings its value; texts are passed on.
using SrcFileChange = void (*)(void* argument, std::string_view text);
void SrcFile_DefineICB(std::string_view name, SrcFileChange procedure, void* argument);

using SrcFileMessage = void (*)(std::string_view text);
void SrcFile_DefineMessageCallback(SrcFileMessage procedure); // for warnings; at first they are dropped
void SrcFile_NoMsg(std::string_view text);

// ---- Asking and setting --------------------------------------------------------------------------

bool SrcFile_QueryBool(std::string_view name);
std::uint32_t SrcFile_QueryCard(std::string_view name);
std::int32_t SrcFile_QueryInt(std::string_view name);
double SrcFile_QueryReal(std::string_view name);
void SrcFile_QueryString(std::string_view name, TextOut text);
void SrcFile_QueryStringS(std::string_view name, SrcFileTextKind& kind, TextOut text);

// These know settings of other programs, too, whose file was loaded.
bool SrcFile_QueryBoolForeignProcess(std::string_view name);
std::uint32_t SrcFile_QueryCardForeignProcess(std::string_view name);
std::int32_t SrcFile_QueryIntForeignProcess(std::string_view name);
double SrcFile_QueryRealForeignProcess(std::string_view name);
void SrcFile_QueryStringForeignProcess(std::string_view name, TextOut text);
void SrcFile_QueryStringSForeignProcess(std::string_view name, SrcFileTextKind& kind, TextOut text);

void SrcFile_SetBool(std::string_view name, bool value);
void SrcFile_SetCard(std::string_view name, std::uint32_t value);
void SrcFile_SetInt(std::string_view name, std::int32_t value);
void SrcFile_SetReal(std::string_view name, double value);
void SrcFile_SetString(std::string_view name, std::string_view text);
void SrcFile_SetStringS(std::string_view name, SrcFileTextKind kind, std::string_view text);
void SrcFile_SetStringSnoCB(std::string_view name, SrcFileTextKind kind,
                            std::string_view text); // unchecked; may change the kind

struct SrcFileDefault {
    std::string description; // without its group
    std::string name;
    SrcFileTypeKey type = SrcFileTypeKey::Bool;
};
// What has a description that doesn't begin with one of the words; the last in the alphabet comes first.
std::vector<SrcFileDefault> SrcFile_GetDefaultsList(std::string_view excludedWords);

// ---- Files. An empty name stands for the shared file. --------------------------------------------

void SrcFile_Load(std::string_view name); // the first one of: here, at home, the site's
void SrcFile_LoadFromLocation(std::string_view name, SrcFileLocation location);
void SrcFile_LoadFromLocationAndName(std::string_view name, SrcFileLocation location); // must be there, sound
void SrcFile_GetEntryFromLocation(std::string_view name, SrcFileLocation location, std::string_view key,
                                  TextOut value);

void SrcFile_Save(SrcFileLocation location); // to the file that was loaded last
void SrcFile_SaveGlobal(SrcFileLocation location);
void SrcFile_SaveToLocation(std::string_view name, SrcFileLocation location);
void SrcFile_AutoSave(SrcFileLocation location); // at the program's end

std::string SrcFile_BuildRCNameFullPath(std::string_view fileName, SrcFileLocation location);
