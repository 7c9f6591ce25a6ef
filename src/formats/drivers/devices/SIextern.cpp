#include "formats/drivers/devices/SIextern.h"

#include "base/files/BOutIn.h"
#include "base/files/DirAcces.h"
#include "base/files/SFilMisc.h"
#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "base/texts/SPrintf.h"
#include "base/texts/SRegExpr.h"
#include "formats/common/ShellWords.h"
#include "formats/drivers/Drivers.h"
#include "formats/drivers/devices/SIpipe.h"
#include "image/SImageNames.h"
#include "image/SIqifOptions.h"

#include <deque>
#include <optional>

namespace {

constexpr std::string_view nfs = "/nfs/";

struct Converter {
    std::string suffix, description, pattern;
    std::string readProgram, readCommand, writeProgram, writeCommand;
    ChannelSet channelCounts{2};
    Owned<SRegExpr> expression;
};

constinit Lasting<std::optional<std::deque<Converter>>> converters;
constinit std::size_t cursor = 0;

// ---- The configuration ----------------------------------------------------------------------------------

// Its first colon can be escaped.
std::string TakeField(std::string_view& line) {
    std::string field;
    if (const std::size_t colon = line.find(':'); colon != npos && colon >= 2 && line[colon - 1] == '\\') {
        field.append(line.substr(0, colon - 1)).append(":");
        line.remove_prefix(colon + 1);
    }
    const std::string_view rest = line.substr(0, line.find(':'));
    line.remove_prefix(std::min(rest.size() + 1, line.size()));
    return field.append(rest);
}

ChannelSet ReadCounts(std::string_view field) {
    ChannelSet counts;
    for (std::uint32_t first = 0; !field.empty();) {
        field.remove_prefix(1); // the brace, or a separator
        if (!BConvert_StrToCard(field, first)) break;
        std::uint32_t last = first;
        if (field.starts_with('-') && !BConvert_StrToCard(field = field.substr(1), last)) break;
        for (std::uint32_t count = std::max(first, 1u); count <= std::min(last, 128u); ++count)
            counts.add(count - 1);
    }
    return counts;
}

void ReadRow(std::string_view line, std::deque<Converter>& list) {
    Converter row;
    row.suffix = TakeField(line);
    if (line.starts_with('{')) row.channelCounts = ReadCounts(TakeField(line));
    for (std::string* field : {&row.description, &row.pattern, &row.readProgram, &row.readCommand,
                               &row.writeProgram, &row.writeCommand}) {
        *field = TakeField(line);
    }
    if (row.suffix.empty() || row.description.empty() || row.readCommand.empty() || row.writeCommand.empty())
        return;
    row.expression = SRegExpr_Create(row.pattern);
    list.push_front(std::move(row));
}

const std::deque<Converter>& Converters() {
    if (*converters) return **converters;
    auto& list = converters->emplace();
    const ErrorLevel level;
    const BFileIO_Guard file(DirAcces_BPathLookup("YOLTENV", "imgExtern.cfg", FileAccessMode::Read));
    std::string line;
    for (bool more = bool(file); more;) {
        more = BOutIn_ReadString(file, line);
        ReadRow(std::string_view(line).substr(0, line.find('#')), list);
    }
    return list;
}

const Converter* Find(std::string_view suffix) {
    for (const Converter& converter : Converters()) {
        if (SRegExpr_Match(converter.expression, suffix)) return &converter;
    }
    return nullptr;
}

bool IsAvailable(std::string_view program) {
    std::string path;
    if (!program.empty() && (DirAcces_Access(program, AccessMode::Read) ||
                             DirAcces_Lookup("PATH", "", program, AccessMode::Read, path))) {
        return true;
    }
    Messages_SupplyAdditionalInfo("*** converter = " + std::string(program));
    return false;
}

// ---- Commands -------------------------------------------------------------------------------------------

struct Placeholder {
    char letter;
    std::vector<std::string> words; // quoted
    bool appended = false;          // when the command has no place for it
};

// In one pass, so that nothing inserted is read again. Where a place stands in quotes, they are left for each
// word: the shell would take the word's own quotes for text there, and run what they should protect.
std::string Fill(std::string_view pattern, std::vector<Placeholder> places) {
    std::string command, quote;
    const auto insert = [&](const Placeholder& place) {
        for (const std::string& word : place.words)
            command += word.starts_with('\'') ? quote + word + quote : word;
    };
    for (std::size_t i = 0; i < pattern.size(); ++i) {
        const char c = pattern[i], next = i + 1 < pattern.size() ? pattern[i + 1] : '\0';
        if (const auto place = std::ranges::find(places, next, &Placeholder::letter);
            c == '%' && place != places.end()) {
            insert(*place);
            places.erase(place);
            ++i;
            continue;
        }
        command += c;
        if (c == '\\' && quote != "'" && next != '\0') {
            command += pattern[++i];
        } else if ((c == '"' || c == '\'') && (quote.empty() || quote[0] == c)) {
            quote = quote.empty() ? std::string(1, c) : "";
        }
    }
    for (const Placeholder& place : places) {
        if (place.appended) insert(place);
    }
    return command;
}

Placeholder NameOf(const SImage& image) {
    return {'s', {ShellPath(image.name)}, true};
}

Placeholder Clauses(std::string_view options) {
    Placeholder place{'o', {}};
    char letter;
    for (std::string_view value; SIqif_GetClause(options, letter, value);)
        place.words.insert(place.words.end(),
                           {SPrintf_Format("-%c ", letter), value.empty() ? "" : ShellWord(value), " "});
    return place;
}

bool IsHost(std::string_view host) {
    return !host.empty() && host[0] != '-' && std::ranges::all_of(host, [](char c) {
        return (c < 128 && StringOp_IsAlpha(c)) || StringOp_IsDecimalNum(c) || c == '.' || c == '_' ||
               c == '-';
    });
}

bool OpenRemote(SImage& image, std::string_view options) {
    std::string_view host = image.name;
    host = host.starts_with(nfs) ? host.substr(nfs.size(), host.find('/', nfs.size()) - nfs.size()) : "";
    if (!IsHost(host)) {
        Messages_Error("SIextern", 2);
        return false;
    }
    const auto word = [](std::string_view text) {
        return ShellWord(ShellWord(text)) + " ";
    }; // for two shells
    return SIpipe_OpenCommand(image, SPrintf_Format("rcmd %s Feltrick %s%spipe.dev 2>/dev/null", host,
                                                    options.empty() ? "" : word(options), word(image.name)));
}

bool Open(SImage& image, std::string_view options) {
    return SIextern_Open(image, options,
                         image.name.starts_with(nfs) &&
                             SImage_FormatOfName(image.name) == SImageFormatCode::Shut);
}

bool SIextern_Create(SImage& image, std::string_view options) {
    const Converter* converter = Find(image.suffix);
    if (!converter || !IsAvailable(converter->writeProgram)) return false;
    const auto dots = [](double lines) { return Placeholder{'f', {SPrintf_Format("%1.6f", lines * 2.54)}}; };
    SImage_NewFileInPlace(image, image.name); // converters go by the suffix
    return SIpipe_CreateCommand(image,
                                Fill(converter->writeCommand, {dots(image.linesCMx), dots(image.linesCMy),
                                                               Clauses(options), NameOf(image)}),
                                options);
}

void SIextern_Capabilities(SImageAccess, std::string_view, SImageCaps& caps) {
    const Converter* converter = Find(SFilMisc_SuffixOf(caps.name));
    caps.channelCounts = converter ? converter->channelCounts : ChannelSet{2};
}

} // namespace

constinit const SImageFormat SIextern_format{.reads = {SImageScanOrder::TopBottom},
                                             .writes = {SImageScanOrder::TopBottom},
                                             .open = Open,
                                             .create = SIextern_Create,
                                             .inquire = SIextern_Capabilities};

bool SIextern_RecognizeFormat(std::string_view suffix) {
    return Find(suffix) != nullptr;
}

bool SIextern_Format(TextOut description, TextOut suffix, TextOut pattern) {
    if (cursor == Converters().size()) {
        cursor = 0;
        return false;
    }
    const Converter& converter = Converters()[cursor++];
    description.set(converter.description);
    suffix.set(converter.suffix);
    pattern.set(converter.pattern);
    return true;
}

bool SIextern_Open(SImage& image, std::string_view options, bool remote) {
    if (remote) return OpenRemote(image, options);
    const Converter* converter = Find(image.suffix);
    return converter && IsAvailable(converter->readProgram) &&
           SIpipe_OpenCommand(image, Fill(converter->readCommand, {NameOf(image)}));
}
