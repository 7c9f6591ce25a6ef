// The steps of the workflow, and how far one has come.
#pragma once

#include "base/EnumSet.h"

#include <cstdint>
#include <string>
#include <string_view>

enum class FLAction : std::uint8_t {
    Unknown = 0,
    CreateOrder = 1,
    Input = 2,
    CreatePrintLayout = 3,
    CreateCylinderLayout = 4,
    ExportEngravingData = 5,
    TransferEngravingData = 6
};
using FLActionSet = EnumSet<FLAction>;
FLActionSet FLAction_AllActionsSet();
std::string FLAction_ActionToString(FLAction action);
bool FLAction_StringToAction(std::string_view text, FLAction& action); // FALSE: Unknown

// What an action works on.
enum class FLActionLevel : std::uint8_t { Order = 0, PrintLayout = 1, Cylinder = 2 };
FLActionLevel FLAction_Level(FLAction action);

enum class FLActionStatus : std::uint8_t {
    Unknown = 0,
    Todo = 1,
    TodoManually = 2,
    Running = 3,
    Done = 4,
    Failed = 5
};
std::string FLAction_StatusToString(FLActionStatus status);
bool FLAction_StringToStatus(std::string_view text, FLActionStatus& status); // FALSE: Unknown
