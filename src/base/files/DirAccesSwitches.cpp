#include "base/files/DirAcces.h"

#include "base/files/OutIn.h"
#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "base/texts/StringOp.h"

namespace {

std::string VariableOf(std::string_view name) {
    return "QL_" + std::string(name);
}

std::string FlagFileOf(std::string_view name) {
    return DirAcces_IncludeSpecialPath(SpecialPath::Customer, name);
}

// The null file when there is none, or none that can be read.
FileIO OpenFlagFile(std::string_view name) {
    ErrorLevel level;
    return FileIO_Open(FlagFileOf(name), FileAccessMode::Read);
}

template <class Number, class FromText, class FromFile> bool
checkNumber(std::string_view name, Number otherwise, Number& value, FromText fromText, FromFile fromFile) {
    const std::string text = DirAcces_EnvVar(VariableOf(name));
    std::string_view rest = text;
    Number number = otherwise;
    bool found = !text.empty() && fromText(rest, number);
    if (!found) {
        number = otherwise;
        if (const FileIO_Guard file(OpenFlagFile(name)); file) {
            found = true;
            ErrorLevel level;
            fromFile(file, number); // a file without a number leaves the default
        }
    }
    value = number;
    return found;
}

} // namespace

bool DirAcces_CheckFlag(std::string_view name) {
    std::string value = DirAcces_EnvVar(VariableOf(name));
    if (value.empty()) return DirAcces_Access(FlagFileOf(name), AccessMode::Exists);
    StringOp_LowShift(value);
    return value != "false" && value != "no" && value != "off";
}

void DirAcces_SetFlag(std::string_view name, bool on) {
    const std::string variable = VariableOf(name);
    if (!DirAcces_EnvVar(variable).empty()) {
        DirAcces_PutEnvVar(variable, on ? "on" : "off");
    } else if (on) {
        DirAcces_Touch(FlagFileOf(name));
    } else {
        DirAcces_Remove(FlagFileOf(name));
    }
}

bool DirAcces_CheckIntFlag(std::string_view name, std::int32_t otherwise, std::int32_t& value) {
    return checkNumber(name, otherwise, value, BConvert_StrToInt, OutIn_ReadInt);
}

bool DirAcces_CheckRealFlag(std::string_view name, double& value, double otherwise) {
    return checkNumber(name, otherwise, value, BConvert_StrToReal, OutIn_ReadReal);
}

bool DirAcces_CheckStringFlag(std::string_view name, std::string_view otherwise, TextOut value) {
    std::string text = DirAcces_EnvVar(VariableOf(name));
    bool found = !text.empty();
    if (!found) {
        text = otherwise;
        if (const FileIO_Guard file(OpenFlagFile(name)); file) {
            found = true;
            ErrorLevel level;
            std::string line;
            if (OutIn_ReadString(file, line) || !line.empty()) text = line;
        }
    }
    value.set(text);
    return found;
}
