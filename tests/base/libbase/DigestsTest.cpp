#include "std/base/libbase/Digests.h"

#include <gtest/gtest.h>

#include <crypt.h>
#include <cstdio>
#include <string>
#include <vector>

namespace {

std::string Output(const std::string& command) {
    std::FILE* pipe = popen(command.c_str(), "r");
    char text[200] = {};
    EXPECT_NE(std::fgets(text, sizeof text, pipe), nullptr);
    pclose(pipe);
    return std::string(text).substr(0, std::string(text).find_first_of(" \n"));
}

} // namespace

// The machine's own tools are the judges.
TEST(Digests, AreThoseOfTheTools) {
    std::vector<unsigned char> bytes;
    std::uint32_t random = 1;
    for (const std::size_t size : {std::size_t{0}, std::size_t{1}, std::size_t{1000003}}) {
        while (bytes.size() < size) {
            random = random * 1664525 + 1013904223;
            bytes.push_back(static_cast<unsigned char>(random >> 24));
        }
        std::FILE* file = std::fopen("data", "w");
        std::fwrite(bytes.data(), 1, bytes.size(), file);
        std::fclose(file);

        Owned<MD5> md5 = MD5Create();
        Owned<CRC32> crc = CRC32Create();
        Owned<Sum> bsd = SumCreate(true), systemV = SumCreate(false);
        for (std::size_t at = 0, length; at < size; at += length) {
            length = std::min(size - at, at % 5000 + 1);
            MD5Update(*md5, bytes.data() + at, length);
            CRC32Update(*crc, bytes.data() + at, length);
            SumUpdate(*bsd, bytes.data() + at, length);
            SumUpdate(*systemV, bytes.data() + at, length);
        }
        std::string text;
        MD5Final(md5, text);
        EXPECT_FALSE(md5);
        EXPECT_EQ(text, Output("md5sum data"));
        CRC32Final(crc, text);
        EXPECT_EQ(text, Output("cksum data"));
        SumFinal(bsd, text);
        EXPECT_EQ(text, Output("sum -r data"));
        SumFinal(systemV, text);
        EXPECT_EQ(text, Output("sum -s data"));
    }
}

TEST(BCrypt, HashesAsPublishedAndAsTheSystem) {
    const std::string known = "$2a$05$CCCCCCCCCCCCCCCCCCCCC.E5YPO9kmyuRGyh0XouQYb4YMJKvyOeW";
    EXPECT_EQ(openbsdbc_bcrypt("U*U", known), known);
    EXPECT_NE(openbsdbc_bcrypt("U*V", known), known);
    EXPECT_EQ(crypt("U*U", known.c_str()), known);

    const std::uint8_t salt[16] = {1, 2, 3, 254, 255};
    const std::string setting = encode_salt(salt, 4);
    EXPECT_EQ(setting.size(), 29u);
    const std::string password = "geheim\xE4\xFF";
    const std::string hash = openbsdbc_bcrypt(password, setting);
    EXPECT_EQ(hash.size(), 60u);
    EXPECT_EQ(hash.substr(0, 29), setting);
    EXPECT_EQ(crypt(password.c_str(), hash.c_str()), hash);

    // Long passwords differ from each other and from the empty one.
    EXPECT_NE(openbsdbc_bcrypt(std::string(256, 'a'), setting), openbsdbc_bcrypt("", setting));
    EXPECT_NE(openbsdbc_bcrypt("abab", setting), openbsdbc_bcrypt("ab", setting));
    const std::string oldest = "$2$" + setting.substr(4);
    EXPECT_EQ(openbsdbc_bcrypt("abab", oldest),
              openbsdbc_bcrypt("ab", oldest)); // nothing between repetitions
    EXPECT_EQ(openbsdbc_bcrypt("ab", oldest).size(), 59u);
}

TEST(BCrypt, RefusesMalformedSettings) {
    const std::string salt(22, '.');
    for (const std::string& setting :
         {std::string(), std::string(":"), "$2a$03$" + salt, "$2a$32$" + salt, "$2b$04$" + salt,
          "$3a$04$" + salt, "$2a$0x$" + salt, "$2a$04$" + salt.substr(1), "$2a$04$!" + salt.substr(1)}) {
        EXPECT_EQ(openbsdbc_bcrypt("x", setting), ":") << setting;
    }
}
