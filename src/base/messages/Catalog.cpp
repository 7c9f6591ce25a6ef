#include "base/messages/Catalog.h"

#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "base/messages/SLanguage.h"
#include "std/base/libbase/MsgFile.h"

#include <array>
#include <cstdio>
#include <cstdlib>
#include <vector>

constinit std::uint8_t Catalog_catError = catNone;

struct Catalogue {
    std::vector<MsgSection> sections; // in the order of the file, which ascends by name
};

namespace {

constexpr std::size_t mostEntries = 15000;

constinit bool done = false;

// The walk of Catalog_NextStringRef.
constinit const Catalogue* walked = nullptr;
constinit std::size_t walkedSection = 0;
constinit std::size_t nextEntry = 0;

const MsgSection* FindSection(const Catalogue& catalogue, std::string_view name) {
    name = UpToNul(name).substr(0, Text<16>::capacity);
    for (const MsgSection& section : catalogue.sections) {
        const int order = section.name.view().compare(name);
        if (order == 0) return &section;
        if (order > 0) break;
    }
    return nullptr;
}

std::string_view Find(const Catalogue* catalogue, std::string_view sectionName, std::uint32_t code) {
    Catalog_catError = catNoCatalogue;
    if (!catalogue) return Catalog_unknown;
    Catalog_catError = catNoSection;
    const MsgSection* section = FindSection(*catalogue, sectionName);
    if (!section) return Catalog_unknown;
    Catalog_catError = catNoCode;
    for (const MsgSection::Entry& entry : section->entries) {
        if (entry.code < code) continue;
        if (entry.code > code || !section->has(entry)) break;
        Catalog_catError = catNone;
        return section->text(entry);
    }
    return Catalog_unknown;
}

// "No message section 'Name'", from a catalogue text that ends with the opening quote.
void AddName(std::uint32_t code, std::string_view name) {
    std::string text;
    Messages_GetMsg("Catalog", code, text);
    Messages_SupplyAdditionalInfo(text.append(name) + "'");
}

bool Lookup(std::string_view language, std::string_view fileName, std::string& path) {
    return DirAcces_Lookup("YOLTENV", "", std::string(language).append("/").append(fileName),
                           AccessMode::Read, path);
}

} // namespace

void Free(Catalogue* catalogue) noexcept {
    if (walked == catalogue) walked = nullptr;
    FreeRecord(catalogue);
}

void Catalog_Body() {
    if (done) return;
    done = true;
    Messages_Body();
    DirAcces_Body();
}

std::string Catalog_GetLanguage(std::string_view fallback) {
    std::string value = DirAcces_EnvVar("LANGUAGE");
    if (value.empty()) value = DirAcces_EnvVar("LANG");

    static constexpr std::array<std::array<std::string_view, 2>, 9> beginnings{{{"de", "deu"},
                                                                                {"en", "eng"},
                                                                                {"fr", "fra"},
                                                                                {"it", "ita"},
                                                                                {"es", "spa"},
                                                                                {"pl", "pol"},
                                                                                {"pt", "por"},
                                                                                {"german", "deu"},
                                                                                {"German", "deu"}}};
    for (const auto& [beginning, language] : beginnings) {
        if (value.starts_with(beginning)) return std::string(language);
    }
    if (value == "C") return "deu";
    if (value.starts_with("English") || value == "POSIX") return "eng";
    return value.empty() ? std::string(fallback) : value;
}

Owned<Catalogue> Catalog_OpenCatalogue(std::string_view fileName) {
    return Catalog_OpenForeignCatalogue(fileName, Catalog_GetLanguage("eng"));
}

Owned<Catalogue> Catalog_OpenForeignCatalogue(std::string_view fileName, std::string_view language) {
    Catalog_catError = catNone;
    std::string fallback, path;
    const bool found = Lookup(language, fileName, path) ||
                       (SLanguage_GetFallback3(language, fallback) && Lookup(fallback, fileName, path)) ||
                       Lookup("deu", fileName, path);
    std::FILE* file = found ? std::fopen(path.c_str(), "rbe") : nullptr;
    if (!file) {
        AddName(1, fileName);
        Messages_Error("Catalog", 1);
        Catalog_catError = catFileNotFound;
        return nullptr;
    }

    Owned<Catalogue> catalogue = MakeOwned<Catalogue>();
    if (!MsgReadSections(file, mostEntries, catalogue->sections)) {
        Messages_SupplyAdditionalInfo(path);
        Messages_Error("Catalog", 0);
        Catalog_catError = catReadError;
    }
    std::fclose(file);
    return catalogue;
}

void Catalog_CloseCatalogue(Owned<Catalogue>& catalogue) {
    catalogue = nullptr;
    Catalog_catError = catNone;
}

void Catalog_GetString(const Catalogue* catalogue, std::string_view section, std::uint32_t code,
                       TextOut text) {
    text.set(Find(catalogue, section, code));
}

std::string_view Catalog_GetStringRef(const Catalogue* catalogue, std::string_view section,
                                      std::uint32_t code) {
    return Find(catalogue, section, code);
}

void Catalog_StartSection(const Catalogue& catalogue, std::string_view section) {
    Catalog_catError = catNone;
    walked = nullptr;
    if (const MsgSection* found = FindSection(catalogue, section)) {
        walked = &catalogue;
        walkedSection = static_cast<std::size_t>(found - catalogue.sections.data());
        nextEntry = 0;
        return;
    }
    AddName(2, section);
    Messages_Error("Catalog", 6);
    Catalog_catError = catNoSequentialSection;
}

bool Catalog_NextStringRef(std::uint32_t& code, std::string_view& text) {
    if (!walked) return false;
    const MsgSection& section = walked->sections[walkedSection];
    while (nextEntry < section.entries.size()) {
        const MsgSection::Entry& entry = section.entries[nextEntry++];
        if (!section.has(entry)) continue;
        code = entry.code;
        text = section.text(entry);
        return true;
    }
    return false;
}
