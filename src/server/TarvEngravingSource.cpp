// Where a job comes from: a file, an FTP server, or the data connection.
#include "server/TarvEngravingJob.h"

#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "base/texts/SPrintf.h"
#include "containers/streams/InputStream.h"
#include "production/FLDirs.h"
#include "server/protocol/FVconfiguration.h"

#include <algorithm>
#include <limits>

namespace {

Owned<FVmessage> CannotOpen(const TarvEngraving& job, std::string_view name) {
    constexpr std::string_view text = "cannot open file: %s";
    return FVmessage_With(job.source == TarvJobSource::FTP
                              ? FVmessage_CreateFtpError(job.host, "TarvEngraving", 2, text)
                              : FVmessage_Create(FVmessageCategory::Error, "TarvEngraving", 2, text),
                          name);
}

// One pass of a wait for late data: the front-end is served, and the board is kept from running dry. FALSE
// when the job has ended meanwhile.
bool WaitForData(void* context) {
    TarvEngraving& job = *static_cast<TarvEngraving*>(context);
    FVmachineStatus status;
    if (!TarvEngraving_Yield(job, status)) return false;
    if (!job.fill.started || job.status != FVstatusCode::Running) return true;
    const auto freeBuffers = TarvBox_CountFreeBuffers(job.box, StatusReading::Fresh);
    return !freeBuffers || TarvEngraving_KeepFilled(job, *freeBuffers);
}

// ---- The data connection --------------------------------------------------------------------------

constexpr std::int32_t passTime = 10; // ms

// FALSE, too, when the job has been cancelled or the sender has gone. What counts is the time since the last
// yield: a sender that trickles is never silent for long.
bool WaitForSender(void* context, std::size_t count, std::int32_t& millisecondsLeft) {
    const TarvEngraving& job = *static_cast<TarvEngraving*>(context);
    while (millisecondsLeft >= 0 && job.cancelMode == TarvCancelMode::None) {
        const bool due = TarvEngraving::Clock::now() - job.lastYield >= std::chrono::milliseconds(passTime);
        if (due && !WaitForData(context)) break;
        const std::int32_t pass = std::min(millisecondsLeft, passTime);
        std::int32_t left = pass;
        const bool arrived = Socket_WaitAvailable(*job.connection, count, left);
        millisecondsLeft -= pass - std::max(left, 0);
        if (arrived) return true;
        if (millisecondsLeft == 0 || Socket_GetConnStatus(job.connection) != SocketStatus::Open) break;
    }
    millisecondsLeft = -1;
    return false;
}

bool ReadOnline(void* context, BytesOut buffer) {
    SocketConnection& connection = *static_cast<TarvEngraving*>(context)->connection;
    for (std::size_t position = 0; position < buffer.size();) {
        std::int32_t patience = std::numeric_limits<std::int32_t>::max();
        if (!WaitForSender(context, 1, patience)) return false;
        const std::size_t count = std::min(Socket_FastAvailable(connection), buffer.size() - position);
        bool done = true;
        Socket_ReadData(connection, BytesOut(buffer.data() + position, count), done);
        if (!done) return false;
        position += count;
    }
    return true;
}

BytesIn LookOnline(void* context) {
    return Socket_Look(*static_cast<TarvEngraving*>(context)->connection);
}

// ---- FTP ------------------------------------------------------------------------------------------

bool Connect(TarvEngraving& job, const std::string& host, std::string& login, std::string& error) {
    std::string password;
    FVconfiguration_GetFtpLogin(login, password);
    job.ftp = FTP_Connect(host, login, password, WaitForData, &job, error);
    return bool(job.ftp);
}

bool ConnectToSource(TarvEngraving& job) {
    std::string login, firstError, error;
    if (Connect(job, job.host, login, firstError)) return true;
    if (!job.sourceHost.empty() && Connect(job, job.sourceHost, login, error)) {
        job.host = job.sourceHost;
        return true;
    }
    job.message = FVmessage_With(
        FVmessage_CreateFtpError(job.host, "TarvEngraving", 3, "login as user '%s' failed: %s"), login,
        firstError);
    return false;
}

// A server drops connections that are silent for long, and a job takes hours.
Owned<InputStream> OpenAfterReconnecting(TarvEngraving& job, const std::string& name) {
    FTP_Close(job.ftp);
    std::string login, error;
    const bool again = Connect(job, job.host, login, error);
    TarvEngraving_LogMessage(
        FVmessageCategory::Debug, 29, "Connection to FTP server %s broken (maybe timeout). %s", job.host,
        again ? FVmessage_Create(FVmessageCategory::Debug, "TarvEngraving", 30, "Reconnect successful.")
              : FVmessage_Create(FVmessageCategory::Debug, "TarvEngraving", 31, "Reconnect failed."));
    return again ? FTP_OpenFileStream(job.ftp, name) : nullptr;
}

Owned<InputStream> OpenByFTP(TarvEngraving& job, const std::string& name) {
    Owned<InputStream> stream = FTP_OpenFileStream(job.ftp, name);
    if (!stream && !FTP_IsConnected(job.ftp)) stream = OpenAfterReconnecting(job, name);
    return stream;
}

// The data lie beside the job file, as on this machine, or where one that was copied alone says. The first
// file decides for all: two editions must not be mixed.
Owned<InputStream> OpenDataByFTP(TarvEngraving& job, std::int32_t qgfNumber, std::string& name) {
    if (job.dataBeside.value_or(true)) {
        name = FLDirs_GravDataFileName(job.path, ".qgf", qgfNumber);
        Owned<InputStream> stream = OpenByFTP(job, name);
        if (stream || FTP_HasFile(job.ftp, name)) job.dataBeside = true;
        if (job.dataBeside || !FTP_IsConnected(job.ftp)) return stream; // a lost connection decides nothing
    }
    job.dataBeside = false;
    FLNTF_GetQGFFilename(job.ruz, qgfNumber, name);
    return OpenByFTP(job, name);
}

} // namespace

bool TarvEngraving_OpenRuz(TarvEngraving& job) {
    if (job.message) return false;
    ErrorLevel level;
    if (job.source == TarvJobSource::FTP && !job.path.empty()) {
        if (!ConnectToSource(job)) return false;
        if (Owned<InputStream> stream = FTP_OpenFileStream(job.ftp, job.path))
            job.ruz = FLNTF_OpenFromStream(stream);
    } else if (!job.path.empty()) {
        job.ruz = FLNTF_Open(job.path, FLNTFAccess::Read);
    }
    if (!job.ruz) job.message = CannotOpen(job, job.path);
    return bool(job.ruz);
}

Owned<InputStream> TarvEngraving_OpenQgfCB(std::int32_t qgfNumber, void* context, Owned<FVmessage>& message) {
    message = nullptr;
    if (!context) return nullptr;
    TarvEngraving& job = *static_cast<TarvEngraving*>(context);
    std::string name, uri;
    Owned<InputStream> stream;
    if (job.source == TarvJobSource::Online) {
        stream = InputStream_CreateGeneric(ReadOnline, InputStream_NoopSkip, WaitForSender,
                                           InputStream_NoopClose, &job);
        InputStream_SetLook(stream, LookOnline);
        Socket_GetConnectedHost(job.connection, name);
        uri = SPrintf_Format("socket://%s:4001", name);
    } else if (job.source == TarvJobSource::FTP) {
        stream = OpenDataByFTP(job, qgfNumber, name);
        uri = SPrintf_Format("ftp://%s%s", job.host, name);
    } else {
        FLNTF_GetQGFFilename(job.ruz, qgfNumber, name);
        ErrorLevel level;
        if (const BFileIO file = BFileIO_Open(name, FileAccessMode::Read))
            stream = InputStream_CreateFromFile(file, StreamFile::IsClosed);
        uri = SPrintf_Format("file://%s", name);
    }
    if (stream)
        InputStream_SetSourceURI(stream, uri);
    else
        message = CannotOpen(job, name);
    return stream;
}
