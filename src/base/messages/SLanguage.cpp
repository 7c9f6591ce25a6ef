#include "base/messages/SLanguage.h"

#include "base/messages/Catalog.h"
#include "base/texts/StringOp.h"

#include <array>
#include <cstdlib>
#include <string>

namespace {

struct Names {
    std::string_view two;
    std::string_view three;
};
constexpr std::array<Names, 9> names{{{"unknown", "unknown"},
                                      {"en", "eng"},
                                      {"de", "deu"},
                                      {"fr", "fra"},
                                      {"es", "spa"},
                                      {"pt", "por"},
                                      {"pl", "pol"},
                                      {"it", "ita"},
                                      {"ca", "cat"}}};

void Name(Language language, std::string_view Names::*form, TextOut name) {
    const auto code = static_cast<std::size_t>(language);
    name.set(code < names.size() ? names[code].*form : "language-" + std::to_string(code));
}

bool Find(TextOut name, std::string_view Names::*form, Language& language) {
    StringOp_LowShift(name);
    StringOp_LRStrip(name);
    for (std::size_t code = 0; code < names.size(); ++code) {
        if (name.view() == names[code].*form) {
            language = static_cast<Language>(code);
            return true;
        }
    }
    language = Language::Unknown;
    return false;
}

} // namespace

void SLanguage_Body() {
    Catalog_Body();
}

void SLanguage_LanguageToString(Language language, TextOut name) {
    Name(language, &Names::two, name);
}

void SLanguage_LanguageToString3(Language language, TextOut name) {
    Name(language, &Names::three, name);
}

bool SLanguage_StringToLanguage(TextOut name, Language& language) {
    return Find(name, &Names::two, language);
}

bool SLanguage_String3ToLanguage(TextOut name, Language& language) {
    return Find(name, &Names::three, language);
}

bool SLanguage_GetFallback(Language language, Language& fallback) {
    fallback = language == Language::Catalan ? Language::Spanish : Language::English;
    return fallback != language;
}

bool SLanguage_GetFallback3(std::string_view name, TextOut fallback) {
    const std::string_view other = name == "cat" ? "spa" : "eng";
    const bool differs = other != name; // before the write, as both may be one text
    fallback.set(other);
    return differs;
}

void SLanguage_LanguageToLocale(Language language, TextOut locale) {
    std::string result = "ca_ES";
    if (language != Language::Catalan) {
        std::string upper;
        SLanguage_LanguageToString(language, result);
        SLanguage_LanguageToString(language, upper);
        StringOp_UpShift(upper);
        result += "_" + upper;
    }
    const char* lang = std::getenv("LANG");
    if (lang && std::string_view(lang).find(".UTF-8") != npos) result += ".utf8";
    locale.set(result);
}

Language SLanguage_SystemLanguage() {
    std::string name = Catalog_GetLanguage("eng");
    Language language;
    return SLanguage_String3ToLanguage(name, language) ? language : Language::English;
}
