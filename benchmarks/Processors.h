// The measured thread and its peers have processors of their own: which ones they get changes the times.
#pragma once

inline constexpr int processorOfPeers = 1; // they share it

void RunOn(int processor);

// Other guests of the same machine may use a processor, too, which makes it up to half as fast.
void MoveToAQuietProcessor();
