// A reference to one separation of a print layout, or to a one-up. As a text, "/o/AB12_1.ldl (Cyan) #2", it
// names the frame with which the separation begins on a cylinder; a frame named "ENDGRAVFILE" ends it.
#pragma once

#include "base/Text.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

struct LDparts;

inline constexpr std::string_view FLGraSep_endName = "ENDGRAVFILE";

struct FLGraSep {
    std::string ldlName;
    Text<128> sepName;
    std::int32_t number = 0; // tells several placements of one separation apart
    bool operator==(const FLGraSep&) const = default;
};

FLGraSep FLGraSep_Create(std::string_view ldlName, std::string_view sepName);
std::optional<FLGraSep> FLGraSep_CreateFromString(std::string_view text);
std::optional<FLGraSep> FLGraSep_CreateFromPart(const LDparts* part); // only of a start frame
std::string FLGraSep_ToString(const FLGraSep& separation);
std::string FLGraSep_SepToImportStr(std::string_view text); // without the number

// The text with the path of its layout changed. One that is no reference stays as it is.
std::string FLGraSep_ConvertPath(std::string_view text, void (*convert)(std::string& path));

bool FLGraSep_IsSepString(std::string_view text);
bool FLGraSep_IsSepStart(const LDparts* part);
bool FLGraSep_IsSepEnd(const LDparts* part);

bool FLGraSep_EqualImport(const FLGraSep& a, const FLGraSep& b); // but for the number
bool FLGraSep_IsPrintLayoutSep(const FLGraSep& separation);      // else it is a one-up

// For the user, without directories.
std::string FLGraSep_GetSeparation(const FLGraSep& separation);  // empty for a one-up
std::string FLGraSep_GetDescription(const FLGraSep& separation); // "AB12_1 (Cyan)"
bool FLGraSep_GetPrintLayoutName(const FLGraSep& separation, std::string& name);
bool FLGraSep_GetOneupName(const FLGraSep& separation, std::string& name); // with its suffix
