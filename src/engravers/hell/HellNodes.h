// What the sources of the store share.
#pragma once

#include "engravers/hell/HellStore.h"

#include <list>

namespace hell {

// Every change of an entry is written at once, to the disk's cache and to the entry's open node.

struct Browse {
    std::string pattern;
    std::size_t position = 0;
    std::size_t left = 0; // of a chain, which may be damaged and have no end
};

struct Element {
    Job* job = nullptr;
    ElementEntry entry;
    int openCount = 1;

    std::vector<std::int64_t> lineSectors; // of an image
    std::vector<std::uint8_t> line;

    LineDirectory directory; // of linework
    bool growing = false;    // it is new, and has no clusters yet
    std::uint32_t linesWritten = 0;
    std::int64_t mostLineSectors = 0;
};

struct Job {
    Device* device = nullptr;
    JobEntry entry;
    int openCount = 1;
    Browse browse;
    std::list<Element> elements;
};

struct Device {
    DeviceFile file;
    SystemVector disk;
    int openCount = 1;
    Browse jobBrowse, elementBrowse;
    std::list<Job> jobs;
};

template <class Record> BytesIn BytesOf(const Record& record) {
    return {&record, sizeof record};
}
template <class Record> BytesOut RoomOf(Record& record) {
    return {&record, sizeof record};
}

int Fail(int detail);              // answers -1
std::nullptr_t NoNode(int result); // a result of -1 has its detail already
bool Matches(std::string_view pattern, std::string_view name);
Date Today();

int WriteSystemVector(Device& device);
int WriteJob(Device& device, const JobEntry& entry, std::size_t slot);
int CreateJob(Device& device, JobEntry entry, Job*& job);

Element* GrowingElement(Device& device);
bool HasRoom(const Device& device, std::int64_t clusters); // behind those that are allocated
int WriteElement(Device& device, const ElementEntry& entry, std::size_t index);
bool ReadChain(Job& job, std::vector<ElementEntry>& chain); // FALSE: it is damaged behind these

// Gives it the next clusters and an entry at the end of the chain.
int CreateElement(Job& job, ElementEntry& entry, std::int64_t clusters);
Element* AddNode(Job& job, const ElementEntry& entry);

} // namespace hell
