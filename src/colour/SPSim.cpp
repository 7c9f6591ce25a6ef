#include "colour/SPSimHandle.h"

#include "base/files/DirAcces.h"
#include "base/files/SFilMisc.h"
#include "base/messages/Messages.h"
#include "colour/PrintedRow.h"
#include "image/ScanOps.h"
#include "std/base/libbase/WideVectors.h"

#include <functional>
#include <set>

namespace {

constexpr std::string_view inkSets[] = {"<euro>", "<laser>", "<user1>", "<user2>"};
constexpr std::uint32_t keyOnlyName = 1, spotsOnlyName = 2;
constexpr std::int32_t processInks = 4;

std::string Message(std::uint32_t code) {
    std::string text;
    Messages_GetMsg("SPSim", code, text);
    return text;
}

// One process ink under a spot colour that looks like the amount of it; `cover` runs from 0 to 256.
WIDE_VECTORS void Overprint(const std::uint8_t* spot, std::uint32_t amount, std::uint32_t cover,
                            const std::uint8_t* from, std::uint8_t* to, std::size_t count) {
    for (std::size_t x = 0; x < count; ++x) {
        const std::uint32_t tone = spot[x] >= 253 ? 0 : spot[x] < 3 ? 255 : 255 - spot[x];
        const std::uint32_t ink = amount * tone >> 8, covered = tone * cover / 255;
        const std::uint32_t below = from[x] - (ink * from[x] >> 8);
        to[x] = static_cast<std::uint8_t>(((255 - ink) * covered + below * (256 - covered)) >> 8);
    }
}

// The row whose first four channels hold the spot colours, too.
const SScan& ApplySpots(SPSim& simulation, const SScan& input, SScan& output) {
    if (simulation.spots.empty() || simulation.spots.begin()->first + processInks > input.channelCount)
        return input;
    const std::size_t count = std::min(input.length, input.allocLength);
    SScan* target = &output;
    if (&input != &output) {
        Owned<SScan>& own = simulation.withSpots;
        if (!own || own->allocLength < count)
            own = SScan_Create(processInks, (count / 1024 + 1) * 1024, false);
        if (!own) return input;
        target = own;
        target->length = target->entries = count;
    }
    const SScan* source = &input;
    for (const auto& [slot, colour] : simulation.spots) {
        if (slot + processInks > input.channelCount) break;
        const std::uint8_t* spot = input.channels[static_cast<std::size_t>(slot + processInks - 1)];
        const auto cover =
            static_cast<std::uint32_t>(colour.opacity > 0 ? 2.5699 * std::min(colour.opacity, 100.0) : 0);
        for (std::size_t c = 0; c < processInks; ++c) {
            Overprint(spot, static_cast<std::uint32_t>(colour.cmyk[c]), cover, source->channels[c],
                      target->channels[c], count);
            target->uniChannels.remove(c);
        }
        source = target;
    }
    return *target;
}

void PrintKey(const SScan& input, SScan& output) {
    if (input.channelCount < processInks) return;
    const auto print = [](const auto& pixel) {
        const auto under = [black = 255 - pixel[3]](std::int32_t byte) { return std::max(byte - black, 0); };
        return PrintedColour{under(pixel[0]), under(pixel[1]), under(pixel[2])};
    };
    PrintRow<processInks>(input, output, print, std::identity{});
}

void PrintInks(const SPSim& simulation, SPSimGamma gamma, const SScan& input, SScan& output) {
    if (const auto* process = std::get_if<SPSimProcess>(&simulation.kind)) {
        SPSim_PrintProcess(*process, gamma, input, output);
    } else if (const auto* inks = std::get_if<Owned<SOldPSim>>(&simulation.kind)) {
        SOldPSim_Print(**inks, input, output);
    } else if (std::holds_alternative<SPSimKeyOnly>(simulation.kind)) {
        PrintKey(input, output);
    } else if (&input != &output) {
        ScanOps_Assign(&input, &output);
    }
}

// The names have no suffixes any more.
Owned<SPSim> Create(const std::string& process, std::string_view monitor) {
    auto simulation = MakeOwned<SPSim>(process);
    if (const auto set = std::ranges::find(inkSets, process); set != std::end(inkSets)) {
        simulation->kind = SOldPSim_Create(static_cast<SOldPSimInks>(set - inkSets));
    } else if (process == "<Schwarz>" || process == "<key>" || process == Message(keyOnlyName)) {
        simulation->kind = SPSimKeyOnly{};
    } else if (process == "<Sonderfarben>" || process == Message(spotsOnlyName)) {
        simulation->kind = SPSimSpotsOnly{};
    } else if (!SPSim_LoadProcess(process, monitor, std::get<SPSimProcess>(simulation->kind))) {
        return nullptr;
    }
    return simulation;
}

} // namespace

void Free(SPSim* simulation) noexcept {
    FreeRecord(simulation);
}

Owned<SPSim> SPSim_Create(std::string_view processName, std::string_view monitorName) {
    std::string process(UpToNul(processName)), monitor(UpToNul(monitorName));
    if (process.size() > 2 && process.front() == '=' && process.back() == '=') { // as a shell can pass it
        process.front() = '<';
        process.back() = '>';
    }
    SFilMisc_StripAnySuffix(process);
    SFilMisc_StripAnySuffix(monitor);
    return Create(process, monitor);
}

Owned<SPSim> SPSim_Copy(const SPSim* simulation) {
    if (!simulation) return nullptr;
    const auto* process = std::get_if<SPSimProcess>(&simulation->kind);
    Owned<SPSim> copy = process ? MakeOwned<SPSim>(simulation->name, *process) : Create(simulation->name, "");
    SPSim_CopySpecialColors(simulation, copy);
    return copy;
}

void SPSim_Destroy(Owned<SPSim>& simulation) {
    simulation = nullptr;
}

void SPSim_Modify(SPSim* simulation, std::string_view process, std::string_view monitor) {
    const Owned<SPSim> other = SPSim_Create(process, monitor);
    if (!simulation || !other) return;
    SPSim_CopySpecialColors(simulation, other);
    *simulation = std::move(*other);
}

void SPSim_Names(const SPSim* simulation, TextOut processName, TextOut monitorName) {
    processName.set(simulation ? simulation->name : "");
    const auto* process = simulation ? std::get_if<SPSimProcess>(&simulation->kind) : nullptr;
    monitorName.set(process ? process->monitor->name : simulation ? "<dummy>" : "");
}

std::int32_t SPSim_MaxChannels(const SPSim* simulation) {
    if (!simulation) return 1;
    const auto* process = std::get_if<SPSimProcess>(&simulation->kind);
    return process ? static_cast<std::int32_t>(process->printed.size()) : processInks;
}

std::string SPSim_Monitor() {
    const std::string name = DirAcces_EnvVar("MONITOR");
    return name.empty() ? "monitor" : name;
}

std::vector<std::string> SPSim_CreatePPL() {
    constexpr std::string_view suffix = ".prp";
    const ErrorLevel level;
    std::set<std::string> files;
    const std::string directories = DirAcces_GetSpecialPath(SpecialPath::SearchPath);
    for (std::string_view rest = directories, path; DirAcces_GetPath(rest, path);) {
        const Owned<DirType> directory = DirAcces_OpenDir(path);
        for (SmallDirEntry entry; directory && DirAcces_GetSmallDirEntry(directory, entry);)
            if (entry.kind != FileKind::Directory && entry.name.ends_with(suffix))
                files.insert(entry.name.substr(0, entry.name.size() - suffix.size()));
    }
    std::vector<std::string> names(files.begin(), files.end());
    names.insert(names.end(), std::begin(inkSets), std::end(inkSets));
    names.insert(names.end(), {Message(keyOnlyName), Message(spotsOnlyName)});
    std::ranges::sort(names);
    return names;
}

void SPSim_SetSpecialColor(SPSim* simulation, std::int32_t slot, const SPSimSpecialColor& colour) {
    if (!simulation || slot < 1 || slot > SPSim_slots) return;
    for (std::int32_t& amount : (simulation->spots[slot] = colour).cmyk) amount = std::clamp(amount, 0, 255);
}

bool SPSim_GetSpecialColor(const SPSim* simulation, std::int32_t slot, SPSimSpecialColor& colour) {
    if (!simulation || !simulation->spots.contains(slot)) return false;
    colour = simulation->spots.at(slot);
    return true;
}

void SPSim_UnsetSpecialColor(SPSim* simulation, std::int32_t slot) {
    if (simulation) simulation->spots.erase(slot);
}

std::int32_t SPSim_NumberOfSpecialColors(const SPSim* simulation) {
    return simulation ? static_cast<std::int32_t>(simulation->spots.size()) : 0;
}

void SPSim_CopySpecialColors(const SPSim* source, SPSim* target) {
    if (source && target) target->spots = source->spots;
}

void SPSim_Print(SPSim* simulation, SPSimGamma gamma, const SScan* input, SScan* output) {
    if (!input || !output) return;
    if (simulation && input->channelCount >= 3 && output->channelCount >= 3) {
        PrintInks(*simulation, gamma, ApplySpots(*simulation, *input, *output), *output);
    } else if (input != output) {
        ScanOps_Assign(input, output);
    }
}

SPSimTriple SPSim_CMYKtoRGB(SPSim* simulation, const SPSimTriple& cmy, std::uint8_t black) {
    if (!simulation) return cmy;
    Owned<SScan>& pixel = simulation->pixel;
    if (!pixel && !(pixel = SScan_Create(processInks, 1, false))) OutOfMemory();
    for (std::size_t c = 0; c < processInks; ++c) pixel->channels[c][0] = c < cmy.size() ? cmy[c] : black;
    PrintInks(*simulation, SPSimGamma::Linear, *pixel, *pixel);
    return {pixel->channels[0][0], pixel->channels[1][0], pixel->channels[2][0]};
}
