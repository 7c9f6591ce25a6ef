#include "containers/lists/SwitchBd.h"

#include "containers/lists/SLnkList.h"

struct SwitchBd {
    SwitchBdInlet* inlets = nullptr;
};

struct SwitchBdInlet {
    SwitchBdInlet* next;
    SwitchBd* board; // null once the board has gone
    SwitchBdProcedure procedure;
};

namespace {

void Deliver(const SwitchBd* board, const SwitchBdInlet* sender, void* message) {
    for (const SwitchBdInlet* inlet = board ? board->inlets : nullptr; inlet; inlet = inlet->next)
        if (inlet != sender) inlet->procedure(message);
}

} // namespace

void Free(SwitchBd* board) noexcept {
    for (SwitchBdInlet* inlet = board->inlets; inlet; inlet = inlet->next) inlet->board = nullptr;
    FreeRecord(board);
}

void Free(SwitchBdInlet* inlet) noexcept {
    if (inlet->board) SLnkList_Remove(inlet->board->inlets, inlet);
    FreeRecord(inlet);
}

Owned<SwitchBd> SwitchBd_Create() {
    return MakeOwned<SwitchBd>();
}

void SwitchBd_Destroy(Owned<SwitchBd>& board) {
    if (board && !board->inlets) board = nullptr;
}

void SwitchBd_NoMsg(void*) {}

Owned<SwitchBdInlet> SwitchBd_CreateInlet(SwitchBd* board, SwitchBdProcedure procedure) {
    if (!board) return nullptr;
    auto inlet = MakeOwned<SwitchBdInlet>(nullptr, board, procedure);
    SLnkList_Prepend(board->inlets, inlet.get());
    return inlet;
}

void SwitchBd_DestroyInlet(Owned<SwitchBdInlet>& inlet) {
    inlet = nullptr;
}

void SwitchBd_Message(const SwitchBdInlet* sender, void* message) {
    if (sender) Deliver(sender->board, sender, message);
}

void SwitchBd_WallMessage(const SwitchBd* board, void* message) {
    Deliver(board, nullptr, message);
}
