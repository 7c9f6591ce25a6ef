#include "containers/progress/SProgres.h"

#include "base/Owned.h"
#include "base/files/DirAcces.h"
#include "base/files/FileIO.h"
#include "base/files/OutIn.h"
#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "base/process/Utility.h"
#include "base/texts/SDateOI.h"
#include "base/texts/SPrintf.h"

#include <algorithm>
#include <cmath>
#include <string>

namespace {

constinit bool off = false;
constinit std::uint32_t total = 0; // of the outermost iteration, as all that follows
constinit std::uint32_t level = 0;
constinit bool stopped = false;
constinit double lastWrite = 0; // ms

struct Texts {
    std::string dataDirectory;
    std::string what;
    std::string statusFile; // empty: none
};
constinit Lasting<Texts> texts;

double PercentageAt(std::uint32_t index) {
    return (index + 1.0) * 100 / std::max(total, 1u);
}

// ---- The status file -----------------------------------------------------------------------------

bool IsNumber(std::string_view text) {
    std::uint32_t number;
    return BConvert_StrToCard(text, number) && text.empty();
}

std::string StatusFile() {
    const std::string job = DirAcces_EnvVar("JQ590603"), file = DirAcces_EnvVar("PROGRESSFILE");
    if (!file.empty()) return IsNumber(job) ? file : "";
    if (job.empty()) return "";
    return texts->dataDirectory + (job == "Ja" ? "/JOBSTATUS" : "/JSTATUS." + job);
}

std::string StatusText(std::uint32_t index) {
    std::string text = texts->what;
    if (text.find('%') == npos) text += text.empty() ? "%5.1f" : ": %5.1f";
    SPrintf_Real(text, PercentageAt(index));
    return text;
}

// Over the old text: whoever reads meanwhile finds one of them, never an empty file.
void WriteStatus(std::uint32_t index) {
    const std::string& name = texts->statusFile;
    ErrorLevel errors; // the job is worth more than its status
    FileIO file = FileIO_Open(name, FileAccessMode::ReadWrite);
    const bool isNew = !file;
    if (isNew) file = FileIO_Create(name, FileAccessMode::ReadWrite);
    if (!file) return;
    OutIn_WriteString(file, StatusText(index) + (isNew ? "" : "\n"));
    FileIO_Close(file);
    if (isNew) DirAcces_ChMod(name, 0666);
}

// ---- The terminal --------------------------------------------------------------------------------

struct Terminal {
    std::uint32_t level = 0;
    bool present = false;
    bool shown = false;
    bool shortJob = false; // of the last display that showed anything
    bool notified = false;
    std::uint32_t firstIndex = 0;
    double start = 0; // ms, of the first notification
    double lastUpdate = 0;
    std::uint32_t turns = 0;
};
constinit Terminal terminal{};

constexpr double secondsPerDay = 86400;
constexpr std::string_view eightBack = "\b\b\b\b\b\b\b\b";

enum TextNumber : std::uint32_t {
    Days = 1,
    NegativeTime = 2,
    TimeUsed = 3,
    TotalTime = 5,
    TimeLeft = 6,
    ShortJob = 8,
    Done = 11,
    Aborted = 12
};

std::string TextOf(TextNumber number) {
    std::string text;
    Messages_GetMsg("SNotiDur", number, text);
    return text;
}

void Show(std::string_view text) {
    ErrorLevel errors; // a terminal may go away
    OutIn_WriteString(FileIO_StdErr(), text);
}

std::string Duration(double seconds) {
    if (seconds < 0) return TextOf(NegativeTime);
    std::string text;
    const double days = std::floor(seconds / secondsPerDay);
    if (days > 0) {
        BConvert_RealToStr(text, 0, 0, days);
        text += TextOf(Days);
    }
    const auto rest = static_cast<std::uint32_t>(seconds - days * secondsPerDay);
    SDateOI_WriteTimeTW(text, {.hour = rest / 3600, .minute = rest / 60 % 60, .second = rest % 60});
    return text;
}

void ShowShort(std::uint32_t index) {
    std::string text(eightBack);
    BConvert_RealToStr(text, 5, 1, PercentageAt(index));
    Show(text + "% " + "-\\|/"[terminal.turns++ % 4]);
}

void ShowLong(double estimate, double elapsed) {
    Show("\r" + TextOf(TotalTime) + Duration(estimate) + TextOf(TimeLeft) +
         Duration(std::max(estimate - elapsed, 0.0)) + "     ");
}

void StartOnTerminal(std::uint32_t, bool) {
    if (++terminal.level != 1) return;
    terminal.present = FileIO_IsaTTY(FileIO_StdErr());
    terminal.shown = false;
    terminal.notified = false;
    terminal.turns = 0;
    terminal.start = Utility_GetCurrentTimeMillis();
}

bool NotifyTerminal(std::uint32_t index) {
    if (!terminal.present || terminal.level != 1) return true;
    const double now = Utility_GetCurrentTimeMillis();
    if (!terminal.notified) {
        terminal.notified = true;
        terminal.start = terminal.lastUpdate = now;
        terminal.firstIndex = index;
        return true;
    }
    const double pause = !terminal.shown ? 500 : terminal.shortJob ? 250 : 1000;
    if (now - terminal.lastUpdate < pause) return true;
    terminal.lastUpdate = now;

    const double elapsed = (now - terminal.start) / 1000;
    const double steps = std::max(index + 1.0 - terminal.firstIndex, 1.0);
    const double estimate = elapsed * total / steps + 0.005;
    if (!terminal.shown) {
        terminal.shown = true;
        terminal.shortJob = estimate < 120;
        if (terminal.shortJob) Show(TextOf(ShortJob) + " ");
    }
    if (terminal.shortJob) {
        ShowShort(index);
    } else {
        ShowLong(estimate, elapsed);
    }
    return true;
}

void EndOnTerminal(bool done, bool printTime) {
    if (terminal.level == 0 || --terminal.level != 0 || !terminal.present || (done && !terminal.shown))
        return;
    std::string text = TextOf(done ? Done : Aborted);
    if (terminal.shortJob) {
        text.resize(std::max<std::size_t>(text.size(), 8), ' ');
        if (terminal.shown) text.insert(0, eightBack);
    } else {
        text.insert(0, "\n");
    }
    text += '\n';
    if (printTime) {
        const double used = (Utility_GetCurrentTimeMillis() - terminal.start) / 1000;
        text += TextOf(TimeUsed) + Duration(used) + "\n";
    }
    Show(text);
}

constinit SProgresDisplay display{StartOnTerminal, NotifyTerminal, EndOnTerminal};

} // namespace

void SProgres_Body() {
    static constinit bool done = false;
    if (done) return;
    done = true;
    DirAcces_Body();
    Messages_Body();
    off = !DirAcces_EnvVar("NOTIMEEST").empty();
    texts->dataDirectory = DirAcces_EnvVar("VUDOVUR");
    if (texts->dataDirectory.empty()) texts->dataDirectory = "/yoltlib/dat";
}

void SProgres_StartIteration(std::uint32_t count, bool flag) {
    SProgres_Body();
    if (off) return;
    if (++level == 1) {
        total = count;
        lastWrite = 0;
        texts->what.clear();
        texts->statusFile = StatusFile();
    }
    display.start(count, flag);
}

bool SProgres_NotifyIteration(std::uint32_t index) {
    if (off || level == 0) return true;
    if (level == 1 && !texts->statusFile.empty()) {
        const double now = Utility_GetCurrentTimeMillis();
        if (now - lastWrite > 1000) {
            lastWrite = now;
            WriteStatus(index);
        }
    }
    if (!display.notify(index)) stopped = true;
    return !stopped;
}

void SProgres_EndIteration(bool done, bool printTime) {
    if (off || level == 0) return;
    if (!texts->statusFile.empty()) DirAcces_RemoveFile(texts->statusFile);
    display.end(done, printTime);
    if (--level == 0) stopped = false;
}

void SProgres_SetWhat(std::string_view text) {
    texts->what = UpToNul(text).substr(0, 128);
}

void SProgres_SetProgressDisplay(const SProgresDisplay& other) {
    display = other;
}
