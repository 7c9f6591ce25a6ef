// Formats that a site's converters turn into PNM and back. "imgExtern.cfg", in the current directory or along
// YOLTENV, is read once; the last of its rows that fits a suffix counts:
//
//     suffix[:{1,3-4}]:description:pattern:read program:read command:write program:write command
//
// In a command "%s" is the file's name, which is appended otherwise. For writing, the first two "%f" are the
// resolutions in dots per inch, and "%o" the clauses of the options as "-Q 80 ".
#pragma once

#include "base/Text.h"
#include "image/SImage.h"

#include <string_view>

bool SIextern_RecognizeFormat(std::string_view suffix);

// One by one, the last row first; after FALSE it begins again.
bool SIextern_Format(TextOut description, TextOut suffix, TextOut pattern);

// Remote: "/nfs/host/..." is read by the copy tool on that host.
bool SIextern_Open(SImage& image, std::string_view options, bool remote);
