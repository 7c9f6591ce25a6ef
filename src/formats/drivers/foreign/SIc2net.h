// YADE pictures of a C2-Net partner: ".c2ct", and ".c2lx" for linework. They are received at the open and
// sent at the close, and lie under the same name with the suffix of YADE meanwhile.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

// Asks the partner for the header alone.
bool SIc2net_GetHeader(std::string_view name, std::array<std::uint8_t, 1024>& header);
