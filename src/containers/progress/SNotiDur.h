// The simple form of SProgres: an iteration that ends by itself at its last step. One at a time; a start
// within another one is ignored.
#pragma once

#include <cstdint>
#include <string_view>

void SNotiDur_StartIteration(std::uint32_t count);
void SNotiDur_NotifyIteration(std::uint32_t index); // from 0
bool SNotiDur_InIteration();
void SNotiDur_PrintUsedTime(bool on); // on after each start
void SNotiDur_SetWhat(std::string_view text);
