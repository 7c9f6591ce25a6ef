#include "server/TarvDataService.h"

#include "ipc/Socket.h"
#include "server/protocol/FVlog.h"
#include "server/protocol/FVmessage.h"
#include "server/ruz/FLNTF.h"

#include <algorithm>
#include <chrono>
#include <string_view>
#include <utility>
#include <vector>

namespace {

constexpr std::size_t mostSenders = 16;

struct Sender {
    Owned<SocketConnection> connection;
    std::string ruz; // as much as has arrived
    std::chrono::steady_clock::time_point lastHeard;
};

} // namespace

struct TarvDataService {
    Owned<SocketService> service;
    std::vector<Sender> senders = {};
};

namespace {

void Drop(Sender& sender, std::uint32_t number, std::string_view reason) {
    if (!sender.ruz.empty()) {
        std::string host;
        Socket_GetConnectedHost(sender.connection, host);
        FVlog_LogMessage(
            FVlog_log, FVmessage_With(FVmessage_Create(FVmessageCategory::Warning, "TarvDataService", number,
                                                       "Incomplete job from %s dropped after %s bytes: %s"),
                                      host, static_cast<std::uint32_t>(sender.ruz.size()), reason));
    }
    sender.connection = nullptr;
}

void Accept(TarvDataService& service) {
    while (Owned<SocketConnection> connection = Socket_AcceptConn(*service.service)) {
        service.senders.push_back({std::move(connection), {}, std::chrono::steady_clock::now()});
        if (service.senders.size() <= mostSenders) continue;
        const auto silent = std::ranges::min_element(service.senders, {}, &Sender::lastHeard);
        Drop(*silent, 1, "others are waiting");
        service.senders.erase(silent);
    }
}

// TRUE when the whole job file is there.
bool Collect(Sender& sender) {
    for (;;) {
        const std::size_t size = FLNTF_AnnouncedSize(sender.ruz);
        if (sender.ruz.size() >= size) return true;
        const std::size_t held = sender.ruz.size();
        const std::size_t count = std::min(Socket_Available(*sender.connection), size - held);
        if (count == 0) return false;
        bool done = true;
        sender.ruz.resize(held + count);
        Socket_ReadData(*sender.connection, BytesOut(sender.ruz.data() + held, count), done);
        sender.lastHeard = std::chrono::steady_clock::now();
    }
}

} // namespace

void Free(TarvDataService* service) noexcept {
    FreeRecord(service);
}

Owned<TarvDataService> TarvDataService_Create() {
    Owned<SocketService> service = Socket_SetupService(TarvDataService_port, TarvDataService_ringSize);
    if (!service) return nullptr;
    return MakeOwned<TarvDataService>(std::move(service));
}

bool TarvDataService_NextJob(TarvDataService* service, Owned<SocketConnection>& connection,
                             std::string& ruz) {
    if (!service) return false;
    Accept(*service);
    for (auto sender = service->senders.begin(); sender != service->senders.end();) {
        if (Collect(*sender)) {
            connection = std::move(sender->connection);
            ruz = std::move(sender->ruz);
            service->senders.erase(sender);
            return true;
        }
        if (Socket_GetConnStatus(sender->connection) == SocketStatus::Open) {
            ++sender;
        } else {
            Drop(*sender, 2, "the connection has ended");
            sender = service->senders.erase(sender);
        }
    }
    return false;
}

void TarvDataService_DropWaiting(TarvDataService* service, std::string_view reason) {
    if (!service) return;
    const auto drop = [reason](Owned<SocketConnection> connection) {
        std::string host;
        Socket_GetConnectedHost(connection, host);
        FVlog_LogMessage(FVlog_log,
                         FVmessage_With(FVmessage_Create(FVmessageCategory::Warning, "TarvDataService", 3,
                                                         "Waiting job from %s dropped: %s"),
                                        host, reason));
    };
    // All are taken before the first is closed: a sender that comes back at once must not keep this going.
    while (Owned<SocketConnection> connection = Socket_AcceptConn(*service->service))
        service->senders.push_back({std::move(connection), {}, {}});
    for (Sender& sender : std::exchange(service->senders, {})) drop(std::move(sender.connection));
}

void TarvDataService_Destroy(Owned<TarvDataService>& service) {
    service = nullptr;
}
