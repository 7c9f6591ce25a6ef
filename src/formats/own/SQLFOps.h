// Operations on the lines of QLF files. Failures are those of SQLF.
#pragma once

#include "formats/own/SQLF.h"

#include <span>
#include <string_view>

void SQLFOps_Mirror(std::span<SQLFRun> runs);

// The copy is upside down; mirrored as well, it is turned by 180 degrees.
bool SQLFOps_CopyQLF(std::string_view sourceName, std::string_view targetName, bool mirror);
