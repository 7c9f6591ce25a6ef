#include "production/layouts/FLAddonTab.h"

#include "containers/tables/Hash.h"
#include "containers/text/SDataIOFields.h"
#include "production/layouts/FLDpages.h"

#include <algorithm>

namespace {

struct Entry {
    std::int32_t number = -1;
    std::optional<FLPartAddn> addon;
};

void EntryFields(SDataIOFields& io, Entry& entry) {
    io("ADDONID", entry.number);
    io.each("ADDON", entry.addon, FLPartAddn_Parse, FLPartAddn_Generate);
}

// The files have them in the order of a hash table.
void WriteEntries(SDataIOFields& io, FLAddonTab& table) {
    const Owned<Hash> order = Hash_CreateTable(32);
    for (auto& [number, addon] : table.addons)
        Hash_PutEntry(*order, static_cast<std::uint32_t>(number), &addon);
    std::uint32_t number = 0;
    for (void* addon = Hash_GetFirst(order, number); addon; addon = Hash_GetNext(order, number))
        io("PARTADDON", Entry{static_cast<std::int32_t>(number), *static_cast<FLPartAddn*>(addon)},
           EntryFields);
}

void Fields(SDataIOFields& io, FLAddonTab& table) {
    if (io.writing()) WriteEntries(io, table);
    if (Entry entry; io.old("PARTADDON", entry, EntryFields) && entry.number >= 0 && entry.addon)
        table.addons[entry.number] = std::move(*entry.addon);
}

} // namespace

std::optional<FLAddonTab> FLAddonTab_Create(LDpages& page, const FLAddInf& info) {
    FLAddonTab table{FLAddInf_LayoutType(&info), {}};
    FLDpages_VisitParts(page, [&](LDparts& part, const std::optional<FLGraSep>& separation) {
        FLPartAddn* addon = FLPartAddn_Of(part);
        part.addonNumber = addon ? static_cast<std::int32_t>(table.addons.size()) : -1;
        if (FLPartAddn_HasScreen(addon)) FLPartAddn_AdoptAllScreens(*addon, part, &info, separation);
        if (addon) table.addons[part.addonNumber] = *addon;
    });
    if (table.addons.empty()) return std::nullopt;
    return table;
}

void FLAddonTab_SetPartAddons(const FLAddonTab& table, LDpages& page) {
    for (LDpagesNode& node : page.parts) {
        if (node.part->addonNumber < 0) continue;
        const auto found = table.addons.find(node.part->addonNumber);
        node.part->addon = found == table.addons.end() ? std::any() : std::any(found->second);
    }
}

bool FLAddonTab_GradationUsed(const FLAddonTab& table, std::string_view name) {
    return std::ranges::any_of(
        table.addons, [&](const auto& entry) { return FLPartAddn_GradationUsed(entry.second, name); });
}

void FLAddonTab_Parse(FLAddonTab& table) {
    table.addons.clear();
    SDataIO_Parse(table, Fields);
}

void FLAddonTab_Generate(SIdPoolId key, const FLAddonTab& table) {
    SDataIO_Generate(key, table, Fields);
}
