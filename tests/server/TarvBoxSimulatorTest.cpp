// The client's side of the simulator link, with a simulator that makes mistakes. Its answers are sent before
// they are asked for.

#include "server/board/TarvBoxSimulator.h"

#include "ipc/Socket.h"
#include "server/protocol/FVlog.h"
#include "server/protocol/FVmessage.h"
#include "support/Waiting.h"

#include <gtest/gtest.h>

#include <chrono>
#include <string>
#include <vector>

using namespace std::chrono_literals;

namespace {

using Texts = std::vector<std::string>;
Texts logged;

class SimulatorLink : public testing::Test {
protected:
    void SetUp() override {
        TarvBox_Body();
        FVlog_log = log_ = FVlog_Create();
        FVlog_SetMessageLoggedCB(log_, [](const FVmessage& message) {
            FVmessage_GetText(&message, false, logged.emplace_back());
        });
        service = Socket_SetupService(4005, 65536);
        ASSERT_TRUE(service);
        client = TarvBoxSimulator_Open("");
        ASSERT_TRUE(client);
        accept();
    }
    void accept() { ASSERT_TRUE(simulator = Socket_AcceptConn(*service)); }

    void answer(const std::string& text) {
        Socket_WriteObject(*simulator, text);
        Socket_FlushConn(simulator);
    }
    Texts received() {
        Texts texts;
        std::size_t length = 0;
        for (std::string text; Socket_ObjectAvailable(*simulator, length);) {
            EXPECT_TRUE(Socket_ReadObject(*simulator, text));
            texts.push_back(text);
        }
        return texts;
    }

    Owned<FVlog> log_;
    Owned<SocketService> service;
    Owned<SocketConnection> simulator;
    Owned<TarvBoxSimulator> client;
};

TEST_F(SimulatorLink, CountsFreeBuffersItself) {
    answer("getBufferSize result=c0");
    EXPECT_EQ(TarvBoxSimulator_GetBufferSize(client), 0U);
    answer("getBufferSize result=c2");
    EXPECT_EQ(TarvBoxSimulator_GetBufferSize(client), 2U);
    EXPECT_EQ(TarvBoxSimulator_GetBufferSize(client), 2U);
    answer("getFreeBuffers result=c3");
    EXPECT_EQ(TarvBoxSimulator_GetFreeBuffers(client), 3U);
    TarvBoxSimulator_FillNextBuffer(*client, std::string("\0 ", 2), false);
    TarvBoxSimulator_SkipToEngravingPosition(*client, -5);
    EXPECT_EQ(TarvBoxSimulator_GetFreeBuffers(client), 1U);
    TarvBoxSimulator_FillNextBuffer(*client, std::string("ab"), true);
    answer("getFreeBuffers result=c7");
    EXPECT_EQ(TarvBoxSimulator_GetFreeBuffers(client), 7U);
    EXPECT_EQ(received(), (Texts{"getBufferSize", "getBufferSize", "getFreeBuffers",
                                 std::string("fillNextBuffer blockDone=Bfalse buffer=b2:\0 ", 44),
                                 "skipToEngravingPosition position=i-5",
                                 "fillNextBuffer blockDone=Btrue buffer=b2:ab", "getFreeBuffers"}));
    EXPECT_EQ(logged, Texts{});
}

TEST_F(SimulatorLink, ReportsAnswersThatMakeNoSense) {
    answer("getStatus result=c1");
    TarvPlotState state;
    TarvBoxSimulator_GetPlotState(client, StatusReading::Last, state);
    EXPECT_EQ(state.state, 0);
    EXPECT_EQ(state.stopState, 4);
    answer("firmwareVersion result=i5");
    EXPECT_EQ(TarvBoxSimulator_FirmwareVersion(client), 0U);
    answer("serialNumber result=x");
    EXPECT_EQ(TarvBoxSimulator_SerialNumber(client), 0U);
    answer("getAxialStatus axialState=e3 referenceComplete=c1");
    AxialStatus axial;
    TarvBoxSimulator_GetAxialStatus(client, StatusReading::Fresh, axial);
    EXPECT_EQ(axial.axialState, 3);
    EXPECT_FALSE(axial.referenceComplete);
    EXPECT_EQ(received(), (Texts{"getPlotState blockingCall=Bfalse", "firmwareVersion", "serialNumber",
                                 "getAxialStatus blockingCall=Btrue"}));
    const std::string peer = "TarvBoxSimulator request ";
    EXPECT_EQ(logged, (Texts{peer + "getStatus: response 'getPlotState' expected but got 'getStatus'",
                             peer + "getStatus: unhandled parameter: result",
                             peer + "firmwareVersion: parameter result misses in response",
                             peer + "serialNumber: cannot read response: " + peer +
                                 "serialNumber: parameter result: parse error: unknown type char x",
                             peer + "getAxialStatus: type mismatch for parameter referenceComplete: expected "
                                    "bool, found card"}));
}

TEST_F(SimulatorLink, ConnectsAgain) {
    simulator = nullptr;
    EXPECT_TRUE(TarvBoxSimulator_StartEngraving(client));
    accept();
    EXPECT_EQ(received(), Texts{"startEngraving"});
    EXPECT_EQ(logged, Texts{});

    // An answer that comes too late would be taken for the next one's.
    EXPECT_FALSE(TarvBoxSimulator_AllBuffersPlotted(client));
    answer("allBuffersPlotted result=Btrue");
    EXPECT_TRUE(TarvBoxSimulator_PauseEngraving(client));
    accept();
    EXPECT_EQ(received(), Texts{"pauseEngraving"});

    simulator = nullptr;
    service = nullptr;
    const WaitingTime waited;
    EXPECT_TRUE(TarvBoxSimulator_StopEngraving(client));
    EXPECT_LT(waited.elapsed(), 10s);
    const std::string peer = "TarvBoxSimulator request ";
    EXPECT_EQ(logged,
              (Texts{peer + "allBuffersPlotted: no response within 3000 ms",
                     "Cannot connect to TarvBoxSimulator", peer + "stopEngraving: cannot send request"}));
}

} // namespace
