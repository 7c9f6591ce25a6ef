// Parameters for the PostScript interpreter, in the order in which they were first set.
#pragma once

#include "base/Owned.h"
#include "base/Text.h"

#include <string_view>

struct SL3RDict;
void Free(SL3RDict* dictionary) noexcept;

Owned<SL3RDict> SL3RDict_Create();
void SL3RDict_Destroy(Owned<SL3RDict>& dictionary);

// A key may be written with its slash or without. FALSE for one that is no PostScript name.
bool SL3RDict_SetStringItem(SL3RDict& dictionary, std::string_view key, std::string_view text);
bool SL3RDict_SetRawItem(SL3RDict& dictionary, std::string_view key, std::string_view raw);

void SL3RDict_DictToString(const SL3RDict& dictionary,
                           TextOut text); // "<< /A (b) /C 1 >>"; empty rather than cut
