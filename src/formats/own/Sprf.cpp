#include "formats/own/Sprf.h"

#include "base/messages/Messages.h"
#include "formats/own/ImageLists.h"
#include "image/SISOpt.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

struct Sprf {
    std::vector<SprfEntry> list{};
    std::int32_t channel = 0;
    std::string options{}; // the special ones of the open, for members that are opened later
    std::int32_t width = 0, height = 0;
    double rowsPerCM = 0; // the first member's, by which the places are measured

    ListMember current{};
    ListMember next{};      // open while the current one overlaps it
    std::size_t coming = 0; // the entry of the next member
    double itsPlace = 0;    // mm from the top
    std::int32_t row = 0;
    bool damaged = false;
};

namespace {

bool Sprf_OpenImage(Sprf& stack, std::size_t entry, ListMember& member) {
    const SISOptKeeper callers;
    SISOpt_SetSpecialOpt(stack.options);
    const std::string& name = stack.list[entry].name;
    if (member.Open(name) && (member->channels == 1 || stack.channel < member->channels)) return true;
    member.Close();
    Messages_SupplyAdditionalInfo(name);
    stack.damaged = true;
    return false;
}

void PassEntry(Sprf& stack) {
    stack.itsPlace += stack.list[stack.coming++].length;
}

void Rewind(Sprf& stack) {
    stack.current.Close();
    stack.next.Close();
    stack.coming = 0;
    stack.itsPlace = 0;
    stack.row = 0;
}

// A row of the member into the target, or over it; without a target it is skipped.
bool Take(Sprf& stack, ListMember& member, std::uint8_t* target, bool overlapping) {
    const SScan* row = target ? member.Read() : nullptr;
    const bool skipped = !target && member.Skip();
    stack.damaged |= member.damaged();
    if (!row) return skipped;
    const std::uint8_t* pixels =
        row->channels[member->channels > 1 ? static_cast<std::size_t>(stack.channel) : 0];
    const auto width = static_cast<std::size_t>(stack.width);
    if (overlapping) {
        List_KeepDarker(pixels, std::min(row->length, width), target);
    } else {
        List_CopyRow(pixels, row->length, target, width);
    }
    return true;
}

bool NextRow(Sprf& stack, std::uint8_t* target) {
    const auto hasNext = [&] {
        if (stack.damaged) return false;
        return stack.next ||
               (stack.coming < stack.list.size() && Sprf_OpenImage(stack, stack.coming, stack.next));
    };
    while (!Take(stack, stack.current, target, false)) {
        stack.current.Close();
        if (!hasNext()) return false;
        stack.current = std::move(stack.next);
        PassEntry(stack);
    }
    while (stack.row / stack.rowsPerCM * 10 >= stack.itsPlace && hasNext() &&
           !Take(stack, stack.next, target, true)) {
        stack.next.Close(); // all of it lay within the current one
        PassEntry(stack);
    }
    ++stack.row;
    return !stack.damaged;
}

} // namespace

void Free(Sprf* stack) noexcept {
    FreeRecord(stack);
}

Owned<Sprf> Sprf_Open(std::int32_t channel, std::span<const SprfEntry> list, std::int32_t& width,
                      std::int32_t& height, double& linesCMx, double& linesCMy) {
    if (channel < 0 || channel > 127 || list.empty() || list.size() > Sprf_mostMembers) return nullptr;
    auto stack = MakeOwned<Sprf>();
    stack->list.assign(list.begin(), list.end());
    stack->channel = channel;
    SISOpt_GetSpecialOpt(stack->options);

    double across = 0, length = 0;
    std::int64_t rows = 0;
    for (std::size_t entry = 0; entry < list.size(); ++entry) {
        ListMember member;
        if (!Sprf_OpenImage(*stack, entry, member)) return nullptr;
        length += entry + 1 < list.size() ? list[entry].length : member->vertRes / member->linesCMy * 10;
        rows += member->vertRes;
        if (entry > 0) continue;
        stack->width = member->horiRes;
        stack->rowsPerCM = member->linesCMy;
        across = member->linesCMx;
    }
    if (rows > std::numeric_limits<std::int32_t>::max()) return nullptr;

    while (NextRow(*stack, nullptr)) ++stack->height;
    Rewind(*stack);
    const double down = stack->height * 10.0 / length;
    if (stack->damaged || !(down > 0 && std::isfinite(down))) return nullptr;

    width = stack->width;
    height = stack->height;
    linesCMx = across;
    linesCMy = down;
    return stack;
}

void Sprf_Close(Owned<Sprf>& stack) {
    stack = nullptr;
}

std::int32_t Sprf_HoriRes(const Sprf* stack) {
    return stack ? stack->width : 0;
}

std::int32_t Sprf_VertRes(const Sprf* stack) {
    return stack ? stack->height : 0;
}

bool Sprf_ReadScan(Sprf* stack, SScan* scan) {
    if (!stack || !scan || scan->channelCount < 1) return false;
    const auto width = static_cast<std::size_t>(stack->width);
    if (scan->allocLength < width || !NextRow(*stack, scan->channels[0])) return false;
    if (scan->rChannel) std::memset(scan->rChannel, 1, width);
    scan->length = scan->entries = width;
    scan->uniChannels.remove(0);
    return true;
}

bool Sprf_SkipScan(Sprf* stack) {
    return stack && NextRow(*stack, nullptr);
}

bool Sprf_Damaged(const Sprf* stack) {
    return stack && stack->damaged;
}
