// Renaming schemes: how names of one pattern become names of another. They are kept in files ".qrs":
//
//     V2 [NAME1]<LAST=LETTER>1-20[DELIMITER]<"_">1-1[COUNTER]<0-999>3
//     => [1]^"-"[3]INC(1)
//     EXAMPLE "ab_007"
//
// makes AB-008 of ab_007: a name of up to 20 characters that ends in a letter, a delimiter and a counter of
// three digits are found; the new name has the first part in upper case, a dash, and the next counter.
//
// A scheme keeps in its parts what they matched and became last.
#pragma once

#include "base/Owned.h"
#include "base/Text.h"
#include "containers/text/SFormula.h"
#include "containers/text/SRenamOp.h"

#include <cstddef>
#include <cstdint>
#include <list>
#include <string>
#include <string_view>

enum class SRenameError : std::uint8_t {
    None = 0, // also for a file that isn't one of a scheme at all, or goes on behind its end
    CantWrite = 2,
    CantRead = 3,
    Scheme = 4, // null, or incomplete
    NoSegment = 5,
    NoName = 6,
    WriteFailed = 7,
    Symbol = 8, // of a file, as the next ones
    Quotes = 9, // a text with characters that a file can't hold
    Version = 10,
    Syntax = 11,
    Arithmetic = 13 // of a renaming
};
extern SRenameError SRename_error; // of the last operation

struct RenameScheme {
    RenameScheme() = default;
    RenameScheme(const RenameScheme&) = delete; // the destinations point to its sources
    RenameScheme& operator=(const RenameScheme&) = delete;

    std::list<RenameSource> sources{}; // in the order of the name
    std::list<RenameDestination> destinations{};
    std::string example{}; // "\|" may stand between its parts
};
void Free(RenameScheme* scheme) noexcept;

Owned<RenameScheme> SRename_Create();
void SRename_Destroy(Owned<RenameScheme>& scheme);

// Names of files get the suffix ".qrs" in place of their own.
Owned<RenameScheme> SRename_Load(std::string_view name); // null when it can't be read
bool SRename_Save(std::string_view name, const RenameScheme* scheme);
void SRename_CheckSuffix(std::string& name);

// ---- Renaming --------------------------------------------------------------------------------------

bool SRename_Rename(RenameScheme* scheme, std::string_view name, TextOut result); // FALSE: no such name
bool SRename_Match(RenameScheme* scheme, std::string_view name);                  // only finds the parts
bool SRename_IsRenaming(const RenameScheme* scheme);                              // builds new names at all

// What the parts matched; fixed texts count as SegmentKeyword::Chars.
bool SRename_IsKeyIncluded(const RenameScheme* scheme, SegmentKeyword keyword);
void SRename_GetContentForKey(const RenameScheme* scheme, SegmentKeyword keyword, TextOut text);
std::int32_t SRename_VariableIntValue(const RenameScheme* scheme, SegmentKeyword keyword); // 0 without one
void SRename_GetContentWithoutKey(const RenameScheme* scheme, SegmentKeyword keyword, TextOut text);
void SRename_GetContentKeyReplaced(const RenameScheme* scheme, SegmentKeyword keyword,
                                   std::string_view replacement, TextOut text);

void SRename_GetExampleAssignment(RenameScheme* scheme, TextOut example, TextOut result);
void SRename_DeleteSeps(TextOut text); // "\|"

// Formulas over VALUE, the number to change, and the numbers NUM1, NUM2 and COUNTER of the name. The message
// tells users what is wrong.
enum class SRenameVariable : std::uint8_t { Value = 0, Num1 = 1, Num2 = 2, Counter = 3 };
Owned<SFormula> SRename_CreateFormula(std::string_view text, TextOut message);
bool SRename_CheckFormula(std::string_view text, const RenameScheme& scheme, TextOut message);
void SRename_GetVariableName(SRenameVariable variable, bool localized, TextOut name);

// ---- Editing ---------------------------------------------------------------------------------------

// Positions count from 1; 0 is the first one too. Null when the position is out of reach.
RenameSource* SRename_GetSrcSegWithIndex(RenameScheme& scheme, std::size_t position);
RenameDestination* SRename_GetDstSegWithIndex(RenameScheme& scheme, std::size_t position);
RenameSource* SRename_InsertSrcSeg(RenameScheme& scheme, std::size_t position, RenameSource source);
RenameDestination* SRename_InsertDstSeg(RenameScheme& scheme, std::size_t position,
                                        RenameDestination destination);

// To in front of the part that stands at the position now; to its own position is one further to the front.
bool SRename_MoveDstSeg(RenameScheme& scheme, const RenameDestination* destination, std::size_t position);
void SRename_DestroySeg(RenameScheme& scheme, const RenameSource* source); // and all that it becomes
void SRename_DestroySeg(RenameScheme& scheme, const RenameDestination* destination);
