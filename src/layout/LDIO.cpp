#include "layout/LDIO.h"

#include "base/files/FileReplacement.h"
#include "base/messages/Messages.h"
#include "containers/text/SEchoBuf.h"
#include "containers/text/Scanner.h"
#include "layout/LDscheme.h"

constinit std::uint8_t LDIO_lioError = lioNone;

namespace {

using SaveSeparations = decltype(SColSepa_Save);

bool Fail(LDIOError code, std::string_view fileName) {
    LDIO_lioError = code;
    Messages_SupplyAdditionalInfo(fileName);
    Messages_Error("LDIO", code);
    return false;
}

std::int32_t ChannelsOf(const LDpages& page) {
    return static_cast<std::int32_t>(page.backplane.channels);
}

bool WriteText(FileIO file, const LDpages& page, LDpagesParts parts) {
    ErrorLevel level;
    const bool generated = LDpages_Generate(file, page, parts);
    FileIO_Sync(file); // a file server tells of its full disk only now
    if (Messages_ErrorCount(true) == 0) return !level.Catch() && generated;
    level.End(); // the caller gets the reasons
    return false;
}

// The new layout is whole before the separations are saved, and takes its place only after them.
bool Write(std::string_view fileName, LDpages& page, LDpagesParts parts, SaveSeparations saveSeparations) {
    LDscheme_Body();
    LDIO_lioError = lioNone;
    ErrorLevel level;
    FileReplacement replacement(fileName);
    bool written = replacement.file() && WriteText(replacement.file(), page, parts);
    for (SColSepaChannel& separation : page.separations) // its file does so, and cylinders go by the name
        if (separation.kind == SColSepaKind::Black) separation.name = "Black";
    if (written) saveSeparations(fileName, ChannelsOf(page), page.separations);
    written = replacement.Finish(written && SColSepa_error == sepNone, FileSync::No); // synced already
    level.End();
    if (!written) return Fail(lioNotOpened, fileName);
    page.fileName = UpToNul(fileName);
    return true;
}

Owned<LDpages> Parse(FileIO file) {
    const bool longStrings = Scanner_LongStrings(true), messages = SEchoBuf_MessageOnError(true);
    Scanner_SetInput(file);
    Scanner_GetSym();
    Owned<LDpages> page = LDpages_Parse();
    Scanner_LongStrings(longStrings);
    SEchoBuf_MessageOnError(messages);
    return SEchoBuf_errorCount == 0 ? std::move(page) : nullptr;
}

} // namespace

bool LDIO_Write(std::string_view fileName, LDpages& page, LDpagesParts parts) {
    return Write(fileName, page, parts, SColSepa_Save);
}

bool LDIO_WriteAlwaysSepa(std::string_view fileName, LDpages& page, LDpagesParts parts) {
    return Write(fileName, page, parts, SColSepa_SaveAlways);
}

bool LDIO_Read(std::string_view fileName, Owned<LDpages>& page) {
    LDscheme_Body();
    LDIO_lioError = lioNone;
    const FileIO_Guard file(FileIO_Open(fileName, FileAccessMode::Read));
    if (!file) return Fail(lioNotOpened, fileName);
    Owned<LDpages> read = Parse(file);
    if (!read) return Fail(lioNotParsed, fileName);
    ErrorLevel level;
    SColSepa_Load(fileName, ChannelsOf(*read), read->separations);
    level.End();
    if (SColSepa_error != sepNone) return Fail(lioNotParsed, fileName); // a save would remove the colours

    read->fileName = UpToNul(fileName); // which may be the old page's
    page = std::move(read);
    return true;
}
