#include "colour/SImgSpCo.h"

#include "base/messages/Messages.h"
#include "base/texts/SPrintf.h"

#include <algorithm>
#include <cmath>

namespace {

// Whoever may change the list may change the entry.
template <class Value> SImgSpCoEntry* Find(const SImgSpCoList& list, const Value& value, auto member) {
    const auto found = std::ranges::find(list, value, member);
    return found == list.end() ? nullptr : const_cast<SImgSpCoEntry*>(&*found);
}

void SetInks(SColSepaChannel& channel, SColSepaKind kind, const double (&cmyk)[4]) {
    channel.kind = kind;
    channel.cmykDefined = true;
    std::ranges::copy(cmyk, channel.cmyk);
}

} // namespace

bool SImgSpCo_ValidColorName(std::string_view name) {
    return !UpToNul(name).empty() && UpToNul(name) != "-";
}

bool SImgSpCo_Append(const SImgSpCoList& orderColors, SImgSpCoList& list, const SColSepaChannel& channel,
                     std::int32_t assignment) {
    SImgSpCoEntry& entry = list.emplace_back();
    const bool valid = SImgSpCo_ValidColorName(channel.name);
    if (valid) {
        entry.channel = channel;
        entry.name.set(SColMap_EscapeMeta(channel.name));
        entry.displayName.set(SColMap_ReEscapeMeta(entry.name));
    }
    SImgSpCo_ApproxColorInList(entry);
    SImgSpCo_Assign(orderColors, entry, assignment);
    return valid;
}

void SImgSpCo_Assign(const SImgSpCoList& orderColors, SImgSpCoEntry& entry, std::int32_t assignment) {
    entry.assignment = assignment;
    entry.number = std::clamp(assignment, -1, INT32_MAX - 1) + 1;
    SImgSpCo_Assignment(orderColors, entry);
}

void SImgSpCo_Assignment(const SImgSpCoList& orderColors, SImgSpCoEntry& entry) {
    const bool valid = SImgSpCo_ValidColorName(entry.name);
    if (valid && entry.assignment < 0) {
        Messages_GetMsg("SImgSpCo", static_cast<std::uint32_t>(-std::max(entry.assignment, -5)),
                        entry.assignmentText);
    } else if (const SImgSpCoEntry* colour =
                   valid ? SImgSpCo_FindName(orderColors, entry.assignment) : nullptr) {
        entry.assignmentText.set(
            SPrintf_Format("%2d (%s)", entry.number, SColMap_ReEscapeMeta(colour->name)));
    } else {
        entry.assignmentText.set(SPrintf_Format("%2d", entry.number));
    }
}

void SImgSpCo_Remove(SImgSpCoList& list, const SImgSpCoEntry* entry) {
    list.remove_if([entry](const SImgSpCoEntry& other) { return &other == entry; });
}

SImgSpCoRGB SImgSpCo_ApproxColor(const SColSepaChannel& channel) {
    SImgSpCoRGB rgb{255, 255, 255};
    for (std::size_t i = 0; i < rgb.size() && !channel.name.empty(); ++i) {
        double light = 1;
        if (channel.kind < SColSepaKind::Spot) {
            light = channel.kind != SColSepaKind::Black && i != static_cast<std::size_t>(channel.kind);
        } else if (channel.cmykDefined) {
            light = (1 - channel.cmyk[i] / 100) * (1 - channel.cmyk[3] / 100);
        } else if (channel.rgbDefined) {
            light = channel.rgb[i];
        }
        rgb[i] = light > 0 ? static_cast<std::int32_t>(255 * std::min(light, 1.0) + 0.5) : 0;
    }
    return rgb;
}

void SImgSpCo_ApproxColorInList(SImgSpCoEntry& entry) {
    entry.displayColor = SImgSpCo_ApproxColor(entry.channel);
}

SImgSpCoEntry* SImgSpCo_FindColor(const SImgSpCoList& list, std::string_view escapedName) {
    Text<128> name;
    name.set(escapedName);
    return Find(list, name, &SImgSpCoEntry::name);
}

SImgSpCoEntry* SImgSpCo_FindName(const SImgSpCoList& list, std::int32_t assignment) {
    return Find(list, assignment, &SImgSpCoEntry::assignment);
}

SImgSpCoEntry* SImgSpCo_FindCategory(const SImgSpCoList& list, SColSepaKind kind) {
    return Find(list, kind, [](const SImgSpCoEntry& entry) { return entry.channel.kind; });
}

SImgSpCoEntry* SImgSpCo_Selected(const SImgSpCoList& list) {
    return Find(list, true, &SImgSpCoEntry::selected);
}

SImgSpCoEntry* SImgSpCo_SelectedWithIndex(const SImgSpCoList& list, std::size_t& index) {
    index = static_cast<std::size_t>(
        std::distance(list.begin(), std::ranges::find_if(list, &SImgSpCoEntry::selected)));
    return SImgSpCo_Selected(list);
}

SImgSpCoEntry* SImgSpCo_GetUnchecked(const SImgSpCoList& list) {
    return Find(list, false, &SImgSpCoEntry::checked);
}

bool SImgSpCo_ColorExist(const SImgSpCoList& list, std::string_view escapedName) {
    return SImgSpCo_FindColor(list, escapedName) != nullptr;
}

bool SImgSpCo_MultipleSelected(const SImgSpCoList& list) {
    return std::ranges::count_if(list, &SImgSpCoEntry::selected) > 1;
}

bool SImgSpCo_HasUnchecked(const SImgSpCoList& list) {
    return SImgSpCo_GetUnchecked(list) != nullptr;
}

void SImgSpCo_UncheckAll(SImgSpCoList& list) {
    for (SImgSpCoEntry& entry : list) entry.checked = false;
}

SImgSpCoMerge SImgSpCo_MergeColorMappings(const SImgSpCoList& orderColors, const SImgSpCoList& source,
                                          SImgSpCoList& target, TextOut name) {
    for (const SImgSpCoEntry& entry : source) {
        const SImgSpCoEntry* other = SImgSpCo_FindColor(target, entry.name);
        if (!other) SImgSpCo_Append(orderColors, target, entry.channel, entry.assignment);
        if (!other || other->assignment == entry.assignment) continue;
        name.set(entry.name);
        if (other->assignment == SColMap_unassigned) return SImgSpCoMerge::OnlySourceAssigned;
        return entry.assignment == SColMap_unassigned ? SImgSpCoMerge::OnlyTargetAssigned
                                                      : SImgSpCoMerge::Differently;
    }
    return SImgSpCoMerge::Merged;
}

bool SImgSpCo_TransformColorTypeToSemantics(const SImgSpCoList& mapping, const SImgSpCoList& orderColors,
                                            SColSepaTable& table) {
    if (mapping.empty()) return false;
    table.fill({});
    auto next = table.begin();
    for (const SImgSpCoEntry& entry : mapping) {
        if (next == table.end()) break;
        SColSepaChannel& channel = *next++ = entry.channel;
        if (entry.assignment == SColMap_toCmyk || entry.assignment == SColMap_leaveMeUnchanged) {
            channel.cmykDefined = true;
        } else if (entry.assignment == SColMap_unassigned || entry.assignment == SColMap_none) {
            SetInks(channel, SColSepaKind::White, {});
        } else if (const SImgSpCoEntry* colour = SImgSpCo_FindName(orderColors, entry.assignment)) {
            if (const SColSepaKind kind = colour->channel.kind; kind < SColSepaKind::Spot) {
                SetInks(channel, kind, {});
                channel.cmyk[static_cast<std::size_t>(kind)] = 100;
            } else {
                SetInks(channel, SColSepaKind::Spot, colour->channel.cmyk);
            }
        }
    }
    return true;
}
