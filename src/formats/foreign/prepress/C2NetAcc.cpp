#include "formats/foreign/prepress/C2NetAcc.h"

#include "formats/foreign/prepress/C2NetTransport.h"

namespace {

template <class Record> Record Describe(Record record, std::string_view directory, std::string_view picture,
                                        std::string_view suffix) {
    record.kind = suffix.empty() ? 0 : suffix == ".ylx" ? 310 : 200;
    record.picture.set(picture);
    record.directory.set(directory);
    return record;
}

} // namespace

C2NetHeader C2NetAcc_InitHeader(std::string_view directory, std::string_view picture,
                                std::string_view suffix) {
    return Describe(C2NetHeader{}, directory, picture, suffix);
}

C2NetFilespec C2NetAcc_InitFilespec(std::uint32_t partner, std::string_view directory,
                                    std::string_view picture, std::string_view suffix) {
    return Describe(C2NetFilespec{.partner = partner}, directory, picture, suffix);
}

std::int32_t C2NetAcc_NetStart() {
    net_start();
    return 0;
}

std::int32_t C2NetAcc_NetStop() {
    net_stop();
    return 0;
}

std::int32_t C2NetAcc_NetChkConnect(std::uint32_t partner) {
    return net_chk_connect(partner);
}

std::int32_t C2NetAcc_NetReqPic(const C2NetFilespec& filespec) {
    return net_req_pic(filespec);
}

std::int32_t C2NetAcc_NetTryRdT(C2NetHeader& header, std::int32_t number) {
    return net_try_rd_t(header, number);
}

std::int32_t C2NetAcc_NetRdPicT(C2NetHeader& header) {
    return net_rd_pic_t(header);
}

std::int32_t C2NetAcc_NetTerminateT() {
    return net_terminate_t();
}

std::int32_t C2NetAcc_NetWrPicI(std::uint32_t partner, std::string_view directory, std::string_view picture) {
    return net_wr_pic_i(partner, directory, picture);
}
