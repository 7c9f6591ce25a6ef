// The job in memory, for the sources of FLNTF only.
#pragma once

#include "base/files/BFileIO.h"
#include "server/ruz/FLNTF.h"

#include <memory>
#include <string>
#include <vector>

// Slot i holds area number i + 1. Made once, with room for every number that a reader accepts.
using FLNTFAreaDir = std::vector<Owned<FLNTFArea>>;

struct FLNTFHandle {
    BFileIO file; // none for a job from a stream
    std::string name;
    bool writable = false;
    std::int32_t magic = 0;
    std::int32_t version = 0;
    std::int32_t qgfCount = 0;
    std::int32_t areaCount = 0;
    std::int32_t unlayeredAreaCount = 0; // as defined, before layers made copies
    std::int32_t tracksToEngrave = 0;    // of one pass
    std::int32_t areaDirOffset = 0;
    std::int32_t lutCount = 0;
    std::int32_t lutDirOffset = 0;
    FLNTFParams params;
    FLEngraveKindSet engraveKindSet;
    double engravingWidth = 0; // the largest right edge of an area
    bool modified = false;
    bool batch = false;
    bool expanded = false; // some of its areas are copies for layers
    std::int32_t currentJobId = 0;
    std::unique_ptr<FLNTFAreaDir> areaDir; // null without a directory
    std::unique_ptr<std::vector<FLNTFLutEntry>> lutDir;
};

extern bool FLNTF_binaryLayers; // REZIZ_BINARY_LAYERS, read by FLNTF_Body

void FLNTF_Error(FLNTFError code); // sets FLNTF_error and raises

// A job whose areas all have the job's own layers. Those of a batch or of layered screens have each their
// own.
bool FLNTF_IsPlain(const FLNTFHandle& ruz);
FLNTFArea* FLNTF_AreaAt(const FLNTFHandle& ruz, std::int32_t areaNumber); // null for an empty slot, too

template <class Test> bool FLNTF_AnyArea(const FLNTFHandle& ruz, Test test) {
    for (std::int32_t i = 1; i <= ruz.areaCount; ++i)
        if (const FLNTFArea* area = FLNTF_AreaAt(ruz, i); area && test(*area)) return true;
    return false;
}

// Is the area engraved layer by layer together with the first one of its group?
bool FLNTF_OneGroup(const FLNTFArea& first, const FLNTFArea& area);

std::int32_t FLNTF_Limited(std::int64_t count);         // counts from outside may be anything
std::string FLNTF_FileName(std::string_view givenName); // with ".ruz" in place of any suffix

Owned<FLNTFHandle> FLNTF_CreateHandle(BFileIO file, FLNTFAccess access, std::string_view name,
                                      std::string_view givenName);
std::unique_ptr<FLNTFAreaDir> FLNTF_CreateAreaDir();
bool FLNTF_UseAreaDir(const FLNTFHandle* ruz); // has a writable job to be written with one?
bool FLNTF_UseLutDir(const FLNTFHandle* ruz);
std::int32_t FLNTF_AreaDirVersion(const FLNTFHandle* ruz);
std::size_t FLNTF_AreaDirEntrySize(const FLNTFHandle* ruz);
std::size_t FLNTF_AreaDirSize(const FLNTFHandle* ruz);
bool FLNTF_ReadAreaDir(FLNTFHandle* ruz, InputStream* stream);
bool FLNTF_WriteAreaDir(FLNTFHandle* ruz, OutputStream* stream);
bool FLNTF_ReadLutDir(FLNTFHandle* ruz, InputStream* stream);
bool FLNTF_WriteLutDir(FLNTFHandle* ruz, OutputStream* stream);

// Gives a job that was read for changes what it had when it was saved, as far as its file tells.
// FALSE when a save would destroy it.
bool FLNTF_Restore(FLNTFHandle& ruz);
