#include "ipc/SClient.h"

#include "base/files/DirAcces.h"
#include "base/process/Utility.h"
#include "support/Loopback.h"

#include <gtest/gtest.h>

#include <chrono>
#include <csignal>
#include <fcntl.h>
#include <fstream>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

using namespace std::string_literals;

namespace {

class Server {
public:
    explicit Server(const char* mode = "") : port(FreePort()), log_("server-" + std::to_string(port)) {
        const std::string number = std::to_string(port);
        pid_ = fork();
        if (pid_ == 0) {
            dup2(open(log_.c_str(), O_WRONLY | O_CREAT, 0666), STDOUT_FILENO);
            unsetenv("LD_PRELOAD");
            execl(PYTHON, PYTHON, PEER, number.c_str(), mode, nullptr);
            _exit(96);
        }
        WaitForLines(1);
    }
    ~Server() { Kill(); }
    Server(const Server&) = delete;
    Server& operator=(const Server&) = delete;

    void Kill() {
        if (pid_ == 0) return;
        kill(pid_, SIGKILL);
        waitpid(pid_, nullptr, 0);
        pid_ = 0;
    }

    void WaitForLines(std::size_t count) const {
        for (int i = 0; i < 1000 && requests().size() < count; ++i) Utility_Delay(10);
    }
    std::vector<std::string> requests() const { // behind a first line that it listens
        std::ifstream file(log_);
        std::vector<std::string> lines;
        for (std::string line; std::getline(file, line);) lines.push_back(line);
        return lines;
    }

    const std::uint16_t port;

private:
    std::string log_;
    int pid_;
};

int yields = 0;

Owned<SClient> Connected(std::uint16_t port, std::int32_t limit = 5000,
                         SClientType type = SClientType::Requester, std::size_t ring = 65536,
                         std::string_view serverName = "") {
    Owned<SProtocol> protocol = SProtocol_Create(port, ring, serverName);
    SProtocol_SetParameter(SProtocol_AddRequest(protocol, "ECHO", 1, 1, true), 0, SReqObjType::Nil, "value");
    SProtocol_SetParameter(SProtocol_AddRequest(protocol, "RAW", 1, 1, true), 0, SReqObjType::Data, "answer");
    return SClient_Connect("", limit, type, std::move(protocol), [] { ++yields; });
}

Owned<SReqObj> ArrayOf(Owned<SReqObj> value) {
    Owned<SReqObj> array = SReqObj_CreateDynamicArray(1);
    SReqObj_AddElement(array, std::move(value));
    return array;
}

std::string Form(const SReqObj* object) {
    std::string text;
    SReqObj_ToString(object, SReqObjForm::Plain, text);
    return text;
}

std::string Echoed(SClient* client, Owned<SReqObj> value) {
    Owned<SReqObj> result;
    const Owned<SReqObj> parameters = ArrayOf(std::move(value));
    return SClient_SendRequest(client, "ECHO", 1, parameters, result) ? Form(result) : "failed";
}

// What the client makes of an answer: "code,detail: text".
std::string Judged(SClient* client, const std::string& answer) {
    Owned<SReqObj> result;
    const Owned<SReqObj> parameters = ArrayOf(SReqObj_CreateData(answer));
    if (SClient_SendRequest(client, "RAW", 1, parameters, result)) return Form(result);
    SProtocolError error;
    SClient_GetRawError(client, error);
    std::string text;
    SClient_GetError(client, text);
    return std::to_string(SClient_ErrorCode(client)) + "," + std::to_string(error.code) + ": " + text;
}

TEST(SClient, ExchangesObjectsWithAnotherImplementation) {
    Server server, other;
    const Owned<SClient> bystander = Connected(other.port);
    for (const std::size_t ring : {16, 65536}) {
        const Owned<SClient> client = Connected(server.port, 5000, SClientType::Requester, ring);
        ASSERT_TRUE(SClient_TestService(client));
        Owned<SReqObj> all = SReqObj_CreateDynamicArray(8);
        SReqObj_AddElement(all, nullptr);
        SReqObj_AddElement(all, SReqObj_CreateBool(true));
        SReqObj_AddElement(all, SReqObj_CreateInt(INT32_MIN));
        SReqObj_AddElement(all, SReqObj_CreateInt64(INT64_MAX));
        SReqObj_AddElement(all, SReqObj_CreateReal(-0.1));
        SReqObj_AddElement(all, SReqObj_CreateString(std::string(100000, 'x')));
        SReqObj_AddElement(all, ArrayOf(SReqObj_CreateArray(0)));
        SReqObj_AddElement(all, SReqObj_CreateData("\0\n\xFF"s));
        const std::string form = Form(all);
        EXPECT_EQ(Echoed(client, std::move(all)), "A1" + form);
    }
    const Owned<SClient> client = Connected(server.port, 600);
    server.Kill();
    EXPECT_EQ(Echoed(client, SReqObj_CreateInt(1)), "failed");
    EXPECT_EQ(SClient_ErrorCode(client), scNoConnection);
    EXPECT_EQ(Echoed(bystander, SReqObj_CreateInt(1)), "A1I1");
}

TEST(SClient, KnowsWhyARequestFailed) {
    Server server;
    const Owned<SClient> client = Connected(server.port, 400);
    const std::string code5 = "I\0\0\0\5"s, done = "A\0\0\0\1I\0\0\0\0\n"s;
    const std::pair<std::string, std::string> cases[] = {
        {done, "V"},
        {"A\0\0\0\3I\0\0\0\0B\1V\n"s, "A2B1V"},
        {"A\0\0\0\2"s + code5 + "S\0\0\0\4busy\n"s, "5,-1: busy"},
        {"A\0\0\0\2"s + code5 + "A\0\0\0\3S\0\0\0\7SClientI\0\0\0\151S\0\0\0\0\n"s,
         "5,105: The parameters do not fit the request."},
        {"A\0\0\0\1I\0\0\0\226\n"s, "150,-1: error code = 150"},
        {"A\0\0\0\1I\0\0\0\7\n"s, "7,7: The server refused the request RAW (code 7)."},
        {"A\0\0\0\1S\0\0\0\1x\n"s, "8,102: The server's answer has no code: A1S1x"},
        {"A\0\0\0\1I\0\0\0\0x"s, "8,104: The server's answer has no end."},
        {"A\0\0\0\2I\0\0\0\0"s, "6,101: No answer from the server  (Timeout = 400 ms)"}, // only half of it
        {"", "6,101: No answer from the server  (Timeout = 400 ms)"},
    };
    for (const auto& [answer, judgement] : cases) {
        EXPECT_EQ(Judged(client, answer), judgement);
        EXPECT_EQ(Judged(client, done), "V") << "after " << judgement; // nothing is left over
    }
    EXPECT_EQ(Echoed(client, SReqObj_CreateString(std::string(262145, 'x'))), "failed");
    SProtocolError error;
    SClient_GetRawError(client, error);
    EXPECT_EQ(error.code, 107);
    EXPECT_EQ(Echoed(client, SReqObj_CreateInt(1)), "A1I1");
}

TEST(SClient, AsksTheStandardRequests) {
    Server server;
    const Owned<SClient> client = Connected(server.port);
    EXPECT_EQ(SClient_SupportedRequestVersions(client, "ECHO"), 10u);
    EXPECT_EQ(SClient_SupportedRequestVersions(client, "ECHO"), 10u);
    std::string text;
    EXPECT_TRUE(SClient_SetDebugMode(client, 1, text));
    EXPECT_EQ(text, "debugging");
    const Owned<StrVector> lines = SClient_CurrentClients(client);
    ASSERT_EQ(StrVector_ElementCount(lines), 1u);
    EXPECT_EQ(StrVector_ElementAt(lines, 0), "host  program (PID=12)  busy  (Connector)");
    EXPECT_EQ(StrVector_ElementCount(SClient_MemoryConsumption(client)), 2u);
    const std::vector<std::string> seen = server.requests();
    EXPECT_EQ(std::ranges::count(seen, "SUPPORTED_VERSIONS ECHO"), 1);
    EXPECT_TRUE(seen[1].starts_with("CLIENTID ")) << seen[1];
    EXPECT_TRUE(seen[1].ends_with(" " + std::to_string(getpid()) + " 0 0")) << seen[1];
}

TEST(SClient, IntroducesItselfAgainAndReceivesEvents) {
    Server server;
    const Owned<SClient> client = Connected(server.port, 5000, SClientType::Listener);
    EXPECT_FALSE(SClient_TestService(client));
    EXPECT_EQ(SClient_ErrorCode(client), scNone);
    EXPECT_TRUE(SClient_SetEventMask(client, ArrayOf(SReqObj_CreateInt(6))));
    server.WaitForLines(3);
    SClient_CloseAllConnections();
    SEventBuffer* event = nullptr;
    for (int i = 0; i < 500 && !SClient_ReceiveEvent(client, event); ++i) Utility_Delay(10);
    bool flag = false;
    std::int32_t number = 0;
    double real = 0;
    Text<7> text;
    EXPECT_TRUE(SEvent_ReadBoolean(event, flag) && flag);
    EXPECT_TRUE(SEvent_ReadInteger(event, number) && number == -5);
    EXPECT_TRUE(SEvent_ReadReal(event, real) && real == 2.5);
    EXPECT_TRUE(SEvent_ReadString(event, text));
    EXPECT_EQ(text, "ready");
    const std::vector<std::string> seen = server.requests();
    ASSERT_EQ(seen.size(), 5u);
    EXPECT_TRUE(seen[3].starts_with("CLIENTID ") && seen[3].ends_with(" 1 1")) << seen[3];
    EXPECT_EQ(seen[4], "SET_EVENT_MASK [6]");
}

TEST(SClient, GivesUpOnAServerThatAlwaysHangsUp) {
    Server server("close");
    const Owned<SClient> client = Connected(server.port, 1000);
    for (int i = 0; i < 5; ++i) EXPECT_EQ(Echoed(client, SReqObj_CreateInt(1)), "failed");
}

TEST(SClient, StartsAMissingServerOnce) {
    std::ofstream("server program") << "#!/bin/sh\necho >> started\n";
    chmod("server program", 0755);
    yields = 0;
    const auto begin = std::chrono::steady_clock::now();
    const Owned<SClient> client =
        Connected(FreePort(), 1000, SClientType::Requester, 1024, DirAcces_CurrentDir() + "/server program");
    EXPECT_FALSE(SClient_IsConnected(client));
    EXPECT_EQ(yields, 4);
    EXPECT_GE(std::chrono::steady_clock::now() - begin, std::chrono::milliseconds(1150));
    std::ifstream started("started");
    EXPECT_EQ(std::string(std::istreambuf_iterator(started), {}), "\n");
    SClient_SetTimeout(client, 0);
    EXPECT_FALSE(SClient_TestService(client));
    EXPECT_EQ(SClient_ErrorCode(client), scNoConnection);
}

} // namespace
