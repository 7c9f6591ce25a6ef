// The part of SColMap that reads and writes its files.

#include "colour/SColMap.h"

#include "base/files/BOutIn.h"
#include "base/files/FileReplacement.h"
#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "base/texts/SPrintf.h"
#include "base/texts/StringOp.h"

#include <algorithm>

namespace {

using enum SColMapError;

constexpr std::size_t processColors = 4;

// Every step answers FALSE at the first error, which it leaves in SColMap_error.
class Reader {
public:
    Reader(BFileIO file, SColMap& dictionary) : file_(file), dictionary_(dictionary) {}

    bool Read() {
        constexpr std::string_view keys[] = {"/ColorTableVersion", "/Map", "/Colors", "/Opaqueness",
                                             "/SpotColorOrder"};
        if (!Expect("<<")) return false;
        if (Peek().empty()) return Fail(Version);
        return std::ranges::count(keys, Peek()) > 0 ? Version1() : Version0();
    }

private:
    bool Version0() {
        return OrderColors() && Expect("<<") && List(&Reader::Mapping) &&
               (Word() != "<<" || List(&Reader::Opacity));
    }

    bool Version1() { return List(&Reader::Item); }

    bool Item() {
        const std::string key = Word();
        if (key == "/ColorTableVersion") return Word() == "1" || Fail(Version);
        if (key == "/Map") return Expect("<<") && List(&Reader::Mapping);
        Word(); // the list's "<<"
        if (key == "/Colors") return OrderColors();
        if (key == "/Opaqueness") return List(&Reader::Opacity);
        return key == "/SpotColorOrder" ? List(&Reader::SpotOrder) : Fail(UnknownKey);
    }

    bool List(bool (Reader::*entry)()) {
        while (Peek() != ">>") {
            if (Peek().empty()) return Fail(Syntax);
            if (!(this->*entry)()) return false;
        }
        return Expect(">>");
    }

    bool OrderColors() {
        dictionary_.orderColors.clear();
        return List(&Reader::OrderColor) && SColMap_OrderChannels(dictionary_) > 0;
    }

    bool OrderColor() {
        if (dictionary_.orderColors.size() == SColMap_mostOrderColors) return Fail(Index);
        std::string name;
        if (!Name(name)) return false;
        SColMapOrderColor colour{.kind = SColSepaKind::Spot};
        colour.name.set(name);
        if (Peek() == "null") {
            Word();
            colour.kind = SColMap_GetColorCategory(name);
        } else {
            if (!Take('[')) return Fail(Syntax);
            for (double& part : colour.cmyk) {
                if (Peek().empty() || !BConvert_StrToReal(rest_, part)) return Fail(Syntax);
                part *= 100;
            }
            if (!Take(']')) return Fail(Syntax);
            colour.cmykDefined = true;
        }
        dictionary_.orderColors.push_back(colour);
        return true;
    }

    bool Mapping() {
        std::string key, value;
        if (!Name(key) || !Name(value)) return false;
        const bool treatment = SColMap_IsDefaultColorValue(value);
        if (SColMap_IsQuelorDefaultSpotColorName(key)) {
            dictionary_.defaultSpotColor = SColMap_GetDefaultSpotColorIndex(value);
            return treatment || Fail(Syntax);
        }
        if (SColMap_IsQuelorColorName(key)) return true; // they only repeat the order colours
        const std::int32_t index =
            treatment ? SColMap_GetDefaultColorIndex(value) : SColMap_OrderColorIndex(dictionary_, value);
        SColMap_EnterMapping(key, SColMap_GetColorCategory(key), index, dictionary_);
        return true;
    }

    bool Opacity() {
        std::string name;
        double opacity = 0;
        if (!Name(name) || !Number(opacity)) return false;
        if (!(opacity >= 0 && opacity <= 100)) return Fail(SColMapError::Opacity);
        if (const std::int32_t index = SColMap_OrderColorIndex(dictionary_, name); index >= 0)
            dictionary_.orderColors[static_cast<std::size_t>(index)].opacity = opacity;
        return SColMap_error == None;
    }

    bool SpotOrder() {
        std::string name;
        double position = 0;
        return Name(name) && Number(position);
    }

    // ---- Words

    // The next one, which `rest_` then begins with. An empty line is the end of the input.
    std::string_view Peek() {
        rest_ = StringOp_Stripped(rest_);
        if (rest_.empty() && !ended_) {
            BOutIn_NextLine(file_, line_);
            rest_ = StringOp_Stripped(line_);
            ended_ = rest_.empty();
        }
        return rest_.substr(0, rest_.find(' '));
    }

    std::string Word() {
        const std::string_view word = Peek();
        rest_.remove_prefix(word.size());
        return std::string(word);
    }

    bool Expect(std::string_view word) { return Word() == word || Fail(Syntax); }

    bool Take(char first) {
        if (!Peek().starts_with(first)) return false;
        rest_.remove_prefix(1);
        return true;
    }

    bool Name(std::string& name) {
        if (!Take('(')) {
            Take('/');
            name = SColMap_ReEscapeMeta(Word());
            return (!name.empty() && name != ">>") || Fail(Syntax);
        }
        const std::size_t end = rest_.find(')');
        if (end == npos) return Fail(Syntax);
        name = SColMap_ReEscapeMeta(rest_.substr(0, end));
        rest_.remove_prefix(end + 1);
        return Expect("cvn");
    }

    bool Number(double& value) {
        const std::string word = Word();
        std::string_view digits = word;
        return (BConvert_StrToReal(digits, value) && digits.empty()) || Fail(Syntax);
    }

    static bool Fail(SColMapError error) {
        SColMap_error = error;
        return false;
    }

    BFileIO file_;
    SColMap& dictionary_;
    std::string line_;
    std::string_view rest_; // of it
    bool ended_ = false;
};

// Process colours are known by their names, so they get no others.
std::string NameOf(SColSepaKind kind, std::string_view name) {
    constexpr std::string_view process[] = {"/Cyan", "/Magenta", "/Yellow", "/Black"};
    if (kind < SColSepaKind::Spot) return std::string(process[static_cast<std::size_t>(kind)]);
    return kind == SColSepaKind::Spot ? "(" + SColMap_EscapeMeta(name) + ") cvn" : "/None";
}

std::string ValueOf(const SColMap& dictionary, std::int32_t value) {
    if (value == SColMap_toCmyk) return "/ToCmyk";
    if (value == SColMap_leaveMeUnchanged) return "/LeaveMeUnchanged";
    if (value >= std::int32_t{SColMap_mostOrderColors}) SColMap_error = Unresolved;
    if (value < 0 || value >= std::ssize(dictionary.orderColors)) return "/None";
    const SColMapOrderColor& colour = dictionary.orderColors[static_cast<std::size_t>(value)];
    return NameOf(colour.kind, colour.name);
}

std::string TextOf(const SColMap& dictionary) {
    const std::vector<SColMapOrderColor>& orderColors = dictionary.orderColors;
    std::string colours, map, opacities, spotOrder;
    std::int32_t spots = 0;
    for (const SColMapOrderColor& colour : orderColors) {
        const std::string name = NameOf(colour.kind, colour.name);
        if (colour.kind < SColSepaKind::Spot) colours += "  " + name + " null\n";
        if (colour.kind != SColSepaKind::Spot) continue;
        const auto [c, m, y, k] = colour.cmyk;
        colours +=
            SPrintf_Format("  %s [ %4.2f %4.2f %4.2f %4.2f ]\n", name, c / 100, m / 100, y / 100, k / 100);
        if (colour.opacity > 0.1) opacities += SPrintf_Format("  %s %5.2f\n", name, colour.opacity);
        spotOrder += SPrintf_Format("  %s %d\n", name, ++spots);
    }
    for (const SColMapEntry& entry : dictionary.map)
        if (!SColMap_IsQuelorColorName(entry.name))
            map += SPrintf_Format("  %s %s\n", NameOf(entry.category, entry.name),
                                  ValueOf(dictionary, entry.value));
    for (std::size_t i = processColors; i < SColMap_mostOrderColors; ++i)
        map += SPrintf_Format("  /QuelorOrderColor%02d %s\n", i - processColors + 1,
                              i < orderColors.size() ? NameOf(SColSepaKind::Spot, orderColors[i].name)
                                                     : "/None");
    map += SPrintf_Format("  /QuelorDefaultSpotColor %s\n",
                          SColMap_GetDefaultColorValue(dictionary.defaultSpotColor));

    const auto list = [](const std::string& key, const std::string& lines) {
        return key + " << \n" + lines + "  >>\n";
    };
    std::string text = "<< \n/ColorTableVersion 1\n" + list("/Colors", colours) + list("/Map", map);
    if (!opacities.empty()) text += list("/Opaqueness", opacities);
    if (spots > 0) text += list("/SpotColorOrder", spotOrder);
    return text + ">>\n";
}

} // namespace

void SColMap_Load(std::string_view path, SColMap& dictionary) {
    dictionary = {.fileName = std::string(UpToNul(path)), .defaultSpotColor = dictionary.defaultSpotColor};
    const ErrorLevel level;
    const BFileIO_Guard file(BFileIO_Open(dictionary.fileName, FileAccessMode::Read));
    SColMap_error = file ? None : NotOpened;
    if (file) Reader(file, dictionary).Read();
}

std::optional<SColMap> SColMap_CreateAndLoad(std::string_view path) {
    SColMap dictionary;
    SColMap_Load(path, dictionary);
    if (SColMap_error != None) return std::nullopt;
    return dictionary;
}

void SColMap_Save(SColMap& dictionary, std::string_view path) {
    if (SColMap_OrderChannels(dictionary) == 0) return;
    const ErrorLevel level;
    if (FileReplacement_Save(path, TextOf(dictionary))) {
        dictionary.fileName = std::string(UpToNul(path));
    } else {
        SColMap_error = NotCreated;
    }
}
