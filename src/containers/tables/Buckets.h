// The common part of the hash tables: records linked into the chains of buckets.
//
// Walks follow the buckets, and new records go to the end of their chain. Users see that order in lists.
#pragma once

#include "base/Text.h"
#include "containers/lists/SLnkList.h"

#include <cstddef>
#include <utility>
#include <vector>

template <LinkedRecord T> class Buckets {
public:
    // A place in a walk: the record to deliver next, else the first one from the bucket on.
    struct Cursor {
        std::size_t bucket = npos; // nothing more
        T* next = nullptr;

        void leave(const T* record) { // it is about to be removed
            if (next == record) next = record->next;
        }
    };

    explicit Buckets(std::size_t count) : chains_(count) {}
    std::size_t size() const { return chains_.size(); }
    std::size_t entries() const { return entries_; }
    bool crowded() const { return entries_ >= 2 * size(); }

    // The link to the record that matches, or the end of the bucket's chain.
    template <class Match> T** find(std::size_t bucket, Match matches) {
        T** link = &chains_[bucket];
        while (*link && !matches(**link)) link = &(*link)->next;
        return link;
    }
    void append(T** end, T* record) {
        *end = record;
        ++entries_;
    }
    T* remove(T** link) {
        --entries_;
        return std::exchange(*link, (*link)->next);
    }
    template <class Destroy> void clear(Destroy destroy) {
        for (T*& chain : chains_) SLnkList_DestroyList(chain, destroy);
        entries_ = 0;
    }

    T* step(Cursor& cursor) const {
        while (!cursor.next && cursor.bucket < size()) cursor.next = chains_[cursor.bucket++];
        return cursor.next ? std::exchange(cursor.next, cursor.next->next) : nullptr;
    }

    // Four times the buckets; bucketOf(record, count) tells where a record goes.
    template <class BucketOf> void grow(BucketOf bucketOf) {
        const std::size_t count = 4 * size();
        std::vector<T*> chains(count);
        std::vector<T**> ends(count);
        for (std::size_t i = 0; i < count; ++i) ends[i] = &chains[i];
        for (T* chain : chains_) {
            while (chain) {
                T* record = std::exchange(chain, chain->next);
                T**& end = ends[bucketOf(*record, count)];
                *end = record;
                record->next = nullptr;
                end = &record->next;
            }
        }
        chains_ = std::move(chains);
    }

private:
    std::vector<T*> chains_;
    std::size_t entries_ = 0;
};
