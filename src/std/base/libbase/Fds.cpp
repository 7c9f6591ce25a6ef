#include "std/base/libbase/Fds.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

namespace {

// A bit outside the set would be written over whatever lies behind it.
void Check(int descriptor) {
    if (descriptor >= 0 && descriptor < FD_SETSIZE) return;
    std::fprintf(stderr, "*** Descriptor %d doesn't fit into a set of %d\n", descriptor, FD_SETSIZE);
    std::abort();
}

} // namespace

void Free(FDS* set) noexcept {
    FreeRecord(set);
}

Owned<FDS> AllocFDS() {
    return MakeOwned<FDS>();
}

void FreeFDS(Owned<FDS>& set) {
    set = nullptr;
}

bool FDSEqual(const FDS* a, const FDS* b) {
    return a == b;
}

void FDSAssign(const FDS& source, FDS& target) {
    target = source;
}

std::size_t FDSSize() {
    return sizeof(FDS);
}

void FDZERO(FDS& set) {
    FD_ZERO(&set.bits);
}

void FDSET(int descriptor, FDS& set) {
    Check(descriptor);
    FD_SET(descriptor, &set.bits);
}

void FDCLR(int descriptor, FDS& set) {
    Check(descriptor);
    FD_CLR(descriptor, &set.bits);
}

bool FDISSET(int descriptor, const FDS& set) {
    Check(descriptor);
    return FD_ISSET(descriptor, &set.bits);
}

int FdMax(int a, int b) {
    return std::max(a, b);
}

const timeval* TOBlock() {
    return nullptr;
}

const timeval* TOPoll() {
    static constexpr timeval none{};
    return &none;
}

bool TOEqual(const timeval* a, const timeval* b) {
    return a == b;
}

void PESET(std::uint16_t mask, std::uint16_t& events) {
    events = static_cast<std::uint16_t>(events | mask);
}

void PECLR(std::uint16_t mask, std::uint16_t& events) {
    events = static_cast<std::uint16_t>(events & ~mask);
}

bool PEISSET(std::uint16_t mask, std::uint16_t events) {
    return (events & mask) != 0;
}

int VTOpen() {
    return 1;
}
int VTClose() {
    return 1;
}
int VTControlScreen() {
    return 1;
}
int VTHaveScreen() {
    return 1;
}
int VTSwitch() {
    return 1;
}
int VTFd() {
    return 0;
}
int VTRequestsPending() {
    return 0;
}
