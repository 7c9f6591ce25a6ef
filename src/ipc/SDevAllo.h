// The peripheral devices of the site, from the file "devices.Quelor" along YOLTENV, and their reservations
// at the resource manager.
//
// A line is "class:host:device:alternative device:parameters"; "#" starts a comment, a backslash takes the
// special meaning from the next character.
#pragma once

#include "base/Text.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

enum SDevAlloError : std::uint8_t {
    devNone = 0,
    devNoFile = 1, // the only one that is raised
    devNoDevices = 3,
    devNoneSelected = 5,
    devRefused = 6
};
extern std::uint8_t SDevAllo_error;

enum class SDevAlloClass : std::uint8_t {
    Other = 0,
    Floppy35 = 1,
    Floppy525 = 2,
    Shuttle = 3,
    AillicShuttle = 4,
    Mod270 = 5,
    Mod1GB = 6,
    Magtape = 7,
    Exa8200 = 8,
    Exa8500 = 9,
    NovaJET = 10,
    Formplot = 11,
    UnixFS = 12,
    TextPrinter = 13
};

struct SDevAlloDevice {
    SDevAlloClass deviceClass = SDevAlloClass::Other;
    std::string host;
    std::string device;
    std::string alternative; // a second name; of a printer, its type
    std::string parameters;
    bool selected = false; // by the caller, for SDevAllo_AllocateDevice
    bool inUse = false;    // when the list was made
};
using SDevAlloList = std::vector<SDevAlloDevice>;

SDevAlloList SDevAllo_GetListOfAllDevices();
SDevAlloList SDevAllo_GetListOfFreeDevices(SDevAlloClass deviceClass);                    // on every host
SDevAlloList SDevAllo_GetListOfDevices(SDevAlloClass deviceClass, std::string_view host); // empty: this one
void SDevAllo_Destroy(SDevAlloList& list);

// Of this machine. Unlike the lists, it asks no resource manager.
std::vector<std::string> SDevAllo_GetDeviceNames(SDevAlloClass deviceClass);

// One of a device's users, or the pattern of all of them.
enum class SDevAlloShare : std::uint8_t { Unique, Whole };
std::string SDevAllo_BuildResourceID(std::string_view host, std::string_view device, SDevAlloShare share);

// Reserve the first selected device, which empties the list, or this one.
bool SDevAllo_AllocateDevice(SDevAlloList& list, SDevAlloShare share, TextOut host, TextOut device,
                             std::string& reservation);
bool SDevAllo_AllocateThisDevice(const SDevAlloDevice& device, SDevAlloShare share, std::string& reservation);
void SDevAllo_ReleaseDevice(std::string_view reservation);

bool SDevAllo_DevnameFromAltdevn(std::string_view alternative, TextOut device); // on this machine

// Printers and plotters.
bool SDevAllo_InquireNovaJET(TextOut host, TextOut device, std::string& reservation); // reserves nothing
void SDevAllo_LastPrinterType(TextOut type); // of the printer that was found last, in lower case

struct SDevAlloPrinter {
    std::string type;
    std::int32_t width = 0; // pixels
    std::int32_t height = 0;
    double resolution = 0; // dots per centimetre
    std::string first;     // the two texts in braces
    std::string second;
};
SDevAlloPrinter SDevAllo_GetPrinterParams(std::string_view parameters);
void SDevAllo_GetFormplotParams(std::string_view parameters, TextOut inBraces, TextOut rest);
