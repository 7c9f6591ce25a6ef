#include "containers/text/STokenizer.h"

#include <utility>

struct STokenizer {
    STokenizerMode mode;
    BFileIO file; // null: the text is read
    std::string text{};
    std::size_t position = 0;
    std::size_t line = 1;

    bool next(char& c) {
        if (!file) {
            if (position == text.size()) return false;
            c = text[position++];
            return true;
        }
        BFileIO_ReadChar(file, c);
        return BFileIO_ioError == ioNone;
    }
    void unget() {
        if (file) {
            BFileIO_UngetChar(file);
        } else {
            --position;
        }
    }
};

void Free(STokenizer* tokenizer) noexcept {
    FreeRecord(tokenizer);
}

Owned<STokenizer> STokenizer_CreateForString(std::string text, STokenizerMode mode) {
    return MakeOwned<STokenizer>(mode, BFileIO{}, std::move(text));
}

Owned<STokenizer> STokenizer_CreateForFile(BFileIO file, STokenizerMode mode) {
    if (!BFileIO_LegalFileHandle(file)) return nullptr;
    return MakeOwned<STokenizer>(mode, file);
}

void STokenizer_Destroy(Owned<STokenizer>& tokenizer) {
    tokenizer = nullptr;
}

bool STokenizer_GetNextToken(STokenizer* tokenizer, const STokenizerDelimiters& delimiters,
                             std::string& token) {
    token.clear();
    if (!tokenizer) return false;
    for (char c; tokenizer->next(c);) {
        const bool ends = delimiters.has(c);
        if (ends && !token.empty()) {
            tokenizer->unget();
            return true;
        }
        if (c == '\n') ++tokenizer->line;
        if (ends && tokenizer->mode == STokenizerMode::SkipDelimiters) continue;
        token += c;
        if (ends) return true;
    }
    return !token.empty();
}

std::size_t STokenizer_LineNumber(const STokenizer* tokenizer) {
    return tokenizer ? tokenizer->line : 0;
}
