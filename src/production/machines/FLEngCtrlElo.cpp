// The file ".elo.ref".
#include "production/machines/FLEngCtrl.h"

#include "base/files/DirAcces.h"
#include "containers/text/FollowedFile.h"
#include "engravers/EngraverFiles.h"
#include "engravers/ohio/SExpOhio.h"

#include <map>

namespace {

constexpr std::string_view numberWord = "CYLNUMBER ";

bool ByNumber(const FLEngCtrlEloOwner& owner) {
    return owner.remote && owner.kind == FLEngCtrlKind::ByCylinderNumber && !owner.cylinderNumber.empty();
}

struct EloDatabase {
    std::string local, remote;
    std::map<std::string, std::string> byNumber;
    bool unread = false; // there, but not to be read: never saved over

    explicit EloDatabase(std::string_view dataFile) {
        std::vector<std::string> lines;
        unread = !EngraverFiles_ReadLines(FLEngCtrl_GetEloRefFilename(dataFile), lines) &&
                 EngraverFiles_ioError != ioNotFound;
        lines.resize(std::max<std::size_t>(lines.size(), 2));
        local = lines[0];
        remote = lines[1];
        for (const std::string& line : std::span(lines).subspan(2)) {
            const std::size_t colon = line.find(": ");
            if (line.starts_with(numberWord) && colon != std::string::npos)
                byNumber[line.substr(numberWord.size(), colon - numberWord.size())] = line.substr(colon + 2);
        }
    }

    std::string& NameFor(const FLEngCtrlEloOwner& owner) {
        if (ByNumber(owner)) return byNumber[owner.cylinderNumber];
        return owner.remote ? remote : local;
    }
};

} // namespace

std::string FLEngCtrl_HiddenBeside(std::string_view path, std::string_view suffix) {
    std::string directory, name;
    DirAcces_ExcludePath(path, directory, name);
    return DirAcces_IncludePath(directory, "." + EngraverFiles_WithSuffix(name, suffix));
}

std::string FLEngCtrl_GetEloRefFilename(std::string_view dataFile) {
    return FLEngCtrl_HiddenBeside(dataFile, ".elo.ref");
}

std::string FLEngCtrl_LoadLocalEloFilename(std::string_view dataFile) {
    return EloDatabase(dataFile).local;
}

std::string FLEngCtrl_LoadRemoteEloFilename(std::string_view dataFile, std::string_view cylinderNumber,
                                            FLEngCtrlKind kind) {
    return EloDatabase(dataFile).NameFor({true, kind, "", std::string(cylinderNumber), ""});
}

void FLEngCtrl_SaveEloFilename(std::string_view dataFile, std::string_view name,
                               const FLEngCtrlEloOwner& owner) {
    EloDatabase database(dataFile);
    if (database.unread) return;
    database.NameFor(owner) = name;
    std::string text = database.local + "\n" + database.remote + "\n";
    for (const auto& [number, elo] : database.byNumber)
        text.append(numberWord).append(number).append(": ").append(elo).append("\n");
    EngraverFiles_Save(FLEngCtrl_GetEloRefFilename(dataFile), text);
}

void FLEngCtrl_CopyEloRefFile(std::string_view dataFile, std::string_view fromDirectory,
                              std::string_view toDirectory, bool move) {
    const std::string name = EngraverFiles_NameOf(FLEngCtrl_GetEloRefFilename(dataFile));
    (move ? DirAcces_MoveFile : DirAcces_CopyFile)(DirAcces_IncludePath(fromDirectory, name),
                                                   DirAcces_IncludePath(toDirectory, name));
}

bool FLEngCtrl_RecyclableEloFilename(std::string_view candidate, std::string_view exportDirectory,
                                     const FLEngCtrlEloOwner& owner) {
    if (candidate.empty() ||
        candidate != DirAcces_IncludePath(exportDirectory, EngraverFiles_NameOf(candidate)))
        return false;
    if (!FileStamp::Of(candidate).exists()) return true;
    std::string recorded;
    if (!SExpOhio_ParseLayoutForCylName(candidate, recorded)) return false;
    if (recorded == owner.cylinderName || recorded == owner.cylinderNumber) return true;
    std::string numbered = owner.cylinderName;
    const std::size_t order = numbered.find(owner.orderName);
    return ByNumber(owner) && order != std::string::npos &&
           recorded == numbered.replace(order, owner.orderName.size(), owner.cylinderNumber);
}
