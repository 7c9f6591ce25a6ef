#include "colour/SICCbase.h"

#include "base/files/BPOutIn.h"
#include "base/messages/Messages.h"
#include "base/texts/SCharEncod.h"
#include "base/texts/SPrintf.h"
#include "containers/numbers/STrans2D.h"

#include <algorithm>
#include <cmath>
#include <ctime>

constinit std::uint8_t SICCbase_error = iccNone;

namespace {

constexpr std::string_view spaces[] = {"GRAY", "RGB ", "Lab ", "CMYK", "XYZ ", "1CLR", "2CLR",
                                       "3CLR", "4CLR", "5CLR", "6CLR", "7CLR", "8CLR", "9CLR",
                                       "ACLR", "BCLR", "CCLR", "DCLR", "ECLR", "FCLR"};
constexpr std::string_view classes[] = {"scnr", "mntr", "prtr", "link", "spac", "abst", "nmcl"};
constexpr std::string_view linkTypes[] = {"standardICC", "linkICC", "inkControl", "inkSaving"};
constexpr std::int32_t libraryIntents[] = {0, 1, 2, 3, 10, 13, 15, 16, 11, 12, 14, 19, 28};

std::uint32_t Signature(std::string_view letters) {
    return LoadNumber<std::uint32_t>(letters.data(), ByteOrder::BigEndian);
}

// An open profile, with the byte order of its tags for as long as it lives. After a failed read all is 0.
class Profile {
public:
    explicit Profile(std::string_view path) : file_(BFileIO_Open(path, FileAccessMode::Read)) {
        SICCbase_error = file_ ? iccNone : iccNotOpened;
        SICCbase_SetByteOrder(ByteOrder::BigEndian);
    }

    bool ReadHeader(SICCbaseProfileInfo& info) {
        SICCbaseHeader header;
        if (file_ && !SICCbase_ReadHeader(file_, header)) SICCbase_error = iccNoProfile;
        if (SICCbase_error == iccNone) SICCbase_ConvertHeader(header, info);
        return SICCbase_error == iccNone;
    }

    bool ReadTags() { return file_ && (tags_ = SICCbase_ReadTagTable(file_)); }

    std::string Description() {
        constexpr std::uint32_t longestPlain = 65536, longestWide = 1024;
        const SICCbaseTag* tag = Seek("desc");
        if (!tag) return "";
        const std::uint32_t type = Number();
        Number(); // reserved
        if (type == Signature("desc")) return Bytes(Number(), longestPlain);
        if (type != Signature("mluc")) return "";
        for (int i = 0; i < 3; ++i) Number(); // the records' count and size, and the first one's language
        const std::uint32_t length = Number(), offset = Number();
        BFileIO_Seek64(file_, std::int64_t{tag->offset} + offset, SeekOrigin::Start);
        static constinit Lasting<Owned<SCharEncod>> recoder;
        if (!*recoder) *recoder = SCharEncod_Create(SCharEncod_utf_16BE, SCharEncod_iso8859_1);
        std::string text;
        SCharEncod_RecodeString16(*recoder, Bytes(length, longestWide), text);
        return text;
    }

    // The numbers of a tag that has this type and no more than these.
    bool Reals(std::string_view name, std::string_view type, std::span<double> values) {
        const SICCbaseTag* tag = Seek(name);
        if (!tag || tag->size != 8 + 4 * values.size() || Number() != Signature(type)) return false;
        Number(); // reserved
        return std::ranges::all_of(
            values, [&](double& value) { return SICCbase_ReadS15Fixed16Number(file_, value); });
    }

private:
    const SICCbaseTag* Seek(std::string_view name) {
        const auto tag = tags_->find(Signature(name));
        if (tag == tags_->end()) return nullptr;
        BFileIO_Seek64(file_, tag->second.offset, SeekOrigin::Start);
        return &tag->second;
    }

    std::uint32_t Number() {
        std::uint32_t value = 0;
        BPOutIn_Read32Card32(file_, value);
        return value;
    }

    std::string Bytes(std::uint32_t count, std::uint32_t most) {
        std::string bytes(count <= most ? count : 0, '\0');
        BFileIO_Read(file_, bytes.data(), bytes.size());
        return BFileIO_ioError == ioNone ? bytes : "";
    }

    ErrorLevel level_;
    ByteOrderScope order_;
    BFileIO_Guard file_;
    std::optional<SICCbaseTagTable> tags_;
};

} // namespace

void SICCbase_Error(std::uint8_t code, std::string_view text) {
    std::string message;
    Messages_GetMsg("SICCbase", 100u + code, message); // text 1 names a colour space
    Messages_SupplyAdditionalInfo(SPrintf_Format(message, text));
    SICCbase_error = code;
}

bool SICCbase_GetProfileInfo(std::string_view path, SICCbaseProfileInfo& info) {
    if (Profile(path).ReadHeader(info = {})) return true;
    SICCbase_Error(SICCbase_error, path);
    return false;
}

bool SICCbase_GetDisplayProfileInfo(std::string_view path, SICCbaseDisplayInfo& info) {
    Profile profile(path);
    if (!profile.ReadHeader(info = {}) || !profile.ReadTags()) return false;
    double white[3], a[9];
    if (profile.Reals("lumi", "XYZ ", white)) info.luminance = white[1];
    if (!profile.Reals("wtpt", "XYZ ", white) || !profile.Reals("chad", "sf32", a)) return true;

    // The profile's white is adapted to D50; the display's own lies before that.
    const STrans2DMatrix back =
        STrans2D_MatInvert2D({{{a[0], a[1], a[2]}, {a[3], a[4], a[5]}, {a[6], a[7], a[8]}}});
    const auto own = [&](std::size_t i) {
        return back[i][0] * white[0] + back[i][1] * white[1] + back[i][2] * white[2];
    };
    const double temperature = SICCbase_CalcColorTemperature(own(0), own(1), own(2));
    if (std::isfinite(temperature)) info.temperature = temperature;
    return true;
}

bool SICCbase_GetProfileName(std::string_view path, TextOut name) {
    Profile profile(path);
    if (!name.set(profile.ReadTags() ? profile.Description() : "")) name.set("");
    return !name.view().empty();
}

bool SICCbase_ReadHeader(BFileIO file, SICCbaseHeader& header) {
    std::array<std::byte, 72> bytes;
    const ErrorLevel level;
    BFileIO_Read(file, bytes.data(), bytes.size());
    if (BFileIO_ioError != ioNone) return false;
    for (const ByteOrder order : {ByteOrder::BigEndian, ByteOrder::LittleEndian}) {
        const auto at = [&](std::size_t offset) { return LoadNumber<std::uint32_t>(&bytes[offset], order); };
        if (at(36) != Signature("acsp")) continue;
        header = {.profileClass = at(12), .colorSpace = at(16), .connectionSpace = at(20), .intent = at(64)};
        for (std::size_t i = 0; i < header.created.size(); ++i)
            header.created[i] = LoadNumber<std::uint16_t>(&bytes[24 + 2 * i], order);
        return true;
    }
    return false;
}

void SICCbase_ConvertHeader(const SICCbaseHeader& header, SICCbaseProfileInfo& info) {
    const auto [year, month, day, hour, minute, second] = header.created;
    std::tm time{};
    time.tm_year = year - 1900, time.tm_mon = month - 1, time.tm_mday = day;
    time.tm_hour = hour, time.tm_min = minute, time.tm_sec = second;
    info = {.colorSpace = SICCbase_SignatureToColorSpace(header.colorSpace),
            .connectionSpace = SICCbase_SignatureToColorSpace(header.connectionSpace),
            .profileClass = SICCbase_SignatureToProfileClass(header.profileClass),
            .intent = static_cast<SICCbaseIntent>(header.intent <= 3 ? header.intent : 0),
            .colorSpaceSignature = header.colorSpace,
            .connectionSpaceSignature = header.connectionSpace,
            .created = std::max<std::int64_t>(timegm(&time), -1)};
}

void SICCbase_SetByteOrder(ByteOrder order) {
    BTypes_SetByteOrder16(order);
    BTypes_SetByteOrder32(order);
}

void SICCbase_ResetByteOrder() {
    SICCbase_SetByteOrder(ByteOrder::LittleEndian);
}

void SICCbase_SwapByteOrder(BytesOut field) {
    std::ranges::reverse(field);
}

std::optional<SICCbaseTagTable> SICCbase_ReadTagTable(BFileIO file) {
    const ErrorLevel level;
    const auto read = [&](std::uint32_t& value) {
        BPOutIn_Read32Card32(file, value);
        return BFileIO_ioError == ioNone;
    };
    BFileIO_Seek64(file, 128, SeekOrigin::Start);
    std::uint32_t count = 0;
    if (BFileIO_ioError != ioNone || !read(count)) return std::nullopt;
    SICCbaseTagTable table;
    for (std::uint32_t signature = 0; count > 0; --count)
        if (!read(signature) || !read(table[signature].offset) || !read(table[signature].size))
            return std::nullopt;
    return table;
}

bool SICCbase_ReadS15Fixed16Number(BFileIO file, double& value) {
    std::int32_t stored = 0;
    BPOutIn_Read32Int32(file, stored);
    value = stored / 65536.0;
    return BFileIO_ioError == ioNone;
}

double SICCbase_CalcColorTemperature(double x, double y, double z) { // McCamy's approximation
    const double sum = x + y + z, n = (x / sum - 0.332) / (y / sum - 0.1858);
    return 3525 * n * n - 449 * n * n * n - 6823.3 * n + 5520.33;
}

SICCbaseColorSpace SICCbase_SignatureToColorSpace(std::uint32_t signature) {
    return static_cast<SICCbaseColorSpace>(std::ranges::find(spaces, signature, Signature) - spaces);
}

std::uint32_t SICCbase_ColorSpaceToSignature(SICCbaseColorSpace space) {
    return space < SICCbaseColorSpace::Unknown ? Signature(spaces[static_cast<std::size_t>(space)]) : 0;
}

SICCbaseClass SICCbase_SignatureToProfileClass(std::uint32_t signature) {
    return static_cast<SICCbaseClass>(std::ranges::find(classes, signature, Signature) - classes);
}

void SICCbase_ColorSpaceToString(SICCbaseColorSpace space, bool localized, TextOut name) {
    if (space >= SICCbaseColorSpace::Unknown) {
        name.set("");
    } else if (space != SICCbaseColorSpace::Gray) {
        const std::string_view letters = spaces[static_cast<std::size_t>(space)];
        name.set(letters.substr(0, letters.find(' ')));
    } else if (localized) {
        Messages_GetMsg("SICCbase", 1, name);
    } else {
        name.set("Monochrome");
    }
}

SICCbaseColorSpace SICCbase_StringToColorSpace(std::string_view name) {
    for (std::size_t i = 0; i < std::size(spaces); ++i) {
        std::string known;
        SICCbase_ColorSpaceToString(static_cast<SICCbaseColorSpace>(i), false, known);
        if (known == UpToNul(name)) return static_cast<SICCbaseColorSpace>(i);
    }
    return SICCbaseColorSpace::Unknown;
}

bool SICCbase_IsConnectionSpace(SICCbaseColorSpace space) {
    return space == SICCbaseColorSpace::Lab || space == SICCbaseColorSpace::XYZ;
}

bool SICCbase_IsSpotColorSpace(SICCbaseColorSpace space) {
    return space >= SICCbaseColorSpace::Color5 && space <= SICCbaseColorSpace::Color15;
}

std::string_view SICCbase_IntentToString(SICCbaseIntent intent) {
    constexpr std::string_view names[] = {"Perceptual",
                                          "Relative colorimetric",
                                          "Saturation",
                                          "Absolute colorimetric",
                                          "Black compensation",
                                          "Gammut compression",
                                          "Relative compression",
                                          "Absolute compression",
                                          "Absolute perceptual",
                                          "Absolute lightener compression",
                                          "Perceptual compression",
                                          "Relative lightness"};
    const auto index = static_cast<std::size_t>(intent);
    return index < std::size(names) ? names[index] : "Unknown rendering intent";
}

bool SICCbase_IsStandardIntent(SICCbaseIntent intent) {
    return intent <= SICCbaseIntent::AbsoluteColorimetric;
}

std::int32_t SICCbase_IntentToCLIntent(SICCbaseIntent intent) {
    const auto index = static_cast<std::size_t>(intent);
    return index < std::size(libraryIntents) ? libraryIntents[index] : 0;
}

SICCbaseIntent SICCbase_CLIntentToIntent(std::int32_t number) {
    const auto found = std::ranges::find(libraryIntents, number);
    return static_cast<SICCbaseIntent>(found == std::end(libraryIntents) ? 0 : found - libraryIntents);
}

std::string_view SICCbase_LinkTypeToString(SICCbaseLinkType type) {
    const auto index = static_cast<std::size_t>(type);
    return index < std::size(linkTypes) ? linkTypes[index] : "???";
}

SICCbaseLinkType SICCbase_StringToLinkType(std::string_view name) {
    const auto found = std::ranges::find(linkTypes, UpToNul(name));
    return static_cast<SICCbaseLinkType>(found == std::end(linkTypes) ? 0 : found - linkTypes);
}

void SICCbase_InitLinkOptRec(SICCbaseLinkOptions& options, SICCbaseLinkType type) {
    options = {.type = type};
    if (type == SICCbaseLinkType::LinkICC) options.ofType = SICCbaseLinkOptions::OfLink{};
    if (type == SICCbaseLinkType::InkControl || type == SICCbaseLinkType::InkSaving)
        options.ofType = SICCbaseLinkOptions::OfInks{};
}
