#include "base/process/Authoriz.h"

#include "base/messages/Messages.h"
#include "base/texts/SPrintf.h"
#include "std/base/libbase/Digests.h"

#include <crypt.h>
#include <grp.h>
#include <optional>
#include <pwd.h>
#include <shadow.h>
#include <sys/random.h>
#include <unistd.h>

std::uint32_t Authoriz_error = 0;

namespace {

constinit std::optional<std::uint32_t> originalUID, originalGID;

bool IsHidden(std::string_view encrypted) {
    return encrypted == "x" || encrypted == "*";
}

std::string OrEmpty(const char* text) {
    return text ? text : "";
}

std::uint32_t Asked(std::uint32_t id) {
    Authoriz_error = 0;
    return id;
}

} // namespace

void Authoriz_Error(std::uint32_t code) {
    Authoriz_error = code;
    Messages_Error("Authoriz", code);
}

void Authoriz_FillPWDentry(const passwd& entry, PWDentry& user) {
    user = {};
    user.login = OrEmpty(entry.pw_name);
    user.fullName = entry.pw_gecos ? entry.pw_gecos : user.login;
    user.display = SPrintf_Format("%-8s = %s", user.login.substr(0, 81), user.fullName.substr(0, 81));
    user.encryptedPassword = OrEmpty(entry.pw_passwd);
    if (IsHidden(user.encryptedPassword)) {
        if (const spwd* shadow = getspnam(entry.pw_name)) user.encryptedPassword = OrEmpty(shadow->sp_pwdp);
    }
    user.homeDirectory = OrEmpty(entry.pw_dir);
    user.shell = OrEmpty(entry.pw_shell);
    user.uid = entry.pw_uid;
    user.gid = entry.pw_gid;
}

void Authoriz_FillGRPentry(const group& entry, GRPentry& group) {
    group = {};
    group.name = OrEmpty(entry.gr_name);
    group.gid = entry.gr_gid;
    group.password = OrEmpty(entry.gr_passwd);
    for (char** member = entry.gr_mem; member && *member; ++member) group.members.emplace_back(*member);
}

std::vector<PWDentry> Authoriz_ReadPasswdDatabase(std::int32_t minimumUID) {
    Authoriz_error = 0;
    std::vector<PWDentry> list;
    setpwent();
    while (const passwd* entry = getpwent()) {
        if (static_cast<std::int32_t>(entry->pw_uid) >= minimumUID)
            Authoriz_FillPWDentry(*entry, list.emplace_back());
    }
    endpwent();
    return list;
}

void Authoriz_DestroyPasswdList(std::vector<PWDentry>& list) {
    list.clear();
}

std::vector<GRPentry> Authoriz_ReadGroupDatabase(std::int32_t minimumGID) {
    Authoriz_error = 0;
    std::vector<GRPentry> list;
    setgrent();
    while (const group* entry = getgrent()) {
        if (static_cast<std::int32_t>(entry->gr_gid) >= minimumGID)
            Authoriz_FillGRPentry(*entry, list.emplace_back());
    }
    endgrent();
    return list;
}

void Authoriz_DestroyGroupList(std::vector<GRPentry>& list) {
    list.clear();
}

bool Authoriz_GetUserEntry(std::string_view login, PWDentry& user) {
    const passwd* entry = getpwnam(std::string(login).c_str());
    if (entry) Authoriz_FillPWDentry(*entry, user);
    return entry != nullptr;
}

std::uint32_t Authoriz_GetUID() {
    return Asked(getuid());
}

std::uint32_t Authoriz_GetEUID() {
    return Asked(geteuid());
}

std::uint32_t Authoriz_GetGID() {
    return Asked(getgid());
}

std::uint32_t Authoriz_GetEGID() {
    return Asked(getegid());
}

void Authoriz_SetUID(std::uint32_t uid) {
    if (!originalUID) originalUID = getuid();
    Authoriz_error = 0;
    if (setuid(uid) != 0) Authoriz_Error(1);
}

void Authoriz_SetGID(std::uint32_t gid) {
    if (!originalGID) originalGID = getgid();
    Authoriz_error = 0;
    if (setgid(gid) != 0) Authoriz_Error(1);
}

std::uint32_t Authoriz_OriginalUID() {
    return originalUID.value_or(getuid());
}

std::uint32_t Authoriz_OriginalGID() {
    return originalGID.value_or(getgid());
}

void Authoriz_GetSalt(std::string_view encrypted, TextOut salt) {
    salt.set(encrypted.substr(0, 2));
}

void Authoriz_CryptPW(std::string_view password, std::string_view salt, TextOut result) {
    crypt_data data = {};
    const char* hash = crypt_r(std::string(password).c_str(), std::string(salt).c_str(), &data);
    if (hash) result.set(hash);
}

void Authoriz_BC_HashPassword(std::string_view password, TextOut hash) {
    std::string setting;
    Authoriz_BC_Gensalt(setting);
    Authoriz_BC_HashPWwithSalt(password, setting, hash);
}

bool Authoriz_BC_CheckPW(std::string_view password, std::string_view hash) {
    const std::string result = openbsdbc_bcrypt(password, hash);
    return result.size() == 60 && result == hash; // a refused setting gives ":", which a stored ":" equals
}

void Authoriz_BC_Gensalt(TextOut setting) {
    std::uint8_t salt[16];
    Authoriz_FillRandom(salt);
    setting.set(encode_salt(salt, 12));
}

void Authoriz_BC_HashPWwithSalt(std::string_view password, std::string_view setting, TextOut hash) {
    hash.set(openbsdbc_bcrypt(password, setting));
}

void Authoriz_FillRandom(std::span<std::uint8_t> bytes) {
    while (!bytes.empty()) {
        const ssize_t length = getrandom(bytes.data(), bytes.size(), 0);
        if (length > 0) bytes = bytes.subspan(static_cast<std::size_t>(length));
    }
}
