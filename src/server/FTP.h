// Reading files of an FTP server.
//
// The FTP library can wait for ever, so whatever talks to the server runs in a child process and is read
// through a pipe in short passes. Each pass calls the waiting procedure; when that answers FALSE the child is
// ended and the operation fails. Names, logins and paths with control characters are refused.
#pragma once

#include "base/Bytes.h"
#include "base/Owned.h"
#include "base/Text.h"

#include <string_view>

struct InputStream;

struct FTPConnection;
void Free(FTPConnection* connection) noexcept;
struct FTPFile;
void Free(FTPFile* file) noexcept;

using FTPWaiting = bool (*)(void* context);

// Null when the server can't be reached or refuses the login; the text says why.
Owned<FTPConnection> FTP_Connect(std::string_view host, std::string_view login, std::string_view password,
                                 FTPWaiting waiting, void* context, TextOut error);
bool FTP_IsConnected(FTPConnection* connection); // asks the server
void FTP_Close(Owned<FTPConnection>& connection);

bool FTP_HasFile(FTPConnection* connection, std::string_view path); // also one that can't be opened now

// Null for a file that can't be opened, and while another one of the connection is open.
Owned<FTPFile> FTP_OpenFile(FTPConnection* connection, std::string_view path);
bool FTP_ReadFile(FTPFile* file, BytesOut buffer); // all of it, or FALSE; also when the transfer broke off
void FTP_CloseFile(Owned<FTPFile>& file);
Owned<InputStream> FTP_OpenFileStream(FTPConnection* connection, std::string_view path); // owns the file

enum class FTPMode : char { Binary = 'I', Text = 'A' };
bool FTP_Get(FTPConnection* connection, std::string_view remotePath, std::string_view localPath,
             FTPMode mode);
