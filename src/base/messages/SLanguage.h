// The languages that texts exist in.
#pragma once

#include "base/Text.h"

#include <cstdint>
#include <string_view>

void SLanguage_Body();

enum class Language : std::uint8_t {
    Unknown = 0,
    English = 1,
    German = 2,
    French = 3,
    Spanish = 4,
    Portuguese = 5,
    Polish = 6,
    Italian = 7,
    Catalan = 8
};

void SLanguage_LanguageToString(Language language, TextOut name);  // "en"
void SLanguage_LanguageToString3(Language language, TextOut name); // "eng", also the name of the directory

// The name is lowered and stripped in place. FALSE and Unknown when it names no language.
bool SLanguage_StringToLanguage(TextOut name, Language& language);
bool SLanguage_String3ToLanguage(TextOut name, Language& language);

// Where to look when a text is missing; FALSE when there is no other language to try.
bool SLanguage_GetFallback(Language language, Language& fallback);
bool SLanguage_GetFallback3(std::string_view name, TextOut fallback);

void SLanguage_LanguageToLocale(Language language,
                                TextOut locale); // "de_DE", with ".utf8" under a UTF-8 LANG
Language SLanguage_SystemLanguage();
