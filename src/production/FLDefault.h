// The site's standard parameters, from reziz.conf in the customer directory.
//
// The file holds named sets of many kinds; those that an engraving job needs are read here. Each question
// follows changes of the file. Nothing is ever raised: without a file, a standard, or after a damage, the
// answers are the built-in defaults. Nothing writes the file either, since it would lose what isn't read.
#pragma once

#include "base/Text.h"
#include "server/ruz/FLEngrPrm.h"

void FLDefault_LoadEngraveParams(FLEngraveParams& params);
void FLDefault_LoadLaserGradation(TextOut file); // empty: none
