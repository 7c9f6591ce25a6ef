// A layout page: a backplane, alignment lines, and parts that lie on each other, the first at the bottom.
#pragma once

#include "base/Owned.h"
#include "base/files/FileIO.h"
#include "colour/SColSepa.h"
#include "layout/LDaligns.h"
#include "layout/LDbackpl.h"
#include "layout/LDparts.h"

#include <any>
#include <array>
#include <cstddef>
#include <cstdint>
#include <list>
#include <string>
#include <string_view>

struct LDpagesNode {
    Owned<LDparts> part;
    bool selected = true;
    std::uint64_t transient = 0;          // the holder's; a copy of the page doesn't take it
    std::array<std::uint64_t, 4> words{}; // the holder's
};
using LDpagesNodes = std::list<LDpagesNode>;

struct LDpagesAlignment {
    LDalignsLine line;
    bool selected = false;
    bool visible = true;
    bool magnetic = true;
    bool reservedFlag = false;
    std::uint64_t word = 0; // the holder's
};
using LDpagesAlignments = std::list<LDpagesAlignment>;

struct LDpages {
    std::string fileName = "./noname.ldl";
    LDbackpl backplane;
    LDpagesNodes parts;
    LDpagesAlignments alignments;
    SColSepaTable separations;
    std::any addon; // the production model's
};
void Free(LDpages* page) noexcept;

Owned<LDpages> LDpages_Create();
Owned<LDpages> LDpages_Copy(const LDpages* page);
void LDpages_Destroy(Owned<LDpages>& page);

// Told of each part that a page removes or marks, or takes with it when it ends. Null: nobody.
using LDpagesPartReleased = void (*)(LDpagesNode& node);
void LDpages_SetPartReleasedProc(LDpagesPartReleased procedure);

// ---- The parts. New nodes are selected; a node keeps its address but in the moves by one place. --------

LDpagesNode& LDpages_Add(LDpages& page, Owned<LDparts> part);
LDpagesNode& LDpages_Insert(LDpages& page, const LDpagesNode* after, Owned<LDparts> part); // null: in front
void LDpages_Append(LDpagesNodes& list, LDpagesNodes chain);
LDpagesNodes LDpages_Split(LDpagesNodes& list); // takes the selected ones out

std::size_t LDpages_Size(const LDpages& page);
std::size_t LDpages_NumSelected(const LDpages& page);
void LDpages_Unselect(LDpages& page);
LDparts* LDpages_FirstSelected(LDpages* page);
LDparts* LDpages_NextSelected(LDpages* page, const LDparts* part);
void LDpages_SelectInBBox(LDpages& page, const SGeo2DBox& box);
void LDpages_SelectInterBBox(LDpages& page, const SGeo2DBox& box); // touching counts

// Answers how many parts were looked at; without any the box stays as it is.
enum class LDpagesWhich : bool { All = false, Selected = true };
std::size_t LDpages_BBox(const LDpages* page, SGeo2DBox& box, LDpartsShape shape, LDpagesWhich which);

// The part with the nearest edge, or the topmost under the point. The view's size tells what is near.
enum class LDpagesPick : bool { Edge = false, Inside = true };
LDpagesNode* LDpages_WhatPicked(LDpages* page, const SGeo2DRect& view, LDpagesPick mode, SGeo2DPoint point);
bool LDpages_UsesFile(const LDpages* page, std::string_view fileName);

// These work on the selected parts. Those that stay, because they are locked or marked, go to the top.
enum class LDpagesRemoval : bool { Destroy = false, Mark = true }; // Mark: they become frames
void LDpages_DestroyParts(LDpages& page, LDpagesRemoval removal);
void LDpages_RemovePart(LDpages& page, const LDparts* part); // even a locked one; nothing is selected then

enum class LDpagesCopies : bool { InPlace = false, Offset = true }; // by 5 mm to the right and down
void LDpages_CopyParts(LDpages& page, LDpagesCopies place);         // the copies take the selection
void LDpages_MakeTop(LDpages& page);
void LDpages_MakeBottom(LDpages& page);
void LDpages_OneToTop(LDpages& page); // not locked ones
void LDpages_OneToBottom(LDpages& page);
void LDpages_LockParts(LDpages& page, bool locked); // and moves them to the top
void LDpages_Unlock(LDpages& page);                 // all

// ---- Alignment lines ---------------------------------------------------------------------------------

inline constexpr std::int32_t LDpages_anyGroup = 9999;
LDpagesAlignment& LDpages_AddAlignment(LDpages& page, const LDalignsLine& line);
void LDpages_RemoveAlignment(LDpages& page, const LDalignsLine* line); // that of one of its nodes
void LDpages_DestroyAll(LDpages& page, std::int32_t group);
// Takes out the lines of the group that have this angle; any angle, for one of 0 or less.
LDpagesAlignments LDpages_SplitAli(LDpagesAlignments& list, std::int32_t group, double angle);
void LDpages_SetMagnetic(LDpages& page, bool magnetic);
void LDpages_SetVisibility(LDpages& page, bool visible);

// ---- Parts that share an outline, by its name --------------------------------------------------------

bool LDpages_ShouldBeSameGeometry(const LDparts& a, const LDparts& b);
void LDpages_TransferGeometry(const LDparts& source, LDparts& target);
void LDpages_ReflectOutlineChange(LDpages& page, const LDparts& part);     // to the page's other parts
bool LDpages_UpdateOutlineFromChanges(LDparts& part, const LDpages& page); // from the first that changed it
void LDpages_TransferOutlineChanges(const LDpages& source, LDpages& target);

// Into the selected parts that aren't locked: as the other page has changed it, else from its file.
bool LDpages_LoadGeometry(LDpages& page, std::string_view outlineName, const LDpages* other);

// ---- The text form; LDIO keeps it in files -----------------------------------------------------------

enum class LDpagesError : std::uint8_t {
    None = 0,
    NoBegin = 1,
    NoEnd = 2,
    NoPage = 3,
    NoSemicolon = 4,
    BadItem = 5
};
extern LDpagesError LDpages_pgError; // reported as syntax errors

enum class LDpagesParts : bool { With = false, Without = true };
bool LDpages_Generate(FileIO file, const LDpages& page, LDpagesParts parts = LDpagesParts::With);

// From the lexer's current symbol on; LDscheme_Body has run. After an error null, or a part of the page.
Owned<LDpages> LDpages_Parse();
