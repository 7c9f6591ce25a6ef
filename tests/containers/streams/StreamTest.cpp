#include "base/messages/Messages.h"
#include "containers/streams/InputStream.h"
#include "containers/streams/OutputStream.h"
#include "ipc/Socket.h"

#include "support/Files.h"
#include "support/Loopback.h"

#include <fcntl.h>
#include <fstream>
#include <gtest/gtest.h>
#include <string>
#include <vector>

using namespace std::string_literals;

namespace {

Owned<OutputStream> writeFile(const std::string& name) {
    return OutputStream_CreateFromFile(BFileIO_Create(name, FileAccessMode::Write), StreamFile::IsClosed);
}

Owned<InputStream> readFile(const std::string& name) {
    return InputStream_CreateFromFile(BFileIO_Open(name, FileAccessMode::Read), StreamFile::IsClosed);
}

std::string read(InputStream* stream, std::size_t count) {
    std::string bytes(count, '?');
    return InputStream_Read(stream, bytes) ? bytes : "failed";
}

// A source of counting bytes that notes how it was asked.
struct Counter {
    std::string next = std::string(1, '\0');
    std::vector<std::size_t> reads{};
    bool closed = false;

    Owned<InputStream> stream() {
        const auto read = [](void* context, BytesOut buffer) {
            auto& self = *static_cast<Counter*>(context);
            self.reads.push_back(buffer.size());
            for (std::byte& byte : buffer) byte = static_cast<std::byte>(self.next[0]++);
            return true;
        };
        return InputStream_CreateGeneric(
            read, InputStream_NoopSkip, InputStream_AlwaysAvailable,
            [](void* context) { static_cast<Counter*>(context)->closed = true; }, this);
    }
};

} // namespace

TEST(Streams, TypedValuesHaveTheirStoredForm) {
    const std::string name = "values";
    auto out = writeFile(name);
    const std::string expected[2] = {
        "\x01\0\0\0\xFE\xFF\xFF\xFF\xFF\xFF\xFF\xFF\x01\x02\0\x80\x3F\xF0\0\0\0\0\0\0"s,
        "\0\0\0\x01\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFE\x80\0\x02\x01\0\0\0\0\0\0\xF0\x3F"s};
    for (const ByteOrder order : {ByteOrder::LittleEndian, ByteOrder::BigEndian}) {
        OutputStream_SetByteOrder(out, order);
        EXPECT_TRUE(OutputStream_WriteInt(out, 1) && OutputStream_WriteInt64(out, -2) &&
                    OutputStream_WriteSet(out, 1u << 0 | 1u << 9 | 1u << 31) &&
                    OutputStream_WriteReal(out, 1.0));
    }
    EXPECT_TRUE(OutputStream_WriteBool(out, true) && OutputStream_WriteEnum(out, SeekOrigin::End) &&
                OutputStream_WriteChar(out, '\x07') && OutputStream_WriteStr(out, "abc", 8));
    EXPECT_FALSE(OutputStream_WriteStr(out, "abc", 2));
    EXPECT_EQ(OutputStream_BytesWritten(out), 59u);
    EXPECT_TRUE(OutputStream_Destroy(out));
    EXPECT_EQ(ReadFile(name), expected[0] + expected[1] + "\xFF\x02\x07"s + "abc\0\0\0\0\0"s);

    auto in = readFile(name);
    for (const ByteOrder order : {ByteOrder::LittleEndian, ByteOrder::BigEndian}) {
        std::int64_t widened = 0, integer = 0;
        std::uint32_t set = 0;
        double real = 0;
        InputStream_SetByteOrder(in, order);
        EXPECT_TRUE(InputStream_ReadIntToInt64(in, widened) && InputStream_ReadInt64(in, integer) &&
                    InputStream_ReadSet(in, set) && InputStream_ReadReal(in, real));
        EXPECT_TRUE(widened == 1 && integer == -2 && set == 0x80000201 && real == 1.0);
    }
    bool boolean = false;
    SeekOrigin known = SeekOrigin::Start, unknown = SeekOrigin::End;
    Text<8> text("old");
    Text<7> narrow("old");
    EXPECT_TRUE(InputStream_ReadBool(in, boolean) && boolean);
    EXPECT_TRUE(InputStream_ReadEnum(in, known, SeekOrigin::End) && known == SeekOrigin::End);
    EXPECT_TRUE(InputStream_ReadEnum(in, unknown, SeekOrigin::End) && unknown == SeekOrigin::Start);
    EXPECT_FALSE(InputStream_ReadStr(in, narrow, 8));
    EXPECT_TRUE(InputStream_ReadStr(in, text, 8));
    EXPECT_EQ(text, "abc");
    std::int32_t absent = 5;
    EXPECT_FALSE(InputStream_ReadInt(in, absent));
    EXPECT_EQ(absent, 5);
    EXPECT_EQ(InputStream_BytesRead(in), 59u);
}

TEST(Streams, RealsComeBackAsTheyWere) {
    const double values[] = {0.1, -1e-300, 123456789.125, 1.7976931348623157e308, 3.0e-5, 0.0};
    auto out = writeFile("reals");
    for (const double value : values) OutputStream_WriteReal(out, value);
    ASSERT_TRUE(OutputStream_Destroy(out));
    auto in = readFile("reals");
    for (const double value : values) {
        double back = 9;
        EXPECT_TRUE(InputStream_ReadReal(in, back));
        EXPECT_EQ(back, value);
    }
}

TEST(Streams, ResetDeliversAgainAndTeesSeeEveryByteOnce) {
    std::ofstream("source") << "0123456789abcdef";
    auto in = readFile("source");
    auto tee = writeFile("tee");
    const OutputStream* const lent = tee;
    InputStream_AddTee(in, std::move(tee));
    EXPECT_EQ(read(in, 2), "01");
    EXPECT_TRUE(InputStream_Mark(in));
    EXPECT_FALSE(InputStream_Mark(in));
    EXPECT_EQ(read(in, 4), "2345");
    EXPECT_FALSE(InputStream_Skip(in, 1));
    InputStream_Reset(in);
    EXPECT_EQ(InputStream_BytesRead(in), 2u);
    EXPECT_FALSE(InputStream_Skip(in, 1));
    EXPECT_EQ(read(in, 1), "2");
    EXPECT_TRUE(InputStream_Mark(in)); // with bytes pending
    EXPECT_EQ(read(in, 5), "34567");
    InputStream_Reset(in);
    EXPECT_EQ(read(in, 5), "34567");
    EXPECT_TRUE(InputStream_Skip(in, 2));
    EXPECT_EQ(read(in, 2), "ab");
    EXPECT_EQ(InputStream_BytesRead(in), 12u);
    auto back = InputStream_RemoveTee(in, lent);
    EXPECT_EQ(read(in, 2), "cd");
    EXPECT_EQ(read(in, 3), "failed");
    InputStream_Destroy(in);
    EXPECT_TRUE(OutputStream_WriteChar(back, '.'));
    EXPECT_TRUE(OutputStream_Destroy(back));
    EXPECT_EQ(ReadFile("tee"), "01234567\0\0ab."s);
}

TEST(Streams, TheEndClosesWhatWasHandedOver) {
    std::ofstream("source") << "0123";
    BFileIO file = BFileIO_Open("source", FileAccessMode::Read);
    auto in = InputStream_CreateFromFile(file, StreamFile::StaysOpen);
    InputStream_AddTee(in, writeFile("tee"));
    EXPECT_EQ(read(in, 2), "01");
    InputStream_Destroy(in);
    EXPECT_EQ(ReadFile("tee"), "01"); // flushed and closed with the input
    const int descriptor = BFileIO_FileDesc(file);
    in = InputStream_CreateFromFile(file, StreamFile::IsClosed);
    EXPECT_EQ(read(in, 2), "23");
    InputStream_Destroy(in);
    EXPECT_EQ(fcntl(descriptor, F_GETFD), -1);
    EXPECT_FALSE(InputStream_CreateFromFile(BFileIO_Nil(), StreamFile::IsClosed));

    Counter counter;
    auto generic = counter.stream();
    InputStream_Destroy(generic);
    EXPECT_TRUE(counter.closed);
}

TEST(Streams, SkippingWithoutAProcedureReadsInSmallPortions) {
    Counter counter;
    auto in = counter.stream();
    EXPECT_TRUE(InputStream_Skip(in, 5000));
    EXPECT_EQ(counter.reads, (std::vector<std::size_t>{1024, 1024, 1024, 1024, 904}));
    EXPECT_EQ(read(in, 1)[0], static_cast<char>(5000 % 256));
    EXPECT_EQ(InputStream_BytesRead(in), 5001u);
}

TEST(Streams, AFullDiskIsNoticedAtTheLatestAtTheEnd) {
    BFileIO full = BFileIO_Open("/dev/full", FileAccessMode::Write);
    auto out = OutputStream_CreateFromFile(full, StreamFile::IsClosed);
    ASSERT_TRUE(out);
    ErrorLevel level;
    OutputStream_WriteInt(out, 1); // still buffered
    EXPECT_FALSE(OutputStream_Flush(out));
    EXPECT_FALSE(OutputStream_Destroy(out));
}

TEST(Streams, OneConnectionServesSeveralStreamsInTurn) {
    const std::uint16_t port = FreePort();
    auto service = Socket_SetupService(port, 4096);
    Peer peer(port);
    ASSERT_TRUE(Socket_WaitForRequests(*service, 60000));
    auto connection = Socket_AcceptConn(*service);
    peer.send("headerdata");
    auto in = InputStream_CreateFromSocket(connection);
    EXPECT_TRUE(InputStream_HasSocketSource(in));
    EXPECT_EQ(read(in, 6), "header");
    const BytesIn next = InputStream_Look(in);
    EXPECT_EQ(std::string(reinterpret_cast<const char*>(next.data()), next.size()), "data");
    in = InputStream_CreateFromSocket(connection); // nothing was read ahead
    EXPECT_TRUE(InputStream_Mark(in));
    EXPECT_EQ(read(in, 4), "data");
    InputStream_Reset(in);

    // Pending bytes count as available, although the connection has none left.
    std::int32_t left = 10000;
    EXPECT_TRUE(InputStream_Available(in, 4, left));
    EXPECT_EQ(left, 10000);
    left = 20;
    EXPECT_FALSE(InputStream_Available(in, 5, left));
    EXPECT_EQ(left, -1);

    auto out = OutputStream_CreateFromSocket(std::move(connection));
    EXPECT_TRUE(OutputStream_WriteStr(out, "answer", 6));
    InputStream_Destroy(in);
    EXPECT_TRUE(OutputStream_Destroy(out));
    EXPECT_EQ(peer.receive(100), "answer"); // and the end
}
