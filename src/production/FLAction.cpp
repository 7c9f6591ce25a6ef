#include "production/FLAction.h"

#include "production/FLNames.h"

namespace {

constexpr std::string_view actions[] = {"unknown",
                                        "create_order",
                                        "input",
                                        "create_printlayout",
                                        "create_cylinderlayout",
                                        "export_engravingdata",
                                        "transfer_engravingdata"};
constexpr std::string_view states[] = {"unknown", "todo", "todo_manually", "running", "done", "failed"};

} // namespace

FLActionSet FLAction_AllActionsSet() {
    return FLActionSet::fromBits((1 << std::size(actions)) - 1);
}

std::string FLAction_ActionToString(FLAction action) {
    return NameOf(action, actions, "action-");
}

bool FLAction_StringToAction(std::string_view text, FLAction& action) {
    return FindByName(text, actions, action);
}

FLActionLevel FLAction_Level(FLAction action) {
    switch (action) {
    case FLAction::Input:
    case FLAction::CreatePrintLayout:
        return FLActionLevel::PrintLayout;
    case FLAction::CreateCylinderLayout:
    case FLAction::ExportEngravingData:
    case FLAction::TransferEngravingData:
        return FLActionLevel::Cylinder;
    default:
        return FLActionLevel::Order;
    }
}

std::string FLAction_StatusToString(FLActionStatus status) {
    return NameOf(status, states, "status-");
}

bool FLAction_StringToStatus(std::string_view text, FLActionStatus& status) {
    return FindByName(text, states, status);
}
