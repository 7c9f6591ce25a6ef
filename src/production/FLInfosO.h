// What describes an order as a whole. It is kept in the tags of its info.qif; the separations lie beside
// that.
//
// Loading and saving reserve the file at the resource manager. Nothing is raised.
#pragma once

#include "base/Text.h"
#include "production/FLTypes.h"

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

enum class FLInfosOError : std::uint8_t {
    None = 0,
    NotReserved = 2, // within 3 seconds
    NotOpened = 3,
    Incomplete = 4, // what could be read is in the record
    NotSaved = 5
};
extern FLInfosOError FLInfosO_error; // of the last operation that may reach the file

// An image of a single copy, from which print layouts are built.
struct FLOneup {
    std::string name; // of its file
    Text<128> info;
};

struct FLOrderInfo {
    bool automaticOrder = false;
    FLOrderParams params;
    FLPrnLayoutParams prnLayoutDefaults;
    std::vector<FLOneup> oneups;
    std::size_t cursor = npos;
};

void FLInfosO_InitOrderParams(FLOrderParams& params); // with the site's one-up version
FLOrderInfo FLInfosO_Create();                        // likewise
bool FLInfosO_Load(FLOrderInfo& info, std::string_view order);
bool FLInfosO_Save(FLOrderInfo& info, std::string_view order); // the record takes that name
std::optional<FLOrderInfo> FLInfosO_CreateAndLoad(std::string_view order);

// A name without a suffix gets ".qif".
bool FLInfosO_GetFirstOneup(FLOrderInfo& info, std::string& name, TextOut description);
bool FLInfosO_GetNextOneup(FLOrderInfo& info, std::string& name, TextOut description);
void FLInfosO_AddOneup(FLOrderInfo& info, std::string_view name, std::string_view description); // in front

// These load, change and save under one reservation. A name that is there already gets the new description.
bool FLInfosO_AppendOneup(std::string_view order, std::string_view name, std::string_view description);
bool FLInfosO_DeleteOneup(std::string_view order, std::string_view name); // also that without its suffix
bool FLInfosO_ReplaceOneup(std::string_view order, std::string_view oldName, std::string_view newName);

// These read the file again only after it has changed. An order that can't be loaded has the defaults.
std::string FLInfosO_LoadOrderDesc(std::string_view order);
std::string FLInfosO_GetOneupDesc(std::string_view order, std::string_view name);
bool FLInfosO_HasOneups(std::string_view order);
bool FLInfosO_AutomaticOrder(std::string_view order);
FLOneupVersion FLInfosO_OneupVersion(std::string_view order); // these two matter at sites with both versions
double FLInfosO_LinesCMMechanical(std::string_view order);
