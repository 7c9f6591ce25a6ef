#include "ipc/SReqObj.h"

#include "ipc/Socket.h"
#include "support/Loopback.h"

#include <gtest/gtest.h>
#include <string>
#include <thread>

using namespace std::string_literals;

namespace {

// A connection whose other end is a plain socket.
struct Link {
    explicit Link(std::size_t ringSize = 65536)
        : port(FreePort()), service(Socket_SetupService(port, ringSize)), peer(port) {
        EXPECT_TRUE(Socket_WaitForRequests(*service, 60000));
        connection = Socket_AcceptConn(*service);
    }

    std::string sent(const SReqObj* object, std::size_t size,
                     SReqObjEncoding encoding = SReqObjEncoding::Undetermined) {
        std::string bytes;
        std::thread reader([&] { bytes = peer.receive(size); });
        EXPECT_TRUE(SReqObj_Send(*connection, object, encoding));
        Socket_FlushConn(connection);
        reader.join();
        return bytes;
    }
    bool receive(const std::string& bytes, Owned<SReqObj>& object, std::int32_t limit = 5000) {
        std::thread writer([&] { peer.send(bytes); });
        const bool done = SReqObj_Receive(*connection, limit, object);
        writer.join();
        return done;
    }

    std::uint16_t port;
    Owned<SocketService> service;
    Peer peer;
    Owned<SocketConnection> connection;
};

std::string form(const SReqObj* object, SReqObjForm form = SReqObjForm::Plain) {
    std::string text;
    SReqObj_ToString(object, form, text);
    return text;
}

std::string number(std::size_t value) {
    return {static_cast<char>(value >> 24), static_cast<char>(value >> 16), static_cast<char>(value >> 8),
            static_cast<char>(value)};
}

Owned<SReqObj> oneOfEach() {
    Owned<SReqObj> array = SReqObj_CreateDynamicArray(1);
    SReqObj_AddElement(array, nullptr);
    SReqObj_AddElement(array, SReqObj_CreateBool(true));
    SReqObj_AddElement(array, SReqObj_CreateInt(-2));
    SReqObj_AddElement(array, SReqObj_CreateInt64(1LL << 40));
    SReqObj_AddElement(array, SReqObj_CreateReal(1.5));
    SReqObj_AddElement(array, SReqObj_CreateString("abc"));
    SReqObj_AddElement(array, SReqObj_CreateArray(0));
    SReqObj_AddElement(array, SReqObj_CreateData("x\0y"s));
    return array;
}

const std::string oneOfEachOnTheWire = "A\0\0\0\x08"
                                       "V"
                                       "B\x01"
                                       "I\xFF\xFF\xFF\xFE"
                                       "L\0\0\x01\0\0\0\0\0"
                                       "R\x3F\xF8\0\0\0\0\0\0"
                                       "S\0\0\0\x03"
                                       "abc"
                                       "A\0\0\0\0"
                                       "D\0\0\0\x03x\0y"s;

} // namespace

TEST(SReqObj, TravelsInItsWireFormThroughRingsOfAnySize) {
    for (const std::size_t ringSize : {16u, 65536u}) {
        Link link(ringSize);
        const Owned<SReqObj> array = oneOfEach();
        EXPECT_EQ(link.sent(array, oneOfEachOnTheWire.size()), oneOfEachOnTheWire);
        Owned<SReqObj> received;
        ASSERT_TRUE(link.receive(oneOfEachOnTheWire, received));
        EXPECT_EQ(form(received), "A8VB1I-2L1099511627776R1.5S3abcA0D3<data>");
        EXPECT_EQ(form(received), form(array));

        const std::string longest = "S" + number(262144) + std::string(262144, 'x');
        ASSERT_TRUE(link.receive(longest, received));
        EXPECT_TRUE(link.sent(received, longest.size()) == longest);
    }
}

TEST(SReqObj, RefusesWhatPassesTheLimits) {
    Link link;
    Owned<SReqObj> object;
    for (const std::string& bytes :
         {"x"s, "\0"s, "S" + number(262145), "A" + number(524289), "A\xFF\xFF\xFF\xFF"s, "D\x80\0\0\0"s}) {
        object = SReqObj_CreateBool(true);
        EXPECT_FALSE(link.receive(bytes, object)) << bytes;
        EXPECT_FALSE(object);
    }
    // What is announced takes no memory before it comes, and no stack by its nesting.
    EXPECT_FALSE(link.receive("D\x7F\xFF\xFF\xFFxyz"s, object, 50));
    std::string nested;
    for (int i = 0; i < 257; ++i) nested += "A\0\0\0\x01"s;
    EXPECT_FALSE(link.receive(nested + "V", object));

    EXPECT_FALSE(SReqObj_Send(*link.connection, SReqObj_CreateString(std::string(262145, 'x')),
                              SReqObjEncoding::Undetermined));
    EXPECT_FALSE(SReqObj_Send(*link.connection, SReqObj_CreateArray(524289), SReqObjEncoding::Undetermined));
}

TEST(SReqObj, StringsAreRecodedWhereThatCanBeDone) {
    Link link;
    const struct {
        std::string text;
        SReqObjEncoding encoding;
        std::string arrives;
    } cases[] = {
        {"plain", SReqObjEncoding::Iso8859_15, "plain"},
        {"\xC3\xA4", SReqObjEncoding::Undetermined, "\xC3\xA4"},
        {"\xC3\xA4\xE2\x82\xAC", SReqObjEncoding::Iso8859_15, "\xE4\xA4"},
        {"\xE4", SReqObjEncoding::Utf8, "\xC3\xA4"},
        {"\xE4", SReqObjEncoding::Iso8859_15, "\xE4"},
        {"\xE4\xB8\xAD", SReqObjEncoding::Iso8859_15, "\xE4\xB8\xAD"}, // a character that the set lacks
    };
    for (const auto& [text, encoding, arrives] : cases) {
        const std::string expected = "S" + number(arrives.size()) + arrives;
        EXPECT_EQ(link.sent(SReqObj_CreateString(text), expected.size(), encoding), expected) << text;
    }
}

TEST(SReqObj, ElementsKeepTheirTypesApart) {
    Owned<SReqObj> array = SReqObj_CreateArray(3);
    SReqObj_SetStringElement(array, 0, "abc");
    SReqObj_SetIntElement(array, 1, -1);
    SReqObj_SetIntElement(array, 3, 7); // beyond its end
    SReqObj_AddElement(array, SReqObj_CreateInt(7));
    EXPECT_EQ(form(array), "A3S3abcI-1V");

    std::int32_t value = 5;
    std::uint32_t card = 5;
    std::string text = "old";
    EXPECT_FALSE(SReqObj_GetIntElement(array, 0, value));
    EXPECT_EQ(value, 0);
    EXPECT_FALSE(SReqObj_GetCardElement(array, 1, card));
    EXPECT_EQ(card, 0u);
    EXPECT_TRUE(SReqObj_GetBitsetElement(array, 1, card));
    EXPECT_EQ(card, 0xFFFFFFFF);
    EXPECT_FALSE(SReqObj_GetStringElement(array, 2, text));
    EXPECT_EQ(text, "");

    SReqObj_SetStringElementEscaped(array, 2, "a;*\xE4");
    EXPECT_TRUE(SReqObj_GetStringElement(array, 2, text));
    EXPECT_EQ(text, "a*3B*2A*E4");
    EXPECT_TRUE(SReqObj_GetStringElementEscaped(array, 2, text));
    EXPECT_EQ(text, "a;*\xE4");
    SReqObj_UnescapeString("*3b*3", text);
    EXPECT_EQ(text, "*3b*3");

    // Setting a string from its own text.
    DynStr* string = nullptr;
    EXPECT_TRUE(SReqObj_GetDynStringElement(array, 0, string));
    SReqObj_SetStringElement(array, 1, DSView(string));
    SReqObj_SetStringElement(array, 0, DSView(string).substr(1));
    EXPECT_EQ(form(array), "A3S2bcS3abcS10a*3B*2A*E4");
}

TEST(SReqObj, ArraysAreEditedAndCopied) {
    Owned<SReqObj> array = SReqObj_CreateDynamicArray(0);
    for (int i = 0; i < 5; ++i) SReqObj_AddElement(array, SReqObj_CreateInt(i));
    const Owned<SReqObj> copy = SReqObj_Copy(array);
    SReqObj_AddElement(copy, SReqObj_CreateInt(9)); // a copy has a fixed length
    SReqObj_DeleteElements(array, 1, 2);
    SReqObj_InsertElement(array, 99, SReqObj_CreateInt(7));
    EXPECT_EQ(form(array), "A4I0I3I4I7");
    SReqObj_CopyElements(copy, array, 2);
    EXPECT_EQ(form(array), "A4I0I3I0I1");
    EXPECT_EQ(form(copy), "A5I0I1I2I3I4");
    SReqObj_DeleteElements(array, 2, npos);
    EXPECT_EQ(form(array), "A2I0I3");
    SReqObj_DeleteElements(array, 0, 2);
    EXPECT_FALSE(array);

    Owned<SReqObj> single = SReqObj_CreateString("x");
    SReqObj_ConvertToArray(single);
    EXPECT_EQ(form(single), "A1S1x");
}

TEST(SReqObj, ReadsWellInLogs) {
    Owned<SReqObj> array = SReqObj_CreateArray(2);
    SReqObj_SetStringElement(array, 0, "abc");
    SReqObj_SetElement(array, 1, SReqObj_CreateArray(1));
    EXPECT_EQ(form(array, SReqObjForm::Pretty), "A2\n    0: S3abc\n    1: A1\n        0: V");
    Text<8> small;
    SReqObj_ToString(array, SReqObjForm::Plain, small);
    EXPECT_EQ(small, "A2S3a...");
}
