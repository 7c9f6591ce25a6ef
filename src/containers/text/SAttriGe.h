// Writes attribute lists, as short as the defaults allow.
#pragma once

#include "base/files/FileIO.h"
#include "containers/text/SAttriPa.h"

#include <cstddef>

// By the types of the scheme, in the list's order; values that the defaults have too are left out. The counts
// tell how many elements of a list to write, if the list itself doesn't. At the column of SyntaxGe.
void SAttriGe_GenerateAttrList(FileIO file, std::size_t indent, const SAttriScheme& scheme,
                               const SAttribs& list, const SAttribs& defaults = {},
                               const SAttribs& counts = {});
