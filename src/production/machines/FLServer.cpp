#include "production/machines/FLServer.h"

#include "base/files/BOutIn.h"
#include "base/files/DirAcces.h"
#include "base/files/FileReplacement.h"
#include "base/messages/Messages.h"
#include "base/process/Processe.h"
#include "base/texts/SPrintf.h"
#include "base/texts/StringOp.h"
#include "containers/text/SDataIOFields.h"
#include "production/FLDirs.h"
#include "std/base/libbase/FileUtils.h"

namespace {

using enum FLServerConnection;

constexpr std::string_view connections[] = {"unknown", "nfs", "rcp", "ftp", "scp"};
constexpr std::string_view subfolders[] = {"no_subfolder", "order_subfolder"};
constexpr std::string_view renameModes[] = {"no_rename", "rename_as_sepname"};

void Fields(SDataIOFields& io, FLServer& server) {
    const auto text = [&](std::string_view key, auto& value) {
        if (io.when(!value.empty())) io(key, value);
    };
    io("CONNECTION", server.connection, connections);
    text("DESCRIPTION", server.description);
    text("HOST", server.host);
    text("FOLDER", server.folder);
    text("LOCALDATACOPYFOLDER", server.localDataCopyFolder);
    text("USER", server.user);
    text("PASSWORD", server.password);
    io("SUBFOLDER", server.subfolder, subfolders);
    io("RENAMEMODE", server.renameMode, renameModes);
    text("DATANAMESCHEME", server.dataNameScheme);
}

using Command = std::vector<std::string>;

Command CommandFor(const FLServer& server, std::string source, const std::string& target) {
    if (server.connection == Ftp)
        return {"Ostrev", server.host.str(), server.user.str(), server.password.str(), source, target};
    if (!source.starts_with('/')) source.insert(0, "./"); // neither "-x" nor "a:b" would be a local file
    const std::string host = server.host.str() + ":";
    if (server.connection == Rcp) return {"rcp", source, host + ShellQuote(target)}; // for the host's shell
    const std::string login = server.user.empty() ? "" : server.user.str() + "@";
    return {"scp", "-oBatchMode=yes", source, login + host + target};
}

std::string Shown(Command command) {
    if (command[0] == "Ostrev") command[3] = "***";
    std::string text = command[0];
    for (std::size_t i = 1; i < command.size(); ++i) text += " \"" + command[i] + "\"";
    return text;
}

// Without a shell: its commands may be logged.
bool Run(const Command& command) {
    const ErrorLevel level;
    const int pid = Processe_Fork();
    if (pid < 0) return false;
    if (pid == 0) Processe_Exec(command[0], command);
    bool failed = true;
    while (Processe_WaitPID(pid, true, failed) != pid) {
        if (Processe_prError != prInterrupted) return false;
        Processe_ServeSignals();
    }
    return !failed;
}

// What lies there already stays until all of the new file has arrived beside it.
bool Deliver(std::string_view source, std::string_view target) {
    const ErrorLevel level;
    if (DirAcces_FilesEqual(source, target)) return false; // whoever then removes the source would lose it
    FileReplacement replacement(target);
    return replacement.Finish(replacement.file() && DirAcces_CopyFile(source, replacement.temporary()));
}

std::string StoredDigest(const std::string& path) {
    const BFileIO_Guard file(BFileIO_Open(path, FileAccessMode::Read));
    std::string line;
    if (file) BOutIn_ReadString(file, line);
    std::string_view rest = line;
    if (rest.starts_with('\\')) rest.remove_prefix(1); // the mark of a name with escapes
    return std::string(StringOp_NextWord(rest));
}

} // namespace

void FLServer_Parse(FLServer& server) {
    SDataIO_Parse(server = {}, Fields);
}

void FLServer_Generate(SIdPoolId key, const FLServer& server) {
    SDataIO_Generate(key, server, Fields);
}

bool FLServer_IsValid(const FLServer& server) {
    if (server.connection == Nfs) return !server.folder.empty();
    if (server.connection == Unknown || server.host.empty()) return false;
    return server.connection != Ftp || (!server.user.empty() && !server.password.empty());
}

std::string FLServer_GetDesc(const FLServer& server) {
    if (!server.description.empty() || server.connection == Unknown) return server.description.str();
    if (server.connection == Nfs) return server.folder;
    if (server.connection == Ftp)
        return SPrintf_Format("ftp://%s@%s%s", server.user, server.host, server.folder);
    return SPrintf_Format("%s:%s", server.host, server.folder);
}

std::string FLServer_GetNFSDestinationPath(const FLServer& server, std::string_view subdirectory,
                                           std::string_view order) {
    if (server.connection == Unknown) return "";
    if (server.connection != Nfs) return DirAcces_IncludePath("/nfs/" + server.host.str(), server.folder);
    if (subdirectory.empty() && server.subfolder == FLServerSubfolder::Order) subdirectory = order;
    return subdirectory.empty() ? server.folder : DirAcces_IncludePath(server.folder, subdirectory);
}

bool FLServer_TransferFile(const FLServer& server, const FLFile& file, std::string_view order,
                           std::string& destination, std::optional<FLError>& error) {
    error.reset();
    destination.clear();
    const std::string description = FLServer_GetDesc(server);
    if (server.connection == Unknown) return FLError_Fail(error, "FLServer", 4, description, description);

    std::string directory, name;
    DirAcces_ExcludePath(file.path, directory, name);
    if (!file.texts[0].empty()) name = file.texts[0].view();
    directory = server.connection == Nfs ? FLServer_GetNFSDestinationPath(server, "", order) : server.folder;
    if (directory != server.folder && !FLDirs_MkDir(directory))
        return FLError_Fail(error, "FLServer", 1, description, directory);
    const std::string target = DirAcces_IncludePath(directory, name);

    if (server.connection == Nfs) {
        destination = target;
        if (!Deliver(file.path, target))
            return FLError_Fail(error, "FLServer", 2, description, file.path, target);
        return file.type != FLFileType::Data || !DirAcces_CheckFlag("REZIZ_CHECKNFSCOPY") ||
               FLServer_CheckMD5sum(file.path, target, error);
    }
    destination =
        SPrintf_Format(server.connection == Ftp ? "%s://%s/%s" : "%s://%s:%s",
                       connections[static_cast<std::size_t>(server.connection)], server.host, target);
    const Command command = CommandFor(server, file.path.str(), target);
    return Run(command) || FLError_Fail(error, "FLServer", 3, description, Shown(command));
}

bool FLServer_CheckMD5sum(std::string_view source, std::string_view copy, std::optional<FLError>& error) {
    error.reset();
    std::string directory, name;
    DirAcces_ExcludePath(copy, directory, name);
    const std::string command =
        SPrintf_Format("cd -- %s && md5sum -b -- %s >%s", ShellQuote(directory.empty() ? "." : directory),
                       ShellQuote(name), ShellQuote(name + ".md5"));
    if (Processe_System(command)) return FLError_Fail(error, "FLServer", 6, command);

    ErrorLevel level;
    const std::string ofCopy = StoredDigest(std::string(copy) + ".md5");
    std::string ofSource;
    FuMD5(source, ofSource);
    level.CatchLogAndIgnore();
    if (ofCopy.empty() || ofSource.empty()) return FLError_Fail(error, "FLServer", 6, command);
    if (ofCopy == ofSource) return true;
    const std::string aside = DirAcces_IncludePath(directory, "DEFEKT_" + name);
    return FLError_Fail(error, "FLServer", 5,
                        DirAcces_MoveFile(copy, aside) ? std::string_view(aside) : copy);
}
