#include "server/Board.h"
#include "Bench.h"
#include "Peer.h"

#include "EmulatedBoard.h"
#include "server/board/TarvBoxSimulator.h"
#include "server/protocol/FVmessage.h"
#include "server/protocol/FVparameter.h"

#include <cstdlib>
#include <cstring>
#include <sys/socket.h>
#include <unistd.h>
#include <vector>

namespace {

constexpr std::size_t bufferSize = 1 << 20;
const std::vector<std::uint8_t>& Buffer() {
    static const std::vector<std::uint8_t> buffer(bufferSize, 100);
    return buffer;
}

const Row board("board: a buffer of 1 MB filled", "memcpy", 1.5, [] {
    const Owned<TarvBox> box = OpenEmulatedBoard();
    TarvEngraveParameters parameters;
    TarvBox_InitTarvEngraveParameters(parameters);
    parameters.numDrumPixels = bufferSize / 8;
    TarvBox_PrepareEngraving(box, parameters);
    TarvBox_StartEngraving(box);

    // As many as the board has, so that both write to memory and not to a cache.
    const std::size_t buffers = TarvBox_GetTotalBuffers(box);
    std::vector<std::uint8_t> ring(bufferSize * buffers, 1);
    std::size_t next = 0;
    const auto fill = [&] { Require(TarvBox_FillNextBuffer(box, Buffer(), false), "the board is full"); };
    for (std::size_t i = 0; i < 2 * buffers; ++i) { // its memory is there from the second round on
        while (TarvBox_GetFreeBuffers(box) == 0) {
        }
        fill();
    }
    Compare(fill, [&] { std::memcpy(&ring[next++ % buffers * bufferSize], Buffer().data(), bufferSize); });
});

const Row simulator("board simulator: a buffer of 1 MB filled", "bare send", 1.5, [] {
    FVparameter_Body();
    Peer peer(4005), barePeer;
    const Owned<TarvBoxSimulator> client = TarvBoxSimulator_Open("127.0.0.1");
    const int bare = ConnectTo(barePeer.port());
    Compare([&] { TarvBoxSimulator_FillNextBuffer(*client, Buffer(), false); },
            [&] {
                for (std::size_t sent = 0; sent < bufferSize;)
                    sent += static_cast<std::size_t>(send(bare, &Buffer()[sent], bufferSize - sent, 0));
            });
    close(bare);
});

} // namespace

Owned<TarvBox> OpenEmulatedBoard() {
    setenv("EMULATED_BOARD_SPEED", "100000", 1); // it always has room
    setenv("EMULATED_BOARD_PATIENT", "1", 1);
    emulated_board_restart();
    TarvBox_Body();
    Owned<FVmessage> message;
    Owned<TarvBox> box = TarvBox_Open(false, "", "", message);
    Require(bool(box), "cannot open the board");
    return box;
}
