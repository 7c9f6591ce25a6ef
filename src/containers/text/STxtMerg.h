// Templates: copies a file and puts texts, or the contents of other files, in the place of keys.
//
// A key is any text of at most 128 characters; nothing marks it. Texts are put in first, by the order of
// their keys, so "$PAGE" also takes its part of "$PAGES", and may hold keys themselves; files are copied as
// they are.
#pragma once

#include "base/Owned.h"
#include "base/files/BFileIO.h"

#include <string_view>

struct STxtMerg;
void Free(STxtMerg* table) noexcept;

Owned<STxtMerg> STxtMerg_Create();
void STxtMerg_Destroy(Owned<STxtMerg>& table);

// A key that is there already gets the new replacement.
void STxtMerg_Enter(STxtMerg& table, std::string_view key, std::string_view text); // at most 128 characters
void STxtMerg_EnterFile(STxtMerg& table, std::string_view key, std::string_view fileName);

// A file that can't be opened leaves nothing in its key's place. With LF_EOL set, CR becomes LF.
void STxtMerg_Merge(const STxtMerg& table, BFileIO input, BFileIO output);
