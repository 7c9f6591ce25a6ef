#include "base/numbers/BTypes.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstdio>
#include <cstring>
#include <limits>
#include <random>
#include <string>

namespace {

std::string Hex(const void* bytes, std::size_t count) {
    std::string text;
    for (std::size_t i = 0; i < count; ++i) {
        char digits[3];
        std::snprintf(digits, sizeof digits, "%02X", static_cast<const unsigned char*>(bytes)[i]);
        text += digits;
    }
    return text;
}

template <std::size_t size, class Value>
std::string Stored(void (*store)(Value, void*), std::type_identity_t<Value> value) {
    unsigned char field[size] = {};
    store(value, field);
    return Hex(field, size);
}

std::string Stored32(double value) {
    unsigned char bytes[4] = {};
    IEEEreal_PutIEEE32(bytes, 0, value);
    return Hex(bytes, 4);
}

// What Python packs for the integers 1 to 100000 as reals.
std::string PackedByPython(const char* format) {
    const std::string command = "/usr/bin/python3 -c \"import struct,sys\n"
                                "sys.stdout.buffer.write(struct.pack('" +
                                std::string(format) + "', *range(1, 100001)))\"";
    std::FILE* output = popen(command.c_str(), "r");
    std::string bytes(900000, '\0');
    bytes.resize(std::fread(bytes.data(), 1, bytes.size(), output));
    EXPECT_EQ(pclose(output), 0);
    return bytes;
}

} // namespace

TEST(BTypes, StoresInTheOrderOfEachWidthAndClamps) {
    EXPECT_EQ(Stored<4>(BTypes_CardToCard32, 0x12345678), "78563412");
    EXPECT_EQ(Stored<2>(BTypes_IntToInt16, 40000), "FF7F");
    EXPECT_EQ(Stored<2>(BTypes_CardToCard16, 70000), "FFFF");
    {
        const ByteOrderScope scope(ByteOrder::BigEndian, IEEEByteSex::LittleEndian);
        EXPECT_EQ(Stored<4>(BTypes_CardToCard32, 0x12345678), "12345678");
        EXPECT_EQ(Stored<2>(BTypes_IntToInt16, -40000), "8000");
        EXPECT_EQ(Stored<8>(BTypes_IntToInt64, -2), "FFFFFFFFFFFFFFFE");
        const unsigned char field[] = {0xFF, 0xFE, 0, 1, 0, 0, 0, 0};
        EXPECT_EQ(BTypes_Int16ToInt(field), -2);
        EXPECT_EQ(BTypes_Card16ToCard(field), 0xFFFEu);
        EXPECT_EQ(BTypes_Int32ToLReal(field), -131071);
        EXPECT_EQ(BTypes_Card64ToCard(field), 0xFFFE000100000000u);
        EXPECT_EQ(IEEEreal_GetByteSex(), IEEEByteSex::LittleEndian);
    }
    EXPECT_EQ(IEEEreal_GetByteSex(), IEEEByteSex::BigEndian);

    const struct {
        double value;
        std::int32_t integer;
        std::uint32_t cardinal;
    } reals[] = {{3e9, 2147483647, 3000000000u},
                 {-0.5, -1, 0},
                 {2.7, 2, 2},
                 {-3e9, -2147483647 - 1, 0},
                 {std::numeric_limits<double>::quiet_NaN(), 0, 0}};
    for (const auto& real : reals) {
        unsigned char field[4];
        BTypes_LRealToInt32(field, real.value);
        EXPECT_EQ(BTypes_Int32ToInt(field), real.integer);
        BTypes_LRealToCard32(field, real.value);
        EXPECT_EQ(BTypes_Card32ToCard(field), real.cardinal);
    }
}

TEST(IEEEreal, StoresIntegersAsPythonPacksThem) {
    const struct {
        const char* format;
        std::size_t size;
        IEEEByteSex sex;
        void (*put)(void*, std::size_t, double);
        double (*get)(const void*, std::size_t);
    } cases[] = {{">100000d", 8, IEEEByteSex::BigEndian, IEEEreal_PutIEEE64, IEEEreal_GetIEEE64},
                 {"<100000d", 8, IEEEByteSex::LittleEndian, IEEEreal_PutIEEE64, IEEEreal_GetIEEE64},
                 {">100000f", 4, IEEEByteSex::BigEndian, IEEEreal_PutIEEE32, IEEEreal_GetIEEE32},
                 {"<100000f", 4, IEEEByteSex::LittleEndian, IEEEreal_PutIEEE32, IEEEreal_GetIEEE32}};
    for (const auto& [format, size, sex, put, get] : cases) {
        IEEEreal_SetByteSex(sex);
        std::string bytes(100000 * size, '\0');
        for (std::size_t i = 0; i < 100000; ++i) put(bytes.data(), i * size, static_cast<double>(i + 1));
        EXPECT_TRUE(bytes == PackedByPython(format)) << format;
        for (std::size_t i = 0; i < 100000; ++i) {
            ASSERT_EQ(get(bytes.data(), i * size), static_cast<double>(i + 1)) << format;
        }
    }
}

TEST(IEEEreal, RoundsUpFromAQuarterOfTheLastBit) {
    EXPECT_EQ(Stored32(1), "3F800000");
    EXPECT_EQ(Stored32(1 + 0.24 * 0x1p-23), "3F800000");
    EXPECT_EQ(Stored32(1 + 0.25 * 0x1p-23), "3F800001");
    EXPECT_EQ(Stored32(2 - 0.25 * 0x1p-23), "40000000"); // carries into the exponent
    EXPECT_EQ(Stored32(-0.0), "00000000");
    EXPECT_EQ(Stored32(-1e300), "FF800000");
    EXPECT_EQ(Stored32(0x1p-126), "00800000");
    EXPECT_EQ(Stored32(0x1p-149), "00000001");

    std::mt19937_64 random(1);
    for (int i = 0; i < 20000; ++i) {
        unsigned char bytes[8];
        const std::uint64_t bits = random();
        double value;
        std::memcpy(&value, &bits, 8);
        IEEEreal_PutIEEE64(bytes, 0, value);
        const double read = IEEEreal_GetIEEE64(bytes, 0);
        ASSERT_EQ(std::memcmp(&read, &value, 8), 0);
    }
}
