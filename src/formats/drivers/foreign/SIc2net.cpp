#include "formats/drivers/foreign/SIc2net.h"

#include "base/files/BOutIn.h"
#include "base/files/DirAcces.h"
#include "base/files/SFilMisc.h"
#include "base/messages/Debug.h"
#include "base/messages/Messages.h"
#include "formats/drivers/Drivers.h"
#include "formats/drivers/foreign/SIyade.h"
#include "formats/foreign/prepress/C2NetAcc.h"

namespace {

using enum SImageScanOrder;

constexpr std::uint32_t partner = 1; // whom the transport takes for the first
constexpr int mostTries = 4;
constexpr std::uint32_t pauseBeforeTry = 5000; // ms

struct Names {
    explicit Names(std::string_view name)
        : linework(name.ends_with(".c2lx")), suffix(linework ? ".ylx" : ".yct"), local(name) {
        SFilMisc_StripAnySuffix(local);
        DirAcces_ExcludePath(local, directory, picture);
        local += suffix;
    }

    bool linework;
    std::string suffix, local, directory, picture;
};

enum class Task : std::uint8_t { Check = 1, Receive = 2, ReceiveHeader = 3, Send = 4 }; // their messages

// The transport runs for as long as this lives.
class Session {
public:
    explicit Session(Task task) {
        std::string text;
        Messages_GetMsg("SIc2net", static_cast<std::uint32_t>(task), text);
        BOutIn_WriteStringLn(BFileIO_StdErr(), text);
        C2NetAcc_NetStart();
    }
    ~Session() { C2NetAcc_NetStop(); }
    Session(const Session&) = delete;
    Session& operator=(const Session&) = delete;
};

bool Done(std::int32_t result, std::string_view failure) {
    if (result != 0 && Debug_debug) BOutIn_WriteStringLn(BFileIO_StdErr(), failure);
    return result == 0;
}

bool PartnerAnswers() {
    const Session session(Task::Check);
    return Done(C2NetAcc_NetChkConnect(partner), "NetChkConnect(..) failed!");
}

bool Request(const Names& names, C2NetHeader& header) {
    const C2NetFilespec filespec =
        C2NetAcc_InitFilespec(partner, names.directory, names.picture, names.suffix);
    if (!Done(C2NetAcc_NetReqPic(filespec), "NetReqPic(..) failed!")) return false;
    header = C2NetAcc_InitHeader(names.directory, names.picture, names.suffix);
    std::int32_t result = -1;
    for (int tries = 0; tries < mostTries && result != 0; ++tries) {
        Utility_Delay(pauseBeforeTry);
        result = C2NetAcc_NetTryRdT(header, 1);
    }
    return Done(result, "NetTryRdT(..) failed!");
}

bool Receive(const Names& names) {
    const Session session(Task::Receive);
    C2NetHeader header;
    return Request(names, header) && Done(C2NetAcc_NetRdPicT(header), "NetRdPicT(..) failed!");
}

class SentFile : public YadeFile {
public:
    bool Finish(SImage& image) override {
        if (!YadeFile::Finish(image)) return false;
        const Names names(image.name);
        const Session session(Task::Send);
        return Done(C2NetAcc_NetWrPicI(partner, names.directory, names.picture), "NetWrPicI(..) failed !");
    }
};

bool SIc2net_Open(SImage& image, std::string_view) {
    const Names names(image.name);
    return Receive(names) && SImage_Attach<YadeFile>(image).Open(image, names.local);
}

bool SIc2net_Create(SImage& image, std::string_view options) {
    if (!PartnerAnswers()) return false;
    const Names names(image.name);
    SImage_NewFileInPlace(image, names.local); // where the transport looks for it
    return SImage_Attach<SentFile>(image).Create(image, names.local, names.local, names.linework, options);
}

void SIc2net_Capabilities(SImageAccess, std::string_view, SImageCaps& caps) {
    if (Names(caps.name).linework) caps.channelCounts = {3};
}

} // namespace

bool SIc2net_GetHeader(std::string_view name, std::array<std::uint8_t, 1024>& header) {
    const Session session(Task::ReceiveHeader);
    C2NetHeader record;
    if (!Request(Names(name), record) || !Done(C2NetAcc_NetTerminateT(), "NetTerm.T(..) failed!"))
        return false;
    std::memcpy(header.data(), &record, header.size());
    return true;
}

constinit const SImageFormat SIc2net_format{.reads = {TopBottom, BottomTop},
                                            .writes = {TopBottom},
                                            .minChannels = 3,
                                            .maxChannels = 4,
                                            .open = SIc2net_Open,
                                            .create = SIc2net_Create,
                                            .inquire = SIc2net_Capabilities};
