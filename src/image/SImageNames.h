// The formats by their names: recognising them, listing them, and adding more. Nothing here raises an error.
#pragma once

#include "base/EnumSet.h"
#include "image/SImageFormat.h"

#include <string>
#include <string_view>
#include <vector>

// ---- Recognising. Suffixes have their dot ---------------------------------------------------------------

// A name like "scan-rc1" is changed into "scan.rc1".
void SImage_DecomposeName(std::string& name, std::string& baseName, std::string& suffix, bool& onNfs);
bool SImage_RecognizeFormat(bool viaExternForHell, std::string_view baseName, std::string_view suffix,
                            bool& servedExternally, SImageFormatCode& code);
SImageFormatCode SImage_FormatOfName(std::string_view name); // both of these; None when it isn't recognised

// For a name that says nothing: the first of some formats that opens the file.
Owned<SImage> SImage_TryFormats(std::string_view name, bool expandLUT, SImageAccess access,
                                SImageScanOrder order, SImageFormatCode& code);

// Are its images plain files?
bool SImage_OnUNIXFileSystem(SImageFormatCode code, std::string_view baseName);
bool SImage_OnUnixFS(std::string_view suffix);

bool SImage_TiffITct(std::string_view suffix);
bool SImage_TiffITlw(std::string_view suffix);
bool SImage_TiffIThc(std::string_view suffix);
bool SImage_TiffITfp(std::string_view suffix);
bool SImage_ScitexFP(std::string_view suffix);
bool SImage_ScitexCT(std::string_view suffix);

// The options that keep the image's resolution, depth and compression in a copy of that name.
void SImage_ConvertSpecialOpts(const SImage* image, std::string_view targetName, TextOut options);

// ---- Listing --------------------------------------------------------------------------------------------

struct SImageFormatEntry {
    std::string description;
    std::string suffix;
    std::string expression; // regular, of all its suffixes
};
using SImageFormatList = std::vector<SImageFormatEntry>;

// The linework format that goes with a picture format, and the other way round; else empty.
void SImage_GetRelatedFormat(std::string_view suffix, SImageFormatEntry& entry);

enum class SImageSelect : std::uint8_t {
    Readable = 0,
    Writable = 1,
    PlainFiles = 2,
    Contone = 3,
    Indexed = 4,
    NoDevices = 5,
    OnlyQtfSuffix = 7 // the tile format without ".k5v"
};

// Sorted by description. What is known at the first call counts.
SImageFormatList SImage_GetListOfSelectedSupportedFormats(EnumSet<SImageSelect> selector);
SImageFormatList SImage_GetListOfSupportedFormats();
void SImage_DestroyListOfSupportedFormats(SImageFormatList& list);

// ---- Further drivers. Failures are told on standard error -----------------------------------------------

struct SImageDriver {
    SImageFormatEntry entry;
    std::vector<std::string> alternativeSuffixes{};
    char listClass = ' '; // a blank keeps it out of the list
    SImageFormat format{};
    bool (*recognize)(std::string_view baseName, std::string_view suffix) = nullptr; // null: by its suffixes
    void (*limits)(std::int32_t& width, std::int32_t& height, const SImageDriver& driver) = nullptr;
};

// Its code, or None.
SImageFormatCode SImage_RegisterDriver(std::string_view suffix, std::string_view description,
                                       std::string_view expression, char listClass,
                                       const SImageFormat& format);
void SImage_SetAlternativeSuffix(SImageFormatCode code, std::string_view suffix); // at most 5
void SImage_SetFormatNameRecognition(SImageFormatCode code, decltype(SImageDriver::recognize) recognize);
void SImage_SetFormatLimitsCB(SImageFormatCode code, decltype(SImageDriver::limits) limits);
const SImageDriver* SImage_GetDriver(SImageFormatCode code);
bool SImage_IsRegisteredFormatName(SImageFormatCode code, std::string_view baseName, std::string_view suffix);
