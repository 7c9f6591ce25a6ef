// A page in a layout file: "BEGIN PAGE", the backplane, the lines, the parts, "END PAGE."
#include "layout/LDpages.h"

#include "containers/text/SEchoBuf.h"
#include "containers/text/Scanner.h"
#include "containers/text/SyntaxGe.h"
#include "layout/LDscheme.h"

constinit LDpagesError LDpages_pgError = LDpagesError::None;

namespace {

using enum LDpagesError;

bool Fail(LDpagesError code) {
    LDpages_pgError = code;
    SEchoBuf_Error("LDpages", static_cast<std::uint32_t>(code));
    return false;
}

bool Skip(bool present, LDpagesError otherwise) {
    if (!present) return Fail(otherwise);
    Scanner_GetSym();
    return true;
}

bool SkipBracket(ScannerSymbol word, LDpagesError otherwise) {
    return Skip(Scanner_currSym == word, otherwise) && Skip(LDscheme_AtWord("PAGE"), NoPage);
}

bool EndItem(bool sound) {
    return sound ? Skip(Scanner_currSym == ScannerSymbol::Semicolon, NoSemicolon) : Fail(BadItem);
}

bool ParseItems(LDpages& page) {
    while (LDscheme_AtWord("LINE")) {
        LDpages_AddAlignment(page, LDaligns_Parse());
        if (!EndItem(LDaligns_aliError == LDalignsError::None)) return false;
    }
    while (LDscheme_AtWord("PART")) {
        LDpages_Add(page, LDparts_Parse()).selected = false;
        if (!EndItem(LDparts_parError == LDpartsError::None)) return false;
    }
    return true;
}

} // namespace

bool LDpages_Generate(FileIO file, const LDpages& page, LDpagesParts parts) {
    LDpages_pgError = None;
    SyntaxGe_WriteString(file, "BEGIN PAGE");
    SyntaxGe_NextLine(file, 4);
    if (!LDbackpl_Generate(file, page.backplane)) return false;
    for (const LDpagesAlignment& node : page.alignments)
        if (!LDaligns_Generate(file, node.line)) return false;
    if (parts == LDpagesParts::With) {
        for (const LDpagesNode& node : page.parts)
            if (!LDparts_Generate(file, node.part, page.backplane.channels)) return false;
    }
    SyntaxGe_WriteString(file, "END PAGE.");
    SyntaxGe_NextLine(file, 0);
    SyntaxGe_NextLine(file, 0);
    return true;
}

Owned<LDpages> LDpages_Parse() {
    LDpages_pgError = None;
    if (!SkipBracket(ScannerSymbol::Begin, NoBegin)) return nullptr;
    Owned<LDpages> page = LDpages_Create();
    page->backplane = LDbackpl_Parse();
    if (LDbackpl_bplError != LDbackplError::None) {
        Fail(BadItem);
        return nullptr;
    }
    if (ParseItems(*page)) SkipBracket(ScannerSymbol::EndWord, NoEnd);
    return page;
}
