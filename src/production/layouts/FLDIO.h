// Loads and saves a layout: its page together with its information.
//
// The files name images and print layouts relative to the orders' directory, so that a site can move.
// Nothing is raised; LDIO_lioError, and after it FLAddInf_error, tell why an operation failed.
#pragma once

#include "layout/LDpages.h"

#include <string_view>

struct FLAddInf;

// Null without either file. The separations of a cylinder are clipped at their crops.
bool FLDIO_Load(std::string_view fileName, bool completePaths, Owned<LDpages>& page);
bool FLDIO_Save(LDpages* page, bool clipPaths); // under the page's name; in memory the paths stay as they are

bool FLDIO_CompletePaths(LDpages& page, bool loadSeparations); // FALSE: one would be too long, and stays
void FLDIO_ClipPaths(LDpages& page);

// The frames are right: scales of the information that differ take theirs, with a line on standard output.
void FLDIO_EqualizeScaling(const LDpages& page, FLAddInf& info);
