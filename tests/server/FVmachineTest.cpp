// The link to the front-end, over real connections.

#include "server/protocol/FVmachine.h"

#include "base/process/Version.h"
#include "ipc/Socket.h"
#include "server/protocol/FVconfiguration.h"
#include "server/protocol/FVlog.h"
#include "server/protocol/FVmessage.h"
#include "server/protocol/FVrequest.h"
#include "support/Waiting.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <functional>
#include <string>
#include <thread>
#include <vector>

using namespace std::string_literals;
using namespace std::chrono_literals;

namespace {

using Texts = std::vector<std::string>;

std::string Frame(const std::string& text) {
    std::string frame(4, '\0');
    StoreNumber(frame.data(), static_cast<std::uint32_t>(text.size()), ByteOrder::BigEndian);
    return frame + text;
}

class FrontEnd {
public:
    FrontEnd() : connection_(Socket_Connect("localhost", 4004, 1 << 20)) { EXPECT_TRUE(connection_); }

    void sendBytes(const std::string& bytes) {
        Socket_WriteData(*connection_, bytes);
        Socket_FlushConn(connection_);
    }
    void send(const std::string& text) { sendBytes(Frame(text)); }
    void close() { Socket_CloseConnWithoutFlush(connection_); }
    bool isClosed() {
        Socket_Available(*connection_);
        return Socket_GetConnStatus(connection_) != SocketStatus::Open;
    }

    // What has come; on the loopback network that is all that was sent.
    Texts received() {
        Texts texts;
        std::size_t length = 0;
        for (std::string text; Socket_ObjectAvailable(*connection_, length);) {
            EXPECT_TRUE(Socket_ReadObject(*connection_, text));
            texts.push_back(text);
        }
        return texts;
    }

private:
    Owned<SocketConnection> connection_;
};

class Link : public testing::Test {
protected:
    void SetUp() override {
        FVmachine_Body();
        Owned<FVmessage> message;
        machine = FVmachine_Create(message);
        ASSERT_TRUE(machine);
        FVmachine_InitStatus(status);
        log_ = FVlog_Create();
        FVlog_log = log_;
        shown = machine;
        FVlog_SetMessageLoggedCB(log_,
                                 [](const FVmessage& logged) { FVmachine_SendMessage(shown, &logged); });
    }
    void TearDown() override { FVlog_log = nullptr; }

    // The names of the requests that one pass serves. On a busy computer a pass may run out of time: then
    // the next one goes on.
    Texts serve(const std::function<void()>& answer = [] {}) {
        Texts names;
        Owned<FVrequest> request;
        for (;;) {
            const auto start = std::chrono::steady_clock::now();
            for (std::string name; FVmachine_ReceiveRequest(machine, request); names.push_back(name)) {
                FVrequest_GetName(request, name);
                answer();
            }
            if (std::chrono::steady_clock::now() - start < 50ms) return names;
        }
    }

    // One pass of the main loop.
    Texts pass(FrontEnd& frontEnd) {
        FVmachine_SendStatus(machine, status);
        serve();
        return frontEnd.received();
    }

    static inline FVmachine* shown = nullptr;
    Owned<FVlog> log_;
    Owned<FVmachine> machine;
    FVmachineStatus status;
};

const std::string wholeStatus =
    "setStatus advanceCalibrated=Bfalse advancePositionSteps=c0 advanceSignalCollision=Bfalse "
    "advanceSignalDirection=Bfalse advanceSignalMinPos=Bfalse advanceStatus=S4:idle engravingAreaCount=c0 "
    "engravingAreaDonePercent=R0.000000000000 engravingAreaNumber=c0 engravingDescription=S0: "
    "engravingTimeLeft=R0.000000000000 focusCalibrated=Bfalse focusPositionSteps=c0 "
    "focusSignalCollision=Bfalse focusSignalDirection=Bfalse focusSignalMaxPos=Bfalse "
    "focusSignalMinPos=Bfalse focusStatus=S4:idle rotations=R0.000000000000 status=S4:idle";

TEST_F(Link, SendsTheWholeStatusAndThenItsChanges) {
    FrontEnd frontEnd;
    serve();
    EXPECT_TRUE(FVmachine_IsConnected(machine));
    EXPECT_EQ(pass(frontEnd), Texts{wholeStatus});
    EXPECT_EQ(pass(frontEnd), Texts{});

    status.status = FVstatusCode::Running;
    status.box.advance.axialState = 4;
    status.box.advance.currentPos = 17;
    EXPECT_EQ(pass(frontEnd),
              Texts{"setStatus advancePositionSteps=c17 advanceStatus=S9:move_to_0 status=S7:running"});

    // What creeps is sent once it has moved far enough.
    int sent = 0;
    for (int i = 1; i <= 10; ++i) {
        status.rotations = i * 0.04;
        const Texts texts = pass(frontEnd);
        if (texts.empty()) continue;
        ++sent;
        EXPECT_EQ(texts, Texts{sent == 1   ? "setStatus rotations=R0.120000000000"
                               : sent == 2 ? "setStatus rotations=R0.240000000000"
                                           : "setStatus rotations=R0.360000000000"});
    }
    EXPECT_EQ(sent, 3);

    // The end of an area is always sent.
    status.engraving.areaDonePercent = 99.95;
    EXPECT_EQ(pass(frontEnd), Texts{"setStatus engravingAreaDonePercent=R99.950000000000"});
    status.engraving.areaDonePercent = 100;
    EXPECT_EQ(pass(frontEnd), Texts{"setStatus engravingAreaDonePercent=R100.000000000000"});
    EXPECT_EQ(pass(frontEnd), Texts{});
}

TEST_F(Link, ANewFrontEndGetsTheWholeStatusAndTheNewestSignals) {
    FVmachine_SetSignal(machine, FVsignal::LaserOpenShutter, true);
    FVmachine_SetSignal(machine, FVsignal::LaserStart, true);
    FVmachine_SendSignals(machine);
    FVmachine_SetSignal(machine, FVsignal::LaserOpenShutter, false);
    FVmachine_SetSignal(machine, FVsignal::Signal42, false);
    FVmachine_SetSignal(machine, FVsignal{64}, true);

    FrontEnd first, second; // which waits until the first has gone
    serve();
    pass(first);
    FVmachine_SendSignals(machine);
    EXPECT_EQ(first.received(), Texts{"setOutSignals 24_LASER_START=Btrue 30_LASER_OPEN_SHUTTER=Bfalse "
                                      "42_UNKNOWN_SIGNAL=Bfalse 64_UNKNOWN_SIGNAL=Btrue"});
    FVmachine_SendSignals(machine);
    EXPECT_EQ(first.received(), Texts{});
    EXPECT_EQ(second.received(), Texts{});

    first.close();
    serve();
    EXPECT_FALSE(FVmachine_IsConnected(machine));
    FVmachine_SetSignal(machine, FVsignal::TowerRed, true);
    FVmachine_SendSignals(machine);
    serve();
    EXPECT_TRUE(FVmachine_IsConnected(machine));
    EXPECT_EQ(pass(second), Texts{wholeStatus});
    FVmachine_SendSignals(machine);
    EXPECT_EQ(second.received(), Texts{"setOutSignals 55_SIGNAL_TOWER_RED=Btrue"});
}

TEST_F(Link, ServesWhatWasSentBeforeTheFrontEndWent) {
    for (const bool endsInMidFrame : {false, true}) {
        FrontEnd frontEnd;
        serve();
        frontEnd.received();
        for (const char* name : {"one", "two", "stopEngraving emergency=Btrue", "four", "terminate"})
            frontEnd.send(name);
        if (endsInMidFrame) frontEnd.sendBytes(Frame("lost").substr(0, 6));
        frontEnd.close();
        // The server finds out while it sends, before it has read anything.
        for (int i = 0; i < 5; ++i) {
            status.box.advance.currentPos++;
            FVmachine_SendStatus(machine, status);
        }
        const Texts names = serve([this] { FVmachine_SetLaserLampCurrent(machine, 1.0); });
        EXPECT_EQ(names, (Texts{"one", "two", "stopEngraving", "four", "terminate"}));
        EXPECT_FALSE(FVmachine_IsConnected(machine));
    }
}

TEST_F(Link, NeverWaitsForTheRestOfARequest) {
    FrontEnd frontEnd;
    const std::string big = "big bytes=b200000:" + std::string(200000, 'x'); // more than a connection buffers
    const std::string frame = Frame(big);
    const WaitingTime waited;
    for (const std::size_t end : {2UL, 3UL, 4UL, 100UL, 70000UL, frame.size() - 1}) {
        static std::size_t begin = 0;
        frontEnd.sendBytes(frame.substr(begin, end - begin));
        begin = end;
        EXPECT_EQ(serve(), Texts{});
        EXPECT_EQ(serve(), Texts{});
    }
    EXPECT_LT(waited.elapsed(), 500ms);
    frontEnd.sendBytes("x" + Frame("next").substr(0, 5));
    Owned<FVrequest> request;
    ASSERT_TRUE(FVmachine_ReceiveRequest(machine, request));
    std::string bytes(200000, ' ');
    EXPECT_TRUE(FVrequest_GetByteArray(request, "bytes", bytes));
    EXPECT_EQ(bytes, std::string(200000, 'x'));
    EXPECT_EQ(serve(), Texts{});
    frontEnd.sendBytes("ext");
    EXPECT_EQ(serve(), Texts{"next"});
}

TEST_F(Link, DropsNonsenseAndGoesOn) {
    FrontEnd frontEnd;
    frontEnd.sendBytes(Frame("x a=q5") + Frame("good") + Frame("") + Frame("y =c1") + Frame("better"));
    EXPECT_EQ(serve(), (Texts{"good", "", "better"}));
    EXPECT_EQ(frontEnd.received().size(), 2U); // a message for each that was dropped

    std::string many = "many";
    for (int i = 0; i < 10000; ++i) many += " a" + std::to_string(i) + "=c1";
    frontEnd.send(many);
    EXPECT_EQ(serve(), Texts{"many"});
    EXPECT_EQ(frontEnd.received().size(), 100U); // not one for each

    frontEnd.sendBytes("\xFF\xFF\xFF\xFFGET / HTTP/1.1");
    EXPECT_EQ(serve(), Texts{});
    EXPECT_EQ(frontEnd.received(),
              Texts{"setMessage category=S1:E text=S38:Cannot read request (4294967295 bytes) "
                    "text_i18n=S38:Cannot read request (4294967295 bytes)"});
    EXPECT_TRUE(frontEnd.isClosed());

    FrontEnd next;
    next.send("hello");
    EXPECT_EQ(serve(), Texts{"hello"});
}

TEST_F(Link, AFloodLeavesTimeForOtherWork) {
    FrontEnd frontEnd;
    std::string flood;
    for (int i = 0; i < 2000; ++i) flood += Frame("flood");
    frontEnd.sendBytes(flood + Frame("last"));
    Texts names;
    int passes = 0;
    while ((names.empty() || names.back() != "last") && passes < 1000) {
        const std::size_t before = names.size();
        Owned<FVrequest> request;
        for (std::string name; FVmachine_ReceiveRequest(machine, request); names.push_back(name)) {
            FVrequest_GetName(request, name);
            const auto busy = std::chrono::steady_clock::now() + 100us;
            while (std::chrono::steady_clock::now() < busy) {
            }
        }
        EXPECT_LE(names.size() - before, 501U); // 50 ms of them
        ++passes;
    }
    EXPECT_EQ(names.size(), 2001U);
    EXPECT_GE(passes, 3);
}

TEST_F(Link, AFrontEndThatDoesntReadHoldsNobodyUp) {
    FrontEnd frontEnd;
    serve();
    pass(frontEnd);
    const Owned<FVmessage> message =
        FVmessage_Create(FVmessageCategory::Info, "Test", FVmessage_noNumber, std::string(1000, 'x'));
    const WaitingTime waited;
    // Some megabytes fill all buffers. No more than that: a front-end that takes nothing for 10 s is lost.
    const Owned<FVrequest> large = FVrequest_Create("large", FVmachine_peerName);
    FVrequest_AddParameter(large, "text", FVparameter_CreateString(std::string(30000, 'x')));
    for (int i = 0; i < 20; ++i) FVmachine_SendMessage(machine, message);
    for (int i = 0; FVmachine_SendRequest(machine, large, false); ++i) ASSERT_LT(i, 2000);
    for (int i = 0; i < 500; ++i) FVmachine_SendMessage(machine, message);
    status.box.advance.currentPos = 5;
    FVmachine_SendStatus(machine, status);
    FVmachine_SetSignal(machine, FVsignal::LaserStop, true);
    FVmachine_SendSignals(machine);
    EXPECT_LT(waited.elapsed(), 500ms);

    // When it reads again it gets whole requests, and only messages were left out.
    int messages = 0, statuses = 0, signals = 0;
    for (int passes = 0; statuses == 0 || signals == 0; ++passes) {
        ASSERT_LT(passes, 10000);
        FVmachine_SendSignals(machine);
        const Texts texts = pass(frontEnd);
        if (texts.empty()) std::this_thread::sleep_for(1ms);
        for (const std::string& text : texts) {
            messages += text.starts_with("setMessage category=S1:I text=S1000:xxx");
            statuses += text == "setStatus advancePositionSteps=c5";
            signals += text == "setOutSignals 29_LASER_STOP=Btrue";
        }
    }
    EXPECT_EQ(statuses, 1);
    EXPECT_EQ(signals, 1);
    EXPECT_GT(messages, 10);
    EXPECT_LT(messages, 520);
}

TEST_F(Link, NoticesThatTheOtherComputerIsOff) {
    if (!std::getenv("ISOLATED")) GTEST_SKIP() << "no network can be switched off";
    for (const bool hasSomethingToSend : {false, true}) {
        const Owned<SocketService> service = Socket_SetupService(5000, 1000);
        const Owned<SocketConnection> peer = Socket_Connect("127.0.0.1", 5000, 1000);
        ASSERT_TRUE(Socket_EndWhenSilent(peer, 2));
        ASSERT_EQ(std::system("ip link set lo down"), 0);
        if (hasSomethingToSend) Socket_WriteInteger(*peer, 1);
        Socket_TryFlush(peer);
        const auto start = std::chrono::steady_clock::now();
        const WaitingTime waited;
        while (Socket_GetConnStatus(peer) == SocketStatus::Open && waited.elapsed() < 20s) {
            Socket_Available(*peer);
            std::this_thread::sleep_for(10ms);
        }
        EXPECT_LT(waited.elapsed(), 5s);
        EXPECT_GT(std::chrono::steady_clock::now() - start, 1s);
        ASSERT_EQ(std::system("ip link set lo up"), 0);
    }
}

TEST_F(Link, SaysWhenItsPortIsTaken) {
    Owned<FVmessage> message;
    EXPECT_FALSE(FVmachine_Create(message));
    std::string text;
    FVmessage_GetText(message, false, text);
    EXPECT_EQ(text, "Cannot setup socket service at port 4004 (connection to Fotravo (Java))");
}

// The strings of a request's array, each on its line.
std::string Lines(const std::string& text) {
    Owned<FVrequest> request;
    Owned<FVmessage> message;
    EXPECT_TRUE(FVrequest_Parse(text, "test", request, message));
    const FVparameter* array = nullptr;
    EXPECT_TRUE(FVrequest_GetArray(request, "messages", array));
    bool flag = false;
    FVrequest_GetBool(request, "headingEmptyLine", flag);
    FVrequest_GetBool(request, "trailingEmptyLine", flag);
    std::string lines;
    for (std::size_t i = 0; i < FVparameter_ArrayLength(array); ++i) {
        const FVparameter* element = nullptr;
        std::string line;
        FVparameter_GetElement(array, i, element);
        EXPECT_TRUE(FVparameter_GetString(element, line));
        lines += line + "\n";
    }
    return lines;
}

TEST_F(Link, LogsEngravings) {
    FrontEnd frontEnd;
    serve();
    FLNTFParams job;
    job.Description = "host:/jobs/2026/roses.12.ruz";
    job.RotationSpeed = 600;
    job.CylinderRadius = 50000;
    job.CrowningRadiusDelta = -10;
    job.ScaleX = 1;
    job.TrackRepeat = 2;
    job.TrackRepeatMode = FLTrackRepeatMode::TrackMultiChannel;
    job.HelixCompensationMode = FLHelixCompensationMode::Standard;
    job.ReturnMode = FLReturnMode::ToOrigin;
    job.MirrorX = true;
    FVconfiguration_config.beamShift[1] = 2.5;
    FVmachine_LogEngravingStart(machine, nullptr, job, 3, "online");
    Texts texts = frontEnd.received();
    ASSERT_EQ(texts.size(), 2U);
    EXPECT_EQ(texts[0], "logEngravingStart name=S8:roses.12");
    EXPECT_EQ(
        Lines(texts[1]), "Description = host:/jobs/2026/roses.12.ruz\n"
                         "Mode = online\n"
                         "Rotation speed = 600.000 rpm\n"
                         "Laser intensity = 0.000 %\n"
                         "Laser lamp current = 0.000 A\n"
                         "Cylinder radius = 50.000 mm\n"
                         "Focus offset = 0.000 mm\n"
                         "Axial offset = 0.000 mm\n"
                         "Circumferential offset = 0.000 mm\n"
                         "Crowning radius delta = -0.010 mm\n"
                         "Beam count = 1\n"
                         "Beam distance = 0.000 \xB5m\n"
                         "Beam shift = 0.000 2.500 0.000 0.000 0.000 0.000 0.000 0.000 \xB5m\n"
                         "Beam width = 0.000 \xB5m\n"
                         "Track repeat = 2\n"
                         "Track repeat mode = " +
                             [] {
                                 std::string mode;
                                 FLNTF_TrackRepeatModeToString(FLTrackRepeatMode::TrackMultiChannel, mode);
                                 return mode;
                             }() +
                             "\n"
                             "Shifted track repeat mode = 0\n"
                             "Advance mode = Spiral/Helix\n"
                             "Helix compensation = standard\n"
                             "Area count = 3\n"
                             "Layer count = 0\n"
                             "Interrupt after track = 0\n"
                             "Axial scale factor = 1.000 \n"
                             "Balance cylinder = off\n"
                             "Check vacuum = off\n"
                             "Weekend mode = off\n"
                             "Fast advance = on\n"
                             "QGF multi send = off\n"
                             "Focus return = on\n"
                             "Axial return mode = " +
                             [] {
                                 std::string mode;
                                 FLEngrPrm_ReturnModeToString(FLReturnMode::ToOrigin, mode);
                                 return mode;
                             }() +
                             "\n"
                             "TarvBox firmware version = 0.0.0\n"
                             "TarvBoxServer version = " +
                             Version_GetVersionString() +
                             "\n"
                             "Fotravo version = <VERSION>\n");

    FVengravingParams area;
    area.job = job;
    area.repeatIndex = 1;
    area.repeatCount = 3;
    area.areaIndex = 0;
    area.advancePosition = 12345;
    area.focusPosition = 240000;
    area.rotations = 600;
    TarvEngraveParameters board;
    TarvBox_InitTarvEngraveParameters(board);
    board.spiral = false;
    board.headSettleTime = 250000;
    board.advanceTicksPerRotation = 10;
    board.numDrumPixels = 3142;
    FVmachine_LogAreaParameter(machine, 40, 2, 4, false, area, board);
    FVmachine_LogEngravingEnd(machine, true);
    texts = frontEnd.received();
    ASSERT_EQ(texts.size(), 2U);
    EXPECT_NE(texts[0].find("headingEmptyLine=Btrue"), std::string::npos);
    EXPECT_EQ(Lines(texts[0]), "AREA 1 (repeat 2/3):\n"
                               "Advance position = 12.345 mm\n"
                               "Circumferential position = 0.000 mm\n"
                               "Advance per revolution = 10.000 steps / 10.000 \xB5m\n"
                               "Head settle time (block mode advance) = 2.500 ms\n"
                               "Engraving direction = right ==> left\n"
                               "Focus position = 240.000 mm\n"
                               "Focus offset = 10.000 mm\n"
                               "Axial pixel = 40\n"
                               "Circumference pixel = 3142\n"
                               "Rotation speed = 600.000 rpm\n"
                               "Interleave = 2\n"
                               "Beam count = 4\n"
                               "Clean exhauster = off\n"
                               "Inverse = on\n"
                               "Mirror image = off\n"
                               "Bilevel = off\n"
                               "Twin head mode = off\n"
                               "Beam count = 4\n"
                               "Track repeat = 2\n");
    EXPECT_EQ(texts[1], "logEngravingEnd successful=Btrue");
}

} // namespace
