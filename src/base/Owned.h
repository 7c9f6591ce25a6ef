// The one holder of records, and the one place that makes and frees them.
//
// A record type is declared in its module's header with `void Free(T*) noexcept` beside it and
// defined in the source, where Free says `FreeRecord(record)` after closing what the record holds.
#pragma once

#include <concepts>
#include <cstddef>
#include <new>
#include <utility>

// Ends the program in order: a record could not be made.
[[noreturn]] void OutOfMemory() noexcept;

template <class T> class Owned {
public:
    constexpr Owned() = default;
    constexpr Owned(std::nullptr_t) {}
    explicit Owned(T* record) : record_(record) {}
    Owned(Owned&& other) noexcept : record_(std::exchange(other.record_, nullptr)) {}
    Owned& operator=(Owned&& other) noexcept {
        if (this != &other) reset(std::exchange(other.record_, nullptr));
        return *this;
    }
    ~Owned() { reset(nullptr); }

    // Lends the record; never becomes a bool or a void*.
    template <class P>
        requires(std::same_as<P, T*> || std::same_as<P, const T*>)
    operator P() const [[clang::lifetimebound]] {
        return record_;
    }
    T* get() const { return record_; }
    T* operator->() const { return record_; }
    T& operator*() const { return *record_; }
    explicit operator bool() const { return record_ != nullptr; }

    // To an address table or a lasting module variable, which then frees it.
    [[nodiscard]] T* release() { return std::exchange(record_, nullptr); }

private:
    void reset(T* record) {
        if (T* old = std::exchange(record_, record)) Free(old);
    }
    T* record_ = nullptr;
};

// Never null.
template <class T, class... Values> Owned<T> MakeOwned(Values&&... values) noexcept {
    T* record = new (std::nothrow) T{std::forward<Values>(values)...};
    if (!record) OutOfMemory();
    return Owned<T>(record);
}

// The last step of every Free.
template <class T> void FreeRecord(T* record) noexcept {
    delete record;
}

// Module state with containers: made at first use, never destroyed, so that code running at
// the program's end still finds it.
template <class T> class Lasting {
public:
    constexpr Lasting() = default;
    T& operator*() {
        if (!made_) {
            made_ = true;
            new (place_) T();
        }
        return *std::launder(reinterpret_cast<T*>(place_));
    }
    T* operator->() { return &**this; }

private:
    alignas(T) std::byte place_[sizeof(T)] = {};
    bool made_ = false;
};
