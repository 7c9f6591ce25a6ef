#include "containers/text/SRename.h"

#include "base/Owned.h"
#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "base/texts/SPrintf.h"
#include "base/texts/StringOp.h"

#include <algorithm>
#include <iterator>
#include <limits>

constinit SRenameError SRename_error = SRenameError::None;

namespace {

using Error = SRenameError;
using enum SegmentKeyword;

constexpr std::int32_t largestNumeral = 99999999;
constexpr std::size_t longestValue = 127; // that fills and replacements make

bool Fail(Error error) {
    SRename_error = error;
    return false;
}

// Clears the error, or sets it for the null scheme.
bool Check(const RenameScheme* scheme) {
    SRename_error = scheme ? Error::None : Error::Scheme;
    return scheme != nullptr;
}

// ---- Matching --------------------------------------------------------------------------------------

bool IsOf(CharType type, char c) {
    const bool letter = (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z');
    const bool digit = c >= '0' && c <= '9';
    switch (type) {
    case CharType::AnyChar:
        return true;
    case CharType::Letter:
        return letter;
    case CharType::NoLetter:
        return !letter;
    case CharType::Digit:
        return digit;
    case CharType::NoDigit:
        return !digit;
    case CharType::Alphanumeric:
        return letter || digit;
    case CharType::NoAlphanumeric:
        return !letter && !digit;
    }
    return true;
}

bool AreAll(CharType type, std::string_view text) {
    return std::all_of(text.begin(), text.end(), [&](char c) { return IsOf(type, c); });
}

bool FitsNumber(const RenameSource& source, std::string_view text) {
    if (!AreAll(CharType::Digit, text)) return false;
    if (text.empty()) return true;
    std::uint32_t value = 0;
    if (text.size() > 8) { // only its parity can be told
        if (source.smallest != 0 || source.largest != largestNumeral) return false;
        value = static_cast<std::uint32_t>(text.back() - '0');
    } else {
        BConvert_StrToCard(text, value);
        if (value < source.smallest || value > source.largest) return false;
    }
    return source.parity == NumParity::None || (source.parity == NumParity::Odd) == (value % 2 == 1);
}

bool FitsCharacters(const CharProperties& characters, std::string_view text) {
    const char first = text.empty() ? '\0' : text.front(), last = text.empty() ? '\0' : text.back();
    return IsOf(characters.first, first) && IsOf(characters.last, last) &&
           text.find_first_of(characters.excluded) == npos;
}

bool Fits(const RenameSource& source, std::string_view text) {
    if (source.isString) return text == source.content;
    if (SRenamOp_IsNumerical(source.keyword)) return FitsNumber(source, text);
    switch (source.keyword) {
    case Delimiter:
        return source.delimiter.starts_with(text);
    case Letters:
        return AreAll(CharType::Letter, text);
    case Variant:
        return std::find(source.variants.begin(), source.variants.end(), text) != source.variants.end();
    default:
        return FitsCharacters(source.characters, text);
    }
}

std::size_t ShortestOf(const RenameSource& source) {
    if (source.isString) return source.content.size();
    return source.lengths.empty() ? source.shortest : source.lengths.front();
}
std::size_t LongestOf(const RenameSource& source) {
    if (source.isString) return source.content.size();
    return source.lengths.empty() ? source.longest : source.lengths.back();
}
bool IsDelimiter(const RenameSource& source) {
    return !source.isString && source.keyword == Delimiter;
}

// Looks for the first way to cut the name; ways that are known to fail aren't tried again.
class Matcher {
public:
    Matcher(std::list<RenameSource>& sources, std::string_view name) : name_(name) {
        for (RenameSource& source : sources) sources_.push_back(&source);
        failed_.resize(sources_.size() * (name.size() + 1) * 2);
    }

    // The rest of the name with the parts from this one on. A delimiter may only be missing when the part
    // in front of it hasn't taken it.
    bool match(std::size_t index, std::size_t start, bool mayBeMissing) {
        if (index == sources_.size()) return start == name_.size();
        const std::size_t state = (index * (name_.size() + 1) + start) * 2 + (mayBeMissing ? 1 : 0);
        if (failed_[state]) return false;
        const bool found = tryLengths(index, start, mayBeMissing);
        failed_[state] = !found;
        return found;
    }

private:
    bool tryLengths(std::size_t index, std::size_t start, bool mayBeMissing) {
        RenameSource& source = *sources_[index];
        const std::size_t rest = name_.size() - start;
        const std::size_t shortest = ShortestOf(source), longest = std::min(LongestOf(source), rest);
        const bool canSkip = IsDelimiter(source) && mayBeMissing;
        if (rest < shortest && !canSkip) return false;

        const auto take = [&](std::size_t length, bool nextMayBeMissing) {
            const std::string_view part = name_.substr(start, length);
            if (!Fits(source, part)) return false;
            if (!source.isString) source.content = part;
            return match(index + 1, start + length, nextMayBeMissing);
        };
        if (!source.isString && !source.lengths.empty())
            return std::any_of(source.lengths.begin(), source.lengths.end(),
                               [&](std::size_t length) { return length <= rest && take(length, true); });
        if (!source.isString && source.keyword == Variant) {
            for (std::size_t length = longest + 1; length-- > shortest;)
                if (take(length, true)) return true;
            return false;
        }
        std::size_t delimiter = npos;
        if (index + 1 < sources_.size() && IsDelimiter(*sources_[index + 1]))
            delimiter = StringOp_StringPos(name_.substr(start), sources_[index + 1]->delimiter);
        for (std::size_t length = shortest; length <= longest; ++length)
            if (take(length, delimiter >= length)) return true;
        return canSkip && skipDelimiter(index, start);
    }

    // The part behind a missing delimiter is missing too.
    bool skipDelimiter(std::size_t index, std::size_t start) {
        if (index + 1 == sources_.size()) return false;
        RenameSource& next = *sources_[index + 1];
        if (next.isString || !Fits(next, "")) return false;
        sources_[index]->content.clear();
        next.content.clear();
        return match(index + 2, start, true);
    }

    std::string_view name_;
    std::vector<RenameSource*> sources_;
    std::vector<bool> failed_;
};

// ---- Formulas --------------------------------------------------------------------------------------

struct FormulaContext {
    const RenameScheme& scheme;
    std::int32_t value;
};

template <SegmentKeyword keyword> std::int32_t NumberOf(void* context) {
    return SRename_VariableIntValue(&static_cast<FormulaContext*>(context)->scheme, keyword);
}

constexpr std::string_view variableNames[] = {"VALUE", "NUM1", "NUM2", "COUNTER"};
constexpr SegmentKeyword variableKeywords[] = {Chars, Num1, Num2, Counter}; // of all but the first

struct Variables {
    SFormulaAssigns assigns{};
    Variables() {
        SFormula_AddIntVar(assigns, variableNames[0],
                           [](void* context) { return static_cast<FormulaContext*>(context)->value; });
        SFormula_AddIntVar(assigns, variableNames[1], NumberOf<Num1>);
        SFormula_AddIntVar(assigns, variableNames[2], NumberOf<Num2>);
        SFormula_AddIntVar(assigns, variableNames[3], NumberOf<Counter>);
    }
};
constinit Lasting<Variables> variables;

// ---- Building --------------------------------------------------------------------------------------

// Within the numbers that the source allows, the first following the last.
std::int64_t Step(const RenameSource& source, std::int64_t value, const RenameStep& step) {
    const auto range = std::int64_t{static_cast<std::int32_t>(source.largest - source.smallest)};
    if (range <= 0) return value;
    const std::int64_t count = range + 1, smallest = source.smallest;
    const std::int64_t moved =
        (value - smallest + (step.down ? -std::int64_t{step.step} : step.step)) % count;
    return smallest + (moved < 0 ? moved + count : moved);
}

bool Calculate(const RenameScheme& scheme, const RenameSource& source, const RenameOperation& operation,
               std::string& text) {
    const auto* steps = std::get_if<RenameStep>(&operation);
    const auto* formula = std::get_if<RenameFormula>(&operation);
    if (!steps && !formula) return true;
    std::size_t width = text.size();
    std::string_view digits = text;
    std::int32_t number = 0;
    if (!BConvert_StrToInt(digits, number) || number < 0 || number > largestNumeral) return false;
    std::int64_t value = number;
    if (steps) {
        value = Step(source, value, *steps);
    } else {
        std::string message;
        const Owned<SFormula> parsed = SRename_CreateFormula(formula->text, message);
        if (!parsed) return false;
        FormulaContext context{scheme, number};
        value = SFormula_EvaluateInt(*parsed, &context);
        if (SFormula_error != SFormulaError::None) return false;
        width = 1;
    }
    text = std::to_string(value);
    if (text.size() < width) text.insert(0, width - text.size(), '0');
    return true;
}

void Cut(const RenameCutoff& cutoff, std::string& text) {
    if (text.size() <= cutoff.length) return;
    if (cutoff.side == RenameSide::Left) {
        text.erase(0, text.size() - cutoff.length);
    } else {
        text.resize(cutoff.length);
    }
}

void Fill(const RenameFill& fill, std::string& text) {
    const std::size_t length = std::min<std::size_t>(fill.length, longestValue);
    if (text.size() >= length) return;
    text.insert(fill.side == RenameSide::Left ? 0 : text.size(), length - text.size(), fill.character);
}

// What one replacement has put in, no other one touches.
void Replace(const RenameReplace& operation, std::string& text, std::vector<bool>& replaced) {
    const std::size_t length = operation.from.size();
    if (length == 0) return;
    const std::size_t room = std::max(longestValue, text.size());
    replaced.resize(text.size());
    for (std::size_t at = 0; at < text.size();) {
        const auto marks = replaced.begin() + static_cast<std::ptrdiff_t>(at);
        if (text.compare(at, length, operation.from) != 0 ||
            std::find(marks, marks + static_cast<std::ptrdiff_t>(length), true) !=
                marks + static_cast<std::ptrdiff_t>(length)) {
            ++at;
            continue;
        }
        text.erase(at, length);
        const auto place = replaced.erase(marks, marks + static_cast<std::ptrdiff_t>(length));
        if (text.size() + operation.to.size() > room) continue;
        text.insert(at, operation.to);
        replaced.insert(place, operation.to.size(), true);
        at += operation.to.size();
    }
}

void Shift(ShiftOp shift, std::string& text) {
    for (char& c : text) {
        if (shift == ShiftOp::Upper && c >= 'a' && c <= 'z') c = static_cast<char>(c - 'a' + 'A');
        if (shift == ShiftOp::Lower && c >= 'A' && c <= 'Z') c = static_cast<char>(c - 'A' + 'a');
    }
}

// Numbers are changed first, then lengths, then characters, whatever order the operations stand in.
bool Apply(const RenameScheme& scheme, RenameDestination& destination) {
    const RenameSource& source = *destination.source;
    const std::vector<RenameOperation>& operations = destination.operations;
    std::string& text = destination.content;
    text = source.content;
    if (!source.isString && SRenamOp_IsNumerical(source.keyword))
        for (const RenameOperation& operation : operations)
            if (!Calculate(scheme, source, operation, text)) return Fail(Error::Arithmetic);
    for (const RenameOperation& operation : operations) {
        if (const auto* cutoff = std::get_if<RenameCutoff>(&operation)) Cut(*cutoff, text);
        if (const auto* filling = std::get_if<RenameFill>(&operation)) Fill(*filling, text);
    }
    std::vector<bool> replaced;
    for (const RenameOperation& operation : operations)
        if (const auto* replacement = std::get_if<RenameReplace>(&operation))
            Replace(*replacement, text, replaced);
    Shift(destination.shift, text);
    return true;
}

// ---- Editing ---------------------------------------------------------------------------------------

template <class Segment> auto PlaceOf(std::list<Segment>& list, const Segment* segment) {
    return std::find_if(list.begin(), list.end(), [&](const Segment& other) { return &other == segment; });
}

template <class Segment> Segment* At(std::list<Segment>& list, std::size_t position) {
    SRename_error = Error::None;
    const std::size_t index = std::max<std::size_t>(position, 1) - 1;
    if (index < list.size()) return &*std::next(list.begin(), static_cast<std::ptrdiff_t>(index));
    if (index > list.size()) SRename_error = Error::NoSegment;
    return nullptr;
}

template <class Segment> Segment* Insert(std::list<Segment>& list, std::size_t position, Segment segment) {
    const std::size_t index = std::max<std::size_t>(position, 1) - 1;
    if (index > list.size()) {
        SRename_error = Error::NoSegment;
        return nullptr;
    }
    SRename_error = Error::None;
    return &*list.insert(std::next(list.begin(), static_cast<std::ptrdiff_t>(index)), std::move(segment));
}

} // namespace

void Free(RenameScheme* scheme) noexcept {
    FreeRecord(scheme);
}

Owned<RenameScheme> SRename_Create() {
    return MakeOwned<RenameScheme>();
}

void SRename_Destroy(Owned<RenameScheme>& scheme) {
    scheme = nullptr;
}

bool SRename_Rename(RenameScheme* scheme, std::string_view oldName, TextOut result) {
    const std::string name(UpToNul(oldName)); // may be the result
    result.set("");
    if (!Check(scheme)) return false;
    if (name.empty()) return true;
    if (scheme->destinations.empty() || !SRename_Match(scheme, name)) return false;
    for (RenameDestination& destination : scheme->destinations) {
        if (destination.source && !Apply(*scheme, destination)) return false;
        result.append(destination.content);
    }
    return true;
}

bool SRename_Match(RenameScheme* scheme, std::string_view name) {
    if (!Check(scheme)) return false;
    name = UpToNul(name);
    if (name.empty()) return true;
    if (scheme->sources.empty()) return false;
    std::uint64_t shortest = 0, longest = 0;
    for (const RenameSource& source : scheme->sources) {
        if (!IsDelimiter(source)) shortest += ShortestOf(source);
        longest += LongestOf(source);
    }
    return name.size() >= shortest && name.size() <= longest &&
           Matcher(scheme->sources, name).match(0, 0, true);
}

bool SRename_IsRenaming(const RenameScheme* scheme) {
    return Check(scheme) && !scheme->destinations.empty();
}

bool SRename_IsKeyIncluded(const RenameScheme* scheme, SegmentKeyword keyword) {
    return scheme && std::any_of(scheme->sources.begin(), scheme->sources.end(),
                                 [&](const RenameSource& source) { return source.keyword == keyword; });
}

void SRename_GetContentForKey(const RenameScheme* scheme, SegmentKeyword keyword, TextOut text) {
    text.set("");
    if (!Check(scheme)) return;
    const auto found = std::find_if(scheme->sources.begin(), scheme->sources.end(),
                                    [&](const RenameSource& source) { return source.keyword == keyword; });
    if (found == scheme->sources.end()) {
        SRename_error = Error::NoSegment;
    } else {
        text.set(found->content);
    }
}

std::int32_t SRename_VariableIntValue(const RenameScheme* scheme, SegmentKeyword keyword) {
    std::string text;
    SRename_GetContentForKey(scheme, keyword, text);
    std::string_view digits = text;
    std::int32_t value = 0;
    BConvert_StrToInt(digits, value);
    return value;
}

void SRename_GetContentWithoutKey(const RenameScheme* scheme, SegmentKeyword keyword, TextOut text) {
    SRename_GetContentKeyReplaced(scheme, keyword, "", text);
}

void SRename_GetContentKeyReplaced(const RenameScheme* scheme, SegmentKeyword keyword,
                                   std::string_view replacement, TextOut text) {
    std::string joined;
    if (Check(scheme))
        for (const RenameSource& source : scheme->sources)
            joined += source.keyword == keyword ? replacement : std::string_view(source.content);
    text.set(joined);
}

void SRename_GetExampleAssignment(RenameScheme* scheme, TextOut example, TextOut result) {
    std::string name = scheme ? scheme->example : "", renamed;
    SRename_DeleteSeps(name);
    if (SRename_IsRenaming(scheme) && !SRename_Rename(scheme, name, renamed)) {
        name.clear();
        renamed.clear();
    }
    example.set(name);
    result.set(renamed);
}

void SRename_DeleteSeps(TextOut text) {
    StringOp_ReplaceAll(text, "\\|", "");
}

Owned<SFormula> SRename_CreateFormula(std::string_view text, TextOut message) {
    std::size_t position = 0;
    Owned<SFormula> formula = SFormula_CreateFormula(text, SFormula_GetStdIntFuncs(), variables->assigns,
                                                     SFormulaType::Int, position, message);
    if (!formula) message.append(SPrintf_Format(" (#%d)", position));
    return formula;
}

bool SRename_CheckFormula(std::string_view text, const RenameScheme& scheme, TextOut message) {
    for (std::size_t i = 1; i < std::size(variableNames); ++i) {
        const SegmentKeyword keyword = variableKeywords[i];
        if (!StringOp_ContainsString(text, variableNames[i]) || SRename_IsKeyIncluded(&scheme, keyword))
            continue;
        std::string pattern, variable, part;
        Messages_GetMsg("SRename", 10, pattern);
        SRename_GetVariableName(static_cast<SRenameVariable>(i), true, variable);
        Messages_GetMsg("SRenamOp", static_cast<std::uint32_t>(keyword) + 1, part);
        message.set(SPrintf_Format(pattern, variable, part));
        return false;
    }
    return bool(SRename_CreateFormula(text, message));
}

void SRename_GetVariableName(SRenameVariable variable, bool localized, TextOut name) {
    const auto index = static_cast<std::uint32_t>(variable);
    if (localized) {
        Messages_GetMsg("SRename", index + 1, name);
    } else {
        name.set(index < std::size(variableNames) ? variableNames[index] : "???");
    }
}

RenameSource* SRename_GetSrcSegWithIndex(RenameScheme& scheme, std::size_t position) {
    return At(scheme.sources, position);
}

RenameDestination* SRename_GetDstSegWithIndex(RenameScheme& scheme, std::size_t position) {
    return At(scheme.destinations, position);
}

RenameSource* SRename_InsertSrcSeg(RenameScheme& scheme, std::size_t position, RenameSource source) {
    return Insert(scheme.sources, position, std::move(source));
}

RenameDestination* SRename_InsertDstSeg(RenameScheme& scheme, std::size_t position,
                                        RenameDestination destination) {
    if (destination.source && PlaceOf(scheme.sources, destination.source) == scheme.sources.end()) {
        SRename_error = Error::NoSegment;
        return nullptr;
    }
    return Insert(scheme.destinations, position, std::move(destination));
}

bool SRename_MoveDstSeg(RenameScheme& scheme, const RenameDestination* destination, std::size_t position) {
    std::list<RenameDestination>& list = scheme.destinations;
    const auto old = PlaceOf(list, destination);
    if (position == 0 || old == list.end()) return Fail(Error::NoSegment);
    const auto oldPosition = static_cast<std::size_t>(std::distance(list.begin(), old)) + 1;
    if (oldPosition <= position && position >= 2) --position;
    if (position > list.size()) return Fail(Error::NoSegment);
    std::list<RenameDestination> moved;
    moved.splice(moved.begin(), list, old);
    list.splice(std::next(list.begin(), static_cast<std::ptrdiff_t>(position - 1)), moved);
    SRename_error = Error::None;
    return true;
}

void SRename_DestroySeg(RenameScheme& scheme, const RenameSource* source) {
    const auto found = PlaceOf(scheme.sources, source);
    SRename_error = found == scheme.sources.end() ? Error::NoSegment : Error::None;
    if (found == scheme.sources.end()) return;
    scheme.destinations.remove_if(
        [&](const RenameDestination& destination) { return destination.source == source; });
    scheme.sources.erase(found);
}

void SRename_DestroySeg(RenameScheme& scheme, const RenameDestination* destination) {
    const auto found = PlaceOf(scheme.destinations, destination);
    SRename_error = found == scheme.destinations.end() ? Error::NoSegment : Error::None;
    if (found != scheme.destinations.end()) scheme.destinations.erase(found);
}
