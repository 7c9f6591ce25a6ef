#include "ipc/SDevAllo.h"

#include "base/Owned.h"
#include "base/files/BOutIn.h"
#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "base/texts/StringOp.h"
#include "ipc/SRM.h"

#include <algorithm>
#include <array>
#include <limits>
#include <utility>

constinit std::uint8_t SDevAllo_error = devNone;

namespace {

struct State {
    SDevAlloList devices; // of the whole file; empty until it has been read
    std::string lastPrinterType;
};
constinit Lasting<State> state;

constexpr std::string_view blanks = " ";

std::string_view Stripped(std::string_view text) {
    text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
    return text.substr(0, text.find_last_not_of(blanks) + 1);
}

// ---- Escapes --------------------------------------------------------------------------------------

// The last character of a text is never escaped.
std::size_t FindUnescaped(std::string_view text, char c, std::size_t from = 0) {
    std::size_t at = text.find(c, from);
    while (at != npos && at > 0 && at + 1 < text.size() && text[at - 1] == '\\') at = text.find(c, at + 1);
    return at;
}

std::string Unescaped(std::string_view text) {
    std::string result;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const bool escapes =
            text[i] == '\\' && i + 1 < text.size() && std::string_view(",:[]{}").find(text[i + 1]) != npos;
        if (!escapes) result += text[i];
    }
    return result;
}

// A part in brackets or braces.
struct Part {
    std::size_t begin = npos, end = npos; // of the brackets themselves

    Part(std::string_view text, char open, char close) : begin(FindUnescaped(text, open)) {
        if (begin != npos) end = FindUnescaped(text, close, begin);
    }
    explicit operator bool() const { return end != npos; }
    std::string_view in(std::string_view text) const {
        return *this ? text.substr(begin + 1, end - begin - 1) : "";
    }
};

// ---- The devices file -----------------------------------------------------------------------------

SDevAlloClass ClassOf(std::string_view name) {
    using enum SDevAlloClass;
    static constexpr std::array<std::pair<std::string_view, SDevAlloClass>, 14> names{
        {{"floppy35", Floppy35},
         {"floppy525", Floppy525},
         {"shuttle", Shuttle},
         {"aillicShuttle", AillicShuttle},
         {"mod270", Mod270},
         {"mod1GB", Mod1GB},
         {"magtape", Magtape},
         {"exa8200", Exa8200},
         {"exabyte", Exa8200},
         {"exa8500", Exa8500},
         {"novaJET", NovaJET},
         {"formplot", Formplot},
         {"unixFS", UnixFS},
         {"textPrinter", TextPrinter}}};
    for (const auto& [known, deviceClass] : names) {
        if (known == name) return deviceClass;
    }
    return Other;
}

std::string_view WithoutComment(std::string_view line) {
    std::size_t at = line.find('#');
    while (at != npos && at > 0 && line[at - 1] == '\\') at = line.find('#', at + 1);
    return line.substr(0, at);
}

void AddDevice(std::string_view line) {
    line = WithoutComment(line);
    std::array<std::string_view, 5> fields{};
    for (std::string_view& field : fields) {
        const std::size_t colon = FindUnescaped(line, ':');
        field = line.substr(0, colon);
        line = colon == npos ? "" : line.substr(colon + 1);
        if (colon != npos && &field == &fields.back()) return; // one field too many
    }
    const auto& [deviceClass, host, device, alternative, parameters] = fields;
    if (Stripped(device).empty()) return;
    state->devices.push_back({.deviceClass = ClassOf(Stripped(deviceClass)),
                              .host = host.empty() ? DirAcces_GetMachineName() : std::string(host),
                              .device = std::string(device),
                              .alternative = std::string(alternative),
                              .parameters = std::string(parameters)});
}

const SDevAlloList& Devices() {
    SDevAllo_error = devNone;
    if (!state->devices.empty()) return state->devices;
    ErrorLevel level;
    BFileIO file = DirAcces_BPathLookup1("YOLTENV", "", "devices.Quelor", FileAccessMode::Read);
    level.Catch();
    if (!file) {
        Messages_Error("SDevAllo", devNoFile);
        SDevAllo_error = devNoFile;
        return state->devices;
    }
    std::string line;
    for (bool more = true; more;) {
        more = BOutIn_ReadString(file, line);
        AddDevice(line);
    }
    BFileIO_Close(file);
    if (state->devices.empty()) SDevAllo_error = devNoDevices;
    return state->devices;
}

SDevAlloList ListOf(auto&& belongs) {
    SDevAlloList list;
    for (const SDevAlloDevice& device : Devices()) {
        if (!belongs(device)) continue;
        list.push_back(device);
        list.back().inUse =
            SRM_QueryInUse(SDevAllo_BuildResourceID(device.host, device.device, SDevAlloShare::Whole));
    }
    return list;
}

// ---- Printers -------------------------------------------------------------------------------------

struct PrinterDefault {
    std::array<std::string_view, 4> types;
    std::int32_t width, height; // pixels
    double resolution;          // dots per centimetre
};
constexpr PrinterDefault otherPrinter{{}, 10038, 14172, 118.1102362};
constexpr std::array<PrinterDefault, 5> printerDefaults{
    {{{"mimaki", "jv1300"}, 18000, 57000, 141.7322835},
     {{"novajetpro50", "novajet50", "novapro50", "nova50"}, 14170, 20000, 118.1102362},
     {{"stylus", "epson", "escp2"}, 5580, 7500, 283.465},
     {{"stylusl", "epsonl", "escp2l"}, 2790, 3750, 141.732},
     {{"pipe", "through"}, 100000, 100000, 118.1102362}}};

const PrinterDefault& DefaultOf(std::string type) {
    StringOp_LowShift(type);
    for (const PrinterDefault& entry : printerDefaults) {
        if (std::find(entry.types.begin(), entry.types.end(), type) != entry.types.end()) return entry;
    }
    return otherPrinter;
}

// The next of the numbers between commas, or as it was.
void ReadNumber(std::string_view& text, double& value) {
    text = Stripped(text);
    if (!text.starts_with(',')) BConvert_StrToReal(text, value);
    text = Stripped(text);
    text.remove_prefix(std::min<std::size_t>(text.size(), 1));
}

std::int32_t PixelsOf(double millimetres, double resolution) {
    const double most = std::numeric_limits<std::int32_t>::max();
    return static_cast<std::int32_t>(std::min(millimetres * resolution / 10, most));
}

// Width and height in millimetres, then the resolution. The pixels of a side that isn't given stay as they
// are, or follow the other one.
void ReadSize(std::string_view text, SDevAlloPrinter& printer) {
    double width = -1, height = -1, resolution = printer.resolution;
    ReadNumber(text, width);
    ReadNumber(text, height);
    ReadNumber(text, resolution);
    if (resolution > 0) printer.resolution = resolution;
    if (width > 0 && !(height > 0)) height = width * printer.height / printer.width;
    if (width > 0) printer.width = PixelsOf(width, printer.resolution);
    if (height > 0) printer.height = PixelsOf(height, printer.resolution);
}

} // namespace

// ---- Lists ----------------------------------------------------------------------------------------

SDevAlloList SDevAllo_GetListOfAllDevices() {
    return ListOf([](const SDevAlloDevice&) { return true; });
}

SDevAlloList SDevAllo_GetListOfFreeDevices(SDevAlloClass deviceClass) {
    SDevAlloList list =
        ListOf([&](const SDevAlloDevice& device) { return device.deviceClass == deviceClass; });
    std::erase_if(list, [](const SDevAlloDevice& device) { return device.inUse; });
    return list;
}

SDevAlloList SDevAllo_GetListOfDevices(SDevAlloClass deviceClass, std::string_view host) {
    const std::string machine = host.empty() ? DirAcces_GetMachineName() : std::string(host);
    return ListOf([&](const SDevAlloDevice& device) {
        return device.deviceClass == deviceClass && device.host == machine;
    });
}

void SDevAllo_Destroy(SDevAlloList& list) {
    list.clear();
}

std::vector<std::string> SDevAllo_GetDeviceNames(SDevAlloClass deviceClass) {
    const std::string machine = DirAcces_GetMachineName();
    std::vector<std::string> names;
    for (const SDevAlloDevice& device : Devices()) {
        if (device.deviceClass == deviceClass && device.host == machine) names.push_back(device.device);
    }
    return names;
}

// ---- Reservations ---------------------------------------------------------------------------------

std::string SDevAllo_BuildResourceID(std::string_view host, std::string_view device, SDevAlloShare share) {
    std::string name = host.empty() ? DirAcces_GetMachineName() : std::string(host);
    name.append(":").append(device);
    std::replace(name.end() - static_cast<std::ptrdiff_t>(device.size()), name.end(), '|', 'X');
    if (share == SDevAlloShare::Whole)
        SRM_UpdateResource(name);
    else
        SRM_ReadResource(name);
    return name;
}

bool SDevAllo_AllocateDevice(SDevAlloList& list, SDevAlloShare share, TextOut host, TextOut device,
                             std::string& reservation) {
    SDevAllo_error = devNoneSelected;
    reservation.clear();
    const auto chosen = std::find_if(list.begin(), list.end(), [](const auto& one) { return one.selected; });
    if (chosen == list.end()) return false;
    host.set(chosen->host);
    device.set(chosen->device);
    if (!SDevAllo_AllocateThisDevice(*chosen, share, reservation)) return false;
    list.clear();
    return true;
}

bool SDevAllo_AllocateThisDevice(const SDevAlloDevice& device, SDevAlloShare share,
                                 std::string& reservation) {
    reservation = SDevAllo_BuildResourceID(device.host, device.device, share);
    const bool granted = SRM_Reserve(reservation, SRMAtDeath::IsReleased);
    SDevAllo_error = granted ? devNone : devRefused;
    return granted;
}

void SDevAllo_ReleaseDevice(std::string_view reservation) {
    SRM_Release(reservation);
}

bool SDevAllo_DevnameFromAltdevn(std::string_view alternative, TextOut device) {
    for (const SDevAlloDevice& one : Devices()) {
        if (one.alternative != alternative || one.host != DirAcces_GetMachineName()) continue;
        device.set(one.device);
        return true;
    }
    return false;
}

// ---- Printers and plotters ------------------------------------------------------------------------

bool SDevAllo_InquireNovaJET(TextOut host, TextOut device, std::string& reservation) {
    reservation.clear();
    const SDevAlloList free = SDevAllo_GetListOfFreeDevices(SDevAlloClass::NovaJET);
    auto found = std::find_if(free.begin(), free.end(),
                              [](const auto& one) { return one.host == DirAcces_GetMachineName(); });
    if (found == free.end()) found = free.begin();
    if (free.empty()) { // then one that has to be waited for
        const SDevAlloList& all = Devices();
        found = std::find_if(all.begin(), all.end(),
                             [](const auto& one) { return one.deviceClass == SDevAlloClass::NovaJET; });
        if (found == all.end()) return false;
    }
    host.set(found->host);
    device.set(found->device);
    state->lastPrinterType = found->alternative;
    StringOp_LowShift(state->lastPrinterType);
    reservation = SDevAllo_BuildResourceID(found->host, found->device, SDevAlloShare::Whole);
    return true;
}

void SDevAllo_LastPrinterType(TextOut type) {
    type.set(state->lastPrinterType);
}

SDevAlloPrinter SDevAllo_GetPrinterParams(std::string_view parameters) {
    parameters.remove_prefix(std::min(parameters.find_first_not_of(blanks), parameters.size()));
    SDevAlloPrinter printer;
    printer.type = parameters.substr(0, parameters.find_first_of("[{"));
    if (printer.type.empty()) printer.type = "novajet2";
    const PrinterDefault& usual = DefaultOf(printer.type);
    printer.width = usual.width;
    printer.height = usual.height;
    printer.resolution = usual.resolution;

    const std::string_view size = Stripped(Part(parameters, '[', ']').in(parameters));
    if (!size.empty()) ReadSize(size, printer);

    const std::string_view values = Part(parameters, '{', '}').in(parameters);
    const std::size_t comma = FindUnescaped(values, ',');
    printer.first = Unescaped(Stripped(values.substr(0, comma)));
    if (comma != npos) printer.second = Unescaped(Stripped(values.substr(comma + 1)));
    return printer;
}

void SDevAllo_GetFormplotParams(std::string_view parameters, TextOut inBraces, TextOut rest) {
    const Part braces(parameters, '{', '}');
    const std::string inside = Unescaped(braces.in(parameters));
    std::string others(parameters);
    if (braces) others.erase(braces.begin, braces.end - braces.begin + 1);
    inBraces.set(inside);
    rest.set(Unescaped(others));
}
