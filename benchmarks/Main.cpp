// usage: bench [WORD...]   only the rows with one of the words in their path
#include "Bench.h"
#include "Processors.h"

#include "support/Place.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <limits>
#include <malloc.h>
#include <span>
#include <string>
#include <string_view>
#include <sys/personality.h>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

namespace {

using Clock = std::chrono::steady_clock;
using Seconds = std::chrono::duration<double>;

// Where its memory lies changes the times of a process, and so does what other guests of the same machine do.
// So each row is measured in several processes, all over the run, each on a quiet processor, and the one in
// the middle counts.
constexpr std::size_t passes = 27, fewestProcesses = 12, fewestRounds = 2;
constexpr Seconds forARow = std::chrono::seconds(3), forAProcess = std::chrono::milliseconds(50),
                  sample = std::chrono::milliseconds(1);

struct Result {
    double path = std::numeric_limits<double>::max(), bound = path; // seconds for a call, of the best round

    double Ratio() const { return path / bound; }
};
Result result;

struct Entry {
    std::string_view path, bound;
    Goal goal;
    void (*measure)();
    std::vector<Result> results = {};
    Seconds spent = {};
    bool failed = false;

    bool Has(std::string_view word) const { return path.find(word) != std::string_view::npos; }

    // Slow rows leave passes out.
    bool IsDue(std::size_t pass) const {
        return !failed &&
               (spent * passes <= forARow * pass || results.size() + passes - pass <= fewestProcesses);
    }
};

std::vector<Entry>& Entries() {
    static std::vector<Entry> entries;
    return entries;
}

double Time(FunctionRef<void()> procedure, int calls) {
    const auto start = Clock::now();
    for (int i = 0; i < calls; ++i) procedure();
    return Seconds(Clock::now() - start).count() / calls;
}

int CallsForASample(FunctionRef<void()> procedure) {
    if (Time(procedure, 1) > 10 * sample.count()) return 1;
    int calls = 1;
    while (calls < 1 << 20 && Time(procedure, calls) * calls < sample.count()) calls *= 2;
    return calls;
}

std::string TimeText(double seconds) {
    char text[32];
    const auto [factor, unit] = seconds < 1e-6   ? std::pair(1e9, "ns")
                                : seconds < 1e-3 ? std::pair(1e6, "us")
                                                 : std::pair(1e3, "ms");
    const double value = seconds * factor;
    std::snprintf(text, sizeof text, "%.*f %s", value < 10 ? 2 : value < 100 ? 1 : 0, value, unit);
    return text;
}

void Measure(Entry& entry) {
    const auto start = Clock::now();
    int ends[2];
    Require(pipe(ends) == 0, "cannot open a pipe");
    const pid_t child = fork();
    if (child == 0) {
        entry.measure();
        Require(write(ends[1], &result, sizeof result) == sizeof result, "cannot report the result");
        std::_Exit(0);
    }
    close(ends[1]);
    Result measured;
    entry.failed = read(ends[0], &measured, sizeof measured) != sizeof measured;
    if (!entry.failed) entry.results.push_back(measured);
    close(ends[0]);
    waitpid(child, nullptr, 0);
    entry.spent += Clock::now() - start;
}

bool Print(Entry& entry) {
    if (entry.failed) {
        std::printf("%-52s was not measured\n", entry.path.data());
        return false;
    }
    const auto middle = entry.results.begin() + static_cast<std::ptrdiff_t>(entry.results.size() / 2);
    std::ranges::nth_element(entry.results, middle, {}, &Result::Ratio);
    const double ratio = middle->Ratio();
    std::printf("%-52s %9s  %-34s %9s %6.2f %5.3g", entry.path.data(), TimeText(middle->path).c_str(),
                entry.bound.data(), TimeText(middle->bound).c_str(), ratio, entry.goal.ratio);
    if (ratio > entry.goal.ratio) std::printf("  missed%s%s", *entry.goal.note ? ": " : "", entry.goal.note);
    std::printf("\n");
    return true;
}

// FALSE when a word is in no row's path.
bool Choose(std::vector<Entry>& entries, std::span<char* const> words) {
    for (const char* word : words) {
        if (std::ranges::any_of(entries, [&](const Entry& entry) { return entry.Has(word); })) continue;
        std::fprintf(stderr, "No row has \"%s\" in its path.\n", word);
        return false;
    }
    std::erase_if(entries, [&](const Entry& entry) {
        return !words.empty() &&
               std::ranges::none_of(words, [&](const char* word) { return entry.Has(word); });
    });
    return true;
}

} // namespace

Row::Row(const char* path, const char* bound, Goal goal, void (*measure)()) {
    Entries().push_back({path, bound, goal, measure});
}

void Compare(FunctionRef<void()> path, FunctionRef<void()> bound) {
    MoveToAQuietProcessor();
    const int pathCalls = CallsForASample(path), boundCalls = CallsForASample(bound);
    const auto start = Clock::now();
    for (std::size_t round = 0; round < fewestRounds || Clock::now() - start < forAProcess; ++round) {
        result.bound = std::min(result.bound, Time(bound, boundCalls));
        result.path = std::min(result.path, Time(path, pathCalls));
    }
}

void Require(bool condition, const char* what) {
    if (condition) return;
    std::fprintf(stderr, "%s\n", what);
    std::_Exit(1);
}

int main(int argc, char** argv) {
    // The same addresses in every run: where code and data lie changes the times.
    const int persona = personality(0xFFFFFFFF);
    if (!(persona & ADDR_NO_RANDOMIZE) &&
        personality(static_cast<unsigned long>(persona) | ADDR_NO_RANDOMIZE) != -1)
        execv("/proc/self/exe", argv);
    // Freed memory stays here: how fast the system takes and gives it changes from minute to minute.
    mallopt(M_MMAP_THRESHOLD, 1 << 30);
    mallopt(M_TRIM_THRESHOLD, std::numeric_limits<int>::max());

    std::vector<Entry>& entries = Entries();
    if (!Choose(entries, {argv + 1, argv + argc})) return 2;
    MakePlace();
    std::ranges::sort(entries, {}, &Entry::path);
    const bool shown = isatty(STDERR_FILENO);
    for (std::size_t pass = 0; pass < passes; ++pass) {
        if (shown) std::fprintf(stderr, "\rMeasuring ... %zu of %zu", pass + 1, passes);
        for (Entry& entry : entries)
            if (entry.IsDue(pass)) Measure(entry);
    }
    if (shown) std::fprintf(stderr, "\r%30s\r", "");
    RemovePlace();

    std::printf("%-52s %9s  %-34s %9s %6s %5s\n", "path", "time", "bound", "time", "ratio", "goal");
    bool measured = true;
    for (Entry& entry : entries) measured &= Print(entry);
    return measured ? 0 : 1;
}
