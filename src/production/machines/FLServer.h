// A place to which the data for an engraver are delivered. Nothing is raised.
#pragma once

#include "base/Text.h"
#include "containers/tables/SIdPool.h"
#include "production/FLError.h"
#include "production/FLTypes.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

enum class FLServerConnection : std::uint8_t { Unknown = 0, Nfs = 1, Rcp = 2, Ftp = 3, Scp = 4 };
enum class FLServerSubfolder : std::uint8_t { None = 0, Order = 1 };
enum class FLServerRenameMode : std::uint8_t { None = 0, AsSeparation = 1 };

struct FLServer {
    Text<128> description;
    FLServerConnection connection = FLServerConnection::Unknown;
    Text<128> host;
    std::string folder;
    std::string localDataCopyFolder; // where callers keep a copy
    Text<128> user;
    Text<128> password;                                    // for ftp
    FLServerSubfolder subfolder = FLServerSubfolder::None; // for nfs
    FLServerRenameMode renameMode = FLServerRenameMode::None;
    std::string dataNameScheme;
};
void FLServer_Parse(FLServer& server);
void FLServer_Generate(SIdPoolId key, const FLServer& server);

bool FLServer_IsValid(const FLServer& server);        // has all that its connection needs
std::string FLServer_GetDesc(const FLServer& server); // without a description: its address

// Where this machine sees the folder; empty without a connection.
std::string FLServer_GetNFSDestinationPath(const FLServer& server, std::string_view subdirectory,
                                           std::string_view order);

// The file's first text is its name on the server, unless it is empty. The destination is for the user.
bool FLServer_TransferFile(const FLServer& server, const FLFile& file, std::string_view order,
                           std::string& destination, std::optional<FLError>& error);

// Leaves the copy's digest beside it, as ".md5". A copy that differs gets "DEFEKT_" in front of its name.
bool FLServer_CheckMD5sum(std::string_view source, std::string_view copy, std::optional<FLError>& error);
