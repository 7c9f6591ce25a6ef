// Switchboards: a message goes to the procedures of all inlets, the newest first, but not back to its sender.
#pragma once

#include "base/Owned.h"

struct SwitchBd;
struct SwitchBdInlet;
void Free(SwitchBd* board) noexcept;
void Free(SwitchBdInlet* inlet) noexcept;

Owned<SwitchBd> SwitchBd_Create();
void SwitchBd_Destroy(Owned<SwitchBd>& board); // only one without inlets; others stay

using SwitchBdProcedure = void (*)(void* message);
void SwitchBd_NoMsg(void* message); // for an inlet that only sends
Owned<SwitchBdInlet> SwitchBd_CreateInlet(SwitchBd* board, SwitchBdProcedure procedure);
void SwitchBd_DestroyInlet(Owned<SwitchBdInlet>& inlet);

void SwitchBd_Message(const SwitchBdInlet* sender, void* message);
void SwitchBd_WallMessage(const SwitchBd* board, void* message); // to all
