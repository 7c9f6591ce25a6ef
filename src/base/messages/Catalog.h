// Message catalogue files: sections of numbered texts, one file for each catalogue and language.
//
// Callers want Messages_GetMsg; this module opens and searches single files.
#pragma once

#include "base/Owned.h"
#include "base/Text.h"

#include <cstdint>
#include <string>
#include <string_view>

void Catalog_Body();

enum CatalogError : std::uint8_t {
    catNone = 0,
    catNoCatalogue = 1,
    catNoSection = 2,
    catNoCode = 3,
    catFileNotFound = 4,
    catReadError = 5,
    catNoSequentialSection = 6
};
extern std::uint8_t Catalog_catError;
inline constexpr std::string_view Catalog_unknown = "???"; // stands in for a missing text

struct Catalogue;
void Free(Catalogue* catalogue) noexcept;

// The directory of the user's language ("eng"), from LANGUAGE or LANG.
std::string Catalog_GetLanguage(std::string_view fallback);

// Along YOLTENV, in the language, its fallback, then "deu".
Owned<Catalogue> Catalog_OpenCatalogue(std::string_view fileName);
Owned<Catalogue> Catalog_OpenForeignCatalogue(std::string_view fileName, std::string_view language);
void Catalog_CloseCatalogue(Owned<Catalogue>& catalogue);

void Catalog_GetString(const Catalogue* catalogue, std::string_view section, std::uint32_t code,
                       TextOut text);
std::string_view Catalog_GetStringRef(const Catalogue* catalogue, std::string_view section,
                                      std::uint32_t code);

// The texts of one section in the order of their codes; one walk at a time.
void Catalog_StartSection(const Catalogue& catalogue, std::string_view section);
bool Catalog_NextStringRef(std::uint32_t& code, std::string_view& text);
