#include "containers/text/SRename.h"

#include "base/files/FileReplacement.h"
#include "base/files/OutIn.h"
#include "base/files/SFilMisc.h"
#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "base/texts/StringOp.h"
#include "containers/tables/SIdPool.h"
#include "containers/text/SEchoBuf.h"
#include "containers/text/SMacros.h"
#include "containers/text/Scanner.h"

#include <algorithm>
#include <array>
#include <iterator>

namespace {

using Error = SRenameError;
using enum ScannerSymbol;

constexpr std::uint32_t version = 2;
constexpr std::size_t mostSegments = 1000;
constexpr std::size_t longestText = 127;
constexpr std::size_t longestDelimiter = 15;

constexpr std::string_view segmentWords[] = {"CHARS", "DELIMITER", "LETTERS", "DIGITS", "VARIANT", "NUM1",
                                             "NUM2",  "COUNTER",   "NAME1",   "NAME2",  "NAME3"};
constexpr std::string_view classWords[] = {"ANYCHAR", "LETTER",       "NOLETTER",      "DIGIT",
                                           "NODIGIT", "ALPHANUMERIC", "NOALPHANUMERIC"};

template <std::size_t n> std::array<SIdPoolId, n> Enter(const std::string_view (&words)[n]) {
    std::array<SIdPoolId, n> ids;
    std::transform(std::begin(words), std::end(words), ids.begin(), SIdPool_EnterId);
    return ids;
}

struct Words {
    std::array<SIdPoolId, std::size(segmentWords)> segments = Enter(segmentWords);
    std::array<SIdPoolId, std::size(classWords)> classes = Enter(classWords);
    SIdPoolId example = SIdPool_EnterId("EXAMPLE"), even = SIdPool_EnterId("EVEN"),
              odd = SIdPool_EnterId("ODD"), inc = SIdPool_EnterId("INC"), dec = SIdPool_EnterId("DEC"),
              formula = SIdPool_EnterId("FORMULA"), first = SIdPool_EnterId("FIRST"),
              last = SIdPool_EnterId("LAST"), exclude = SIdPool_EnterId("EXCLUDE"),
              lower = SIdPool_EnterId("v");

    bool isKeyword(SIdPoolId id) const {
        const std::array others = {example, even, odd, inc, dec, formula, first, last, exclude};
        return std::ranges::count(segments, id) + std::ranges::count(classes, id) +
                   std::ranges::count(others, id) >
               0;
    }
};
constinit Lasting<Words> words;

// ---- Reading ---------------------------------------------------------------------------------------

// Each operation begins at the current symbol and leaves the one behind what it read. FALSE ends the reading,
// with the reason in SRename_error.
class Reader {
public:
    explicit Reader(RenameScheme& scheme) : scheme_(scheme) {}

    bool file() {
        if (!next()) return false;
        if (!isName()) return false; // no scheme at all: no error either
        const std::string word = SIdPool_GetId(Scanner_currIdent);
        std::string_view number = std::string_view(word).substr(1);
        if (word[0] != 'V' || !BConvert_StrToCard(number, version_) || version_ > version) {
            SRename_error = Error::Version;
            return false;
        }
        if (!next() || !sources()) return false;
        if (Scanner_currSym == EqualGreater && !(next() && destinations())) return false;
        return isName(words->example) ? next() && text(scheme_.example) && Scanner_currSym == End : wrong();
    }

private:
    static bool wrong() {
        SRename_error = Error::Syntax;
        return false;
    }
    static bool next() {
        Scanner_GetSym();
        if (SEchoBuf_errorCount == 0) return true;
        SRename_error = Error::Symbol;
        return false;
    }
    static bool isName() { return Scanner_currSym == Ident || Scanner_currSym == KeyWord; }
    static bool isName(SIdPoolId id) { return isName() && Scanner_currIdent == id; }
    static bool expect(ScannerSymbol symbol) { return Scanner_currSym == symbol ? next() : wrong(); }

    template <class Ids> static bool oneOf(const Ids& ids, std::size_t& index) {
        const auto found = std::find(ids.begin(), ids.end(), Scanner_currIdent);
        if (!isName() || found == ids.end()) return wrong();
        index = static_cast<std::size_t>(found - ids.begin());
        return next();
    }

    static bool text(std::string& value) {
        if (Scanner_currSym != String) return wrong();
        value = Scanner_currLSTR.str();
        return next();
    }

    static bool number(std::uint32_t& value) {
        if (Scanner_currSym != Number) return wrong();
        value = static_cast<std::uint32_t>(std::min(Scanner_currNumber + 0.5, 4294967295.0));
        return next();
    }

    // Items between "<" and ">", with commas between them and, as old files have it, in front.
    template <class Item> bool items(Item item) {
        do {
            while (Scanner_currSym == Comma)
                if (!next()) return false;
            if (!item()) return false;
        } while (Scanner_currSym == Comma);
        return true;
    }

    // ---- The parts of the old name

    bool sources() {
        while (Scanner_currSym == String || Scanner_currSym == LeftBracket) {
            if (scheme_.sources.size() == mostSegments) return wrong();
            RenameSource& source = scheme_.sources.emplace_back();
            source.isString = Scanner_currSym == String;
            if (!(source.isString ? text(source.content) : section(source))) return false;
        }
        return Scanner_currSym == EqualGreater || isName(words->example) ? true : wrong();
    }

    bool section(RenameSource& source) {
        std::size_t keyword = 0;
        if (!next() || !oneOf(words->segments, keyword) || !expect(RightBracket)) return false;
        SRenamOp_SetKeyword(source, static_cast<SegmentKeyword>(keyword));
        if (Scanner_currSym == Less && !(next() && properties(source) && expect(Greater))) return false;
        return Scanner_currSym != Number || length(source);
    }

    bool properties(RenameSource& source) {
        if (source.keyword == SegmentKeyword::Delimiter) return text(source.delimiter);
        if (source.keyword == SegmentKeyword::Variant) return variants(source);
        if (SRenamOp_IsNumerical(source.keyword)) return items([&] { return numberProperty(source); });
        const bool used = SRenamOp_HasCharProperties(source.keyword);
        CharProperties unused;
        return items([&] { return characterProperty(used ? source.characters : unused); });
    }

    bool variants(RenameSource& source) {
        for (;;) {
            std::string variant;
            if (!text(variant)) return false;
            SRenamOp_AddVariant(source, variant);
            if (Scanner_currSym != Bar) return true;
            if (!next()) return false;
        }
    }

    bool numberProperty(RenameSource& source) {
        if (isName(words->even) || isName(words->odd)) {
            source.parity = isName(words->even) ? NumParity::Even : NumParity::Odd;
            return next();
        }
        std::uint32_t from = 0, to = 0;
        if (!number(from) || !expect(Minus) || !number(to)) return false;
        SRenamOp_SetNumRange(source, from, to);
        return true;
    }

    bool characterProperty(CharProperties& characters) {
        const bool first = isName(words->first), last = isName(words->last), exclude = isName(words->exclude);
        if (!isName() || !words->isKeyword(Scanner_currIdent)) return wrong();
        if (!next()) return false;
        if (!first && !last && !exclude) return true; // nothing that this version knows
        if (!expect(Equal)) return false;
        if (exclude) return text(characters.excluded);
        if (!isName() || !words->isKeyword(Scanner_currIdent)) return wrong();
        const auto known = std::find(words->classes.begin(), words->classes.end(), Scanner_currIdent);
        const auto index = known == words->classes.end() ? 0 : known - words->classes.begin();
        (first ? characters.first : characters.last) = static_cast<CharType>(index);
        return next();
    }

    bool length(RenameSource& source) {
        std::uint32_t from = 0, to = 0;
        if (!number(from)) return false;
        if (Scanner_currSym == Minus) {
            if (!next() || !number(to)) return false;
            SRenamOp_SetRange(source, from, to);
            return true;
        }
        SRenamOp_AddFixedLength(source, from);
        while (Scanner_currSym == Comma) {
            if (!next() || !number(to)) return false;
            SRenamOp_AddFixedLength(source, to);
        }
        return true;
    }

    // ---- The parts of the new name

    bool destinations() {
        while (Scanner_currSym == String || Scanner_currSym == LeftBracket) {
            if (scheme_.destinations.size() == mostSegments) return wrong();
            RenameDestination& destination = scheme_.destinations.emplace_back();
            if (!(Scanner_currSym == String ? text(destination.content) : section(destination))) return false;
        }
        return true;
    }

    bool section(RenameDestination& destination) {
        std::uint32_t position = 0;
        if (!next() || !number(position)) return false;
        destination.source = SRename_GetSrcSegWithIndex(scheme_, position);
        if (!destination.source || destination.source->isString) return wrong();
        if (!expect(RightBracket)) return false;
        if (Scanner_currSym == Caret || isName(words->lower)) {
            destination.shift = Scanner_currSym == Caret ? ShiftOp::Upper : ShiftOp::Lower;
            if (!next()) return false;
        }
        for (bool more = true; more;)
            if (!operation(destination.operations, more)) return false;
        return true;
    }

    bool operation(std::vector<RenameOperation>& operations, bool& more) {
        const ScannerSymbol symbol = Scanner_currSym;
        const bool left = symbol == BarLess || symbol == LessBar;
        const RenameSide side = left ? RenameSide::Left : RenameSide::Right;
        std::uint32_t count = 1;
        std::string from, to;
        if (symbol == BarLess || symbol == GreaterBar) {
            if (!next() || !number(count)) return false;
            operations.emplace_back(RenameCutoff{side, count});
        } else if (symbol == LessBar || symbol == BarGreater) {
            if (!next() || !number(count) || !expect(LeftParen) || !object(from, false)) return false;
            operations.emplace_back(RenameFill{side, count, from[0]});
        } else if (symbol == LeftParen) {
            if (!next() || !object(from, true) || !expect(RightArrow) || !expect(LeftParen) ||
                !object(to, true))
                return false;
            operations.emplace_back(RenameReplace{from, to});
        } else if (isName(words->inc) || isName(words->dec)) {
            const bool down = isName(words->dec);
            if (!next()) return false;
            if (version_ != 1 && !(expect(LeftParen) && number(count) && expect(RightParen))) return false;
            operations.emplace_back(RenameStep{down, count});
        } else if (isName(words->formula)) {
            std::string message;
            if (!next() || !expect(LeftParen) || !text(from)) return false;
            if (!SRename_CheckFormula(from, scheme_, message)) return wrong();
            SRename_error = Error::None;
            if (!expect(RightParen)) return false;
            operations.emplace_back(RenameFormula{from});
        } else {
            more = false;
        }
        return true;
    }

    // One character or, where it is allowed, any text, and the ")" behind it. A ")" alone stands behind a
    // blank, which the lexer doesn't tell.
    bool object(std::string& value, bool anyText) {
        if (Scanner_currSym == String) {
            value = Scanner_currLSTR.str();
            const bool quotable = value.size() == 1 && std::string_view("`'*\"").find(value[0]) != npos;
            if (!anyText && !quotable) return wrong();
            return next() && expect(RightParen);
        }
        value = character();
        if (value.empty()) return wrong();
        const bool closes = Scanner_currSym == RightParen;
        if (!next()) return false;
        if (Scanner_currSym == RightParen) return next();
        if (!closes) return wrong();
        value = " ";
        return true;
    }

    static std::string character() {
        static constexpr std::pair<ScannerSymbol, char> symbols[] = {
            {Exclamation, '!'}, {Hash, '#'},       {Dollar, '$'},       {Percent, '%'},  {Ampersand, '&'},
            {LeftParen, '('},   {RightParen, ')'}, {Star, '*'},         {Plus, '+'},     {Comma, ','},
            {Minus, '-'},       {Period, '.'},     {Slash, '/'},        {Colon, ':'},    {Semicolon, ';'},
            {Less, '<'},        {Equal, '='},      {Greater, '>'},      {Question, '?'}, {At, '@'},
            {LeftBracket, '['}, {Backslash, '\\'}, {RightBracket, ']'}, {Caret, '^'},    {Underscore, '_'},
            {LeftBrace, '{'},   {Bar, '|'},        {RightBrace, '}'},   {Tilde, '~'},
        };
        if (isName()) {
            const std::string name = SIdPool_GetId(Scanner_currIdent);
            return name.size() == 1 ? name : "";
        }
        if (Scanner_currSym == Number && Scanner_currNumber < 9.5)
            return std::to_string(static_cast<int>(Scanner_currNumber + 0.5));
        for (const auto& [symbol, c] : symbols)
            if (symbol == Scanner_currSym) return std::string(1, c);
        return "";
    }

    RenameScheme& scheme_;
    std::uint32_t version_ = version;
};

// ---- Writing ---------------------------------------------------------------------------------------

class Writer {
public:
    explicit Writer(const RenameScheme& scheme) : scheme_(scheme) {}

    bool write(std::string& result) {
        text_ = "V" + std::to_string(version) + " ";
        for (const RenameSource& source : scheme_.sources) write(source);
        if (!scheme_.destinations.empty()) text_ += "\n=> ";
        for (const RenameDestination& destination : scheme_.destinations) write(destination);
        text_ += "\nEXAMPLE " + quoted(scheme_.example) + "\n";
        result = text_;
        return SRename_error == Error::None;
    }

private:
    template <std::size_t n, class Word>
    static std::string wordOf(const std::string_view (&list)[n], Word word) {
        const auto index = static_cast<std::size_t>(word);
        return std::string(index < n ? list[index] : list[0]);
    }

    // A text with both kinds of quotes has no written form, and a longer one can't be read.
    static std::string quoted(std::string text) {
        const bool hasDouble = text.find('"') != npos;
        if ((hasDouble && text.find('\'') != npos) || text.size() > longestText || text.find('\0') != npos)
            SRename_error = Error::Quotes;
        StringOp_Escape(text, "\\");
        return hasDouble ? "'" + text + "'" : '"' + text + '"';
    }

    static std::string range(std::uint32_t from, std::uint32_t to) {
        return std::to_string(from) + "-" + std::to_string(to);
    }

    template <class List, class Item>
    static std::string joined(const List& list, std::string_view separator, Item item) {
        std::string text;
        for (const auto& value : list) text.append(text.empty() ? "" : separator).append(item(value));
        return text;
    }

    void write(const RenameSource& source) {
        if (source.isString) {
            text_ += quoted(source.content);
            return;
        }
        text_ += "[" + wordOf(segmentWords, source.keyword) + "]" + properties(source);
        text_ += source.lengths.empty() ? range(source.shortest, source.longest)
                                        : joined(source.lengths, ",",
                                                 [](std::uint32_t length) { return std::to_string(length); });
    }

    static std::string properties(const RenameSource& source) {
        std::vector<std::string> items;
        if (source.keyword == SegmentKeyword::Delimiter) {
            items.push_back(quoted(source.delimiter.substr(0, longestDelimiter)));
        } else if (source.keyword == SegmentKeyword::Variant) {
            if (!source.variants.empty()) items.push_back(joined(source.variants, "|", quoted));
        } else if (SRenamOp_IsNumerical(source.keyword)) {
            if (source.smallest != 0 || source.largest != RenameSource::noLimit)
                items.push_back(range(source.smallest, source.largest));
            if (source.parity != NumParity::None)
                items.emplace_back(source.parity == NumParity::Even ? "EVEN" : "ODD");
        } else if (SRenamOp_HasCharProperties(source.keyword)) {
            const CharProperties& characters = source.characters;
            if (characters.first != CharType::AnyChar)
                items.push_back("FIRST=" + wordOf(classWords, characters.first));
            if (characters.last != CharType::AnyChar)
                items.push_back("LAST=" + wordOf(classWords, characters.last));
            if (!characters.excluded.empty()) items.push_back("EXCLUDE=" + quoted(characters.excluded));
        }
        const auto same = [](const std::string& item) { return item; };
        return items.empty() ? "" : "<" + joined(items, ",", same) + ">";
    }

    void write(const RenameDestination& destination) {
        if (!destination.source) {
            text_ += quoted(destination.content);
            return;
        }
        const auto found =
            std::find_if(scheme_.sources.begin(), scheme_.sources.end(),
                         [&](const RenameSource& source) { return &source == destination.source; });
        if (found == scheme_.sources.end() || found->isString) SRename_error = Error::Scheme;
        text_ += "[" + std::to_string(std::distance(scheme_.sources.begin(), found) + 1) + "]";
        if (destination.shift != ShiftOp::None) text_ += destination.shift == ShiftOp::Upper ? "^" : "v ";
        for (const RenameOperation& operation : destination.operations) std::visit(*this, operation);
    }

    // One character stands alone, unless the lexer would take it for something else.
    static std::string object(const std::string& text) {
        if (text.size() != 1) {
            std::string escaped = text;
            StringOp_Escape(escaped, "\"\\");
            if (text.size() > longestText) SRename_error = Error::Quotes;
            return '"' + escaped + '"';
        }
        const char c = text[0];
        if (c < ' ' || c == 127) SRename_error = Error::Quotes;
        return c == '`' || c == '*' || c == '\'' || c == '"' ? quoted(text) : text;
    }

public:
    void operator()(const RenameCutoff& cutoff) {
        text_ += (cutoff.side == RenameSide::Left ? "|<" : ">|") + std::to_string(cutoff.length);
    }
    void operator()(const RenameFill& fill) {
        text_ += (fill.side == RenameSide::Left ? "<|" : "|>") + std::to_string(fill.length) + "(" +
                 object(std::string(1, fill.character)) + ")";
    }
    void operator()(const RenameReplace& replace) {
        text_ += "(" + object(replace.from) + ")->(" + object(replace.to) + ")";
    }
    void operator()(const RenameStep& step) {
        text_ += (step.down ? "DEC(" : "INC(") + std::to_string(step.step) + ")";
    }
    void operator()(const RenameFormula& formula) {
        if (formula.text.find_first_of("\"\\") != npos) SRename_error = Error::Quotes;
        text_ += "FORMULA(" + quoted(formula.text) + ")";
    }

private:
    const RenameScheme& scheme_;
    std::string text_;
};

} // namespace

Owned<RenameScheme> SRename_Load(std::string_view name) {
    std::string path(UpToNul(name));
    SRename_CheckSuffix(path);
    const ErrorLevel level;
    FileIO file = FileIO_Open(path, FileAccessMode::Read);
    if (!file) {
        SRename_error = Error::CantRead;
        return nullptr;
    }
    const std::uint32_t echoMode = SMacros_EchoMode(0);
    const bool messages = SEchoBuf_MessageOnError(false);
    const bool longStrings = Scanner_LongStrings(false);
    Scanner_SetInput(file);
    SRename_error = Error::None;
    Owned<RenameScheme> scheme = SRename_Create();
    if (!Reader(*scheme).file()) scheme = nullptr;
    SMacros_EchoMode(echoMode);
    SEchoBuf_MessageOnError(messages);
    Scanner_LongStrings(longStrings);
    FileIO_Close(file);
    if (scheme && (SMacros_unreadable || FileIO_ioError != ioNone)) {
        SRename_error = Error::CantRead;
        scheme = nullptr;
    }
    return scheme;
}

bool SRename_Save(std::string_view name, const RenameScheme* scheme) {
    std::string path(UpToNul(name)), text;
    SRename_error = !scheme                   ? Error::Scheme
                    : scheme->sources.empty() ? Error::NoSegment
                    : path.empty()            ? Error::NoName
                                              : Error::None;
    if (SRename_error != Error::None || !Writer(*scheme).write(text)) return false;
    SRename_CheckSuffix(path);
    const ErrorLevel level;
    FileReplacement replacement(path);
    if (!replacement.file()) {
        SRename_error = Error::CantWrite;
        return false;
    }
    const bool written = OutIn_WriteString(replacement.file(), text);
    if (!written) SRename_error = Error::WriteFailed;
    const bool replaced = replacement.Finish(written);
    if (written && !replaced) SRename_error = Error::CantWrite;
    return replaced;
}

void SRename_CheckSuffix(std::string& name) {
    SFilMisc_StripAnySuffix(name);
    SFilMisc_RequireExtension(name, ".qrs");
}
