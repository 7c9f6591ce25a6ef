// zlib for whole buffers: each call makes one complete stream, or unpacks one.
//
// Nothing is raised. After a FALSE, SCompress_GetError has zlib's reason.
#pragma once

#include "base/Bytes.h"
#include "base/Owned.h"
#include "base/Text.h"

#include <cstddef>
#include <cstdint>

struct SCompressEngine;
void Free(SCompressEngine* engine) noexcept;

enum class SCompressDirection : bool { Decompress = false, Compress = true };
Owned<SCompressEngine> SCompress_CreateZLib(SCompressDirection direction);
void SCompress_Destroy(Owned<SCompressEngine>& engine);
void SCompress_SetCompLevel(SCompressEngine* engine, std::int32_t level); // -1: zlib's default, 0 to 9
std::size_t SCompress_MinCompBufferSize(const SCompressEngine* engine, std::size_t size); // always suffices

// On a failure written stays as it was.
bool SCompress_Compress(SCompressEngine* engine, BytesIn source, BytesOut target, std::size_t& written);

// Also TRUE when the source ended early or the target is full: compare written with what has to come.
bool SCompress_Decompress(SCompressEngine* engine, BytesIn source, BytesOut target, std::size_t& written);
bool SCompress_ReachedEnd(const SCompressEngine* engine); // was that stream whole? Its checksum comes last

void SCompress_GetError(const SCompressEngine* engine, TextOut text);
