// Queues of byte blocks, copied in and out. A null queue is an empty one.
#pragma once

#include "base/Bytes.h"
#include "base/Owned.h"

#include <cstddef>

struct Queues;
void Free(Queues* queue) noexcept;

Owned<Queues> Queues_Create();
void Queues_Destroy(Owned<Queues>& queue);
bool Queues_Empty(const Queues* queue);

void Queues_Append(Queues* queue, BytesIn element);
std::size_t Queues_Fetch(Queues* queue, BytesOut element); // removes it; answers the bytes that fitted, or 0
bool Queues_Contains(const Queues* queue, BytesIn element);

// The elements in turn, without removing them; one walk at a time.
std::size_t Queues_GetFirst(Queues* queue, BytesOut element);
std::size_t Queues_GetNext(Queues* queue, BytesOut element);
