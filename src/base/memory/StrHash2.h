// SHashTab for texts: keys and data of a fixed size that end at their first NUL.
#pragma once

#include "base/Bytes.h"
#include "base/Owned.h"
#include "base/Text.h"

#include <cstddef>
#include <string_view>

struct StrHash2;
void Free(StrHash2* table) noexcept;

Owned<StrHash2> StrHash2_Create(std::size_t buckets, std::size_t keySize, std::size_t dataSize);
void StrHash2_Destroy(Owned<StrHash2>& table);
void StrHash2_SloppyTypeSize(StrHash2& table);             // longer texts are cut; else they are raised, too
bool StrHash2_Equal(const StrHash2* a, const StrHash2* b); // the same table

void StrHash2_StoreEntry(StrHash2& table, std::string_view key, std::string_view data);
bool StrHash2_LookupEntry(StrHash2& table, std::string_view key);
bool StrHash2_GetEntry(StrHash2& table, std::string_view key, TextOut data);
void StrHash2_RemoveEntry(StrHash2& table, std::string_view key);
bool StrHash2_ReadEntry(StrHash2& table, bool& restart, TextOut key, TextOut data); // one walk at a time

bool StrHash2_StrkeysEqual(BytesIn a, BytesIn b);
std::size_t StrHash2_StrHashCode(BytesIn key, std::size_t buckets);
