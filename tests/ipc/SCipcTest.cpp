#include "ipc/SCipc.h"

#include "base/messages/Messages.h"
#include "base/process/Processe.h"
#include "base/process/Utility.h"
#include "support/Programs.h"

#include <algorithm>
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <gtest/gtest.h>
#include <random>
#include <string>
#include <sys/wait.h>
#include <unistd.h>

namespace {

// Answers with the request's bytes in reverse order; "silence" with nothing.
void serve(SCipcService* service) {
    std::string request;
    std::size_t client = 0;
    while (SCipc_GetRequest(service, request, client)) {
        if (request == "end") return;
        std::reverse(request.begin(), request.end());
        if (request != "ecnelis") SCipc_AnswerRequest(service, client, request);
    }
}

std::string ask(SCipcConnection* connection, const std::string& request,
                SCipcPriority priority = SCipcPriority::High) {
    std::string answer;
    SCipc_SendRequestWithAnswer(connection, priority, request, answer);
    return answer;
}

std::string place(const std::string& name) {
    return std::string(std::getenv("VUDOVUR")) + "/scipc/" + name;
}

// Messages have room for the low 16 bits of a process id only.
class SCipc : public testing::Test {
    void SetUp() override {
        if (getpid() < 65000) return;
        const Child server("Serves");
        ErrorLevel level;
        EXPECT_FALSE(SCipc_ConnectToServer("test", 8)); // at once
        EXPECT_EQ(SCipc_scipcError, scipcNoAnswerPipe);
        GTEST_SKIP() << "process ids are too large here";
    }
};

} // namespace

PROGRAM(Serves) {
    Owned<SCipcService> service = SCipc_ConnectToClient("test");
    serve(service);
}

PROGRAM(AsksAThousandTimes) {
    Owned<SCipcConnection> connection = SCipc_ConnectToServer("test", 8);
    std::mt19937 random(static_cast<unsigned>(getpid()));
    for (int i = 0; i < 1000; ++i) {
        std::string request(1 + random() % 7100, '\0');
        for (char& c : request) c = static_cast<char>(random());
        std::string answer =
            ask(connection, request, random() % 2 ? SCipcPriority::High : SCipcPriority::Low);
        std::reverse(answer.begin(), answer.end());
        if (answer != request) std::exit(3);
    }
}

TEST_F(SCipc, EveryAnswerReachesItsSender) {
    Child server("Serves");
    Child first("AsksAThousandTimes"), second("AsksAThousandTimes"), third("AsksAThousandTimes");
    for (Child* client : {&first, &second, &third}) EXPECT_EQ(client->status(), 0) << client->errors();

    Owned<SCipcConnection> connection = SCipc_ConnectToServer("test", 8);
    const std::string longest(SCipc_maxRequest, 'x');
    EXPECT_EQ(ask(connection, longest), longest);
    {
        ErrorLevel level;
        EXPECT_EQ(ask(connection, longest + "x"), "");
        EXPECT_EQ(SCipc_scipcError, scipcTooLong);
        std::string reason;
        for (int i = 0; i < 3; ++i) Messages_ErrorReason(reason);
        EXPECT_EQ(reason, "    The request begins with the number 2021161080");
    }
    EXPECT_EQ(ask(connection, "still there"), "ereht llits");
    EXPECT_TRUE(SCipc_SendRequest(connection, SCipcPriority::Low, BytesIn("end", 3)));
    EXPECT_EQ(server.status(), 0);
    EXPECT_FALSE(std::filesystem::exists(place("test.H")));

    ErrorLevel level;
    std::string answer;
    EXPECT_FALSE(SCipc_ReadAnswer(connection, answer)); // the server has said that it ends
    EXPECT_EQ(SCipc_scipcError, scipcNoAnswer);
    EXPECT_FALSE(SCipc_SendRequest(connection, SCipcPriority::High, BytesIn("x", 1)));
    EXPECT_EQ(SCipc_scipcError, scipcNone); // a broken connection is silent
}

TEST_F(SCipc, AKilledServerWakesItsClient) {
    Child server("Serves");
    Owned<SCipcConnection> connection = SCipc_ConnectToServer("test", 8);
    ASSERT_EQ(ask(connection, "abc"), "cba");
    const pid_t killer = fork();
    if (killer == 0) {
        usleep(200'000);
        kill(server.pid(), SIGKILL);
        _exit(0);
    }
    const auto start = std::chrono::steady_clock::now();
    {
        ErrorLevel level;
        EXPECT_EQ(ask(connection, "silence"), "");
        EXPECT_EQ(SCipc_scipcError, scipcNoAnswer);
    }
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(500));
    waitpid(killer, nullptr, 0);

    // What it left doesn't keep the next one from serving.
    Child next("Serves");
    SCipc_ClientShutdown(connection);
    connection = SCipc_ConnectToServer("test", 8);
    EXPECT_EQ(ask(connection, "abc"), "cba");
}

TEST_F(SCipc, AKilledClientHarmsNobody) {
    Child server("Serves");
    Owned<SCipcConnection> connection = SCipc_ConnectToServer("test", 8);
    const std::string request(SCipc_maxRequest, 'x');
    for (int i = 0; i < 20; ++i) {
        const Child first("AsksAThousandTimes"), second("AsksAThousandTimes"); // killed in the middle
        for (int j = 0; j < 200; ++j) ASSERT_EQ(ask(connection, request), request);
    }
}

TEST_F(SCipc, HighRequestsComeFirstButNotForEver) {
    Owned<SCipcService> service = SCipc_ConnectToClient("a long name");
    EXPECT_TRUE(std::filesystem::is_fifo(place("a long na.H")));
    EXPECT_FALSE(SCipc_ConnectToClient("a long name"));
    EXPECT_EQ(SCipc_scipcError, scipcServed);

    Owned<SCipcConnection> connection = SCipc_ConnectToServer("a long name", 0);
    EXPECT_FALSE(SCipc_RequestsPending(service));
    for (int i = 0; i < 12; ++i) SCipc_SendRequest(connection, SCipcPriority::High, BytesIn("H", 1));
    for (int i = 0; i < 3; ++i) SCipc_SendRequest(connection, SCipcPriority::Low, BytesIn("L", 1));
    EXPECT_EQ(SCipc_NrOfRequestsPending(service), 2);
    std::string order, request;
    std::size_t client = 0;
    for (int i = 0; i < 15; ++i) {
        SCipc_GetRequest(service, request, client);
        order += request;
    }
    EXPECT_EQ(order, "HHHHHLHHHHHLHHL");

    ErrorLevel level;
    EXPECT_FALSE(SCipc_AnswerRequest(service, client, std::string(65536, 'x')));
    EXPECT_EQ(SCipc_scipcError, scipcNotWritten);
    EXPECT_FALSE(SCipc_AnswerRequest(service, client, std::string())); // would end the connection
    EXPECT_FALSE(SCipc_AnswerRequest(service, 100, BytesIn("x", 1)));
    EXPECT_EQ(SCipc_scipcError, scipcNoSuchClient);
    SCipc_ServerShutdown(service);
    EXPECT_TRUE(SCipc_ConnectToClient("a long name"));
}

TEST_F(SCipc, AForkedClientHasAnswersOfItsOwn) {
    Child server("Serves");
    Owned<SCipcConnection> connection = SCipc_ConnectToServer("test", 8);
    const int child = Processe_Fork();
    if (child == 0) {
        const bool right = ask(connection, "child") == "dlihc";
        SCipc_ClientShutdown(connection);
        _exit(right ? 0 : 1);
    }
    EXPECT_EQ(ask(connection, "parent"), "tnerap");
    bool failed = true;
    Processe_WaitPID(child, true, failed);
    EXPECT_FALSE(failed);
    EXPECT_EQ(ask(connection, "parent"), "tnerap");
}

TEST_F(SCipc, WithoutAServerItSaysSo) {
    ErrorLevel level;
    EXPECT_FALSE(SCipc_ConnectToServer("nobody", 1));
    EXPECT_EQ(SCipc_scipcError, scipcNoService);
    std::string answer;
    EXPECT_FALSE(SCipc_ReadAnswer(nullptr, answer));
    EXPECT_EQ(SCipc_scipcError, scipcNull);
}
