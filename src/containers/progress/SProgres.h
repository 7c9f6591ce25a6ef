// Progress of counted loops: on a terminal a percentage, or for long jobs the time left; for batch jobs a
// small file with the percentage that another program can read.
//
//     SProgres_StartIteration(lines, false);
//     for (i = 0; i < lines && SProgres_NotifyIteration(i); ++i) ...
//     SProgres_EndIteration(i == lines, true);
//
// Iterations nest; only the outermost one is shown. The file is "JOBSTATUS" in VUDOVUR, or "JSTATUS." and the
// value of JQ590603 when that isn't "Ja", or the one that PROGRESSFILE names. NOTIMEEST switches all off.
#pragma once

#include <cstdint>
#include <string_view>

void SProgres_Body();

void SProgres_StartIteration(std::uint32_t count, bool flag); // the flag is for the caller's own display
bool SProgres_NotifyIteration(std::uint32_t index);           // from 0; FALSE: please stop
void SProgres_EndIteration(bool done, bool printTime);
void SProgres_SetWhat(std::string_view text); // for the file; a "%f" in it is the percentage

struct SProgresDisplay {
    void (*start)(std::uint32_t count, bool flag);
    bool (*notify)(std::uint32_t index); // FALSE: the user wants to stop
    void (*end)(bool done, bool printTime);
};
void SProgres_SetProgressDisplay(const SProgresDisplay& display); // in place of the terminal
