// The forms in which values are kept in the tags of images. Nothing is raised.
#pragma once

#include "base/Bytes.h"

#include <cstdint>
#include <string>
#include <string_view>

BytesIn TagValues_NotEmpty(BytesIn data); // two blanks stand for nothing

std::string TagValues_TextOf(double value);
bool TagValues_ReadReal(std::string_view text, double& value);
bool TagValues_ReadInteger(std::string_view text, std::int32_t& value); // FALSE for a real number

// By gzip; FALSE, too, when that leaves more than 30000 bytes.
bool TagValues_PackFile(std::string_view path, std::string& packed);
bool TagValues_UnpackFile(BytesIn packed, std::string_view path);
