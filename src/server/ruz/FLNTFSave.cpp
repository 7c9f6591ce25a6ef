#include "server/ruz/FLNTFHandle.h"

#include "base/files/DirAcces.h"
#include "base/files/FileReplacement.h"
#include "base/messages/Messages.h"
#include "containers/streams/OutputStream.h"

#include <cstdio>
#include <functional>
#include <string>

namespace {

constexpr std::uint32_t everybody = 0666; // several users of a site work on the same jobs

// What layers and tables make of the job's areas.
bool Normalize(FLNTFHandle& ruz, TextOut message) {
    const auto stored = [](const FLNTFArea& area) { return area.asStored; };
    if (!FLNTF_AnyArea(ruz, stored) || FLNTF_AnyArea(ruz, std::not_fn(stored))) {
        if (ruz.expanded) FLNTF_ResetLayerRepeats(&ruz);
        if (FLNTF_HasLayers(&ruz) && !FLNTF_SetLayerRepeats(&ruz, message)) return false;
    }
    ruz.lutDir = nullptr;
    if (FLNTF_UseLutDir(&ruz) && !FLNTF_CreateLutDir(&ruz, message)) return false;
    if (!ruz.lutDir || ruz.lutDir->empty())
        for (std::int32_t i = 1; i <= ruz.areaCount; ++i)
            if (FLNTFArea* area = FLNTF_AreaAt(ruz, i)) area->LutEntry = 0;
    ruz.version = FLNTF_Version(&ruz);
    return true;
}

bool WriteJob(FLNTFHandle& ruz, FileIO file) {
    const auto write = [](void* context, BytesIn bytes) {
        FileIO_Write(*static_cast<FileIO*>(context), bytes.data(), bytes.size());
        return FileIO_ioError == ioNone;
    };
    auto stream = OutputStream_CreateGeneric(write, OutputStream_NoopFlush, OutputStream_NoopClose, &file);
    const bool written = FLNTF_WriteHeader(&ruz, stream);
    return OutputStream_Destroy(stream) && written;
}

bool ReplaceFile(FLNTFHandle& ruz) {
    FileReplacement replacement(ruz.name);
    if (replacement.Finish(replacement.file() && WriteJob(ruz, replacement.file()))) return true;
    if (FLNTF_error == ntfNone) FLNTF_Error(ntfWriteError);
    return false;
}

} // namespace

bool FLNTF_Save(FLNTFHandle* ruz, TextOut message) {
    FLNTF_error = ntfNone;
    message.set("");
    if (!ruz) {
        Messages_GetMsg("FLNTF", 101, message);
        FLNTF_Error(ntfNoHandle);
        return false;
    }
    bool saved = true;
    if (ruz->writable && ruz->modified) {
        if (!Normalize(*ruz, message)) return false;
        saved = ReplaceFile(*ruz);
        if (!saved) Messages_GetMsg("FLNTF", 200u + FLNTF_error, message);
    }
    if (!ruz->name.empty()) {
        ErrorLevel level; // others' files keep their mode
        DirAcces_ChMod(ruz->name, everybody);
    }
    return saved;
}

void FLNTF_WriteOnSocket(FLNTFHandle* ruz, SocketConnection* connection) {
    FLNTF_error = ntfNone;
    auto stream = OutputStream_CreateFromSocket(connection);
    if (!stream) return FLNTF_Error(ntfNotConnected);
    std::string message;
    if (ruz && ruz->writable && ruz->modified && !Normalize(*ruz, message)) {
        if (FLNTF_error == ntfTooManyAreas) return; // is raised already
        Messages_SupplyAdditionalInfo(message);
        return FLNTF_Error(FLNTF_error == ntfGradation ? ntfGradation : ntfWriteError);
    }
    const bool written = FLNTF_WriteHeader(ruz, stream);
    if (!OutputStream_Destroy(stream) && written) FLNTF_Error(ntfWriteError);
}

void FLNTF_Close(Owned<FLNTFHandle>& ruz) {
    FLNTF_error = ntfNone;
    if (!ruz) return;
    std::string message;
    if (!FLNTF_Save(ruz, message)) std::fprintf(stderr, "FLNTF.Close(): save failed: %s\n", message.c_str());
    ruz = nullptr;
}
