#include "colour/SICCbase.h"

#include "base/messages/Messages.h"
#include "image/SImage.h"
#include "support/Files.h"

#include <gtest/gtest.h>

#include <cmath>

using namespace std::string_literals;

namespace {

std::string Numbers(std::initializer_list<std::size_t> numbers) {
    std::string bytes;
    for (const std::size_t number : numbers)
        for (const int shift : {24, 16, 8, 0}) bytes += static_cast<char>(number >> shift);
    return bytes;
}

std::string Reals(const std::string& type, std::initializer_list<double> values) {
    std::string bytes = type + Numbers({0});
    for (const double value : values)
        bytes += Numbers({static_cast<std::size_t>(std::lround(value * 65536))});
    return bytes;
}

// Of a display, made on 9 September 2001 at 1:46:40, with the white of D65 adapted to D50.
std::string Profile(const std::string& description) {
    const std::pair<std::string, std::string> tags[] = {
        {"lumi", Reals("XYZ ", {0, 120.5, 0})},
        {"wtpt", Reals("XYZ ", {0.9642, 1, 0.8249})},
        {"chad", Reals("sf32", {1.0479, 0.0229, -0.0502, 0.0296, 0.9905, -0.0171, -0.0092, 0.0151, 0.7517})},
        {"desc", description}};
    std::string head = Numbers({0, 0, 0}) + "mntrRGB XYZ " +
                       Numbers({2001 << 16 | 9, 9 << 16 | 1, 46 << 16 | 40}) + "acsp",
                data;
    head.resize(128);
    head[67] = 2;
    head += Numbers({std::size(tags)});
    for (const auto& [name, bytes] : tags) {
        head += name + Numbers({132 + 12 * std::size(tags) + data.size(), bytes.size()});
        data += bytes;
    }
    return head + data;
}

const std::string plain = "desc" + Numbers({0, 7}) + "Screen\0"s;
const std::string wide = "mluc" + Numbers({0, 1, 12}) + "deDE" + Numbers({8, 28}) + "\0G\0r\0\xFC\0n"s;

} // namespace

TEST(Profile, TellsItsHeaderWhiteAndName) {
    setenv("TZ", "America/Lima", 1);
    const ByteOrderScope others(ByteOrder::BigEndian, IEEEByteSex::BigEndian);
    WriteFile("a.icc", Profile(plain));
    SICCbaseDisplayInfo info;
    ASSERT_TRUE(SICCbase_GetDisplayProfileInfo("a.icc", info));
    EXPECT_EQ(info.profileClass, SICCbaseClass::Display);
    EXPECT_EQ(info.colorSpace, SICCbase_StringToColorSpace("RGB"));
    EXPECT_EQ(info.connectionSpace, SICCbaseColorSpace::XYZ);
    EXPECT_EQ(SICCbase_IntentToString(info.intent), "Saturation");
    EXPECT_EQ(info.created, 1'000'000'000);
    EXPECT_EQ(info.luminance, 120.5);
    EXPECT_NEAR(info.temperature, 6504, 15);

    Text<6> fits;
    Text<5> tooShort;
    EXPECT_TRUE(SICCbase_GetProfileName("a.icc", fits));
    EXPECT_EQ(fits, "Screen");
    EXPECT_FALSE(SICCbase_GetProfileName("a.icc", tooShort));
    ByteOrder order;
    BTypes_GetByteOrder32(order);
    EXPECT_EQ(order, ByteOrder::BigEndian);
}

TEST(Profile, NamesTheOutputIntentOfItsImage) {
    SImage image;
    image.getEmbeddedProfile = [](SImage&) -> std::span<const std::byte> {
        static const std::string profile = Profile(wide);
        return BytesIn(profile);
    };
    std::string name;
    image.getOutputIntent(image, name);
    EXPECT_EQ(name, "Gr\xFCn");
}

TEST(Profile, DamageGivesNothing) {
    std::string name;
    SICCbaseDisplayInfo info;
    const ErrorLevel level;
    EXPECT_FALSE(SICCbase_GetProfileInfo("missing.icc", info));
    EXPECT_EQ(SICCbase_error, iccNotOpened);
    for (const std::string& whole : {Profile(plain), Profile(wide)}) {
        for (std::size_t size = 0; size < whole.size(); ++size) {
            WriteFile("a.icc", whole.substr(0, size));
            EXPECT_EQ(SICCbase_GetProfileInfo("a.icc", info), size >= 72);
            EXPECT_EQ(SICCbase_error, size < 72 ? iccNoProfile : iccNone);
            EXPECT_EQ(SICCbase_GetDisplayProfileInfo("a.icc", info), size >= 180);
            EXPECT_FALSE(SICCbase_GetProfileName("a.icc", name)) << size;

            WriteFile("a.icc", std::string(whole).replace(size, 1, "\xFF"));
            SICCbase_GetDisplayProfileInfo("a.icc", info);
            EXPECT_TRUE(std::isfinite(info.temperature));
            SICCbase_GetProfileName("a.icc", name);
        }
    }
}
