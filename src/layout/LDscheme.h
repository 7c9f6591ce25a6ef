// The attribute scheme of layouts, env/qldl17.ats: for each class of records the names and types of its
// fields. Without the very file that the program was built with, layouts can't be read or written.
#pragma once

#include "base/files/FileIO.h"
#include "containers/text/SAttriPa.h"

#include <cstddef>
#include <cstdint>
#include <string_view>

void LDscheme_Body(); // raises nothing; uses the lexer, so it comes before a layout is given to that

enum class LDschemeError : std::uint8_t {
    None = 0,
    LeftArrow = 1,
    BadScheme = 2,
    Twice = 4,
    NoSuchClass = 5, // raised, like the last two; the others are reported as syntax errors
    Syntax = 6,
    WrongChecksum = 7,
    NotFinite = 8 // a real that could not be read again
};
extern LDschemeError LDscheme_error;

void LDscheme_Init();         // checks and reads the file
void LDscheme_ParseSchemes(); // from the lexer's current symbol to the end of its input
const SAttriScheme* LDscheme_Access(std::string_view className);

// A class laid over a record; FALSE when there is no such class, or it doesn't fit.
class LDschemeRecord {
public:
    template <class Record> LDschemeRecord(std::string_view className, Record& record)
        : scheme_(LDscheme_Access(className)) {
        if (scheme_) list_ = SAttriPa_Construct(*scheme_, record);
        if (SAttriPa_sapError == SAttriPaError::RecordSize) scheme_ = nullptr;
    }
    explicit operator bool() const { return scheme_ != nullptr; }

    bool parse(); // the list at the lexer's current symbol; what it leaves out stays
    void generate(FileIO file, const LDschemeRecord& defaults,
                  const SAttribs& counts = {}); // rounds its reals

private:
    const SAttriScheme* scheme_;
    SAttribs list_;
};

bool LDscheme_AtWord(std::string_view word); // is it the lexer's current symbol?
