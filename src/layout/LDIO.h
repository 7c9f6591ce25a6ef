// Layout files, ".ldl", each with the separation file beside it.
//
// Failures are raised in section "LDIO" and left in LDIO_lioError.
#pragma once

#include "layout/LDpages.h"

#include <cstdint>
#include <string_view>

enum LDIOError : std::uint8_t { lioNone = 0, lioNotOpened = 1 /* or not written */, lioNotParsed = 2 };
extern std::uint8_t LDIO_lioError;

// The page takes the name. A failure leaves both old files. The first removes the separation file when the
// table is the default one.
bool LDIO_Write(std::string_view fileName, LDpages& page, LDpagesParts parts = LDpagesParts::With);
bool LDIO_WriteAlwaysSepa(std::string_view fileName, LDpages& page, LDpagesParts parts = LDpagesParts::With);

// A failure leaves the old page. It fails also when the separation file is there, but can't be read. A part's
// unknown outline or damaged separation file is raised by its own module, and doesn't fail the page.
bool LDIO_Read(std::string_view fileName, Owned<LDpages>& page);
