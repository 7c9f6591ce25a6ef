// Texts in other character sets, named as iconv knows them.
//
// A conversion succeeds only whole: without room, or with a character that the other set lacks, it is FALSE
// and the result empty.
#pragma once

#include "base/Owned.h"
#include "base/Text.h"
#include "std/base/libbase/DynStr.h"

#include <string>
#include <string_view>

inline constexpr std::string_view SCharEncod_ascii = "ASCII", SCharEncod_iso8859_1 = "ISO-8859-1",
                                  SCharEncod_iso8859_15 = "ISO-8859-15", SCharEncod_utf_8 = "UTF-8",
                                  SCharEncod_utf_16BE = "UTF-16BE";

struct SCharEncod;
void Free(SCharEncod* converter) noexcept;

Owned<SCharEncod> SCharEncod_Create(std::string_view from, std::string_view to); // null and a line on stderr
void SCharEncod_Destroy(Owned<SCharEncod>& converter);

// These take and give bytes, NULs included, the first one at most so many.
bool SCharEncod_RecodeStringExt(SCharEncod* converter, std::string_view bytes, std::size_t capacity,
                                std::string& result);
bool SCharEncod_RecodeString16(SCharEncod* converter, std::string_view bytes, std::string& result);
bool SCharEncod_RecodeString(SCharEncod* converter, std::string_view text, TextOut result);
bool SCharEncod_RecodeDynString(SCharEncod* converter, const DynStr* source, DynStr* result); // both exist

// To the character set of the running system. An empty source set is found out: UTF-8, else ISO 8859-1.
void SCharEncod_Init(); // asks the system for its set, once
bool SCharEncod_RecodeToSysDefault(std::string_view from, std::string_view text, TextOut result);

bool SCharEncod_IsUTF8Encoded(std::string_view text, bool& hasMultiByte);
bool SCharEncod_IsUTF8EncodedDyn(const DynStr& string, bool& hasMultiByte);
bool SCharEncod_IsUTF8EncodedString(std::string_view text, std::size_t limit, bool& hasMultiByte);
