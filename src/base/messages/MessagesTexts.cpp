// The texts of Messages: which catalogues are open, in the user's language and in others.

#include "base/messages/Catalog.h"
#include "base/messages/Messages.h"

#include <algorithm>
#include <cstddef>
#include <functional>
#include <map>
#include <string>
#include <utility>
#include <vector>

constinit Text<5120> Messages_message;

namespace {

constexpr std::string_view missing = "*** ERROR (";

struct OpenCatalogue {
    std::string fileName;
    Owned<Catalogue> catalogue;
};
using Pool = std::vector<OpenCatalogue>; // searched from the front

struct Languages {
    std::string native;
    Pool pool;
    std::map<std::string, Pool, std::less<>> foreign; // made when they are first asked for
};
constinit Lasting<Languages> languages;
constinit const Catalogue* sequential = nullptr; // of Messages_NextMessage

const Pool* PoolOf(std::string_view language) {
    language = UpToNul(language);
    if (language.empty()) return nullptr;
    if (language == languages->native) return &languages->pool;
    const auto known = languages->foreign.find(language);
    if (known != languages->foreign.end() && !known->second.empty()) return &known->second;

    Pool pool;
    for (const OpenCatalogue& own : languages->pool) {
        ErrorLevel level;
        Owned<Catalogue> catalogue = Catalog_OpenForeignCatalogue(own.fileName, language);
        if (!level.Catch()) pool.insert(pool.begin(), {own.fileName, std::move(catalogue)});
    }
    return &(languages->foreign[std::string(language)] = std::move(pool));
}

bool Find(const Pool* pool, std::string_view section, std::uint32_t code, TextOut text) {
    if (pool) {
        for (const OpenCatalogue& open : *pool) {
            const std::string_view found = Catalog_GetStringRef(open.catalogue, section, code);
            if (Catalog_catError != catNone) continue;
            text.set(found);
            return true;
        }
    }
    text.set(std::string(missing)
                 .append(UpToNul(section))
                 .append(", ")
                 .append(std::to_string(code))
                 .append(") : message text not found ***"));
    return false;
}

} // namespace

void Messages_UseMsgCat(std::string_view name) {
    Pool& pool = languages->pool;
    if (languages->native.empty()) languages->native = Catalog_GetLanguage("eng");
    std::string fileName = std::string(UpToNul(name)).append(".srf");
    if (std::ranges::find(pool, fileName, &OpenCatalogue::fileName) != pool.end()) return;
    Owned<Catalogue> catalogue = Catalog_OpenCatalogue(fileName);
    if (Catalog_catError != catNone) return;
    pool.insert(pool.begin(), {std::move(fileName), std::move(catalogue)});
}

void Messages_ReloadAllMsgCats() {
    sequential = nullptr;
    std::erase_if(languages->pool, [](OpenCatalogue& open) {
        open.catalogue = Catalog_OpenCatalogue(open.fileName);
        return Catalog_catError != catNone;
    });
    languages->native = Catalog_GetLanguage("eng");
}

void Messages_GetMsg(std::string_view section, std::uint32_t code, TextOut text) {
    Find(&languages->pool, section, code, text);
}

void Messages_GetMessage(std::string_view section, std::uint32_t code) {
    Messages_GetMsg(section, code, Messages_message);
}

bool Messages_IsUndefMessage() {
    return Messages_message.view().starts_with(missing);
}

bool Messages_GetForeignMsg(std::string_view language, std::string_view section, std::uint32_t code,
                            TextOut text) {
    return Find(PoolOf(language), section, code, text);
}

void Messages_GetForeignMessage(std::string_view language, std::string_view section, std::uint32_t code) {
    Messages_GetForeignMsg(language, section, code, Messages_message);
}

void Messages_StartSection(std::string_view section) {
    sequential = nullptr;
    for (const OpenCatalogue& open : languages->pool) {
        ErrorLevel level;
        Catalog_StartSection(*open.catalogue, section);
        if (level.Catch()) continue;
        sequential = open.catalogue;
        return;
    }
}

void Messages_NextMessage(std::uint32_t& code) {
    std::string_view text;
    if (sequential) Catalog_NextStringRef(code, text);
    Messages_message.set(text);
}
