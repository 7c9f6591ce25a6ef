// Values under texts, as a value itself: it owns them and can be copied. Walks have the order of a StrHash
// of the same size, which stored files and users' lists show.
//
//     for (const auto& [name, plate] : plates) ...
//
// A value keeps its address until it is erased. Nothing is put into a table during a range loop over it.
#pragma once

#include "containers/tables/StrHash.h"

#include <algorithm>
#include <bit>
#include <iterator>
#include <list>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

template <class T> class StrTable {
public:
    struct Entry {
        std::string key; // not to be changed
        T value;
    };

    StrTable() = default;
    explicit StrTable(std::size_t expected) : firstSize_(std::bit_ceil(std::max<std::size_t>(expected, 2))) {}

    std::size_t size() const {
        std::size_t entries = 0;
        for (const Chain& chain : chains_) entries += chain.size();
        return entries;
    }
    bool empty() const { return begin() == end(); }
    void clear() { chains_.clear(); }

    // Null when absent.
    T* find(std::string_view key) { return const_cast<T*>(std::as_const(*this).find(key)); }
    const T* find(std::string_view key) const {
        const auto place = Locate(key);
        return place == end() ? nullptr : &place->value;
    }
    bool contains(std::string_view key) const { return find(key) != nullptr; }

    T& put(std::string_view key, T value) { // in the place of an older one
        if (T* old = find(key)) return *old = std::move(value);
        if (chains_.empty()) chains_.resize(firstSize_);
        Chain& chain = chains_[BucketOf(key, chains_)];
        T& stored = chain.emplace_back(Entry{std::string(UpToNul(key)), std::move(value)}).value;
        if (size() >= 2 * chains_.size()) Grow();
        return stored;
    }
    T& operator[](std::string_view key) {
        T* old = find(key);
        return old ? *old : put(key, T{});
    }

    bool erase(std::string_view key) {
        const auto place = Locate(key);
        if (place == std::as_const(*this).end()) return false;
        chains_[static_cast<std::size_t>(place.chain_ - chains_.data())].erase(place.entry_);
        return true;
    }
    template <class Condition> void eraseIf(Condition condition) { // it gets an Entry
        for (Chain& chain : chains_) chain.remove_if(condition);
    }

    // For cursors that are keys. Null at the end, and behind a key that is absent.
    const Entry* first() const { return empty() ? nullptr : &*begin(); }
    const Entry* after(std::string_view key) const {
        auto place = Locate(key);
        return place == end() || ++place == end() ? nullptr : &*place;
    }

    friend bool operator==(const StrTable& a, const StrTable& b) {
        for (const auto& [key, value] : a)
            if (const T* other = b.find(key); !other || !(*other == value)) return false;
        return a.size() == b.size();
    }

private:
    using Chain = std::list<Entry>;

    template <class Chains> class Iterator {
    public:
        using value_type = Entry;
        using difference_type = std::ptrdiff_t;

        Iterator() = default;
        auto& operator*() const { return *entry_; }
        auto* operator->() const { return &*entry_; }
        Iterator& operator++() {
            if (++entry_ == chain_->end()) *this = Iterator(chain_ + 1, end_);
            return *this;
        }
        Iterator operator++(int) { return std::exchange(*this, ++Iterator(*this)); }
        bool operator==(const Iterator& other) const {
            return chain_ == other.chain_ && (chain_ == end_ || entry_ == other.entry_);
        }

    private:
        friend StrTable;
        Iterator(Chains* chain, Chains* end) : chain_(chain), end_(end) {
            while (chain_ != end_ && chain_->empty()) ++chain_;
            if (chain_ != end_) entry_ = chain_->begin();
        }
        Chains* chain_ = nullptr;
        Chains* end_ = nullptr;
        decltype(std::declval<Chains&>().begin()) entry_{};
    };

    template <class Chains> static auto From(Chains& chains, std::size_t bucket) {
        using Plain = std::remove_pointer_t<decltype(chains.data())>;
        return Iterator<Plain>(chains.data() + bucket, chains.data() + chains.size());
    }

    static std::size_t BucketOf(std::string_view key, const std::vector<Chain>& chains) {
        return StrHash_Hash(UpToNul(key)) & (chains.size() - 1);
    }

    Iterator<const Chain> Locate(std::string_view key) const {
        if (chains_.empty()) return end();
        const std::size_t bucket = BucketOf(key, chains_);
        if (chains_[bucket].empty()) return end();
        auto place = From(chains_, bucket);
        place.entry_ = std::ranges::find(chains_[bucket], UpToNul(key), &Entry::key);
        return place.entry_ == chains_[bucket].end() ? end() : place;
    }

    void Grow() {
        std::vector<Chain> grown(4 * chains_.size());
        for (Chain& chain : chains_) {
            while (!chain.empty()) {
                Chain& target = grown[BucketOf(chain.front().key, grown)];
                target.splice(target.end(), chain, chain.begin());
            }
        }
        chains_ = std::move(grown);
    }

    std::size_t firstSize_ = 16;
    std::vector<Chain> chains_; // none until the first value comes; their number is a power of two

public:
    Iterator<Chain> begin() { return From(chains_, 0); }
    Iterator<Chain> end() { return From(chains_, chains_.size()); }
    Iterator<const Chain> begin() const { return From(chains_, 0); }
    Iterator<const Chain> end() const { return From(chains_, chains_.size()); }
};
