#include "ipc/Socket.h"

#include "support/Loopback.h"

#include <cerrno>
#include <chrono>
#include <ctime>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <random>
#include <string>
#include <sys/resource.h>
#include <thread>
#include <vector>

using namespace std::chrono_literals;
using namespace std::string_literals;

namespace {

// A service with one caller and the connection accepted from it.
struct Link {
    explicit Link(std::size_t ringSize = 65536)
        : port(FreePort()), service(Socket_SetupService(port, ringSize)), peer(port), connection(accept()) {}

    Owned<SocketConnection> accept() {
        EXPECT_TRUE(Socket_WaitForRequests(*service, 60000));
        return Socket_AcceptConn(*service);
    }
    // Sends, and waits until it has arrived in the connection's ring.
    void send(std::string_view bytes) {
        const std::size_t expected = Socket_FastAvailable(*connection) + bytes.size();
        peer.send(bytes);
        std::int32_t left = 60000;
        EXPECT_TRUE(Socket_WaitAvailable(*connection, expected, left));
    }
    void closePeer() {
        peer.close();
        for (int i = 0; i < 60000 && Socket_GetConnStatus(connection) == SocketStatus::Open; ++i) {
            Socket_Available(*connection);
            std::this_thread::sleep_for(1ms);
        }
    }

    std::uint16_t port;
    Owned<SocketService> service;
    Peer peer;
    Owned<SocketConnection> connection;
};

double milliseconds(std::chrono::steady_clock::duration time) {
    return std::chrono::duration<double, std::milli>(time).count();
}

} // namespace

TEST(Socket, NumbersTravelMostSignificantByteFirst) {
    Link link;
    SocketConnection& connection = *link.connection;
    Socket_WriteBoolean(connection, 1);
    Socket_WriteShort(connection, -2);
    Socket_WriteInteger(connection, 1);
    Socket_WriteCardinal(connection, 0xFEDCBA98);
    Socket_WriteInt64(connection, -3);
    Socket_WriteReal(connection, 1.0);
    Socket_WriteReal(connection, -0.0);
    Socket_WriteString(connection, "ab\0c"s);
    Socket_WriteLine(connection, "xy");
    EXPECT_EQ(Socket_OutBufferFill(link.connection), 44u); // nothing is sent before it has to be
    EXPECT_TRUE(Socket_TryFlush(link.connection));
    const std::string expected = "\x01\xFF\xFE\x00\x00\x00\x01\xFE\xDC\xBA\x98"
                                 "\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFD\x3F\xF0\x00\x00\x00\x00\x00\x00"
                                 "\x00\x00\x00\x00\x00\x00\x00\x00\x00\x00\x00\x02"
                                 "abxy\n"s;
    EXPECT_EQ(link.peer.receive(44), expected);

    link.send(expected);
    bool done = false;
    std::string text;
    EXPECT_EQ(Socket_ReadBoolean(connection, done), 1);
    EXPECT_EQ(Socket_ReadShort(connection, done), -2);
    EXPECT_EQ(Socket_ReadInteger(connection, done), 1);
    EXPECT_EQ(Socket_ReadCardinal(connection, done), 0xFEDCBA98);
    EXPECT_EQ(Socket_ReadInt64(connection, done), -3);
    EXPECT_EQ(Socket_ReadReal(connection, done), 1.0);
    EXPECT_EQ(Socket_ReadReal(connection, done), 0.0);
    Socket_ReadString(connection, text, done);
    EXPECT_EQ(text, "ab");
    EXPECT_TRUE(Socket_ReadLine(connection, text));
    EXPECT_EQ(text, "xy");
    EXPECT_TRUE(done);
}

TEST(Socket, CarriesMuchMoreThanItsRingsHold) {
    Link link(1000);
    std::string data(3'000'000, '\0');
    std::mt19937 random(7);
    for (char& c : data) c = static_cast<char>(random());
    std::string echoed;
    std::thread echo([&] { // takes it all, then sends it back
        echoed = link.peer.receive(data.size());
        link.peer.send(echoed);
    });
    for (std::size_t sent = 0, size = 1; sent < data.size(); sent += size, size = random() % 5000) {
        size = std::min(size, data.size() - sent);
        Socket_WriteData(*link.connection, {&data[sent], size});
    }
    Socket_FlushConn(link.connection);
    std::string back(data.size(), '\0');
    bool done = true;
    for (std::size_t got = 0, size = 1; got < back.size() && done; got += size, size = random() % 5000) {
        size = std::min(size, back.size() - got);
        Socket_ReadData(*link.connection, {&back[got], size}, done);
    }
    echo.join();
    EXPECT_TRUE(done);
    EXPECT_TRUE(echoed == data);
    EXPECT_TRUE(back == data);
}

TEST(Socket, BytesBeforeTheEndStayReadable) {
    Link link;
    link.send("0123456789");
    link.closePeer();
    EXPECT_EQ(Socket_GetConnStatus(link.connection), SocketStatus::Ended);
    EXPECT_EQ(Socket_GetConnError(link.connection), ECONNRESET);
    std::string buffer(4, '\0');
    bool done = false;
    Socket_ReadData(*link.connection, buffer, done);
    EXPECT_TRUE(done);
    EXPECT_EQ(buffer, "0123");
    buffer.resize(12);
    Socket_ReadData(*link.connection, buffer, done);
    EXPECT_FALSE(done);
    EXPECT_EQ(Socket_FastAvailable(*link.connection), 0u);
    done = true;
    Socket_ReadData(*link.connection, BytesOut(nullptr, 0), done);
    EXPECT_TRUE(done); // as it was
}

TEST(Socket, WritingToAVanishedPeerOnlyEndsTheConnection) {
    Link link;
    link.peer.close();
    for (int i = 0; i < 1000 && Socket_GetConnStatus(link.connection) == SocketStatus::Open; ++i) {
        Socket_WriteInteger(*link.connection, i);
        Socket_FlushConn(link.connection);
    }
    EXPECT_EQ(Socket_GetConnStatus(link.connection), SocketStatus::Ended);
    Socket_WriteData(*link.connection, std::string(1'000'000, 'x')); // dropped without waiting
    EXPECT_FALSE(Socket_AcceptConn(*link.service));                  // and nobody else has called
}

TEST(Socket, WaitsForDataNoLongerThanAllowed) {
    Link link(16);
    link.peer.send("0123456789abcdefghij");
    std::int32_t left = 60000;
    EXPECT_TRUE(Socket_WaitAvailable(*link.connection, 15, left));
    EXPECT_GT(left, 0);
    left = -7;
    EXPECT_FALSE(Socket_WaitAvailable(*link.connection, 1, left));
    EXPECT_EQ(left, -7);
    left = 0;
    EXPECT_FALSE(Socket_WaitAvailable(*link.connection, 16, left));
    EXPECT_EQ(left, -1);

    // What can't come, as the ring is full or the peer has gone, costs the time but no work.
    for (const bool ended : {false, true}) {
        std::string buffer(20, '\0');
        bool done = false;
        if (ended) {
            Socket_ReadData(*link.connection, buffer, done);
            link.closePeer();
        }
        const auto start = std::chrono::steady_clock::now();
        const std::clock_t work = std::clock();
        left = 200;
        EXPECT_FALSE(Socket_WaitAvailable(*link.connection, 16, left));
        EXPECT_EQ(left, -1);
        EXPECT_GE(milliseconds(std::chrono::steady_clock::now() - start), 199);
        EXPECT_LT(std::clock() - work, CLOCKS_PER_SEC / 20);
    }
}

TEST(Socket, ReadsLinesOnlyWhenTheyAreWhole) {
    Link link(64);
    std::string line = "old";
    EXPECT_FALSE(Socket_ReadLine(*link.connection, line));
    link.send("ab\n\n12345\ncd");
    EXPECT_TRUE(Socket_ReadLine(*link.connection, line));
    EXPECT_EQ(line, "ab");
    EXPECT_TRUE(Socket_ReadLine(*link.connection, line));
    EXPECT_EQ(line, "");
    Text<3> cut;
    EXPECT_TRUE(Socket_ReadLine(*link.connection, cut)); // the rest of the line is dropped
    EXPECT_EQ(cut, "123");
    EXPECT_FALSE(Socket_ReadLine(*link.connection, line));
    EXPECT_EQ(Socket_FastAvailable(*link.connection), 2u);
    link.closePeer();
    EXPECT_TRUE(Socket_ReadLine(*link.connection, line));
    EXPECT_EQ(line, "cd");
    EXPECT_FALSE(Socket_ReadLine(*link.connection, line));

    Link flood(64); // a line that can never fit
    flood.send(std::string(63, 'x'));
    EXPECT_TRUE(Socket_ReadLine(*flood.connection, line));
    EXPECT_EQ(line, std::string(63, 'x'));
    EXPECT_EQ(Socket_GetConnStatus(flood.connection), SocketStatus::Ended);
}

TEST(Socket, CutsStringsAndGoesOnBehindThem) {
    Link link;
    link.send("\0\0\0\x06"
              "abcdef\xFF\xFF\xFF\xFEz"s);
    Text<4> text;
    bool done = false;
    Socket_ReadString(*link.connection, text, done);
    EXPECT_EQ(text, "abcd");
    Socket_ReadString(*link.connection, text, done); // a negative length
    EXPECT_TRUE(done && text.empty());
    EXPECT_EQ(Socket_ReadChar(*link.connection, done), 'z');
}

TEST(Socket, ObjectsAreWholeOrRefused) {
    Link link(64);
    std::size_t length = 0;
    std::string object;
    link.send("\0\0\0\x05"
              "ab"s);
    EXPECT_FALSE(Socket_ObjectAvailable(*link.connection, length));
    EXPECT_EQ(length, 5u);
    link.send("cde");
    EXPECT_TRUE(Socket_ObjectAvailable(*link.connection, length));
    EXPECT_TRUE(Socket_ReadObject(*link.connection, object));
    EXPECT_EQ(object, "abcde");
    link.send("\0\0\0\x3B"s); // 59 bytes would just fit
    EXPECT_FALSE(Socket_ObjectAvailable(*link.connection, length));
    EXPECT_EQ(Socket_GetConnStatus(link.connection), SocketStatus::Open);

    for (const std::string& header : {"\0\0\0\x3C"s, "\x7F\xFF\xFF\xFF"s, "\xFF\xFF\xFF\xFF"s}) {
        Link bad(64);
        bad.send(header);
        EXPECT_FALSE(Socket_ObjectAvailable(*bad.connection, length));
        EXPECT_EQ(Socket_GetConnStatus(bad.connection), SocketStatus::Ended);
    }
}

TEST(Socket, ConnectsToAServiceByNameAndAddress) {
    const std::uint16_t port = FreePort();
    EXPECT_FALSE(Socket_Connect("127.0.0.1", port, 100)); // nobody listens
    auto service = Socket_SetupService(port, 100);
    for (const char* host : {"localhost", "127.0.0.1"}) {
        auto client = Socket_Connect(host, port, 100);
        ASSERT_TRUE(client);
        ASSERT_TRUE(Socket_WaitForRequests(*service, 60000));
        auto server = Socket_AcceptConn(*service);
        ASSERT_TRUE(server);
        Socket_WriteInteger(*client, 42);
        Socket_CloseConn(client); // sends what is buffered
        bool done = false;
        EXPECT_EQ(Socket_ReadInteger(*server, done), 42);
        std::string name;
        Socket_GetConnectedHost(server, name);
        EXPECT_FALSE(name.empty());
    }
    EXPECT_FALSE(Socket_Connect("no such host", port, 100));
    EXPECT_EQ(Socket_GetConnStatus(nullptr), SocketStatus::Null);
}

TEST(Socket, ServicesEndWithoutTheirConnections) {
    Link link;
    FDS set;
    int highest = 0;
    Socket_FillReadFdSet(*link.service, set, highest);
    ASSERT_GE(highest, 0);
    EXPECT_TRUE(FD_ISSET(highest, &set.bits));
    EXPECT_TRUE(fcntl(highest, F_GETFD) & FD_CLOEXEC); // a daemon started by a command must not hold it open

    EXPECT_FALSE(Socket_WaitForRequests(*link.service, 10));
    link.peer.send("x");
    EXPECT_TRUE(Socket_WaitForRequests(*link.service, 60000)); // connections count too
    Socket_CloseService(link.service);
    bool done = false;
    EXPECT_EQ(Socket_ReadChar(*link.connection, done), 'x');
    Socket_WriteChar(*link.connection, 'y');
    Socket_CloseConn(link.connection);
    EXPECT_EQ(link.peer.receive(9), "y");
}

TEST(Socket, RefusesWhatItsTablesCannotHold) {
    std::vector<Owned<SocketService>> services;
    for (int i = 0; i < 10; ++i) services.push_back(Socket_SetupService(FreePort(), 100));
    EXPECT_TRUE(services.back());
    EXPECT_FALSE(Socket_SetupService(FreePort(), 100));
    services.pop_back();
    const std::uint16_t port = FreePort();
    services.push_back(Socket_SetupService(port, 100));
    ASSERT_TRUE(services.back());

    std::vector<Peer> peers;
    std::vector<Owned<SocketConnection>> connections;
    const auto call = [&] {
        peers.emplace_back(port);
        EXPECT_TRUE(Socket_WaitForRequests(*services.back(), 60000));
        return Socket_AcceptConn(*services.back());
    };
    for (int i = 0; i < 100; ++i) connections.push_back(call());
    EXPECT_TRUE(connections.back());
    EXPECT_FALSE(call());
    EXPECT_EQ(peers.back().receive(1), ""); // closed at once
    EXPECT_FALSE(Socket_Connect("127.0.0.1", port, 100));
}

TEST(Socket, AServiceSurvivesAShortageOfDescriptors) {
    const std::uint16_t port = FreePort();
    auto service = Socket_SetupService(port, 100);
    Peer peer(port);
    ASSERT_TRUE(Socket_WaitForRequests(*service, 60000));
    rlimit old{};
    getrlimit(RLIMIT_NOFILE, &old);
    const rlimit none{3, old.rlim_max};
    setrlimit(RLIMIT_NOFILE, &none);
    EXPECT_FALSE(Socket_AcceptConn(*service));
    setrlimit(RLIMIT_NOFILE, &old);
    EXPECT_EQ(Socket_GetServStatus(service), SocketStatus::Open);
    EXPECT_TRUE(Socket_AcceptConn(*service));
}

TEST(Socket, ResizesTheOutputWithoutLosingAny) {
    Link link(8);
    Socket_WriteData(*link.connection, "abcde"s);
    EXPECT_FALSE(Socket_SetOutBufferSize(*link.connection, 5, 0));
    EXPECT_TRUE(Socket_SetOutBufferSize(*link.connection, 100, 8192));
    Socket_WriteData(*link.connection, "fghij"s);
    std::size_t ringSize = 0, socketSize = 0;
    Socket_GetOutBufferSize(link.connection, ringSize, socketSize);
    EXPECT_EQ(ringSize, 100u);
    EXPECT_EQ(socketSize, 8192u);
    EXPECT_EQ(Socket_OutBufferFree(link.connection), 89u);
    EXPECT_TRUE(Socket_TryFlush(link.connection));
    EXPECT_EQ(link.peer.receive(10), "abcdefghij");
}

TEST(Socket, TheCloseWaitsForAReceiverThatPauses) {
    Link link;
    std::size_t sent = 0;
    for (const std::string block(30000, 'x'); Socket_TryFlush(link.connection); sent += block.size()) {
        Socket_WriteData(*link.connection, block);
        if (!Socket_TryFlush(link.connection))
            std::this_thread::sleep_for(300ms); // may the system take more?
    }
    std::size_t received = 0;
    std::jthread receiver([&] {
        std::this_thread::sleep_for(6s);
        received = link.peer.receive(sent).size();
    });
    Socket_CloseConn(link.connection);
    receiver.join();
    EXPECT_EQ(received, sent);
}
