#include "containers/lists/Queues.h"

#include <algorithm>
#include <cstring>
#include <deque>
#include <vector>

using Element = std::vector<std::byte>;

struct Queues {
    std::deque<Element> elements{};
    std::size_t next = 0; // of the walk
};

namespace {

std::size_t Copy(const Element& element, BytesOut out) {
    const std::size_t count = std::min(element.size(), out.size());
    if (count > 0) std::memcpy(out.data(), element.data(), count);
    return count;
}

} // namespace

void Free(Queues* queue) noexcept {
    FreeRecord(queue);
}

Owned<Queues> Queues_Create() {
    return MakeOwned<Queues>();
}

void Queues_Destroy(Owned<Queues>& queue) {
    queue = nullptr;
}

bool Queues_Empty(const Queues* queue) {
    return !queue || queue->elements.empty();
}

void Queues_Append(Queues* queue, BytesIn element) {
    if (queue) queue->elements.emplace_back(element.begin(), element.end());
}

std::size_t Queues_Fetch(Queues* queue, BytesOut element) {
    if (Queues_Empty(queue)) return 0;
    const std::size_t count = Copy(queue->elements.front(), element);
    queue->elements.pop_front();
    queue->next -= std::min<std::size_t>(queue->next, 1);
    return count;
}

bool Queues_Contains(const Queues* queue, BytesIn element) {
    return queue && std::ranges::any_of(queue->elements, [&](const Element& each) {
               return std::ranges::equal(each, element);
           });
}

std::size_t Queues_GetFirst(Queues* queue, BytesOut element) {
    if (queue) queue->next = 0;
    return Queues_GetNext(queue, element);
}

std::size_t Queues_GetNext(Queues* queue, BytesOut element) {
    return queue && queue->next < queue->elements.size() ? Copy(queue->elements[queue->next++], element) : 0;
}
