// Directories: where the installation, the site and the data lie, what the site has switched on, and the
// operations on paths, files and directories.
//
// Failures are raised in section "DirAcces" and left in DirAcces_dirError. Operations that answer with a
// bool never raise. Paths are never cut, so they are returned as std::string.
#pragma once

#include "base/Owned.h"
#include "base/Text.h"
#include "base/files/BFileIO.h"
#include "base/files/FileIO.h"
#include "base/process/Utility.h"

#include <cstdint>
#include <string>
#include <string_view>

void DirAcces_Body();

enum DirError : std::uint8_t {
    dirNone = 0,
    dirNotFound = 1,
    dirExists = 2, // also: source and target are the same file
    dirNotADirectory = 3,
    dirDirectoryExists = 4,
    dirNotEmpty = 5,
    dirNotPermitted = 6,
    dirFailed = 7, // no such device, not found along a list, copy failed
    dirOther = 9,
    dirOtherFileSystem = 11
};
extern std::uint8_t DirAcces_dirError;
void DirAcces_Error(int systemError);
void DirAcces_DirError(std::uint8_t code);

enum class AccessMode : std::uint8_t { Read = 0, Write = 1, Execute = 2, Exists = 3 }; // Execute: or search

// ---- Directory roles and the environment -------------------------------------------------------

enum class SpecialPath : std::uint8_t {
    Projects = 0,     // QL_PROJECTS
    Customer = 1,     // QL_CUSTOMER, the site's configuration
    Node = 2,         // QL_NODE
    SearchPath = 3,   // YOLTENV, a list of directories
    Installation = 4, // YOLTLIB
    Data = 5,         // VUDOVUR, run files and logs
    Temporary = 6     // TMP
};

// A role's variable that is unset gets its default, also for child processes. Asking for VUDOVUR ends the
// program when that directory can't be written.
std::string DirAcces_EnvVar(std::string_view name);
void DirAcces_PutEnvVar(std::string_view name, std::string_view value);
bool DirAcces_GetNthEnvVar(std::size_t index, TextOut name, TextOut value);

std::string DirAcces_GetSpecialPath(SpecialPath role); // may be a list, separated by ":"
std::string DirAcces_IncludeSpecialPath(SpecialPath role,
                                        std::string_view name); // in the role's first directory
bool DirAcces_AccessSpecial(SpecialPath role, std::string_view name, AccessMode mode, std::string& path);

bool DirAcces_GetPath(std::string_view& list, std::string_view& element); // takes the first one off
bool DirAcces_ContainsPath(std::string_view variable, std::string_view directory);
bool DirAcces_Lookup(std::string_view variable, std::string_view defaultList, std::string_view name,
                     AccessMode mode, std::string& path);

std::string DirAcces_DetermineDistLocation();
std::string DirAcces_GetInstanceFilename();
void DirAcces_CheckForInstanceDefaults(std::string_view directory);
std::string DirAcces_GetNodeName();
std::string DirAcces_GetMachineName(); // HOST, else the node's name

// ---- Switches: QL_ + name in the environment, else a file of that name in the customer directory --------

bool DirAcces_CheckFlag(std::string_view name);
void DirAcces_SetFlag(std::string_view name, bool on);
bool DirAcces_CheckIntFlag(std::string_view name, std::int32_t otherwise, std::int32_t& value);
bool DirAcces_CheckRealFlag(std::string_view name, double& value, double otherwise);
bool DirAcces_CheckStringFlag(std::string_view name, std::string_view otherwise, TextOut value);

// ---- Texts of paths; the file system is not asked ------------------------------------------------

std::string DirAcces_IncludePath(std::string_view directory, std::string_view name);
void DirAcces_ExcludePath(std::string_view path, std::string& directory, std::string& name);
std::string_view DirAcces_GetPathHead(std::string_view path);
std::string_view DirAcces_CutPathHead(std::string_view& path); // takes it off
void DirAcces_ReplacePathHead(std::string& path, std::string_view oldHead, std::string_view newHead);
bool DirAcces_PathStartsWith(std::string_view path, std::string_view prefix); // by whole components
void DirAcces_ExcludeCommonPathPrefix(std::string_view a, std::string_view b, std::string& prefix,
                                      std::string& restOfA, std::string& restOfB);

// ---- Status of files -----------------------------------------------------------------------------

struct DirEntry {
    std::string name; // the path that was asked for; in listings the entry's own name
    double size = 0;
    std::int64_t size64 = 0;
    DateRec date; // of the last change of the contents; without weekday
    TimeRec time;
    std::int64_t accessTime = 0; // seconds since 1970
    std::int64_t changeTime = 0;
    std::int64_t modifyTime = 0;
    bool isDirectory = false;
    bool isSymlink = false;
    std::uint32_t mode = 0;
    std::uint32_t uid = 0;
    std::uint32_t gid = 0;
    std::uint32_t links = 0;
    std::uint64_t inode = 0;
    std::uint64_t device = 0;
};
void DirAcces_FileStatN(std::string_view path, DirEntry& entry);
void DirAcces_LFileStatN(std::string_view path, DirEntry& entry); // of a link itself
void DirAcces_FileStatF(FileIO file, DirEntry& entry);

bool DirAcces_IsRegularFile(const DirEntry& entry);
bool DirAcces_IsDirectory(const DirEntry& entry);
bool DirAcces_IsFifo(const DirEntry& entry);
bool DirAcces_IsSymlink(const DirEntry& entry);
bool DirAcces_IsBlockSpecial(const DirEntry& entry);
bool DirAcces_IsCharacterSpecial(const DirEntry& entry);
bool DirAcces_IsSocket(const DirEntry& entry);

bool DirAcces_Access(std::string_view path, AccessMode mode);
std::int64_t DirAcces_LastModified(std::string_view path); // -1 when it can't be read
bool DirAcces_OnSameFilesystem(std::string_view a, std::string_view b);
bool DirAcces_FilesEqual(std::string_view a, std::string_view b); // the same file?
std::string DirAcces_ReadLink(std::string_view path);             // the path itself when it is no link
bool DirAcces_RealPath(std::string_view path, std::string& resolved);

// ---- Operations on files and directories ---------------------------------------------------------

void DirAcces_Rename(std::string_view oldName, std::string_view newName);       // never replaces
void DirAcces_AtomicRename(std::string_view oldName, std::string_view newName); // replaces in one step
void DirAcces_Remove(std::string_view path);
void DirAcces_Link(std::string_view oldName, std::string_view newName);
void DirAcces_Symlink(std::string_view target, std::string_view linkName);
void DirAcces_Touch(std::string_view path);
void DirAcces_ChTimes(std::string_view path, std::int64_t accessTime, std::int64_t modifyTime);
void DirAcces_ChTime(std::string_view path, std::int64_t time);
void DirAcces_MkNod(std::string_view path, std::uint32_t mode, std::uint64_t device);
void DirAcces_ChMod(std::string_view path, std::uint32_t mode);
void DirAcces_MkDir(std::string_view path);
void DirAcces_RmDir(std::string_view path);                           // only an empty one
void DirAcces_Copy(std::string_view source, std::string_view target); // into a directory, or as a file
void DirAcces_Move(std::string_view source, std::string_view target);

bool DirAcces_TouchFile(std::string_view path, bool create);
bool DirAcces_RemoveFile(std::string_view path); // TRUE also when there was none
bool DirAcces_LinkFile(std::string_view oldName, std::string_view newName);
bool DirAcces_CopyFile(std::string_view source, std::string_view target);
bool DirAcces_MoveFile(std::string_view source, std::string_view target);
bool DirAcces_RecursiveMkDir(std::string_view path, std::uint32_t mode); // 0: as the umask says

// ---- Listings ------------------------------------------------------------------------------------

// Of the current directory, one at a time; "." and ".." are among the entries.
bool DirAcces_GetFirstEntry(DirEntry& entry);
bool DirAcces_GetNextEntry(DirEntry& entry);
bool DirAcces_LGetFirstEntry(DirEntry& entry); // of links themselves
bool DirAcces_LGetNextEntry(DirEntry& entry);

struct DirType;
void Free(DirType* directory) noexcept;

enum class FileKind : std::uint8_t {
    Other = 0,
    Fifo = 1,
    CharacterDevice = 2,
    Directory = 3,
    BlockDevice = 4,
    Regular = 5,
    Symlink = 6,
    Socket = 7
};
struct SmallDirEntry {
    std::string name;
    FileKind kind = FileKind::Other;
};

Owned<DirType> DirAcces_OpenDir(std::string_view path);
void DirAcces_CloseDir(Owned<DirType>& directory);
bool DirAcces_GetDirEntryName(DirType* directory, std::string& name);
bool DirAcces_GetDirEntry(DirType* directory, DirEntry& entry);
bool DirAcces_LGetDirEntry(DirType* directory, DirEntry& entry);
bool DirAcces_GetSmallDirEntry(DirType* directory, SmallDirEntry& entry);
bool DirAcces_LGetSmallDirEntry(DirType* directory, SmallDirEntry& entry);

// ---- The current directory -----------------------------------------------------------------------

std::string DirAcces_LogicalCurrentDir();   // as the user reached it, links included
std::string DirAcces_CanonicalCurrentDir(); // with links resolved
std::string DirAcces_CurrentDir();          // the logical one after a DirAcces_ChDir
void DirAcces_UpdateCurrDir();
void DirAcces_ChDir(std::string_view path);

// ---- Finding and opening -------------------------------------------------------------------------

BFileIO DirAcces_BOpenRefFile(std::string_view referenceFile, std::string_view name, FileAccessMode mode);
bool DirAcces_AccessICASE(std::string_view path, std::string& found); // upper and lower case are the same

// The name alone first, then along the variable's list; the forms with 1 search the list only.
FileIO DirAcces_PathLookup(std::string_view variable, std::string_view name, FileAccessMode mode);
BFileIO DirAcces_BPathLookup(std::string_view variable, std::string_view name, FileAccessMode mode);
FileIO DirAcces_PathLookup1(std::string_view variable, std::string_view defaultList, std::string_view name,
                            FileAccessMode mode);
BFileIO DirAcces_BPathLookup1(std::string_view variable, std::string_view defaultList, std::string_view name,
                              FileAccessMode mode);
std::string DirAcces_LastFilePath(); // where the last look-up found it
