#include "image/storage/MemManag.h"

#include "base/files/DirAcces.h"
#include "base/numbers/BConvert.h"

#include <algorithm>
#include <map>
#include <string>

namespace {

struct Budget {
    std::uint32_t size = 400;
    std::map<std::string, MemManagWeight, std::less<>> clients;

    Budget() {
        const std::string wanted = DirAcces_EnvVar("PHYSMEM");
        std::string_view text = wanted;
        BConvert_StrToCard(text, size);
    }
};
constinit Lasting<Budget> budget;

} // namespace

void MemManag_AnnounceMemDesire(std::string_view client, MemManagWeight weight) {
    budget->clients.emplace(UpToNul(client), weight);
}

std::uint32_t MemManag_GetMemSize(std::string_view client) {
    const auto found = budget->clients.find(UpToNul(client));
    if (found == budget->clients.end()) return 1;
    std::uint64_t weights = 0;
    for (const auto& [name, weight] : budget->clients) weights += static_cast<std::uint32_t>(weight);
    const std::uint64_t share = static_cast<std::uint32_t>(found->second) * std::uint64_t{budget->size};
    return static_cast<std::uint32_t>(std::max<std::uint64_t>(share / weights, 1));
}
