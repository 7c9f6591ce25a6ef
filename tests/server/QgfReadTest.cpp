#include "GravureData.h"

#include "base/numbers/BTypes.h"
#include "containers/streams/InputStream.h"
#include "server/qgf/SQGFHandle.h"
#include "support/Waiting.h"

#include <algorithm>
#include <chrono>
#include <csignal>
#include <cstring>
#include <random>
#include <sys/resource.h>

namespace {

struct Source {
    explicit Source(const std::string& path)
        : stream(InputStream_CreateFromFile(BFileIO_Open(path, FileAccessMode::Read), StreamFile::IsClosed)) {
    }
    std::string rest() {
        std::string bytes;
        char c;
        while (InputStream_ReadChar(stream, c)) bytes += c;
        return bytes;
    }
    Owned<InputStream> stream;
};

// Shows the next bytes, up to the end of a packet, as a connection does.
struct Connection {
    std::string bytes;
    std::size_t position = 0;

    Owned<InputStream> stream() {
        const auto read = [](void* context, BytesOut buffer) {
            auto& [bytes, position] = *static_cast<Connection*>(context);
            if (buffer.size() > bytes.size() - position) return false;
            std::memcpy(buffer.data(), &bytes[position], buffer.size());
            position += buffer.size();
            return true;
        };
        auto stream = InputStream_CreateGeneric(read, InputStream_NoopSkip, InputStream_AlwaysAvailable,
                                                InputStream_NoopClose, this);
        InputStream_SetLook(stream, [](void* context) {
            constexpr std::size_t packet = 37;
            const auto& [bytes, position] = *static_cast<Connection*>(context);
            return BytesIn(&bytes[position], std::min(bytes.size() - position, packet - position % packet));
        });
        return stream;
    }
};

std::vector<std::string> Reversed(std::vector<std::string> lines) {
    std::reverse(lines.begin(), lines.end());
    return lines;
}

std::string Number(std::int32_t value) {
    std::string bytes(4, '\0');
    StoreNumber(bytes.data(), value, ByteOrder::BigEndian);
    return bytes;
}

std::string HeaderOf(std::int32_t version, std::int32_t lines, std::int32_t bytesPerLine) {
    std::string header = Number(0x70499) + Number(version) + Number(lines) + Number(bytesPerLine);
    header.resize(1024);
    return header;
}

std::string LastReason() {
    std::string reason;
    Messages_ErrorReason(reason);
    return reason;
}

} // namespace

TEST(QgfRead, EveryVersionAndCodingInBothOrders) {
    const ErrorLevel level;
    for (const GravureFile& file : MakeGravureFiles()) {
        SCOPED_TRACE(file.base);
        auto qgf = SQGF_Open(file.base + ".qgf", SQGFAccess::Read, SQGFOrder::FirstToLast);
        ASSERT_TRUE(qgf) << LastReason();
        EXPECT_EQ(ReadLines(qgf), file.lines);
        EXPECT_EQ(SQGF_error, qgfNoSuchLine);

        SQGFParams params;
        SQGF_GetParams(qgf, params);
        EXPECT_EQ(params.version, file.version);
        EXPECT_EQ(params.coding, file.grey ? SQGFCoding::Greyscale : SQGFCoding::Bilevel);
        EXPECT_EQ(params.axialAdvance, 12.5);
        EXPECT_EQ(params.linesCMy, 800);
        EXPECT_EQ(params.auxInt3, -7);
        EXPECT_EQ(params.auxChar, 'A');
        EXPECT_EQ(params.circumferenceRepeat, 3);
        EXPECT_TRUE(params.inverse);
        EXPECT_EQ(params.name, "//host/a.qgf");

        qgf = SQGF_Open(file.base + ".qgf", SQGFAccess::Read, SQGFOrder::LastToFirst);
        EXPECT_EQ(ReadLines(qgf), Reversed(file.lines));

        qgf = SQGF_Open(file.base + ".qgf", SQGFAccess::Read, SQGFOrder::Any);
        auto scan = SScan_Create(1, 50, false);
        for (const std::int32_t line : {6, 0, 3, 4, 5, 7, 13, 1515}) {
            for (const std::int32_t x : {0, 100, 280, 650, 690}) {
                ASSERT_TRUE(SQGF_GetVertScan(qgf, line, x, 50, scan));
                const auto& whole = file.lines[static_cast<std::size_t>(line)];
                EXPECT_EQ(LineOf(scan).substr(0, static_cast<std::size_t>(700 - x)),
                          whole.substr(static_cast<std::size_t>(x), 50));
            }
        }
        EXPECT_FALSE(SQGF_ReadScan(qgf, scan));
        EXPECT_EQ(SQGF_error, qgfNotAllowed);
    }
}

TEST(QgfRead, StreamsAndTheirCopies) {
    const ErrorLevel level;
    for (const GravureFile& file : MakeGravureFiles()) {
        SCOPED_TRACE(file.base);
        Source source(file.base + ".stream");
        auto qgf = SQGF_OpenFromStream(source.stream, "copy.qgf");
        ASSERT_TRUE(qgf) << LastReason();

        // The first lines are read, blank ones passed over, some data skipped.
        auto scan = SScan_Create(1, 700, false);
        ASSERT_TRUE(SQGF_ReadScan(qgf, scan));
        EXPECT_EQ(LineOf(scan), file.lines[0]);
        std::int32_t count = 0;
        EXPECT_TRUE(SQGF_SkipPending(qgf, true, count));
        EXPECT_EQ(count, 2);
        EXPECT_TRUE(SQGF_SkipScans(qgf, 5));
        auto expected = file.lines;
        expected.erase(expected.begin(), expected.begin() + 6);
        EXPECT_EQ(ReadLines(qgf), expected);

        EXPECT_TRUE(SQGF_Close(qgf));
        EXPECT_EQ(source.rest(), "next");
        InputStream_Destroy(source.stream);
        for (const auto order : {SQGFOrder::FirstToLast, SQGFOrder::LastToFirst}) {
            qgf = SQGF_Open("copy.qgf", SQGFAccess::Read, order);
            ASSERT_TRUE(qgf) << LastReason();
            EXPECT_EQ(ReadLines(qgf), order == SQGFOrder::LastToFirst ? Reversed(file.lines) : file.lines);
        }
    }
}

TEST(QgfRead, TakesOnlyItsLinesFromAConnection) {
    const ErrorLevel level;
    for (const GravureFile& file : MakeGravureFiles()) {
        SCOPED_TRACE(file.base);
        Connection connection{Contents(file.base + ".stream")};
        auto source = connection.stream();
        auto qgf = SQGF_OpenFromStream(source, "copy.qgf");
        ASSERT_TRUE(SQGF_SkipScans(qgf, 7));
        EXPECT_EQ(ReadLines(qgf), std::vector(file.lines.begin() + 7, file.lines.end()));
        EXPECT_TRUE(SQGF_Close(qgf));
        EXPECT_EQ(connection.bytes.substr(connection.position), "next");
        qgf = SQGF_Open("copy.qgf", SQGFAccess::Read, SQGFOrder::FirstToLast);
        EXPECT_EQ(ReadLines(qgf), file.lines);
    }
}

TEST(QgfRead, CopiesThatAreNotWholeAreRemoved) {
    const ErrorLevel level;
    MakeGravureFiles();
    for (const std::int32_t lines : {0, 1500, 1518}) {
        Source source("gravure/v3-grey.stream");
        auto qgf = SQGF_OpenFromStream(source.stream, "part.qgf");
        EXPECT_TRUE(SQGF_SkipScans(qgf, lines));
        EXPECT_TRUE(SQGF_Close(qgf));
        EXPECT_EQ(std::filesystem::exists("part.qgf"), lines == 1518) << lines;
    }
    Source source("gravure/v3-grey.stream");
    EXPECT_FALSE(SQGF_OpenFromStream(source.stream, "no/such/folder.qgf"));
    EXPECT_EQ(SQGF_error, qgfCannotCopy);

    // No room for the copy: the lines arrive all the same.
    std::signal(SIGXFSZ, SIG_IGN);
    const rlimit little = {3000, RLIM_INFINITY};
    ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &little), 0);
    Source second("gravure/v5-grey.stream");
    auto qgf = SQGF_OpenFromStream(second.stream, "full.qgf");
    ASSERT_TRUE(qgf);
    EXPECT_EQ(ReadLines(qgf).size(), 1518u);
    EXPECT_FALSE(SQGF_Close(qgf));
    EXPECT_EQ(SQGF_error, qgfWriteError);
    EXPECT_FALSE(std::filesystem::exists("full.qgf"));
}

TEST(QgfRead, LooksAheadWithoutTaking) {
    const ErrorLevel level;
    // White 3 and 5, black 2, one line of data, white 4, and a code that goes on behind the last line.
    const std::string line = Number(0) + std::string("\x81\x01", 2);
    const std::string records = Number(3) + Number(5) + Number(-2) + line + Number(4);
    SetContents("ahead.stream", HeaderOf(2, 17, 4) + records + Number(100) + "next");
    // The same as a file.
    std::string file = HeaderOf(2, 17, 4) + records + Number(2);
    const auto directory = static_cast<std::int32_t>(file.size());
    for (const std::int32_t offset : {0, 0, 0, 4, 4, 4, 4, 4, 8, 8, 12, 18, 18, 18, 18, 22, 22})
        file += Number(1024 + offset);
    SetContents("ahead.qgf", file.replace(32, 4, Number(directory)));

    const struct {
        std::int32_t line, white, black;
    } cases[] = {{0, 8, 0}, {1, 7, 0}, {7, 1, 0}, {8, 0, -2}, {9, 0, -1}, {10, 0, 0}, {11, 6, 0}, {16, 1, 0}},
      reversed[] = {{16, 6, 0}, {11, 1, 0}, {10, 0, 0}, {9, 0, -2}, {7, 8, 0}, {6, 7, 0}, {0, 1, 0}};

    const auto check = [](SQGF* qgf, std::int32_t& at, const auto& c) {
        SCOPED_TRACE(c.line);
        ASSERT_TRUE(SQGF_SkipScans(qgf, std::abs(c.line - at)));
        at = c.line;
        for (int again = 0; again < 2; ++again) {
            std::int32_t count = 0;
            EXPECT_EQ(SQGF_SkipPending(qgf, true, count), c.white != 0);
            EXPECT_EQ(count, c.white);
            EXPECT_EQ(SQGF_SkipPending(qgf, false, count), c.black != 0);
            EXPECT_EQ(count, c.black);
        }
    };
    Source source("ahead.stream");
    auto stream = SQGF_OpenFromStream(source.stream, "");
    auto forwards = SQGF_Open("ahead.qgf", SQGFAccess::Read, SQGFOrder::FirstToLast);
    auto backwards = SQGF_Open("ahead.qgf", SQGFAccess::Read, SQGFOrder::LastToFirst);
    ASSERT_TRUE(stream && forwards && backwards) << LastReason();
    std::int32_t inStream = 0, inFile = 0, fromEnd = 16;
    for (const auto& c : cases) {
        check(stream, inStream, c);
        check(forwards, inFile, c);
    }
    for (const auto& c : reversed) check(backwards, fromEnd, c);
    EXPECT_FALSE(SQGF_SkipScans(stream, 2));
    EXPECT_EQ(SQGF_error, qgfNoSuchLine);
    EXPECT_TRUE(SQGF_SkipScans(stream, 1));
    EXPECT_EQ(source.rest(), "next");
}

TEST(QgfRead, WaitsASecondForCodesThatAreLate) {
    const ErrorLevel level;
    Line line;
    line.peer->send(HeaderOf(2, 100, 4) + Number(3) + Number(5));
    auto source = InputStream_CreateFromSocket(line.connection);
    auto qgf = SQGF_OpenFromStream(source, "");
    std::int32_t count = 0;
    const auto start = std::chrono::steady_clock::now();
    const WaitingTime waited;
    EXPECT_TRUE(SQGF_SkipPending(qgf, true, count));
    EXPECT_EQ(count, 8);
    EXPECT_GT(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(900));
    EXPECT_LT(waited.elapsed(), std::chrono::milliseconds(3000));

    line.peer->send(Number(92) + "next");
    EXPECT_TRUE(SQGF_SkipPending(qgf, true, count));
    EXPECT_EQ(count, 100);
    EXPECT_TRUE(SQGF_SkipScans(qgf, 100));
    std::string next(4, ' ');
    EXPECT_TRUE(InputStream_Read(source, next));
    EXPECT_EQ(next, "next");
}

TEST(QgfRead, SaysWhatIsWrong) {
    const ErrorLevel level;
    const std::string narrow = Number(0) + Number(4) + "abcd";
    const std::string sixPixels("\x78\x9c\x63\x68\x60\x00\x42\x00\x04\x86\x01\x81", 12); // packed runs
    const struct {
        const char* what;
        std::string bytes;
        int error;
        bool opens;
    } cases[] = {
        {"nothing", "", qgfReadError, false},
        {"a job file", Number(0x170699) + Number(1), qgfNoQgfFile, false},
        {"newer", HeaderOf(6, 1, 1), qgfVersion, false},
        {"half a header", HeaderOf(3, 1, 1).substr(0, 500), qgfReadError, false},
        {"negative lines", HeaderOf(3, -1, 10), qgfReadError, false},
        {"negative width", HeaderOf(3, 1, -10), qgfReadError, false},
        {"too many lines", HeaderOf(3, 10'000'001, 10), qgfLineDirectory, false},
        {"no line", HeaderOf(3, 1, 10), qgfReadError, true},
        {"no zlib data", HeaderOf(3, 1, 10) + narrow, qgfReadError, true},
        {"data behind the line", HeaderOf(3, 1, 4) + Number(0) + Number(12) + sixPixels, qgfReadError, true},
        {"huge size", HeaderOf(3, 1, 10) + Number(0) + Number(2'000'000'000), qgfReadError, true},
        {"unpacked in version 4", HeaderOf(4, 1, 4) + Number(0) + Number(-4) + "abcd", qgfReadError, true},
        {"runs behind the end", HeaderOf(2, 1, 4) + Number(0) + "\x7f", qgfReadError, true},
        {"runs that end early", HeaderOf(2, 1, 4) + Number(0) + "\x82", qgfReadError, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        SetContents("bad.stream", c.bytes);
        Source source("bad.stream");
        auto qgf = SQGF_OpenFromStream(source.stream, "bad.copy");
        EXPECT_EQ(bool(qgf), c.opens);
        if (qgf) EXPECT_TRUE(ReadLines(qgf).empty());
        EXPECT_EQ(SQGF_error, c.error);
        if (!qgf) EXPECT_FALSE(LastReason().starts_with("***"));
        qgf = nullptr;
        EXPECT_FALSE(std::filesystem::exists("bad.copy"));
    }
    EXPECT_FALSE(SQGF_ReadScan(nullptr, nullptr));
    EXPECT_EQ(SQGF_error, qgfNoHandle);
}

// Whatever has happened to a file, what is read is either right or refused, and nothing is read or written
// outside the buffers.
TEST(QgfRead, DamagedDataEndInAMessage) {
    const ErrorLevel level;
    std::mt19937 random(3);
    for (const GravureFile& file : MakeGravureFiles()) {
        SCOPED_TRACE(file.base);
        const std::string whole = Contents(file.base + ".qgf"), stream = Contents(file.base + ".stream");
        for (int i = 0; i < 24; ++i) {
            std::string bytes = whole, sent = stream;
            if (i % 2 == 0) {
                bytes.resize(random() % bytes.size());
                sent.resize(random() % (sent.size() - 4));
            } else {
                // Everywhere, but mostly where the sizes are.
                for (int flips = 0; flips < 3; ++flips) {
                    const std::size_t limit = random() % 2 ? std::size_t{40} : bytes.size();
                    bytes[8 + random() % (limit - 8)] ^= static_cast<char>(1 << random() % 8);
                    sent[8 + random() % (std::min(limit, sent.size()) - 8)] ^=
                        static_cast<char>(1 << random() % 8);
                }
            }
            SetContents("damaged.qgf", bytes);
            SetContents("damaged.stream", sent);
            Source source("damaged.stream");
            for (const int kind : {0, 1, 2}) {
                auto qgf = kind == 2 ? SQGF_OpenFromStream(source.stream, "damaged.copy")
                                     : SQGF_Open("damaged.qgf", SQGFAccess::Read,
                                                 kind == 0 ? SQGFOrder::FirstToLast : SQGFOrder::LastToFirst);
                if (!qgf) {
                    EXPECT_NE(SQGF_error, qgfNone);
                    continue;
                }
                if (std::int64_t{SQGF_VertRes(qgf)} * SQGF_HoriRes(qgf) > 10'000'000) continue;
                const std::vector<std::string> lines = ReadLines(qgf);
                const bool all = std::ssize(lines) == SQGF_HoriRes(qgf);
                EXPECT_EQ(SQGF_error == qgfNoSuchLine, all); // only then is the end no fault
                EXPECT_NE(SQGF_error, qgfNone);
                if (i % 2 == 0) { // what is left of data that were cut off is right
                    std::vector<std::string> sound = kind == 1 ? Reversed(file.lines) : file.lines;
                    sound.resize(lines.size());
                    EXPECT_TRUE(lines == sound);
                    EXPECT_EQ(all, kind != 2); // a file that opens has lost only what lies behind its lines
                }
                SQGF_Close(qgf);
            }
        }
    }
}

TEST(QgfRead, RefusesOffsetsWhoseDifferenceOverflows) {
    const ErrorLevel level;
    int tried = 0;
    for (const GravureFile& file : MakeGravureFiles()) {
        const auto sound = SQGF_Open(file.base + ".qgf", SQGFAccess::Read, SQGFOrder::Any);
        if (sound->params.version < 4) continue;
        std::string bytes = Contents(file.base + ".qgf"), record;
        StoreNumber(&bytes[static_cast<std::size_t>(sound->offsets.lineDir) + 8],
                    std::numeric_limits<std::int64_t>::min(), ByteOrder::BigEndian);
        SetContents("damaged.qgf", bytes);
        const auto qgf = SQGF_Open("damaged.qgf", SQGFAccess::Read, SQGFOrder::Any);
        EXPECT_FALSE(SQGF_GetRawTrack(qgf, 0, record)); // it ends there
        EXPECT_FALSE(SQGF_GetRawTrack(qgf, 1, record));
        EXPECT_TRUE(SQGF_GetRawTrack(qgf, 2, record));
        ++tried;
    }
    EXPECT_GT(tried, 0);
}
