// How the files of the production data are named.
#pragma once

#include "base/Text.h"

#include <cstdint>
#include <string>
#include <string_view>

struct RenameScheme;

// ---- Data files for the engraver -----------------------------------------------------------------

// Of layout job.ldl: job_1.qgf, job_2.qgf. A scheme (see SRename) may give them other names. Old systems
// want at most 8 characters in front of the suffix: the numbers of the cylinder and the file, and what fits
// of the name.
std::string FLDirs_GravDataFileName(std::string_view layout, std::string_view suffix, std::int32_t number,
                                    bool dosName = false, std::string_view scheme = "");
bool FLDirs_SplitGravDataFileName(std::string_view path, std::string& cylinder, std::int32_t& cylinderNumber,
                                  std::int32_t& number);
std::string FLDirs_GravDataFileCounter(std::string_view layout); // a file that holds the last number

RenameScheme* FLDirs_GetNameScheme(std::string_view name); // loaded once; null when it can't be read

// Layouts of cylinders: the order's name, "_Z" and the cylinder's number, as in AB12_Z2.ldl.
bool FLDirs_SplitCylinderLayoutName(std::string_view path, std::string& name, std::int32_t& number);
