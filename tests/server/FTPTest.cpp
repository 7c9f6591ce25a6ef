#include "server/FTP.h"

#include "containers/streams/InputStream.h"

#include <arpa/inet.h>
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <fstream>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace {

// Each case is a process of its own, and they run side by side.
const auto port = static_cast<std::uint16_t>(20000 + ::getpid() % 12000);
const std::string host = "127.0.0.1:" + std::to_string(port);

// A real server on a folder of its own, ended with the test.
class Ftp : public testing::Test {
protected:
    void SetUp() override {
        folder_ = std::string(std::getenv("TMP")) + "/ftp";
        ::mkdir(folder_.c_str(), 0777);
        server_ = ::fork();
        if (server_ == 0) {
            ::execl(PYTHON, PYTHON, "-m", "pyftpdlib", "-i", "127.0.0.1", "-p", std::to_string(port).c_str(),
                    "-u", "laser", "-P", "secret", "-w", "-d", folder_.c_str(), nullptr);
            ::_exit(127);
        }
        for (int i = 0; i < 3000 && !Listens(); ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
        ASSERT_TRUE(Listens());
    }
    void TearDown() override {
        ::kill(server_, SIGKILL);
        ::waitpid(server_, nullptr, 0);
    }

    std::string Store(const std::string& name, std::size_t size) {
        std::string content(size, '\0');
        for (std::size_t i = 0; i < size; ++i) content[i] = static_cast<char>(i * 7 + i / 251);
        std::ofstream(folder_ + "/" + name, std::ios::binary) << content;
        return content;
    }

    static bool Listens() {
        const int probe = ::socket(AF_INET, SOCK_STREAM, 0);
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(port);
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        const bool connected = ::connect(probe, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0;
        ::close(probe);
        return connected;
    }

    std::string folder_;
    pid_t server_ = -1;
    std::string error_;
};

TEST_F(Ftp, ReadsFilesOneAfterTheOther) {
    const std::string small = Store("job.ruz", 20000);
    const std::string large = Store("a b.qgf", 3000000);
    Owned<FTPConnection> connection = FTP_Connect(host, "laser", "secret", nullptr, nullptr, error_);
    ASSERT_TRUE(connection) << error_;
    EXPECT_TRUE(FTP_IsConnected(connection));
    EXPECT_FALSE(FTP_OpenFile(connection, "/none"));

    Owned<InputStream> stream = FTP_OpenFileStream(connection, "/job.ruz");
    ASSERT_TRUE(stream);
    EXPECT_FALSE(FTP_OpenFile(connection, "/a b.qgf")); // one at a time
    std::string content(100, ' ');
    EXPECT_TRUE(InputStream_Read(stream, content));
    EXPECT_EQ(content, small.substr(0, 100));
    InputStream_Destroy(stream); // its rest is passed over

    Owned<FTPFile> file = FTP_OpenFile(connection, "/a b.qgf");
    ASSERT_TRUE(file);
    content.resize(large.size());
    EXPECT_TRUE(FTP_ReadFile(file, content));
    EXPECT_TRUE(content == large);
    EXPECT_FALSE(FTP_ReadFile(file, BytesOut(content.data(), 1)));
    FTP_CloseFile(file);

    const std::string local = folder_ + "/copy";
    EXPECT_TRUE(FTP_Get(connection, "/job.ruz", local, FTPMode::Binary));
    std::ifstream copy(local, std::ios::binary);
    EXPECT_EQ(std::string(std::istreambuf_iterator<char>(copy), {}), small);
}

TEST_F(Ftp, SaysWhyItCannotConnect) {
    EXPECT_FALSE(FTP_Connect(host, "laser", "wrong", nullptr, nullptr, error_));
    EXPECT_TRUE(error_.starts_with("530")) << error_; // the server's own words
    EXPECT_FALSE(FTP_Connect("127.0.0.1:9", "laser", "secret", nullptr, nullptr, error_));
    EXPECT_NE(error_.find("127.0.0.1:9"), npos) << error_;
    EXPECT_FALSE(FTP_Connect(host, "laser\r\nDELE job.ruz", "secret", nullptr, nullptr, error_));
    Owned<FTPConnection> connection = FTP_Connect(host, "laser", "secret", nullptr, nullptr, error_);
    EXPECT_FALSE(FTP_OpenFile(connection, "/job.ruz\r\nDELE job.ruz"));
}

TEST_F(Ftp, AStalledServerHoldsNobodyUp) {
    Store("job.ruz", 5000000);
    static int passes = 0;
    Owned<FTPConnection> connection = FTP_Connect(
        host, "laser", "secret", [](void*) { return ++passes < 1000000; }, nullptr, error_);
    ASSERT_TRUE(connection);
    Owned<FTPFile> file = FTP_OpenFile(connection, "/job.ruz");
    ::kill(server_, SIGSTOP);
    passes = 999990;
    std::string content(5000000, ' ');
    EXPECT_FALSE(FTP_ReadFile(file, content)); // given up by the waiting procedure
    FTP_CloseFile(file);
    EXPECT_FALSE(FTP_IsConnected(connection));
}

TEST_F(Ftp, ABrokenTransferIsNoWholeFile) {
    Store("job.ruz", 50000000);
    Owned<FTPConnection> connection = FTP_Connect(host, "laser", "secret", nullptr, nullptr, error_);
    Owned<FTPFile> file = FTP_OpenFile(connection, "/job.ruz");
    ASSERT_TRUE(file);
    ::kill(server_, SIGKILL);
    std::string content(50000000, ' ');
    EXPECT_FALSE(FTP_ReadFile(file, content));
}

} // namespace
