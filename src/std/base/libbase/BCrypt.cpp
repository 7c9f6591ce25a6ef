#include "std/base/libbase/Digests.h"

#include <crypt.h>

namespace {

constexpr std::string_view alphabet = "./ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789";
constexpr std::size_t usedOfPassword = 72; // the algorithm takes no more

bool IsDigit(char c) {
    return c >= '0' && c <= '9';
}

} // namespace

// The system library knows the form "$2b$", which is the same algorithm as "$2a$" here. The oldest form,
// "$2$", repeats the password without the NUL that the others put between.
std::string openbsdbc_bcrypt(std::string_view password, std::string_view setting) {
    const std::string refused = ":";
    setting = UpToNul(setting);
    const std::string version = setting.starts_with("$2a$") ? "$2a$" : "$2$";
    if (!setting.starts_with(version)) return refused;
    const std::string_view rest = setting.substr(version.size()); // "12$" and the salt
    if (rest.size() < 25 || !IsDigit(rest[0]) || !IsDigit(rest[1]) || rest[2] != '$') return refused;

    std::string key(UpToNul(password).substr(0, usedOfPassword));
    if (version == "$2$" && !key.empty()) {
        while (key.size() < usedOfPassword) key.append(key, 0, usedOfPassword - key.size());
    }
    crypt_data data = {};
    const char* hash = crypt_r(key.c_str(), ("$2b$" + std::string(rest.substr(0, 25))).c_str(), &data);
    if (!hash || std::string_view(hash).size() != 60) return refused;
    return version + (hash + 4);
}

std::string encode_salt(std::span<const std::uint8_t> salt, std::uint32_t cost) {
    std::string setting = "$2a$";
    setting += static_cast<char>('0' + cost / 10 % 10);
    setting += static_cast<char>('0' + cost % 10);
    setting += '$';
    std::uint32_t bits = 0, count = 0;
    for (const std::uint8_t byte : salt) {
        bits = bits << 8 | byte;
        for (count += 8; count >= 6; count -= 6) setting += alphabet[bits >> (count - 6) & 63];
    }
    if (count > 0) setting += alphabet[bits << (6 - count) & 63];
    return setting;
}
