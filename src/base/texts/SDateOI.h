// Dates and times as texts: " 5-Mar-2024", " 9:05:00".
#pragma once

#include "base/Text.h"
#include "base/files/FileIO.h"
#include "base/process/Utility.h"

extern bool SDateOI_done; // also what the file operations return

bool SDateOI_WriteDate(FileIO file, const DateRec& date);
void SDateOI_WriteDateTW(TextOut text, const DateRec& date); // appends
bool SDateOI_WriteTime(FileIO file, const TimeRec& time);
void SDateOI_WriteTimeTW(TextOut text, const TimeRec& time);

// The month is a number or an English name, the year has two or four digits. A line that ends early leaves
// the rest of the date as it was, and the rest of the time 0.
bool SDateOI_ReadDate(FileIO file, DateRec& date);
bool SDateOI_ReadTime(FileIO file, TimeRec& time);
bool SDateOI_LegalSeparator(char c);
