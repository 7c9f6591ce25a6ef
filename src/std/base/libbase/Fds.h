// Sets of descriptors, time-outs and poll events for the waits of sockets and pipes; and the operations
// of a virtual terminal, which this system has none of.
#pragma once

#include "base/Owned.h"

#include <cstddef>
#include <cstdint>
#include <sys/select.h>
#include <sys/time.h>

struct FDS {
    fd_set bits;
};
void Free(FDS* set) noexcept;

Owned<FDS> AllocFDS(); // undefined until FDZERO
void FreeFDS(Owned<FDS>& set);
inline constexpr FDS* FDSNil() {
    return nullptr;
}
bool FDSEqual(const FDS* a, const FDS* b); // the same set
void FDSAssign(const FDS& source, FDS& target);
std::size_t FDSSize();
void FDZERO(FDS& set);
void FDSET(int descriptor, FDS& set); // 0 to 1023
void FDCLR(int descriptor, FDS& set);
bool FDISSET(int descriptor, const FDS& set);
int FdMax(int a, int b);

const timeval* TOBlock(); // null: without limit
const timeval* TOPoll();  // not at all
bool TOEqual(const timeval* a, const timeval* b);

void PESET(std::uint16_t mask, std::uint16_t& events);
void PECLR(std::uint16_t mask, std::uint16_t& events);
bool PEISSET(std::uint16_t mask, std::uint16_t events);

int VTOpen();
int VTClose();
int VTControlScreen();
int VTHaveScreen();
int VTSwitch();
int VTFd();
int VTRequestsPending();
