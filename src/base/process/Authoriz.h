// The system's accounts and groups, the process's own rights, and passwords.
//
// Failures are raised in section "Authoriz". A password is never part of a command line, a message or a log.
#pragma once

#include "base/Text.h"

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

struct passwd; // entries of the system's databases
struct group;

extern std::uint32_t Authoriz_error; // 1: the process may not change to that user or group
void Authoriz_Error(std::uint32_t code);

struct PWDentry {
    bool flag = false;   // for the caller
    std::string display; // "login    = full name"
    std::string login;
    std::string encryptedPassword; // "x" or "*" when it is hidden
    std::string fullName;
    std::string homeDirectory;
    std::string shell;
    std::uint32_t uid = 0;
    std::uint32_t gid = 0;
};
struct GRPentry {
    bool flag = false;
    std::string name;
    std::uint32_t gid = 0;
    std::string password;
    std::vector<std::string> members;
};
std::vector<PWDentry> Authoriz_ReadPasswdDatabase(std::int32_t minimumUID);
void Authoriz_DestroyPasswdList(std::vector<PWDentry>& list);
std::vector<GRPentry> Authoriz_ReadGroupDatabase(std::int32_t minimumGID);
void Authoriz_DestroyGroupList(std::vector<GRPentry>& list);
void Authoriz_FillPWDentry(const passwd& entry, PWDentry& user);
void Authoriz_FillGRPentry(const group& entry, GRPentry& group);
bool Authoriz_GetUserEntry(std::string_view login, PWDentry& user);

std::uint32_t Authoriz_GetUID();
std::uint32_t Authoriz_GetEUID();
std::uint32_t Authoriz_GetGID();
std::uint32_t Authoriz_GetEGID();
void Authoriz_SetUID(std::uint32_t uid);
void Authoriz_SetGID(std::uint32_t gid);
std::uint32_t Authoriz_OriginalUID(); // before the first change
std::uint32_t Authoriz_OriginalGID();

// ---- Passwords of accounts -----------------------------------------------------------------------

bool Authoriz_CheckPW(std::string_view login, std::string_view password);

// Its steps. PAM decides where it can be asked, else the hash; hidden hashes are left to the program
// "Mordact". That reads login and password as two lines, and says yes by the exit status that belongs to
// both.
bool Authoriz_CheckEntry(const PWDentry& user, std::string_view password);
bool Authoriz_CheckPW_TraditionalCheck(std::string_view password, std::string_view encrypted);
bool Authoriz_CheckPW_ExternalCheck(std::string_view login, std::string_view password);
int Authoriz_CryptedExitCode(std::string_view login, std::string_view password);

void Authoriz_GetSalt(std::string_view encrypted, TextOut salt);
void Authoriz_CryptPW(std::string_view password, std::string_view salt, TextOut result);

// ---- Passwords that the system keeps itself (bcrypt) ---------------------------------------------

void Authoriz_BC_HashPassword(std::string_view password, TextOut hash);
bool Authoriz_BC_CheckPW(std::string_view password, std::string_view hash);
void Authoriz_BC_Gensalt(TextOut setting);
void Authoriz_BC_HashPWwithSalt(std::string_view password, std::string_view setting, TextOut hash);
void Authoriz_FillRandom(std::span<std::uint8_t> bytes);
