#include "ipc/SProtocol.h"

#include "base/files/DirAcces.h"
#include "ipc/SEvent.h"
#include "support/Files.h"
#include "support/SmallDisk.h"

#include <gtest/gtest.h>

using namespace std::string_literals;

namespace {

Owned<SReqObj> ClientId(std::int32_t type) {
    Owned<SReqObj> object =
        SProtocol_CreateClientIdObject({"host", "program", 12, 3, SClientType::Requester});
    SReqObj_SetIntElement(object, 4, type);
    return object;
}

TEST(SProtocol, KnowsItsRequests) {
    DirAcces_PutEnvVar("QL_VADAZEV_PORT", "6000");
    const Owned<SProtocol> protocol = SProtocol_Create(5624, 1024, "Vadazev");
    EXPECT_EQ(SProtocol_Port(protocol), 6000);
    std::size_t count = 0;
    SProtocolRequest* request = nullptr;
    for (bool first = true; SProtocol_IterateRequests(protocol, first, request); first = false) ++count;
    EXPECT_EQ(count, 9u);
    EXPECT_EQ(SProtocol_GetRequest(protocol, "CLIENTID", 2), nullptr);
    SProtocol_AddRequest(protocol, "RESERVE", 1, 0, true);
    request = SProtocol_AddRequest(protocol, "RESERVE", 3, 0, true);
    EXPECT_EQ(SProtocol_SupportedRequestVersions(protocol, "RESERVE"), 0b1010u);
    EXPECT_EQ(SProtocol_AddRequest(protocol, "RESERVE", 32, 0, true), nullptr);
    EXPECT_FALSE(SProtocol_HasAsynchronousRequests(protocol));
    SProtocol_SetAsynchronousExecution(request, true);
    EXPECT_TRUE(SProtocol_HasAsynchronousRequests(protocol));
}

TEST(SProtocol, ReportsErrorsButNotBehindALink) {
    if (!MountOwnTmp()) GTEST_SKIP() << "no disk can be mounted";
    const std::string log = "/tmp/test_ipc.protocol.errors";
    std::filesystem::create_symlink(std::filesystem::absolute("precious"), log);
    WriteFile("precious", "data");
    SProtocol_DumpError("text", "");
    EXPECT_EQ(ReadFile("precious"), "data");
    std::filesystem::remove(log);
    SProtocol_DumpError("text", "detail");
    EXPECT_TRUE(ReadFile(log).ends_with(" text: detail\n"));
}

TEST(SProtocol, ChecksParameters) {
    MountOwnTmp(); // for the log
    const Owned<SProtocol> protocol = SProtocol_Create(1, 1024, "");
    const auto standard = [&](SProtocolStdRequest type) { return SProtocol_GetStdRequest(protocol, type); };
    const SProtocolRequest* const clientId = standard(SProtocolStdRequest::ClientId);
    testing::internal::CaptureStderr();
    EXPECT_TRUE(SProtocol_CheckParameterTypes(clientId, ClientId(3)));
    EXPECT_FALSE(SProtocol_CheckParameterTypes(clientId, ClientId(4)));
    EXPECT_FALSE(SProtocol_CheckParameterTypes(clientId, SReqObj_CreateArray(5)));
    EXPECT_FALSE(SProtocol_CheckParameterTypes(clientId, SReqObj_CreateArray(4)));
    EXPECT_FALSE(SProtocol_CheckParameterTypes(standard(SProtocolStdRequest::DebugService), nullptr));
    SProtocol_SetParameter(standard(SProtocolStdRequest::DebugService), 0, SReqObjType::Bool, "other");
    const std::string reports = testing::internal::GetCapturedStderr();
    for (const char* report :
         {"Request CLIENTID:Value out of range for parameter: Parameter #4 (clientType)\n",
          "Request CLIENTID:Type mismatch for parameter: Parameter #0 (hostname)\n",
          "Request CLIENTID:Wrong number of parameters\n",
          "Request DEBUG_SERVICE:Parameter object has to be of type ARRAY\n",
          "Request DEBUG_SERVICE:Cannot redefine parameter: Parameter #0 (debugMode)\n"})
        EXPECT_NE(reports.find(report), npos) << reports;

    std::string text;
    const Owned<SReqObj> mode = SReqObj_CreateInt(2);
    const Owned<SReqObj> request =
        SProtocol_CreateRequestObj(standard(SProtocolStdRequest::DebugService), mode);
    SReqObj_ToString(request, SReqObjForm::Plain, text);
    EXPECT_EQ(text, "A4S13DEBUG_SERVICEI1B1I2");
    SReqObj_ToString(SProtocol_CreateRequestObj(standard(SProtocolStdRequest::TestService), nullptr),
                     SReqObjForm::Plain, text);
    EXPECT_EQ(text, "A3S12TEST_SERVICEI1B1");
}

TEST(SProtocol, ReadsErrorsAndClients) {
    SProtocolError error;
    EXPECT_TRUE(SProtocol_GetError(error, SProtocol_CreateErrorObject({"SRM", 4, "why"})));
    EXPECT_EQ(error.section + std::to_string(error.code) + error.text, "SRM4why");
    EXPECT_FALSE(SProtocol_GetError(error, SReqObj_CreateArray(3)));
    EXPECT_EQ(error.code, -1);
    SProtocolClientId client;
    EXPECT_TRUE(SProtocol_GetClientId(client, ClientId(2)));
    EXPECT_EQ(client, (SProtocolClientId{"host", "program", 12, 3, SClientType::OtherListener}));
    EXPECT_FALSE(SProtocol_GetClientId(client, ClientId(4)));
}

TEST(SEvent, KeepsValuesInOrder) {
    const Owned<SEventBuffer> buffer = SEvent_CreateBuffer(0);
    SEvent_WriteInteger(buffer, 1);
    SEvent_WriteString(buffer, "12345678");
    SEvent_WriteString(buffer, "123456789");
    SEvent_WriteCardinal(buffer, 3);
    SEvent_WriteCardinal(buffer, 4);
    SEvent_WriteReal(buffer, 0.1);
    std::string bytes(4, 'x');
    EXPECT_TRUE(SEvent_ReadData(buffer, bytes));
    EXPECT_EQ(bytes, "\0\0\0\1"s);
    Text<10> text;
    EXPECT_TRUE(SEvent_ReadString(buffer, text));
    EXPECT_EQ(text, "12345678");
    EXPECT_FALSE(SEvent_ReadString(buffer, text));
    EXPECT_EQ(text, "");
    std::string rest(9, ' ');
    EXPECT_TRUE(SEvent_ReadData(buffer, rest));
    EXPECT_EQ(rest, "123456789");
    std::uint8_t ordinal = 9;
    EXPECT_TRUE(SEvent_ReadEnum(buffer, 3, ordinal));
    EXPECT_EQ(ordinal, 3);
    EXPECT_FALSE(SEvent_ReadEnum(buffer, 3, ordinal));
    EXPECT_EQ(ordinal, 0);
    double real = 0;
    EXPECT_TRUE(SEvent_ReadReal(buffer, real));
    EXPECT_EQ(real, 0.1);
    EXPECT_FALSE(SEvent_ReadReal(buffer, real));
    EXPECT_EQ(real, 0);
}

TEST(SEvent, RefusesLengthsBeyondTheEnd) {
    const Owned<SEventBuffer> buffer = SEvent_CreateBuffer(1);
    for (const std::uint32_t length : {5u, 0x7FFFFFFFu, 0xFFFFFFFFu}) {
        SEvent_ResetBuffer(buffer);
        SEvent_WriteCardinal(buffer, length);
        SEvent_WriteData(buffer, "abcd"s);
        Owned<DynStr> string;
        EXPECT_FALSE(SEvent_ReadDynString(buffer, string));
        EXPECT_EQ(SEvent_BufferFill(buffer), 4u);
    }
}

} // namespace
