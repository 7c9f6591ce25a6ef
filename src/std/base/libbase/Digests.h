// Checksums of data that comes in pieces, as the tools md5sum, cksum and sum print them, and password hashes.
#pragma once

#include "base/Owned.h"
#include "base/Text.h"

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

// Each is created, fed, and finished into a text. Destroy gives it up without a result.
struct MD5;
void Free(MD5* digest) noexcept;
Owned<MD5> MD5Create();
void MD5Update(MD5& digest, const void* bytes, std::size_t count);
void MD5Final(Owned<MD5>& digest, TextOut text);
void MD5Destroy(Owned<MD5>& digest);

struct CRC32;
void Free(CRC32* digest) noexcept;
Owned<CRC32> CRC32Create();
void CRC32Update(CRC32& digest, const void* bytes, std::size_t count);
void CRC32Final(Owned<CRC32>& digest, TextOut text); // of the length too, up to 4 GiB
void CRC32Destroy(Owned<CRC32>& digest);

struct Sum;
void Free(Sum* digest) noexcept;
Owned<Sum> SumCreate(bool bsd); // as "sum -r", else as "sum -s"
void SumUpdate(Sum& digest, const void* bytes, std::size_t count);
void SumFinal(Owned<Sum>& digest, TextOut text); // without the count of blocks
void SumDestroy(Owned<Sum>& digest);

// bcrypt. The setting is a hash, or the part of it in front of the result; ":" is the answer to a malformed
// one.
std::string openbsdbc_bcrypt(std::string_view password, std::string_view setting);
std::string encode_salt(std::span<const std::uint8_t> salt, std::uint32_t cost); // a setting
