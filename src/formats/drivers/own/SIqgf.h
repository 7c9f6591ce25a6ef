// Gravure data as an image of one channel, only to be read: row r is line r, with the file's repetitions.
#pragma once

#include "image/SImage.h"
#include "server/qgf/SGreyCount.h"

bool SIqgf_GetGreyLevelCount(SImage& image, GreyLevelCount& counts); // zeros when the file has none
