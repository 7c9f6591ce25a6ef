// The transport of C2-Net. This system has none: starting and stopping do nothing, and all else fails with
// -1.
//
// One that works answers 0 for success, fills the header at a successful try, and leaves the picture that it
// receives as the local YADE file.
#pragma once

#include "formats/foreign/prepress/C2NetAcc.h"

void net_start();
void net_stop();
std::int32_t net_chk_connect(std::uint32_t partner);
std::int32_t net_req_pic(const C2NetFilespec& filespec);
std::int32_t net_try_rd_t(C2NetHeader& header, std::int32_t number);
std::int32_t net_rd_pic_t(C2NetHeader& header);
std::int32_t net_terminate_t();
std::int32_t net_wr_pic_i(std::uint32_t partner, std::string_view directory, std::string_view picture);
