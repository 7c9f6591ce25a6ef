// What becomes of an image's colours in an order: each is assigned to one of the order's colours, or gets one
// of the treatments of SColMap. In the list of the order's colours each is assigned its own number.
//
// An image that is opened with the clause ":c=file" is seen through the mapping in that file.
#pragma once

#include "base/Owned.h"
#include "colour/SColMap.h"
#include "colour/SColSepa.h"

#include <array>
#include <cstdint>
#include <list>
#include <string>
#include <string_view>

struct SImage;
struct SPSim;

enum class SImgSpCoCheck : std::uint8_t { Off = 0, Empty = 1, NonEmpty = 2, Unknown = 3 };
using SImgSpCoRGB = std::array<std::int32_t, 3>;

struct SImgSpCoEntry {
    Text<128> name; // escaped (SColMap_EscapeMeta); entries are found by it
    SColSepaChannel channel;
    std::int32_t assignment = SColMap_unassigned;
    SImgSpCoCheck check = SImgSpCoCheck::Off; // of an order colour

    // For editors.
    bool selected = false, checked = false;
    std::int32_t number = 0; // of the order colour, from 1
    Text<128> displayName, assignmentText;
    SImgSpCoRGB displayColor{};
};
using SImgSpCoList = std::list<SImgSpCoEntry>;

bool SImgSpCo_ValidColorName(std::string_view name);
bool SImgSpCo_Append(const SImgSpCoList& orderColors, SImgSpCoList& list, const SColSepaChannel& channel,
                     std::int32_t assignment); // FALSE: the new entry has no valid name
void SImgSpCo_Assign(const SImgSpCoList& orderColors, SImgSpCoEntry& entry, std::int32_t assignment);
void SImgSpCo_Assignment(const SImgSpCoList& orderColors, SImgSpCoEntry& entry); // only renews its text
void SImgSpCo_Remove(SImgSpCoList& list, const SImgSpCoEntry* entry);

SImgSpCoRGB SImgSpCo_ApproxColor(const SColSepaChannel& channel);
void SImgSpCo_ApproxColorInList(SImgSpCoEntry& entry);

// The first such entry, or null.
SImgSpCoEntry* SImgSpCo_FindColor(const SImgSpCoList& list, std::string_view escapedName);
SImgSpCoEntry* SImgSpCo_FindName(const SImgSpCoList& list, std::int32_t assignment);
SImgSpCoEntry* SImgSpCo_FindCategory(const SImgSpCoList& list, SColSepaKind kind);
SImgSpCoEntry* SImgSpCo_Selected(const SImgSpCoList& list);
SImgSpCoEntry* SImgSpCo_SelectedWithIndex(const SImgSpCoList& list, std::size_t& index);
SImgSpCoEntry* SImgSpCo_GetUnchecked(const SImgSpCoList& list);
bool SImgSpCo_ColorExist(const SImgSpCoList& list, std::string_view escapedName);
bool SImgSpCo_MultipleSelected(const SImgSpCoList& list);
bool SImgSpCo_HasUnchecked(const SImgSpCoList& list);
void SImgSpCo_UncheckAll(SImgSpCoList& list);

// Appends what the target lacks, up to the first colour on which the two disagree; `name` is that one's.
enum class SImgSpCoMerge : std::uint8_t {
    Merged = 0,
    OnlySourceAssigned = 1,
    OnlyTargetAssigned = 2,
    Differently = 3
};
SImgSpCoMerge SImgSpCo_MergeColorMappings(const SImgSpCoList& orderColors, const SImgSpCoList& source,
                                          SImgSpCoList& target, TextOut name);

// The channels as they will print. FALSE for an empty mapping.
bool SImgSpCo_TransformColorTypeToSemantics(const SImgSpCoList& mapping, const SImgSpCoList& orderColors,
                                            SColSepaTable& table);

// ---- Files. Nothing is raised -------------------------------------------------------------------------

// Appends to the mapping, and gives the order colours their checks and opacities.
enum class SImgSpCoLoaded : std::uint8_t { Done = 0, NotOpened = 1, Syntax = 2 };
SImgSpCoLoaded SImgSpCo_Load(std::string_view path, SImgSpCoList& orderColors, SImgSpCoList& mapping);

enum class SImgSpCoSaved : std::uint8_t { Done = 0, NoMapping = 1, Failed = 2 }; // the old file stays then
SImgSpCoSaved SImgSpCo_Save(std::string_view path, const SImgSpCoList& orderColors,
                            const SImgSpCoList& mapping);

bool SImgSpCo_ContainsChangedColors(const SImgSpCoList& orderColors, const SImgSpCoList& mapping,
                                    std::string_view path); // FALSE when it can't be read
void SImgSpCo_DumpTable(std::string_view title, const SImgSpCoList& orderColors, const SImgSpCoList& mapping);

// ---- Images -------------------------------------------------------------------------------------------

// An image that delivers the process inks, the first three with black and the spot colours printed over them,
// and behind them the channels that are left unchanged. With fewer than three inks all are plain, in the
// table's order. It is the same image without the clause, and after a failure, which is left in
// SImage_imgError.
Owned<SImage> SImgSpCo_CreateImgHandle(Owned<SImage> image, std::string_view options);

// The channels that take part, and how many they become.
std::int32_t SImgSpCo_DetermineChannels(const SColSepaTable& table, const SImgSpCoList& mapping,
                                        ChannelSet& set);
void SImgSpCo_SetPrintForSpecialColors(const SImgSpCoList& mapping, const SColSepaTable& table,
                                       SPSim* simulation, std::int32_t channels);
std::int32_t SImgSpCo_ConvertColor(double percent); // to a byte's range
