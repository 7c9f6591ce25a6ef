// Lines with their channels in another order, with white ones between them, or with a black one computed from
// cyan, magenta and yellow.
//
// For each line, read into the input and call Mux. The output shows the input's bytes and others' white ones,
// so nobody may write into it.
#pragma once

#include "base/Owned.h"
#include "image/ChannelSet.h"

#include <array>
#include <cstddef>
#include <cstdint>

struct SScan;

// For each output channel an input channel or one of these; other numbers are white, too.
inline constexpr std::uint32_t Smuxchan_white = 255;
inline constexpr std::uint32_t Smuxchan_key = 256; // from the input channels 0, 1 and 2
using SmuxchanMap = std::array<std::uint32_t, 128>;

SmuxchanMap Smuxchan_Cascade(const SmuxchanMap& first,
                             const SmuxchanMap& second); // second of first's outputs
bool Smuxchan_Equal(const SmuxchanMap& a, const SmuxchanMap& b);

struct Smuxchan;
void Free(Smuxchan* multiplexer) noexcept;

enum class SmuxchanInputs : bool { All = false, Needed = true };
Owned<Smuxchan> Smuxchan_Create(const SmuxchanMap& map, std::size_t length, std::int32_t inputs,
                                std::int32_t outputs, SmuxchanInputs selection);
void Smuxchan_Destroy(Owned<Smuxchan>& multiplexer);

const ChannelSet& Smuxchan_InputChannels(const Smuxchan& multiplexer); // the input has only these, in order
SScan* Smuxchan_Input(Smuxchan& multiplexer);
const SScan* Smuxchan_Output(const Smuxchan& multiplexer);
void Smuxchan_Mux(Smuxchan& multiplexer);
