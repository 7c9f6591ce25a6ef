#include "base/messages/Messages.h"

#include "base/memory/BStorage.h"
#include "base/messages/Catalog.h"
#include "base/process/Argument.h"
#include "base/process/Processe.h"
#include "base/texts/SPrintf.h"
#include "std/base/libbase/Msg.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <utility>

constinit std::uint32_t Messages_nestingLevel = 0;
constinit bool Messages_crashed = false;
constinit bool Messages_pushErrors = true;

namespace {

constexpr std::uint32_t mostLevels = 63;
constexpr std::uint32_t mostReasons = 48;
constexpr std::size_t longText = 128; // from here on a text is shown without indentation

struct Reason {
    bool isError = false;
    Text<16> section;
    std::uint32_t code = 0;
    std::string text;
};

// The reasons, oldest first, in a ring: a full stack loses its oldest entry, so that a program that lives
// inside one level still has the latest.
class ReasoningStack {
public:
    std::uint32_t size() const { return size_; }
    Reason& top() { return at(size_ - 1); }
    Reason& push() {
        if (size_ == mostReasons) {
            first_ = (first_ + 1) % mostReasons;
        } else {
            ++size_;
        }
        return top();
    }
    void shrink(std::uint32_t size) { size_ = std::min(size_, size); }

private:
    Reason& at(std::uint32_t i) { return entries_[(first_ + i) % mostReasons]; }
    std::array<Reason, mostReasons> entries_;
    std::uint32_t first_ = 0;
    std::uint32_t size_ = 0;
};

struct Level {
    std::uint32_t opened = 0; // the stack's size when the level was opened
    std::uint32_t depth = 0;  // the reasons that belong to this level and those outside it
    std::uint32_t errors = 0; // raised while it was the current one
};

constinit bool done = false;
constinit bool finalizeInstalled = false;
constinit Lasting<ReasoningStack> stack;
constinit std::array<Level, mostLevels + 1> levels{};
constinit bool flushFirst = false; // an outermost level was opened: older reasons go with the next push

Level& Current() {
    return levels[Messages_nestingLevel];
}

// Every removal goes through here, so that no level counts reasons that are gone.
void Shrink(std::uint32_t size) {
    stack->shrink(size);
    for (Level& level : levels) {
        level.opened = std::min(level.opened, size);
        level.depth = std::min(level.depth, size);
    }
}

Reason& Push() {
    if (flushFirst) Shrink(0);
    flushFirst = false;
    if (stack->size() == mostReasons) {
        for (Level& level : levels) {
            if (level.opened > 0) --level.opened;
            if (level.depth > 0) --level.depth;
        }
    }
    Reason& reason = stack->push();
    Current().depth = stack->size();
    return reason;
}

void WriteLine(std::string_view text) {
    std::fwrite(text.data(), 1, text.size(), stderr);
    std::fputc('\n', stderr);
}

std::string TextOf(std::string_view section, std::uint32_t code) {
    const bool recorded = std::exchange(Messages_pushErrors, false);
    std::string text;
    Messages_GetMsg(section, code, text);
    Messages_pushErrors = recorded;
    return text;
}

// "(FileIO,     3) : File not found"; the codes of short section names stand in one column.
std::string ErrorLine(const Reason& reason) {
    const std::string code = std::to_string(reason.code);
    std::string line = "(" + reason.section.str() + ", ";
    for (std::size_t i = reason.section.view().size(); i < 8; ++i) line += ' ';
    for (std::size_t i = code.size(); i < 3; ++i) line += ' ';
    return line + code + ") : " + TextOf(reason.section, reason.code);
}

// A text about the program itself.
std::string ClosingLine(std::uint32_t code) {
    return SPrintf_Format(TextOf("Messages", code), Argument_GetBinaryName());
}

void EndByError() {
    // Nothing that fails on the way out may end here again.
    Messages_nestingLevel = 1;
    Messages_pushErrors = false;

    const char* debug = std::getenv("DEBUG");
    if (debug && *debug) {
        Messages_ShowError(BFileIO{stderr});
        WriteLine("DebugModeExit !");
        std::fflush(stderr);
        Processe_Kill(Processe_GetPID(), QLsignal::Stkflt);
    }
    Messages_crashed = true;
    if (!finalizeInstalled) Messages_Finalize();
    Processe_SetExitStatus(ExitStatus::Fatal);
    Processe_Exit();
}

} // namespace

void Messages_Body() {
    if (done) return;
    done = true;
    Processe_Body();
    BStorage_Body();
    Catalog_Body();

    Processe_InstallTerminationProcedure(Messages_Finalize);
    finalizeInstalled = true;

    ErrorLevel level;
    Messages_UseMsgCat("yoltmsg");
    Messages_UseMsgCat("yolterr");
    MsgPlugModules({.error = Messages_Error,
                    .ignoreErrors = Messages_IgnoreErrors,
                    .ignoreLevel = Messages_IgnoreLevel,
                    .errorCount = Messages_ErrorCount,
                    .errorReason = Messages_ErrorReason,
                    .supplyAdditionalInfo = Messages_SupplyAdditionalInfo,
                    .forgetErrorReasons = Messages_ForgetErrorReasons,
                    .useMsgCat = Messages_UseMsgCat,
                    .getMsg = Messages_GetMsg});
    level.CatchLogAndIgnore();
}

void Messages_Finalize() {
    if (Messages_crashed) {
        Messages_ShowError(BFileIO{stderr});
    } else if (Messages_nestingLevel > 0) {
        Messages_Error("Messages", 2);
    }
}

// ---- Raising -------------------------------------------------------------------------------------

void Messages_SupplyAdditionalInfo(std::string_view text) {
    if (Messages_crashed || !Messages_pushErrors) return;
    Reason& reason = Push();
    reason.isError = false;
    reason.text.assign(UpToNul(text));
}

void Messages_Error(std::string_view section, std::uint32_t code) {
    if (Messages_crashed) return;
    if (Messages_pushErrors) {
        Reason& reason = Push();
        reason.isError = true;
        reason.section.set(section);
        reason.code = code;
        ++Current().errors;
    }
    if (Messages_nestingLevel == 0) EndByError();
}

void Messages_Assert(bool condition, std::string_view text) {
    if (condition) return;
    WriteLine("***Assertion FAILED:" + std::string(UpToNul(text)));
    Messages_TerminateIf(true);
}

void Messages_TerminateIf(bool condition) {
    if (!condition) return;
    std::string reason;
    while (Messages_ErrorReason(reason)) WriteLine(reason);
    Processe_SetExitStatus(ExitStatus::Error);
    Processe_Exit();
}

// ---- Levels --------------------------------------------------------------------------------------

void Messages_Try() {
    if (Messages_nestingLevel == 0) flushFirst = true;
    if (Messages_nestingLevel == mostLevels) {
        Messages_nestingLevel = 0;
        Messages_Error("Messages", 2);
        return;
    }
    ++Messages_nestingLevel;
    Current() = {.opened = stack->size(), .depth = stack->size()};
}

void Messages_EndTry() {
    if (Messages_nestingLevel == 0) {
        Messages_Error("Messages", 1);
    } else {
        --Messages_nestingLevel;
    }
}

void Messages_IgnoreErrors(bool on) {
    on ? Messages_Try() : Messages_EndTry();
}

std::uint32_t Messages_IgnoreLevel() {
    return Messages_nestingLevel;
}

bool Messages_Catch() {
    const bool raised = Current().errors > 0;
    Messages_EndTry();
    Messages_ForgetErrorReasons();
    return raised;
}

bool Messages_CatchAndIgnoreSilently() {
    return Messages_Catch();
}

void Messages_CatchLogAndIgnore() {
    const bool raised = Current().errors > 0;
    Messages_EndTry();
    if (raised) Messages_ShowError(BFileIO{stderr});
}

void Messages_ForgetErrorReasons() {
    if (!Messages_crashed) Shrink(Current().depth);
}

std::uint32_t Messages_ErrorCount(bool onlyThisLevel) {
    const bool all = !onlyThisLevel || Messages_nestingLevel == 0;
    return stack->size() - (all ? 0 : Current().opened);
}

// ---- Reading the reasons -------------------------------------------------------------------------

bool Messages_ErrorReason(TextOut reason) {
    if (stack->size() == 0) {
        reason.set("");
        return false;
    }
    const Reason& top = stack->top();
    if (top.isError) {
        reason.set(TextOf(top.section, top.code));
    } else {
        reason.set((top.text.size() < longText ? "    " : "") + top.text);
    }
    Shrink(stack->size() - 1);
    return true;
}

void Messages_ShowError(BFileIO file) {
    if (stack->size() == 0) return;
    std::string out = "\n" + TextOf("Messages", 100) + "\n";
    while (stack->size() > 0) {
        const Reason& top = stack->top();
        out += "    ";
        if (top.isError) {
            out += ErrorLine(top);
        } else {
            out += top.text;
        }
        out += "\n";
        Shrink(stack->size() - 1);
    }
    if (Messages_crashed) {
        const bool named = !TextOf("Messages", 103).starts_with("*** ERROR (");
        out += (named ? ClosingLine(103) : TextOf("Messages", 101)) + "\n" + TextOf("Messages", 102) + "\n";
    } else {
        out += ClosingLine(104) + "\n";
    }
    std::fwrite(out.data(), 1, out.size(), file.stream);
    std::fflush(file.stream);
}
