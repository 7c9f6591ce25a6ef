// board_simulator: an engraving machine behind a TCP port, for a server that was started with "-s".

#include "simulator/Simulator.h"

#include <algorithm>
#include <arpa/inet.h>
#include <cerrno>
#include <charconv>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <getopt.h>
#include <memory>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <optional>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>
#include <vector>

namespace {

constexpr char usage[] = R"(Usage: board_simulator [OPTION]...
Simulates the engraving machine for a TarvBoxServer that is started with "-s".
Start it first: the server connects once, when it starts.

  --record FILE  append what the machine does to FILE
  --speed N      run N times as fast as a real machine (1)
  --rpm N        drum speed in revolutions per minute (600)
  --buffers N    revolutions that the board holds (128)
  --patient      the drum waits for data, so that a fast machine never runs out of it
  --port N       listen on this port of the local host (4005)
  --help         show this text and end
)";

constexpr std::uint32_t longestMessage = 512 << 20;

struct Options {
    MachineSettings machine;
    std::uint16_t port = 4005;
};

// Ends the program after --help or a wrong argument.
Options ReadOptions(int count, char** arguments) {
    constexpr option names[] = {
        {"record", required_argument, nullptr, 's'}, {"speed", required_argument, nullptr, 's'},
        {"rpm", required_argument, nullptr, 's'},    {"buffers", required_argument, nullptr, 's'},
        {"patient", no_argument, nullptr, 'w'},      {"port", required_argument, nullptr, 'p'},
        {"help", no_argument, nullptr, 'h'},         {}};
    Options options;
    std::string problem;
    int index = 0;
    for (int found; (found = getopt_long(count, arguments, "", names, &index)) != -1 && problem.empty();) {
        if (found == 'h') {
            std::fputs(usage, stdout);
            std::exit(0);
        } else if (found == 's') {
            problem = options.machine.set(names[index].name, optarg);
        } else if (found == 'w') {
            options.machine.patient = true;
        } else if (found == 'p') {
            const char* end = optarg + std::strlen(optarg);
            const auto result = std::from_chars(optarg, end, options.port);
            if (result.ec != std::errc{} || result.ptr != end || options.port == 0)
                problem = std::string("a port is a number from 1 to 65535, not \"") + optarg + "\"";
        } else {
            problem = "-"; // getopt has said it
        }
    }
    if (problem.empty() && optind < count) problem = std::string("unexpected argument: ") + arguments[optind];
    if (problem.empty()) return options;
    if (problem != "-") std::fprintf(stderr, "board_simulator: %s\n", problem.c_str());
    std::fputs("Try \"board_simulator --help\".\n", stderr);
    std::exit(2);
}

class Connection {
public:
    explicit Connection(int socket) : socket_(socket) {
        const int on = 1;
        setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
        // A peer that doesn't take its answers must not hold up the machine.
        const timeval longest{1, 0};
        setsockopt(socket, SOL_SOCKET, SO_SNDTIMEO, &longest, sizeof longest);
    }
    ~Connection() { close(socket_); }
    Connection(const Connection&) = delete;
    Connection& operator=(const Connection&) = delete;

    int socket() const { return socket_; }

    // Takes in what has arrived and serves every whole message. False when the connection is over.
    bool serve(Simulator& simulator) {
        if (buffer_.size() < filled_ + readSize) buffer_.resize(std::max(filled_ + readSize, 2 * filled_));
        const ssize_t arrived =
            recv(socket_, buffer_.data() + filled_, buffer_.size() - filled_, MSG_DONTWAIT);
        if (arrived < 0) return errno == EAGAIN || errno == EINTR;
        if (arrived == 0) return false;
        filled_ += static_cast<std::size_t>(arrived);
        std::size_t taken = 0;
        while (filled_ - taken >= 4) {
            const std::uint32_t length = messageLength(taken);
            if (length > longestMessage) {
                std::fprintf(stderr, "board_simulator: a message of %u bytes is none: disconnected\n",
                             length);
                return false;
            }
            if (filled_ - taken - 4 < length) break;
            if (!serve(simulator, {buffer_.data() + taken + 4, length})) return false;
            taken += 4 + length;
        }
        if (taken > 0) std::memmove(buffer_.data(), buffer_.data() + taken, filled_ - taken);
        filled_ -= taken;
        return true;
    }

private:
    static constexpr std::size_t readSize = 1 << 18;

    std::uint32_t messageLength(std::size_t position) const {
        std::uint32_t length;
        std::memcpy(&length, buffer_.data() + position, sizeof length);
        return ntohl(length);
    }

    bool serve(Simulator& simulator, std::string_view text) {
        std::string answer;
        try {
            answer = simulator.serve(Message(text));
        } catch (const MessageError& error) {
            const std::string name(text.substr(0, std::min(text.find(' '), std::size_t{60})));
            std::fprintf(stderr, "board_simulator: request %s: %s\n", name.c_str(), error.what());
        }
        return answer.empty() || send(socket_, answer.data(), answer.size(), MSG_NOSIGNAL) ==
                                     static_cast<ssize_t>(answer.size());
    }

    const int socket_;
    std::vector<char> buffer_;
    std::size_t filled_ = 0;
};

int Listen(std::uint16_t port) {
    const int listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const int on = 1;
    setsockopt(listener, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    if (listener < 0 || bind(listener, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 ||
        listen(listener, 5) != 0) {
        const char* reason = errno == EADDRINUSE ? "another program uses it" : std::strerror(errno);
        std::fprintf(stderr, "board_simulator: cannot listen on port %u: %s\n", port, reason);
        std::exit(1);
    }
    return listener;
}

[[noreturn]] void Serve(int listener, Simulator& simulator) {
    std::vector<std::unique_ptr<Connection>> connections;
    for (;;) {
        std::vector<pollfd> files{{listener, POLLIN, 0}};
        for (const auto& connection : connections) files.push_back({connection->socket(), POLLIN, 0});
        // The machine goes on while nobody asks.
        poll(files.data(), files.size(), 10);
        simulator.work();
        for (std::size_t i = connections.size(); i-- > 0;)
            if (files[i + 1].revents != 0 && !connections[i]->serve(simulator))
                connections.erase(connections.begin() + static_cast<std::ptrdiff_t>(i));
        if (files[0].revents != 0)
            if (const int socket = accept4(listener, nullptr, nullptr, SOCK_CLOEXEC); socket >= 0)
                connections.push_back(std::make_unique<Connection>(socket));
    }
}

} // namespace

int main(int count, char** arguments) {
    const Options options = ReadOptions(count, arguments);
    const int listener = Listen(options.port);
    try {
        Simulator simulator(options.machine);
        std::printf("The machine is ready on port %u.\n", options.port);
        std::fflush(stdout);
        Serve(listener, simulator);
    } catch (const std::exception& error) {
        std::fprintf(stderr, "board_simulator: %s\n", error.what());
        return 1;
    }
}
