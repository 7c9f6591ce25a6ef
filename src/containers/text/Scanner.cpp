#include "containers/text/Scanner.h"

#include "base/Owned.h"
#include "containers/text/SEchoBuf.h"
#include "containers/text/SMacros.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <utility>
#include <vector>

constinit ScannerSymbol Scanner_currSym = ScannerSymbol::End;
constinit SIdPoolId Scanner_currIdent = SIdPool_NoName;
constinit std::uint32_t Scanner_currKeyWord = 0;
constinit double Scanner_currNumber = 0;
constinit std::int64_t Scanner_currNumber64 = 0;
constinit bool Scanner_currNumber64Valid = false;
constinit Text<128> Scanner_currString;
constinit Text<5120> Scanner_currLSTR;

namespace {

using enum ScannerSymbol;

constexpr std::uint32_t noKeyWord = 0xFFFFFFFF;

struct Words {
    SIdPoolId begin = SIdPool_EnterId("BEGIN");
    SIdPoolId end = SIdPool_EnterId("END");
    SIdPoolId macro = SIdPool_EnterId("MACRO");
    SIdPoolId include = SIdPool_EnterId("INCLUDE");
    std::vector<std::uint32_t> keyWords{}; // by identifier
    std::uint32_t nextKeyWord = 0;
};

constinit Lasting<Words> words;
constinit bool longStrings = false;
constinit bool builtInFeatures = true;
constinit bool including = false; // reading the name of the file

enum class Class : std::uint8_t { Single, White, Digit, Letter, Quote, Operator, End };

struct Tables {
    std::array<Class, 256> classes{};
    std::array<ScannerSymbol, 256> singles{};
    std::array<bool, 256> inName{};
};

constexpr Tables tables = [] {
    Tables t;
    t.singles.fill(Other);
    for (const char c : {' ', '\t', '\n', '\f', '\r'})
        t.classes[static_cast<unsigned char>(c)] = Class::White;
    for (std::size_t c = 0; c < 256; ++c) {
        const bool digit = c >= '0' && c <= '9';
        const bool letter = (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c >= 128;
        if (digit) t.classes[c] = Class::Digit;
        if (letter) t.classes[c] = Class::Letter;
        t.inName[c] = digit || letter || c == '_';
    }
    for (const char c : {'"', '\''}) t.classes[static_cast<unsigned char>(c)] = Class::Quote;
    for (const char c : {':', '.', '+', '-', '*', '=', '<', '>', '|'})
        t.classes[static_cast<unsigned char>(c)] = Class::Operator;
    t.classes[SMacros_end] = Class::End;
    constexpr std::pair<char, ScannerSymbol> singles[] = {
        {'!', Exclamation}, {'#', Hash},       {'$', Dollar},       {'%', Percent},  {'&', Ampersand},
        {'(', LeftParen},   {')', RightParen}, {'*', Star},         {'+', Plus},     {',', Comma},
        {'-', Minus},       {'.', Period},     {'/', Slash},        {':', Colon},    {';', Semicolon},
        {'<', Less},        {'=', Equal},      {'>', Greater},      {'?', Question}, {'@', At},
        {'[', LeftBracket}, {'\\', Backslash}, {']', RightBracket}, {'^', Caret},    {'_', Underscore},
        {'{', LeftBrace},   {'|', Bar},        {'}', RightBrace},   {'~', Tilde},
    };
    for (const auto& [c, symbol] : singles) t.singles[static_cast<unsigned char>(c)] = symbol;
    return t;
}();

ScannerSymbol PairOf(char first, char second) {
    struct Pair {
        char first, second;
        ScannerSymbol symbol;
    };
    static constexpr Pair pairs[] = {
        {':', '=', Becomes},      {'<', '-', LeftArrow},  {'-', '>', RightArrow}, {'<', '=', LessEqual},
        {'>', '=', GreaterEqual}, {'.', '.', Range},      {'<', '<', LessLess},   {'>', '>', GreaterGreater},
        {'>', '<', GreaterLess},  {'+', '+', PlusPlus},   {'-', '-', MinusMinus}, {'*', '*', StarStar},
        {'<', '|', LessBar},      {'|', '>', BarGreater}, {'|', '<', BarLess},    {'>', '|', GreaterBar},
        {'=', '>', EqualGreater}, {'<', '>', Hash},
    };
    for (const Pair& pair : pairs)
        if (pair.first == first && pair.second == second) return pair.symbol;
    return Other;
}

Class ClassOf(char c) {
    return tables.classes[static_cast<unsigned char>(c)];
}

bool IsDigit(char c) {
    return c >= '0' && c <= '9';
}

// Names repeat: the pool is only asked for those not seen lately.
SIdPoolId Identify(std::string_view name) {
    struct Known {
        std::array<char, 32> name;
        std::uint8_t length; // 0: unused
        SIdPoolId id;
    };
    static constinit std::array<Known, 1024> known{};
    name = name.substr(0, 32);
    std::uint32_t hash = 0;
    for (const char c : name) hash = hash * 31 + static_cast<unsigned char>(c);
    Known& entry = known[hash % known.size()];
    if (entry.length != name.size() || std::memcmp(entry.name.data(), name.data(), name.size()) != 0) {
        entry.id = SIdPool_EnterId(name);
        entry.length = static_cast<std::uint8_t>(name.size());
        std::copy(name.begin(), name.end(), entry.name.begin());
    }
    return entry.id;
}

void ReadName() {
    std::array<char, 128> name;
    std::size_t length = 0;
    do {
        if (length < name.size()) name[length++] = SMacros_currChar;
        SMacros_GetChar();
    } while (tables.inName[static_cast<unsigned char>(SMacros_currChar)]);
    Scanner_currIdent = Identify({name.data(), length});
}

// By repeated squaring: the last bits of large powers are those that files were written with.
constexpr auto powersOfTen = [] {
    std::array<double, 301> powers{};
    for (std::size_t exponent = 0; exponent < powers.size(); ++exponent) {
        double power = 1, square = 10;
        for (std::size_t rest = exponent; rest > 0; rest /= 2) {
            if (rest % 2 == 1) power *= square;
            if (rest > 1) square *= square;
        }
        powers[exponent] = power;
    }
    return powers;
}();

void ReadNumber() {
    std::uint64_t digits = 0;
    for (; IsDigit(SMacros_currChar); SMacros_GetChar())
        digits = digits * 10 + static_cast<unsigned>(SMacros_currChar - '0');
    double value = static_cast<double>(digits);
    std::int64_t exponent = 0;
    Scanner_currNumber64 = static_cast<std::int64_t>(digits);
    Scanner_currNumber64Valid = true;
    if (SMacros_currChar == '.') {
        Scanner_currNumber64Valid = false;
        for (SMacros_GetChar(); IsDigit(SMacros_currChar); SMacros_GetChar()) {
            value = value * 10 + (SMacros_currChar - '0');
            --exponent;
        }
    }
    if (SMacros_currChar == 'E' || SMacros_currChar == 'e') {
        Scanner_currNumber64Valid = false;
        SMacros_GetChar();
        const bool negative = SMacros_currChar == '-';
        if (negative || SMacros_currChar == '+') SMacros_GetChar();
        std::uint32_t moved = 0;
        for (; IsDigit(SMacros_currChar); SMacros_GetChar())
            moved = moved * 10 + static_cast<unsigned>(SMacros_currChar - '0');
        exponent += negative ? -std::int64_t{moved} : std::int64_t{moved};
    }
    const auto size = static_cast<std::size_t>(std::min<std::int64_t>(std::abs(exponent), 300));
    if (exponent > 0) value *= powersOfTen[size];
    if (exponent < 0) value /= powersOfTen[size];
    Scanner_currNumber = value;
}

void ReadString() {
    const char quote = SMacros_currChar;
    if (longStrings) {
        SMacros_GetString(Scanner_currLSTR, quote);
        Scanner_currString.set(Scanner_currLSTR);
    } else {
        SMacros_GetString(Scanner_currString, quote);
        Scanner_currLSTR.set(Scanner_currString);
    }
    if (SMacros_currChar == quote) SMacros_GetChar();
}

// These two are FALSE when what must follow is missing; it is then the current symbol.
bool DeclareMacro() {
    builtInFeatures = false; // the name of an older macro is no call
    Scanner_GetSym();
    builtInFeatures = true;
    if (Scanner_currSym != Ident && Scanner_currSym != KeyWord) {
        SEchoBuf_Error("Scanner", 2);
        return false;
    }
    SMacros_MacroDeclare(Scanner_currIdent);
    return true;
}

bool Include() {
    including = true;
    const bool before = std::exchange(longStrings, true); // a path
    Scanner_GetSym();
    longStrings = before;
    including = false;
    if (Scanner_currSym != String) {
        SEchoBuf_Error("Scanner", 3);
        return false;
    }
    SMacros_Include(Scanner_currLSTR);
    return true;
}

// FALSE when the name was an instruction to the lexer, and the next symbol is to be read.
bool ClassifyName() {
    const SIdPoolId name = Scanner_currIdent;
    if (builtInFeatures) {
        if (name == words->macro) return !DeclareMacro();
        if (name == words->include && !including) return !Include();
        if (SMacros_IsMacro(name) && SMacros_MacroExpand(name)) return false;
    }
    Scanner_currSym = Ident;
    if (name == words->begin) {
        Scanner_currSym = Begin;
    } else if (name == words->end) {
        Scanner_currSym = EndWord;
    } else if (name < words->keyWords.size() && words->keyWords[name] != noKeyWord) {
        Scanner_currSym = KeyWord;
        Scanner_currKeyWord = words->keyWords[name];
    }
    return true;
}

} // namespace

void Scanner_SetInput(FileIO file) {
    SMacros_SetInput(file);
    SMacros_currChar = ' ';
}

void Scanner_GetSym() {
    SEchoBuf_Mark();
    for (;;) {
        while (ClassOf(SMacros_currChar) == Class::White) SMacros_GetChar();
        const char c = SMacros_currChar;
        switch (ClassOf(c)) {
        case Class::Letter:
            ReadName();
            if (!ClassifyName()) continue;
            return;
        case Class::Digit:
            ReadNumber();
            Scanner_currSym = Number;
            return;
        case Class::Quote:
            ReadString();
            Scanner_currSym = String;
            return;
        case Class::End:
            Scanner_currSym = End;
            return;
        case Class::Operator:
            SMacros_GetChar();
            Scanner_currSym = PairOf(c, SMacros_currChar);
            if (Scanner_currSym != Other) {
                SMacros_GetChar();
                return;
            }
            break;
        case Class::Single:
        case Class::White:
            SMacros_GetChar();
            break;
        }
        Scanner_currSym = tables.singles[static_cast<unsigned char>(c)];
        return;
    }
}

std::uint32_t Scanner_KeyWord(std::string_view name) {
    const SIdPoolId id = SIdPool_EnterId(name);
    std::vector<std::uint32_t>& keyWords = words->keyWords;
    if (id >= keyWords.size()) keyWords.resize(id + 1, noKeyWord);
    if (keyWords[id] == noKeyWord) keyWords[id] = words->nextKeyWord++;
    return keyWords[id];
}

bool Scanner_LongStrings(bool on) {
    return std::exchange(longStrings, on);
}

void Scanner_BuildInFeatures(bool on) {
    builtInFeatures = on;
}

void Scanner_EchoMode(std::uint32_t mode) {
    SMacros_EchoMode(mode);
}

double Scanner_GetPos() {
    return SMacros_GetPos();
}
