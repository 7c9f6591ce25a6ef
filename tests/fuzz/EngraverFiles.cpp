// The files and disks of other makers' engravers. Every reader gets the same input, and what it takes is
// used.

#include "engravers/hell/HellStore.h"
#include "engravers/mdc/SMDCaxx.h"
#include "engravers/mdc/SMDClay.h"
#include "engravers/mdc/SMDClgrd.h"
#include "engravers/ohio/SExpOhio.h"
#include "engravers/ohio/SMDCelo.h"
#include "engravers/ohio/SOhioGam.h"
#include "formats/foreign/prepress/SHeCNT.h"
#include "screening/engraver/SDTGScr.h"

#include <cstdlib>
#include <fstream>

namespace {

void ReadElement(hell::Job* job, const hell::ElementInfo& info) {
    hell::Element* element = hell::OpenElement(job, "", info.index);
    std::array<std::uint8_t, 1024> bytes;
    std::array<std::uint16_t, 1024> runs;
    hell::GetTextColorTable(element, bytes);
    hell::GetTextLineLen(element);
    for (const std::uint32_t line : {0u, info.lineCount - 1u}) {
        hell::GetScan(element, 0, line, info.pixelsPerLine, bytes);
        hell::GetTextLine(element, line, runs);
    }
    SHeCNT_Create(info.lineCount, std::max(hell::GetContourData(element, "contours"), 0), "contours");
    hell::CloseElement(element);
}

void ReadHellDisk() {
    hell::deviceTables = {"table", "table"};
    std::ofstream("table") << "PLSK:in:1:x\n";
    hell::Device* device = hell::OpenConnection("PLSK");
    hell::Job* job = hell::OpenJob(device, "", 0);
    hell::ElementInfo info;
    int result = hell::GetFirstElement(job, "*", info);
    for (int left = 8; result == 0 && left > 0; --left, result = hell::GetNextElement(job, info))
        ReadElement(job, info);
    hell::CloseJob(job);
    hell::CloseConnection(device);
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size);

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    for (const char* name : {"in", "in.fa", "in.svs", "in.lfs"})
        std::ofstream(name, std::ios::binary)
            .write(reinterpret_cast<const char*>(data), static_cast<std::streamsize>(size));

    if (const auto layout = SMDClay_Load("in"); layout && !layout->jobs.empty())
        if (!SMDClay_SaveNoCheck(*layout, "out") || !SMDClay_Load("out")) std::abort();
    SMDClay_EstimateEngravingTime("in", true, 1000, 1000, 70);
    SMDCaxx_EstimateEngravingTime("in", true, 1000, 1000, 10, 10, {});
    SMDCelo_EstimateEngravingTime("in", true, {}, 10, 10, {});

    SMDClgrd gradation = SMDClgrd_Load("in").value();
    Owned<SRGrada> tone = SMDClgrd_CvtLGrdSRGrada(gradation, SMDClgrdCurve::Tone);
    Owned<SRGrada> efficiency = SMDClgrd_CvtLGrdSRGrada(gradation, SMDClgrdCurve::Efficiency);
    SMDClgrd_ComputeNewLGrd(SMDClgrd_LoadDensList("in"), tone, efficiency, gradation);

    std::string jobId, name;
    std::int32_t number = 0;
    SExpOhio_ParseLayoutHeader("in", jobId, number, name);
    SMDCelo_CopyElo("in", "out", "/a", "/b", [](std::string&, bool) {});
    SOhioGam_Load("in");
    ReadHellDisk();
    SDTGScr_LoadStdScreens("in");
    return 0;
}
