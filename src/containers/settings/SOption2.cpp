#include "containers/settings/SOption2.h"

#include "base/Owned.h"
#include "base/files/OutIn.h"
#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "base/process/Argument.h"
#include "base/texts/SPrintf.h"

#include <algorithm>
#include <list>
#include <vector>

constinit bool SOption2_error = false;

namespace {

struct Option {
    char letter;
    std::string help;
    std::vector<SOption2Target> targets;
};

struct State {
    std::list<Option> options; // the newest first
    std::string usageHeader;
    const char* rest = nullptr; // of the current argument
    bool inOption = false;      // something of it has been read
};
constinit Lasting<State> state;

std::string TextOf(std::uint32_t number) {
    std::string text;
    Messages_GetMsg("SOption2", number, text);
    return text;
}

void NextArgument() {
    state->rest = Argument_Get();
    state->inOption = false;
}

void Define(char letter, SOption2Target target, std::string_view help) {
    SOption2_error = !SOption2_DefineOption(letter, target, help);
}

// Each takes what it can use off the text.
struct Convert {
    std::string_view& text;

    bool operator()(bool*) const { return false; } // never asked
    bool operator()(std::uint32_t* value) const { return BConvert_StrToCard(text, *value); }
    bool operator()(std::int32_t* value) const { return BConvert_StrToInt(text, *value); }
    bool operator()(double* value) const { return BConvert_StrToReal(text, *value); }
    bool operator()(std::string* value) const {
        *value = text;
        text = {};
        return true;
    }
};

bool Fill(const SOption2Target& target) {
    if (bool* const* flag = std::get_if<bool*>(&target)) {
        **flag = !**flag;
        return true;
    }
    if (*state->rest == '\0' && state->inOption) NextArgument();
    if (!state->rest) return false;
    std::string_view text = state->rest;
    const std::size_t length = text.size();
    if (!std::visit(Convert{text}, target)) return false;
    state->rest += length - text.size();
    state->inOption = true;
    return true;
}

} // namespace

bool SOption2_DefineOption(char letter, SOption2Target target, std::string_view help) {
    SOption2_error = false;
    if (letter == '-' || letter == '0' || letter == '?') return false;
    const auto known = std::ranges::find(state->options, letter, &Option::letter);
    if (known != state->options.end()) {
        known->targets.push_back(target);
        return false;
    }
    state->options.push_front({letter, std::string(help), {target}});
    return true;
}

void SOption2_DefOpt(std::string_view section, std::uint32_t number, SOption2Target target) {
    SOption2_error = false;
    std::string help;
    Messages_GetMsg(section, number, help);
    if (help.size() > 1 && help[1] != '-') Define(help[1], target, help);
}

void SOption2_DefineOpt(char letter, std::string_view section, std::uint32_t number, SOption2Target target) {
    Messages_GetMessage(section, number);
    std::string help = Messages_message.str();
    if (Messages_IsUndefMessage())
        help = SPrintf_Format("-%c : ", letter) + help;
    else if (help.size() > 1 && help[0] == '-')
        help[1] = letter;
    Define(letter, target, help);
}

void SOption2_DefineUsage(std::string_view text) {
    SOption2_error = false;
    state->usageHeader = text;
}

void SOption2_DefUsage(std::string_view section, std::uint32_t number) {
    SOption2_error = false;
    Messages_GetMsg(section, number, state->usageHeader);
}

void SOption2_Usage(std::string_view complaint) {
    std::string text;
    if (!complaint.starts_with('?'))
        text.append("\n").append(TextOf(3)).append("\n      ").append(complaint).append("\n");
    text.append("\n").append(TextOf(0)).append(state->usageHeader).append("\n");
    text.append(TextOf(1)).append("\n").append(TextOf(2)).append("\n");
    for (const Option& option : state->options) text.append("    ").append(option.help).append("\n");
    state->options.clear();
    OutIn_WriteString(FileIO_StdErr(), text);
}

bool SOption2_GetOptions() {
    SOption2_error = false;
    NextArgument();
    while (state->rest) {
        const std::string_view text = state->rest;
        if (!state->inOption) {
            if (text.starts_with("--")) return true;
            if (!text.starts_with('-')) {
                Argument_Unget(); // the caller's first operand
                return true;
            }
            ++state->rest;
            state->inOption = true;
            continue;
        }
        if (text.empty()) {
            NextArgument();
            continue;
        }
        ++state->rest;
        const auto option = std::ranges::find(state->options, text[0], &Option::letter);
        if (option == state->options.end()) {
            SOption2_Usage(text[0] == '?' ? "??" : TextOf(4) + " : '" + text[0] + "'");
            return false;
        }
        if (!std::ranges::all_of(option->targets, Fill)) {
            SOption2_Usage("type mismatch");
            return false;
        }
        state->options.erase(option);
    }
    return true;
}

std::size_t SOption2_ArgsLeft() {
    return Argument_Number();
}

bool SOption2_GetArg(TextOut argument) {
    const char* next = Argument_Get();
    if (!next) return false;
    state->rest = next;
    state->inOption = false;
    argument.set(next);
    return true;
}
