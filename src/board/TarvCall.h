// What all functions of the board's C interface have in common.
#pragma once

#include "board/TarvDevice.h"

#include <csignal>
#include <type_traits>

// The functions' entry in the list of boards, behind the handle.
struct TarvDeviceEntry {
    std::unique_ptr<TarvDevice> device;
};

// Holds signals back: their handlers may serve requests that call the board, and the board must not be called
// in the middle of a command. SIGQUIT and faults still end the program, and in a crash its alarm does, too.
class SignalsBlocked {
public:
    static inline constinit bool crashing = false;

    SignalsBlocked() {
        sigset_t set;
        sigfillset(&set);
        for (const int signal : {SIGQUIT, SIGABRT, SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGTRAP, SIGSYS})
            sigdelset(&set, signal);
        if (crashing) sigdelset(&set, SIGALRM);
        pthread_sigmask(SIG_BLOCK, &set, &before_);
    }
    ~SignalsBlocked() { pthread_sigmask(SIG_SETMASK, &before_, nullptr); }
    SignalsBlocked(const SignalsBlocked&) = delete;
    SignalsBlocked& operator=(const SignalsBlocked&) = delete;

private:
    sigset_t before_;
};

void KeepLastError(const char* text) noexcept;

// Runs the body and turns an exception into *ok = false, a kept text and an empty result.
template <class Body> auto TarvTry(bool* ok, Body&& body) -> std::invoke_result_t<Body> {
    SignalsBlocked blocked;
    *ok = true;
    try {
        return body();
    } catch (const std::exception& failure) {
        KeepLastError(failure.what());
    }
    *ok = false;
    return std::invoke_result_t<Body>();
}

// The same for a function that works on a board; `function` is its name.
template <class Body> auto TarvCall(const char* function, TarvDeviceHandle handle, bool* ok, Body&& body)
    -> std::invoke_result_t<Body, TarvDevice&> {
    return TarvTry(ok, [&] {
        if (!handle)
            throw std::runtime_error(std::string(function) + "() called without calling tarv_open() before!");
        return std::invoke(body, *handle->device);
    });
}
