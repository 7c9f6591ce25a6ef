// Separation files, mappings, dictionaries, profiles and the files of the print simulation. Every reader gets
// the same input, and what it takes is used.

#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "colour/SICCbase.h"
#include "colour/SImgSpCo.h"
#include "colour/SPSim.h"
#include "image/SImage.h"
#include "image/SScan.h"
#include "support/Files.h"

#include <cstdio>

namespace {

// Beside a picture, as its separation file and as its mapping.
void Map() {
    WriteFile("in.pnm", "P7 WIDTH 1 HEIGHT 1 DEPTH 6 MAXVAL 255 ENDHDR\nabcdef");
    const auto show = [](std::string_view options) {
        auto image = SImage_Open("in.pnm", true, SImageAccess::Read, SImageScanOrder::TopBottom);
        image = SImgSpCo_CreateImgHandle(std::move(image), options);
        image->readScan(*image, SScan_Create(image->channels, 1, false));
    };
    std::remove("in.QKu");
    show(":c=in.qks");

    SColSepaTable table;
    SColSepa_Load("in.qks", 128, table);
    if (SColSepa_error != sepNone) return;
    SColSepa_SaveAlways("in.pnm", 128, table);
    SImgSpCoList mapping;
    for (const SColSepaChannel& channel : table)
        SImgSpCo_Append({}, mapping, channel, static_cast<std::int32_t>(channel.name.view().size() % 9) - 4);
    SImgSpCo_Save("colour.map", {}, mapping);
    show(":c=colour.map");
}

void Print(std::string_view input) {
    static int monitors = 0; // one that was taken is never read again
    const std::string monitor = "in" + std::to_string(monitors);
    WriteFile("in.prp", input);
    WriteFile(monitor + ".mon", input.substr(std::min(input.find("\nG"), input.size())));
    WriteFile(DirAcces_IncludeSpecialPath(SpecialPath::Customer, "sprnINK.SET"), input);
    WriteFile("fixed.prp", "T 10\nC 90 90 90\nC 9 9 9");
    WriteFile("fixed.mon", "G 2\nC .6 .3\nC .3 .6\nC .1 .1\nC .3 .3");
    const Owned<SPSim> simulations[] = {SPSim_Create("fixed", monitor), SPSim_Create("in", "fixed"),
                                        SPSim_Create("<user1>", "")};
    std::remove((monitor + ".mon").c_str());
    if (simulations[0]) ++monitors;
    for (const Owned<SPSim>& simulation : simulations) {
        const auto row = SScan_Create(7, 4, false);
        for (std::size_t i = 0; i < 28; ++i) row->channels[i / 4][i % 4] = static_cast<std::uint8_t>(i * 85);
        SPSim_Print(simulation, SPSimGamma::OfMonitor, row, row);
    }
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const ErrorLevel level;
    const std::string_view input(reinterpret_cast<const char*>(data), size);
    WriteFile("in.qks", input);
    Map();
    Print(input);

    SImgSpCoList order, mapping;
    SImgSpCo_Append({}, order, {"Black", SColSepaKind::Black}, 0);
    SImgSpCo_Load("in.qks", order, mapping);
    SImgSpCo_Save("colour.out", order, mapping);
    SColSepaTable table;
    SImgSpCo_TransformColorTypeToSemantics(mapping, order, table);

    if (auto dictionary = SColMap_CreateAndLoad("in.qks")) SColMap_Save(*dictionary, "colour.out");

    SICCbaseDisplayInfo info;
    std::string name;
    SICCbase_GetDisplayProfileInfo("in.qks", info);
    SICCbase_GetProfileName("in.qks", name);
    return 0;
}
