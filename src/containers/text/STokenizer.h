// Splits a text or a file into the runs of characters between delimiters, without any syntax.
//
// The delimiters may change from one token to the next.
#pragma once

#include "base/Owned.h"
#include "base/files/BFileIO.h"

#include <cstddef>
#include <string>
#include <string_view>

class STokenizerDelimiters {
public:
    constexpr STokenizerDelimiters(std::string_view characters) {
        for (const char c : characters) add(c);
    }
    constexpr void add(char c) { has_[static_cast<unsigned char>(c)] = true; }
    constexpr bool has(char c) const { return has_[static_cast<unsigned char>(c)]; }

private:
    bool has_[256] = {};
};

enum class STokenizerMode : bool { SkipDelimiters, ReturnDelimiters }; // each is a token of its own

struct STokenizer;
void Free(STokenizer* tokenizer) noexcept;

Owned<STokenizer> STokenizer_CreateForString(std::string text, STokenizerMode mode);
Owned<STokenizer> STokenizer_CreateForFile(BFileIO file, STokenizerMode mode); // stays the caller's
void STokenizer_Destroy(Owned<STokenizer>& tokenizer);

bool STokenizer_GetNextToken(STokenizer* tokenizer, const STokenizerDelimiters& delimiters,
                             std::string& token); // FALSE at the end
std::size_t STokenizer_LineNumber(const STokenizer* tokenizer);
