// Access to C2-Net, by which prepress systems exchange YADE pictures. The results are those of the transport:
// 0 is success. Nothing is raised.
#pragma once

#include "base/Text.h"

#include <array>
#include <cstdint>
#include <string_view>

// The kind of a picture is 310 for the suffix ".ylx", 0 without a suffix, and else 200.
struct C2NetHeader {
    std::array<std::uint8_t, 16> reserved{};
    std::uint64_t kind = 0;
    Text<32> picture{}, directory{};
    std::array<std::uint8_t, 960> received{};
};
static_assert(sizeof(C2NetHeader) == 1048);

struct C2NetFilespec {
    std::uint64_t partner = 0;
    Text<32> picture{}, directory{};
    std::uint64_t kind = 0;
    std::array<std::uint8_t, 72> reserved{};
};
static_assert(sizeof(C2NetFilespec) == 152);

C2NetHeader C2NetAcc_InitHeader(std::string_view directory, std::string_view picture,
                                std::string_view suffix);
C2NetFilespec C2NetAcc_InitFilespec(std::uint32_t partner, std::string_view directory,
                                    std::string_view picture, std::string_view suffix);

std::int32_t C2NetAcc_NetStart();
std::int32_t C2NetAcc_NetStop();
std::int32_t C2NetAcc_NetChkConnect(std::uint32_t partner);

// Receiving: request, try for the header, then read the picture or terminate.
std::int32_t C2NetAcc_NetReqPic(const C2NetFilespec& filespec);
std::int32_t C2NetAcc_NetTryRdT(C2NetHeader& header, std::int32_t number);
std::int32_t C2NetAcc_NetRdPicT(C2NetHeader& header);
std::int32_t C2NetAcc_NetTerminateT();

std::int32_t C2NetAcc_NetWrPicI(std::uint32_t partner, std::string_view directory, std::string_view picture);
