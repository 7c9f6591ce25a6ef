#include "formats/foreign/prepress/C2NetTransport.h"

void net_start() {}

void net_stop() {}

std::int32_t net_chk_connect(std::uint32_t) {
    return -1;
}

std::int32_t net_req_pic(const C2NetFilespec&) {
    return -1;
}

std::int32_t net_try_rd_t(C2NetHeader&, std::int32_t) {
    return -1;
}

std::int32_t net_rd_pic_t(C2NetHeader&) {
    return -1;
}

std::int32_t net_terminate_t() {
    return -1;
}

std::int32_t net_wr_pic_i(std::uint32_t, std::string_view, std::string_view) {
    return -1;
}
