#include "containers/settings/SrcFile.h"

#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "base/texts/StringOp.h"
#include "containers/settings/SrcFileTable.h"

#include <algorithm>
#include <set>
#include <utility>

constinit std::uint8_t SrcFile_error = srcNone;

namespace {

struct State {
    Owned<StrHash> table = StrHash_CreateTable(256);
    std::set<std::string, std::less<>> undefined; // by this program: files don't bring them back
};
constinit Lasting<State> state;
constinit SrcFileMessage warn = SrcFile_NoMsg;

void Remove(std::string_view name, Owned<SrcFileVariable>) {
    StrHash_DestroyEntry(SettingsTable(), name);
    state->undefined.emplace(name);
}

template <class Target> void Define(std::string_view name, SrcFileTypeKey type, std::string_view description,
                                    Target& variable, SettingCheck check = {}, void* clientData = nullptr,
                                    std::uint8_t maximum = 255) {
    SrcFile_error = srcNone;
    SrcFileVariable* setting = FindSetting(name);
    if (setting && setting->defined) return FailSetting(srcDefinedAlready, name);
    if (setting && !SameType(setting->type, type)) return FailSetting(srcOtherType, name);
    const bool loaded = setting != nullptr;
    if (!loaded) setting = &AddSetting(name, MakeOwned<SrcFileVariable>(type, SettingValue{}));
    setting->type = type;
    setting->target = &variable;
    setting->defined = true;
    setting->maximum = maximum;
    setting->description = description.substr(0, 128);
    setting->check = check;
    setting->clientData = clientData;
    if (loaded) {
        if (auto* ordinal = std::get_if<std::uint8_t>(&setting->copy); ordinal && *ordinal > maximum)
            *ordinal = 0;
        setting->store(setting->copy);
    }
    setting->copy = setting->value();
}

SrcFileTypeKey TypeOf(SrcFileTextKind kind) {
    return static_cast<SrcFileTypeKey>(static_cast<int>(SrcFileTypeKey::String) + static_cast<int>(kind));
}

SrcFileTextKind KindOf(SrcFileTypeKey type) {
    return static_cast<SrcFileTextKind>(static_cast<int>(type) - static_cast<int>(SrcFileTypeKey::String));
}

SrcFileVariable* Defined(std::string_view name) {
    SrcFileVariable* const setting = FindSetting(name);
    if (setting && setting->defined) return setting;
    FailSetting(srcUnknown, name);
    return nullptr;
}

// Null after a failure.
enum class Whose { Own, Any };
SrcFileVariable* Find(std::string_view name, SrcFileTypeKey type, Whose whose) {
    SrcFile_error = srcNone;
    SrcFileVariable* const setting =
        whose == Whose::Any && FindSetting(name) ? FindSetting(name) : Defined(name);
    if (!setting || SameType(setting->type, type)) return setting;
    FailSetting(srcOtherType, name);
    return nullptr;
}

template <class Value> Value Query(std::string_view name, SrcFileTypeKey type, Whose whose) {
    const SrcFileVariable* const setting = Find(name, type, whose);
    return setting ? std::get<Value>(setting->value()) : Value{};
}

void QueryText(std::string_view name, Whose whose, SrcFileTextKind& kind, TextOut text) {
    text.set("");
    const SrcFileVariable* const setting = Find(name, SrcFileTypeKey::String, whose);
    if (!setting) return;
    kind = KindOf(setting->type);
    text.set(std::get<std::string>(setting->value()));
}

struct Accepts {
    const SettingValue& value;
    void* clientData;

    bool operator()(std::monostate) const { return true; }
    bool operator()(SrcFileCheck<std::string_view> check) const {
        return !check || check(std::get<std::string>(value), clientData);
    }
    template <class Value> bool operator()(SrcFileCheck<Value> check) const {
        return !check || check(std::get<Value>(value), clientData);
    }
};

void Set(std::string_view name, SrcFileVariable* setting, const SettingValue& value) {
    if (!setting) return;
    if (!setting->description.empty() && !std::visit(Accepts{value, setting->clientData}, setting->check))
        return FailSetting(srcRefused, name);
    setting->store(value);
    setting->tellChange();
}

bool BeginsWithOneOf(std::string_view description, std::string_view words) {
    for (std::string_view word; !(word = StringOp_NextWord(words)).empty();) {
        if (description.starts_with(word)) return true;
    }
    return false;
}

} // namespace

// ---- The table -----------------------------------------------------------------------------------

void Free(SrcFileVariable* setting) noexcept {
    FreeRecord(setting);
}

SettingValue SrcFileVariable::value() const {
    if (!defined) return copy;
    return std::visit(
        [](const auto* variable) {
            if constexpr (std::is_same_v<decltype(variable), const SrcFileText*>) {
                return SettingValue(variable->str());
            } else {
                return SettingValue(*variable);
            }
        },
        target);
}

void SrcFileVariable::store(const SettingValue& value) {
    if (!defined) {
        copy = value;
        return;
    }
    std::visit(
        [&](auto* variable) {
            if constexpr (std::is_same_v<decltype(variable), SrcFileText*>) {
                variable->set(std::get<std::string>(value));
            } else {
                *variable = std::get<std::remove_pointer_t<decltype(variable)>>(value);
            }
        },
        target);
}

void SrcFileVariable::take(const SettingValue& value) {
    store(value);
    copy = this->value();
    tellChange();
}

void SrcFileVariable::tellChange() const {
    if (!change) return;
    const SettingValue now = value();
    const std::string* const text = std::get_if<std::string>(&now);
    change(changeArgument, text ? std::string_view(*text) : "");
}

bool SameType(SrcFileTypeKey a, SrcFileTypeKey b) {
    return std::min(a, SrcFileTypeKey::String) == std::min(b, SrcFileTypeKey::String);
}

StrHash& SettingsTable() {
    SrcFile_Body();
    return *state->table;
}

SrcFileVariable* FindSetting(std::string_view name) {
    return static_cast<SrcFileVariable*>(StrHash_GetEntry(&SettingsTable(), name));
}

SrcFileVariable& AddSetting(std::string_view name, Owned<SrcFileVariable> setting) {
    if (const auto known = state->undefined.find(name); known != state->undefined.end())
        state->undefined.erase(known);
    SrcFileVariable* const added = setting.release();
    StrHash_PutEntry(SettingsTable(), name, added);
    return *added;
}

bool WasUndefined(std::string_view name) {
    return state->undefined.contains(name);
}

void FailSetting(std::uint8_t code, std::string_view explanation) {
    SrcFile_error = code;
    Messages_SupplyAdditionalInfo(explanation);
    if ((code == srcUnreadable || code == srcRefused) && !LastSettingsFile().empty())
        Messages_SupplyAdditionalInfo(LastSettingsFile());
    Messages_Error("SrcFile", code);
}

void WarnOfSettings(std::string_view text) {
    warn(text);
}

// ---- Defining ------------------------------------------------------------------------------------

void SrcFile_DefineBool(std::string_view name, bool& variable) {
    SrcFile_SDefineBool(name, "", variable);
}

void SrcFile_DefineEnum(std::string_view name, std::uint8_t& variable, std::uint8_t maximum) {
    SrcFile_SDefineEnum(name, "", variable, maximum);
}

void SrcFile_DefineCard(std::string_view name, std::uint32_t& variable) {
    SrcFile_SDefineCard(name, "", nullptr, nullptr, variable);
}

void SrcFile_DefineInt(std::string_view name, std::int32_t& variable) {
    SrcFile_SDefineInt(name, "", nullptr, nullptr, variable);
}

void SrcFile_DefineReal(std::string_view name, double& variable) {
    SrcFile_SDefineReal(name, "", nullptr, nullptr, variable);
}

void SrcFile_DefineString(std::string_view name, SrcFileText& variable) {
    SrcFile_SDefineString(name, "", nullptr, nullptr, variable);
}

void SrcFile_SDefineBool(std::string_view name, std::string_view description, bool& variable) {
    Define(name, SrcFileTypeKey::Bool, description, variable);
}

void SrcFile_SDefineEnum(std::string_view name, std::string_view description, std::uint8_t& variable,
                         std::uint8_t maximum) {
    Define(name, SrcFileTypeKey::Enum, description, variable, {}, nullptr, maximum);
}

void SrcFile_SDefineCard(std::string_view name, std::string_view description,
                         SrcFileCheck<std::uint32_t> check, void* clientData, std::uint32_t& variable) {
    Define(name, SrcFileTypeKey::Card, description, variable, check, clientData);
}

void SrcFile_SDefineInt(std::string_view name, std::string_view description, SrcFileCheck<std::int32_t> check,
                        void* clientData, std::int32_t& variable) {
    Define(name, SrcFileTypeKey::Int, description, variable, check, clientData);
}

void SrcFile_SDefineReal(std::string_view name, std::string_view description, SrcFileCheck<double> check,
                         void* clientData, double& variable) {
    Define(name, SrcFileTypeKey::Real, description, variable, check, clientData);
}

void SrcFile_SDefineString(std::string_view name, std::string_view description,
                           SrcFileCheck<std::string_view> check, void* clientData, SrcFileText& variable) {
    SrcFile_SDefineStringS(name, description, SrcFileTextKind::S, check, clientData, variable);
}

void SrcFile_SDefineStringS(std::string_view name, std::string_view description, SrcFileTextKind kind,
                            SrcFileCheck<std::string_view> check, void* clientData, SrcFileText& variable) {
    Define(name, TypeOf(kind), description, variable, check, clientData);
}

bool SrcFile_IsDefined(std::string_view name) {
    const SrcFileVariable* const setting = FindSetting(name);
    return setting && setting->defined;
}

void SrcFile_SUndefine(std::string_view name) {
    SrcFile_error = srcNone;
    if (SrcFileVariable* const setting = FindSetting(name)) Remove(name, Owned(setting));
}

void SrcFile_UndefineI(std::string_view name) {
    SrcFile_error = srcNone;
    if (SrcFileVariable* const setting = Defined(name)) Remove(name, Owned(setting));
}

void SrcFile_DefineICB(std::string_view name, SrcFileChange procedure, void* argument) {
    SrcFile_error = srcNone;
    SrcFileVariable* const setting = FindSetting(name);
    if (!setting) return FailSetting(srcUnknown, name);
    setting->change = procedure;
    setting->changeArgument = argument;
}

void SrcFile_DefineMessageCallback(SrcFileMessage procedure) {
    warn = procedure;
}

void SrcFile_NoMsg(std::string_view) {}

// ---- Asking and setting --------------------------------------------------------------------------

bool SrcFile_QueryBool(std::string_view name) {
    return Query<bool>(name, SrcFileTypeKey::Bool, Whose::Own);
}

std::uint32_t SrcFile_QueryCard(std::string_view name) {
    return Query<std::uint32_t>(name, SrcFileTypeKey::Card, Whose::Own);
}

std::int32_t SrcFile_QueryInt(std::string_view name) {
    return Query<std::int32_t>(name, SrcFileTypeKey::Int, Whose::Own);
}

double SrcFile_QueryReal(std::string_view name) {
    return Query<double>(name, SrcFileTypeKey::Real, Whose::Own);
}

void SrcFile_QueryString(std::string_view name, TextOut text) {
    SrcFileTextKind kind;
    QueryText(name, Whose::Own, kind, text);
}

void SrcFile_QueryStringS(std::string_view name, SrcFileTextKind& kind, TextOut text) {
    QueryText(name, Whose::Own, kind, text);
}

bool SrcFile_QueryBoolForeignProcess(std::string_view name) {
    return Query<bool>(name, SrcFileTypeKey::Bool, Whose::Any);
}

std::uint32_t SrcFile_QueryCardForeignProcess(std::string_view name) {
    return Query<std::uint32_t>(name, SrcFileTypeKey::Card, Whose::Any);
}

std::int32_t SrcFile_QueryIntForeignProcess(std::string_view name) {
    return Query<std::int32_t>(name, SrcFileTypeKey::Int, Whose::Any);
}

double SrcFile_QueryRealForeignProcess(std::string_view name) {
    return Query<double>(name, SrcFileTypeKey::Real, Whose::Any);
}

void SrcFile_QueryStringForeignProcess(std::string_view name, TextOut text) {
    SrcFileTextKind kind;
    QueryText(name, Whose::Any, kind, text);
}

void SrcFile_QueryStringSForeignProcess(std::string_view name, SrcFileTextKind& kind, TextOut text) {
    QueryText(name, Whose::Any, kind, text);
}

void SrcFile_SetBool(std::string_view name, bool value) {
    Set(name, Find(name, SrcFileTypeKey::Bool, Whose::Own), value);
}

void SrcFile_SetCard(std::string_view name, std::uint32_t value) {
    Set(name, Find(name, SrcFileTypeKey::Card, Whose::Own), value);
}

void SrcFile_SetInt(std::string_view name, std::int32_t value) {
    Set(name, Find(name, SrcFileTypeKey::Int, Whose::Own), value);
}

void SrcFile_SetReal(std::string_view name, double value) {
    Set(name, Find(name, SrcFileTypeKey::Real, Whose::Own), value);
}

void SrcFile_SetString(std::string_view name, std::string_view text) {
    SrcFileVariable* const setting = Find(name, TypeOf(SrcFileTextKind::S), Whose::Own);
    if (setting && setting->type != TypeOf(SrcFileTextKind::S)) return FailSetting(srcOtherType, name);
    Set(name, setting, std::string(UpToNul(text)));
}

void SrcFile_SetStringS(std::string_view name, SrcFileTextKind kind, std::string_view text) {
    SrcFileVariable* const setting = Find(name, TypeOf(kind), Whose::Own);
    Set(name, setting, std::string(UpToNul(text)));
    if (setting && SrcFile_error == srcNone) setting->type = TypeOf(kind);
}

void SrcFile_SetStringSnoCB(std::string_view name, SrcFileTextKind kind, std::string_view text) {
    SrcFileVariable* const setting = Find(name, TypeOf(kind), Whose::Own);
    if (!setting) return;
    setting->type = TypeOf(kind);
    setting->store(std::string(UpToNul(text)));
    setting->tellChange();
}

std::vector<SrcFileDefault> SrcFile_GetDefaultsList(std::string_view excludedWords) {
    std::vector<SrcFileDefault> list;
    const Owned<StrHashIterator> iterator = StrHash_CreateIterator(&SettingsTable());
    std::string name;
    void* found = nullptr;
    for (bool first = true; StrHash_Iterate(iterator, first, name, found); first = false) {
        const auto& setting = *static_cast<const SrcFileVariable*>(found);
        std::string_view description = setting.description;
        if (description.empty() || BeginsWithOneOf(description, excludedWords)) continue;
        if (const std::size_t end = description.find(">>"); description.starts_with("<<") && end != npos) {
            description.remove_prefix(end + 2);
            description.remove_prefix(std::min(description.find_first_not_of(' '), description.size()));
        }
        list.push_back({std::string(description), name, setting.type});
    }
    std::ranges::stable_sort(list, std::greater(), &SrcFileDefault::description);
    return list;
}
