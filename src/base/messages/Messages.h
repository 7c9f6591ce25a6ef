// The error model of the whole system.
//
// A failure is raised by section and code, after the texts that explain it. Outside every error level
// that ends the program with status 2 and the reasons on standard error. Inside a level the reasons
// are only collected: the caller tests the failed module's error variable, and reads or drops them.
//
//     ErrorLevel level;
//     FileIO file = FileIO_Open(name, FileAccessMode::Read);
//     if (level.Catch()) ...                        // closed; its reasons are forgotten
//
// Texts come from the message catalogues (data/messages) when they are shown, not when they are raised.
#pragma once

#include "base/Text.h"
#include "base/files/BFileIO.h"

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <utility>

void Messages_Body();

// Raising. The explaining texts come first; each becomes a line below the error when it is shown.
void Messages_SupplyAdditionalInfo(std::string_view text);
void Messages_Error(std::string_view section, std::uint32_t code); // the section's first 16 characters count
void Messages_Assert(bool condition, std::string_view text);
void Messages_TerminateIf(bool condition); // shows the reasons and exits with status 1

// Levels. At most 63 nest; one too many is fatal.
void Messages_Try();
void Messages_EndTry(); // the reasons stay until they are forgotten, or the next outermost level raises
void Messages_IgnoreErrors(bool on); // Try and EndTry under another name
std::uint32_t Messages_IgnoreLevel();
bool Messages_Catch(); // closes and forgets; was anything raised?
bool Messages_CatchAndIgnoreSilently();
void Messages_CatchLogAndIgnore(); // closes; shows everything pending when anything was raised
void Messages_ForgetErrorReasons();
std::uint32_t Messages_ErrorCount(bool onlyThisLevel);

extern std::uint32_t Messages_nestingLevel;
extern bool Messages_crashed;    // a fatal error has started the exit
extern bool Messages_pushErrors; // reasons are recorded

// A level that no return leaves open. What isn't closed by hand is caught silently.
class ErrorLevel {
public:
    ErrorLevel() { Messages_Try(); }
    ~ErrorLevel() {
        if (open_) Messages_Catch();
    }
    ErrorLevel(const ErrorLevel&) = delete;
    ErrorLevel& operator=(const ErrorLevel&) = delete;

    bool Catch() { return std::exchange(open_, false) && Messages_Catch(); }
    void CatchLogAndIgnore() {
        if (std::exchange(open_, false)) Messages_CatchLogAndIgnore();
    }
    void End() { // keeps the reasons for the caller
        if (std::exchange(open_, false)) Messages_EndTry();
    }

private:
    bool open_ = true;
};

// Reading the reasons, newest first. FALSE when there is none left.
bool Messages_ErrorReason(TextOut reason);
void Messages_ShowError(BFileIO file); // all of them, with a heading; nothing when there is none

// Catalogue texts. What no catalogue holds reads "*** ERROR (Section, code) : message text not found ***".
extern Text<5120> Messages_message;                                     // the last text that was looked up
void Messages_GetMessage(std::string_view section, std::uint32_t code); // into Messages_message
void Messages_GetMsg(std::string_view section, std::uint32_t code, TextOut text);
bool Messages_IsUndefMessage();
void Messages_GetForeignMessage(std::string_view language, std::string_view section, std::uint32_t code);
bool Messages_GetForeignMsg(std::string_view language, std::string_view section, std::uint32_t code,
                            TextOut text);
void Messages_StartSection(std::string_view section);
void Messages_NextMessage(std::uint32_t& code); // empty behind the last

void Messages_UseMsgCat(std::string_view name); // without ".srf"; raises (Catalog, 1) when it is missing
void Messages_ReloadAllMsgCats();

void Messages_Finalize();
