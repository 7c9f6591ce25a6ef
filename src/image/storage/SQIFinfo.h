// Values under a name in a QIF file, kept as its tags. Whoever reads one must know its kind.
//
// With a null file nothing happens, and nothing is found. SQIF_qifError tells of tags that can't be stored.
#pragma once

#include "base/Bytes.h"
#include "base/Text.h"

#include <cstdint>
#include <string>
#include <string_view>

struct SQIF;

// An empty buffer reads back as two blanks.
void SQIFinfo_SaveBuffer(SQIF* file, std::string_view name, BytesIn buffer);
bool SQIFinfo_LoadBuffer(SQIF* file, std::string_view name, std::string& buffer);
void SQIFinfo_SaveString(SQIF* file, std::string_view name, std::string_view text);
bool SQIFinfo_LoadString(SQIF* file, std::string_view name, TextOut text);
void SQIFinfo_SaveInteger(SQIF* file, std::string_view name, std::int32_t value);
bool SQIFinfo_LoadInteger(SQIF* file, std::string_view name, std::int32_t& value);
void SQIFinfo_SaveReal(SQIF* file, std::string_view name, double value);
bool SQIFinfo_LoadReal(SQIF* file, std::string_view name, double& value);
void SQIFinfo_RemoveId(SQIF* file, std::string_view name);

// A whole file, packed by gzip: FALSE, and the old value stays, when that takes more than 30000 bytes.
bool SQIFinfo_SaveFileContent(SQIF* file, std::string_view name, std::string_view path);
bool SQIFinfo_LoadFileContent(SQIF* file, std::string_view name, std::string_view path);
// Replaces what the basic regular expression matches, in every line, as sed does.
bool SQIFinfo_PatchFileContent(SQIF* file, std::string_view name, std::string_view pattern,
                               std::string_view replacement);
