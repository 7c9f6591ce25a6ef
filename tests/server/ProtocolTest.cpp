#include "server/protocol/FVlog.h"
#include "server/protocol/FVmessage.h"
#include "server/protocol/FVrecord.h"
#include "server/protocol/FVrequest.h"

#include "base/messages/SLog.h"
#include "ipc/Socket.h"

#include <fstream>
#include <gtest/gtest.h>

using namespace std::string_literals;

namespace {

std::string TextOf(const FVmessage* message) {
    std::string text;
    FVmessage_GetText(message, false, text);
    return text;
}

class Protocol : public testing::Test {
protected:
    void SetUp() override { FVparameter_Body(); }
};

// ---- Values -------------------------------------------------------------------------------------

std::string ReadAndWrite(std::string_view bytes) {
    std::size_t position = 0;
    Owned<FVparameter> parameter;
    Owned<FVmessage> message;
    if (!FVparameter_Parse(bytes, position, parameter, message)) {
        EXPECT_TRUE(message);
        EXPECT_FALSE(parameter);
        EXPECT_LE(position, bytes.size());
        return "! " + TextOf(message);
    }
    EXPECT_FALSE(message);
    std::string text;
    FVparameter_Append(parameter, text);
    return text;
}

TEST_F(Protocol, ReadsAndWritesValues) {
    const std::pair<std::string, std::string> cases[] = {
        {"Btrue", "Btrue"},
        {"BTRUE", "Bfalse"},
        {"c4294967295", "c4294967295"},
        {"c4294967296", "! card value expected: 4294967296"},
        {"c-1", "! card value expected: -1"},
        {"e255", "e255"},
        {"e256", "! card8 value expected: 256"},
        {"W65536", "! card16 value expected: 65536"},
        {"C18446744073709551615", "C18446744073709551615"},
        {"i-2147483648", "i-2147483648"},
        {"i+5", "! int value expected: +5"},
        {"i2147483648", "! int value expected: 2147483648"},
        {"I-9000000000", "I-9000000000"},
        {"R0.1", "R0.100000000000"},
        {"R-1.5e3\n", "R-1500.000000000000"},
        {"R1e-13", "R0.000000000000"},
        {"R1x", "! real value expected: 1x"},
        {"S5:a b=c", "S5:a b=c"},
        {"S0:", "S0:"},
        {"S5:ab", "! string of length 5 bytes announced but only 2 bytes available"},
        {"S:abc", "! string length expected: "},
        {"b3:\0\n "s, "b3:\0\n "s},
        {"b4294967295:x", "! byte array of length 4294967295 bytes announced but only 1 bytes available"},
        {"A0 ", "A0 "},
        {"A2 c1 S1:x", "A2 c1 S1:x"},
        {"A2 S1:x c5", "A2 S1:x c5"},
        {"A1 A2 c1 c2", "A1 A2 c1 c2"},
        {"A2 c1 q5", "! unknown type char q"},
        {"A4000000000 c1", "! value expected at the end of the text"},
        {"", "! value expected at the end of the text"},
        {"q", "! unknown type char q"},
    };
    for (const auto& [bytes, expected] : cases) {
        EXPECT_EQ(ReadAndWrite(bytes), expected) << bytes;
    }
    // Nested arrays that are empty or end with a text are followed by one blank more.
    EXPECT_EQ(ReadAndWrite("A3 A1 S1:x A0  c2"), "A3 A1 S1:x A0  c2");

    std::string deep;
    for (int i = 0; i < 100000; ++i) deep += "A1 ";
    EXPECT_EQ(ReadAndWrite(deep), "! arrays are nested more than 32 deep");
}

TEST_F(Protocol, ComparesWithAToleranceForReals) {
    const auto real = [](double value) { return FVparameter_CreateReal(value); };
    EXPECT_TRUE(FVparameter_AreEqual(real(1.0), real(1.05), 0.1));
    EXPECT_FALSE(FVparameter_AreEqual(real(1.0), real(1.05), 0));
    EXPECT_FALSE(FVparameter_AreEqual(FVparameter_CreateCard(5), FVparameter_CreateInt(5), 1));

    Owned<FVparameter> list = FVparameter_CreateDynamicArray(1);
    for (double value : {1.0, 2.0, 3.0}) FVparameter_AddElement(list, real(value));
    Owned<FVparameter> copy = FVparameter_Copy(list);
    EXPECT_TRUE(FVparameter_AreEqual(list, copy, 0));
    FVparameter_SetElement(copy, 2, real(3.05));
    EXPECT_TRUE(FVparameter_AreEqual(list, copy, 0.1));
    EXPECT_FALSE(FVparameter_AreEqual(list, copy, 0));
    FVparameter_AddElement(copy, FVparameter_CreateArray(2));
    EXPECT_FALSE(FVparameter_AreEqual(list, copy, 1));
}

// ---- Requests -----------------------------------------------------------------------------------

std::string Parse(std::string_view bytes) {
    Owned<FVrequest> request;
    Owned<FVmessage> message;
    if (!FVrequest_Parse(bytes, "TarvBoxServer", request, message)) return "! " + TextOf(message);
    std::string text;
    FVrequest_ToString(request, text);
    return text;
}

TEST_F(Protocol, ParsesRequests) {
    const std::pair<std::string, std::string> cases[] = {
        {"terminate", "terminate"},
        {"terminate  \n", "terminate"},
        {"terminate\n", "terminate"},
        {"", ""},
        {"moveAdvance delta=R-1000.0 slow=Bfalse", "moveAdvance delta=R-1000.000000000000 slow=Bfalse"},
        {"x a=c1 a=c2", "x a=c2"},
        {"x a=S3:a=\n\t b=c1\0\n"s, "x a=S3:a=\n b=c1"},
        {"x a=b1:\0 b=R1 c=S1:y"s, "x a=b1:\0 b=R1.000000000000 c=S1:y"s},
        {"x =c1", "! TarvBoxServer request x: emtpy parameter name"},
        {"x a=c1 b=e300", "! TarvBoxServer request x: parameter b: parse error: card8 value expected: 300"},
        {"x name", "! TarvBoxServer request x: parameter name: parse error: "
                   "value expected at the end of the text"},
        {"x a=",
         "! TarvBoxServer request x: parameter a: parse error: value expected at the end of the text"},
    };
    for (const auto& [bytes, expected] : cases) EXPECT_EQ(Parse(bytes), expected) << bytes;
}

TEST_F(Protocol, SendsAndReadsFrames) {
    Owned<SocketService> service = Socket_SetupService(4004, 64);
    ASSERT_TRUE(service);
    Owned<SocketConnection> client = Socket_Connect("127.0.0.1", 4004, 65536);
    ASSERT_TRUE(client);
    ASSERT_TRUE(Socket_WaitForRequests(*service, 60000));
    Owned<SocketConnection> server = Socket_AcceptConn(*service);
    ASSERT_TRUE(server);

    Owned<FVrequest> sent = FVrequest_Create("setLaserLampCurrent", "Fotravo");
    FVrequest_AddParameter(sent, "laserLampCurrent", FVparameter_CreateReal(25.5));
    ASSERT_TRUE(FVrequest_Send(sent, client, true));
    std::string frame(57, ' ');
    bool done = false;
    Socket_ReadData(*server, frame, done);
    EXPECT_EQ(frame, "\0\0\0\x35setLaserLampCurrent laserLampCurrent=R25.500000000000"s);

    // Longer than the ring that receives it.
    FVrequest_AddParameter(sent, "bytes", FVparameter_CreateByteArray(std::string(3000, 'x')));
    ASSERT_TRUE(FVrequest_Send(sent, client, true));
    Owned<FVrequest> received;
    Owned<FVmessage> message;
    ASSERT_TRUE(FVrequest_Read(server, "TarvBoxServer", received, message));
    std::string bytes(3000, ' '), small(2999, ' ');
    double current = 0;
    EXPECT_TRUE(FVrequest_GetReal(received, "laserLampCurrent", current));
    EXPECT_EQ(current, 25.5);
    EXPECT_FALSE(FVrequest_GetByteArray(received, "bytes", small));
    EXPECT_TRUE(FVrequest_GetByteArray(received, "bytes", bytes));
    EXPECT_EQ(bytes, std::string(3000, 'x'));

    Socket_WriteCardinal(*client, 0x80000000);
    Socket_FlushConn(client);
    EXPECT_FALSE(FVrequest_Read(server, "TarvBoxServer", received, message));
    EXPECT_EQ(TextOf(message), "Cannot read request (2147483648 bytes)");
    Socket_CloseConn(client);
    EXPECT_FALSE(FVrequest_Read(server, "TarvBoxServer", received, message));
    EXPECT_EQ(TextOf(message), "Cannot read request length");
}

// ---- Records ------------------------------------------------------------------------------------

struct Stepper {
    std::uint32_t maxSteps = 0;
    float speed = 0;
};
struct Sample {
    bool on = false;
    std::uint8_t level = 0;
    std::int32_t position = 0;
    double temperature = 0;
    Text<8> name;
    double beams[3] = {};
    Stepper stepper;
    std::uint32_t optional = 0;
    std::uint32_t guard = 77;
};

Owned<FVrecordDef> DefineSample(const FVrecordDef* stepper) {
    const Sample sample;
    Owned<FVrecordDef> def = FVrecord_CreateDefinition();
    FVrecord_AddField(def, "on", sample, sample.on);
    FVrecord_AddField(def, "level", sample, sample.level);
    FVrecord_AddField(def, "position", sample, sample.position);
    FVrecord_AddRealField(def, "temperature", sample, sample.temperature, 0.1);
    FVrecord_AddField(def, "name", sample, sample.name);
    FVrecord_AddArrayField(def, "beams", sample, sample.beams);
    FVrecord_AddRecordField(def, "stepper", stepper, sample, sample.stepper);
    FVrecord_AddField(def, "optional", sample, sample.optional);
    FVrecord_SetFieldIsOptional(def, "optional", true);
    return def;
}

TEST_F(Protocol, FillsAndComparesRecords) {
    const Stepper place;
    Owned<FVrecordDef> stepper = FVrecord_CreateDefinition();
    FVrecord_AddField(stepper, "maxSteps", place, place.maxSteps);
    FVrecord_AddField(stepper, "speed", place, place.speed);
    Owned<FVrecordDef> def = DefineSample(stepper);

    const std::string good = " on=Btrue level=e7 position=i-3 temperature=R21.5 name=S12:longer names"
                             " beams=A4 R1 R2 R3 R4 stepper.maxSteps=c9 stepper.speed=R0.5";
    const auto fill = [&](const std::string& parameters, Sample& record) {
        Owned<FVrequest> request;
        Owned<FVmessage> message;
        EXPECT_TRUE(FVrequest_Parse("set" + parameters, "server", request, message));
        const bool done = FVrequest_GetRecord(request, def, &record, message);
        EXPECT_EQ(done, !message);
        std::string_view name; // one cause, one message: all names of the record count as asked for
        EXPECT_FALSE(FVparamTable_IterateNotInquired(FVrequest_GetParameterTableRef(request), true, name));
        return done ? std::string() : TextOf(message);
    };

    Sample record;
    record.optional = 5;
    EXPECT_EQ(fill(good, record), "");
    EXPECT_TRUE(record.on);
    EXPECT_EQ(record.level, 7);
    EXPECT_EQ(record.position, -3);
    EXPECT_EQ(record.name, "longer "); // room for a NUL stays
    EXPECT_EQ(record.beams[2], 3);
    EXPECT_EQ(record.stepper.speed, 0.5f);
    EXPECT_EQ(record.optional, 5u);
    EXPECT_EQ(record.guard, 77u);

    const auto with = [&](std::string from, std::string to) {
        std::string text = good;
        return text.replace(text.find(from), from.size(), to);
    };
    EXPECT_EQ(fill(with(" stepper.maxSteps=c9", ""), record),
              "server request set: missing parameter stepper.maxSteps");
    EXPECT_EQ(fill(with("level=e7", "level=i7"), record),
              "server request set: type mismatch for parameter level: expected card8, found int");
    EXPECT_EQ(record.level, 0);
    EXPECT_EQ(fill(with("A4 R1 R2 R3 R4", "A2 R1 R2"), record),
              "server request set: type mismatch for parameter beams: expected array, found array");

    Sample newer = record;
    newer.temperature += 0.05;
    newer.stepper.maxSteps = 10;
    newer.beams[1] = 7;
    Owned<FVrequest> changes = FVrequest_Create("setStatus", "Fotravo");
    FVrequest_AddChangedRecordFields(changes, &newer, &record, def);
    std::string text;
    FVrequest_ToString(changes, text);
    EXPECT_EQ(text, "setStatus beams=A3 R1.000000000000 R7.000000000000 R3.000000000000"
                    " stepper.maxSteps=c10");

    // Everything there and back.
    Owned<FVrequest> all = FVrequest_Create("all", "Fotravo");
    FVrequest_AddRecord(all, &newer, def);
    Sample back;
    FVrecord_Update(FVrequest_GetParameterTableRef(all), 0, &back, def);
    EXPECT_EQ(back.stepper.maxSteps, 10u);
    EXPECT_EQ(back.beams[1], 7);
    EXPECT_EQ(back.name, newer.name);
}

TEST_F(Protocol, BuildsMessageTexts) {
    Owned<FVmessage> message = FVmessage_With(
        FVmessage_CreateFtpError("host%s", "FTP", 1, "%s, %s and %s"), "50%s",
        FVmessage_With(FVmessage_Create(FVmessageCategory::Info, "X", 1, "inner %s"), std::uint32_t{3}));
    EXPECT_EQ(TextOf(message), "FTP server host%s: 50%s, inner 3 and %s");
    const Owned<FVmessage> copy = FVmessage_Copy(message);
    FVmessage_Destroy(message);
    EXPECT_EQ(TextOf(copy), "FTP server host%s: 50%s, inner 3 and %s");
    EXPECT_EQ(FVmessage_Category(nullptr), FVmessageCategory::Error);
}

TEST_F(Protocol, LogsOneLineForEachMessageAndRequest) {
    static int shown = 0;
    Owned<FVlog> log = FVlog_Create();
    FVlog_SetMessageLoggedCB(log, [](const FVmessage&) { ++shown; });
    FVlog_LogMessage(log,
                     FVmessage_With(FVmessage_Create(FVmessageCategory::Info, "X", 1, "first %s"), "a\nb"));
    FVlog_LogMessage(log, nullptr);
    FVlog_LogMessage(nullptr, FVmessage_Create(FVmessageCategory::Info, "X", 1, "nowhere"));
    EXPECT_EQ(shown, 1);

    FVlog_log = log;
    Owned<FVrequest> request;
    Owned<FVmessage> message;
    ASSERT_TRUE(FVrequest_Parse("set ftpPassword=S6:secret ftpLogin=S2:me", "server", request, message));
    FVlog_LogRequest(log, request);
    std::string login;
    FVrequest_GetString(request, "ftpLogin", login);
    FVrequest_Destroy(request); // the password was not asked for
    FVlog_Close(log);

    std::ifstream file(SLog_GetFullpath("TarvBoxServer"));
    std::string line, all;
    while (std::getline(file, line)) all += line.substr(std::min(line.size(), std::size_t{18})) + "|";
    EXPECT_EQ(all, "first a b|Received request: set ftpLogin=S2:me ftpPassword=S3:***|"
                   "server request set: unhandled parameter: ftpPassword|");
}

} // namespace
