// The rows of the table that ./bench prints: operations beside the bound that they cannot beat.
#pragma once

#include "base/FunctionRef.h"

struct Goal {
    Goal(double most, const char* obstacle = "") : ratio(most), note(obstacle) {}

    double ratio;     // of both times
    const char* note; // what stands in its way, if it can't be met
};

struct Row {
    // "measure" prepares what it needs and then calls Compare, once.
    Row(const char* path, const char* bound, Goal goal, void (*measure)());
};

// Runs both in turn, often enough to tell their times apart from the machine's other work.
void Compare(FunctionRef<void()> path, FunctionRef<void()> bound);

// Ends the program: what was measured did not happen.
void Require(bool condition, const char* what);

// The compiler must compute the value, though nobody uses it.
template <class T> void Keep(const T& value) {
    asm volatile("" : : "m"(value) : "memory");
}
