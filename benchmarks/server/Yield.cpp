#include "Bench.h"
#include "Peer.h"
#include "server/Board.h"
#include "server/Rotations.h"

#include "server/TarvBoxServer.h"

#include <unistd.h>

namespace {

const Goal calls(0.1, "eight system calls, for the board and two ports");
const Row yield("server: a yield in which nothing changed", "one rotation's fill", calls, [] {
    TarvBoxServerState& server = *TarvBoxServer_state;
    FVmachine_Body();
    server.box = OpenEmulatedBoard();
    Owned<FVmessage> message;
    server.machine = FVmachine_Create(message);
    server.dataService = TarvDataService_Create();
    Require(server.machine && server.dataService, "the ports of the server are taken");
    const int frontend = ConnectTo(4004);
    FVmachineStatus status;
    Rotation rotation(true);
    Compare([&] { TarvBoxServer_YieldCB(status); }, [&] { rotation.Fill(); });
    Require(FVmachine_IsConnected(server.machine), "the front-end is lost");
    close(frontend);
    server.machine = nullptr;
    server.dataService = nullptr;
    server.box = nullptr;
});

} // namespace
