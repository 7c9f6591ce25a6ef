// The suffixes of the files that accompany an image, from the image's own suffix: ".tif" has the overview
// ".QIt", and so on.
#pragma once

#include "base/Text.h"

#include <string>
#include <string_view>
#include <vector>

void SIsuffix_OvwSuffix(std::string_view suffix, bool thumbnail, TextOut result);
void SIsuffix_QhfSuffix(std::string_view suffix, TextOut result); // high-resolution data
void SIsuffix_CntSuffix(std::string_view suffix, TextOut result); // contours
void SIsuffix_QofSuffix(std::string_view suffix, TextOut result); // outlines
void SIsuffix_QksSuffix(std::string_view suffix, TextOut result); // colour separations
void SIsuffix_InfSuffix(std::string_view suffix, TextOut result); // job ticket and image information
std::string_view SIsuffix_SkipSuffix(std::string_view suffix);    // rows that aren't engraved; or empty

std::vector<std::string> SIsuffix_GetAllSufficesList(std::string_view suffix);
void SIsuffix_GetAllSufficesRegExp(TextOut expression); // of every accompanying file
