// usage: bench [WORD...]   only the rows with one of the words in their path
#include "Bench.h"

#include "support/Place.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <string_view>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

namespace {

using Clock = std::chrono::steady_clock;
using Seconds = std::chrono::duration<double>;

// Where its memory lies and which processors it gets change the times of a process. So each row is measured
// in several, and the one in the middle counts.
constexpr std::size_t fewestProcesses = 3, mostProcesses = 9, fewestRounds = 3;
constexpr Seconds forARow = std::chrono::seconds(3), forAProcess = std::chrono::milliseconds(150),
                  sample = std::chrono::milliseconds(1);

struct Entry {
    std::string_view path, bound;
    Goal goal;
    void (*measure)();
};

struct Result {
    double path = 0, bound = 0, ratio = 0; // seconds for a call
};
Result result;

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
    procedure(); // warms up
    int calls = 1;
    while (calls < 1 << 20 && Time(procedure, calls) * calls < sample.count()) calls *= 2;
    return calls;
}

double Median(std::vector<double>& values) {
    const auto middle = values.begin() + static_cast<std::ptrdiff_t>(values.size() / 2);
    std::nth_element(values.begin(), middle, values.end());
    return *middle;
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

bool MeasureInAProcess(const Entry& entry) {
    int ends[2];
    Require(pipe(ends) == 0, "cannot open a pipe");
    std::fflush(stdout);
    const pid_t child = fork();
    if (child == 0) {
        entry.measure();
        Require(write(ends[1], &result, sizeof result) == sizeof result, "cannot report the result");
        std::_Exit(0);
    }
    close(ends[1]);
    const bool measured = read(ends[0], &result, sizeof result) == sizeof result;
    close(ends[0]);
    waitpid(child, nullptr, 0);
    return measured;
}

bool Measure(const Entry& entry) {
    std::vector<Result> results;
    const auto start = Clock::now();
    while (results.size() < fewestProcesses ||
           (results.size() < mostProcesses && Clock::now() - start < forARow)) {
        if (!MeasureInAProcess(entry)) return false;
        results.push_back(result);
    }
    std::ranges::sort(results, {}, &Result::ratio);
    result = results[results.size() / 2];
    return true;
}

void Print(const Entry& entry) {
    std::printf("%-52s %9s  %-34s %9s %6.2f %5.3g", entry.path.data(), TimeText(result.path).c_str(),
                entry.bound.data(), TimeText(result.bound).c_str(), result.ratio, entry.goal.ratio);
    if (result.ratio > entry.goal.ratio)
        std::printf("  missed%s%s", *entry.goal.note ? ": " : "", entry.goal.note);
    std::printf("\n");
}

bool Wanted(const Entry& entry, int count, char** words) {
    return count == 0 || std::any_of(words, words + count, [&entry](const char* word) {
               return entry.path.find(word) != std::string_view::npos;
           });
}

} // namespace

Row::Row(const char* path, const char* bound, Goal goal, void (*measure)()) {
    Entries().push_back({path, bound, goal, measure});
}

void Compare(FunctionRef<void()> path, FunctionRef<void()> bound) {
    const int pathCalls = CallsForASample(path), boundCalls = CallsForASample(bound);
    std::vector<double> paths, bounds, ratios;
    const auto start = Clock::now();
    while (ratios.size() < fewestRounds || Clock::now() - start < forAProcess) {
        bounds.push_back(Time(bound, boundCalls));
        paths.push_back(Time(path, pathCalls));
        ratios.push_back(paths.back() / bounds.back());
    }
    result = {Median(paths), Median(bounds), Median(ratios)};
}

void Require(bool condition, const char* what) {
    if (condition) return;
    std::fprintf(stderr, "%s\n", what);
    std::_Exit(1);
}

int main(int argc, char** argv) {
    MakePlace();
    std::printf("%-52s %9s  %-34s %9s %6s %5s\n", "path", "time", "bound", "time", "ratio", "goal");
    std::ranges::sort(Entries(), {}, &Entry::path);
    bool measured = true;
    for (const Entry& entry : Entries()) {
        if (!Wanted(entry, argc - 1, argv + 1)) continue;
        if (Measure(entry)) {
            Print(entry);
        } else {
            std::printf("%-52s was not measured\n", entry.path.data());
            measured = false;
        }
    }
    RemovePlace();
    return measured ? 0 : 1;
}
