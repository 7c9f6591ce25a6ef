#include "Bench.h"

#include "base/files/DirAcces.h"
#include "production/defaults/FLDefault.h"

#include <fstream>
#include <sys/stat.h>

namespace {

const Row unchanged("defaults: engraving parameters from an unchanged file", "a stat and a copy", 2, [] {
    const std::string path = DirAcces_IncludeSpecialPath(SpecialPath::Customer, "reziz.conf");
    std::ofstream(path) << "GRAVUREPARAMETERS = { ISSTANDARD = true; VALUES = { ROTATIONSPEED = 450; }; };";
    FLEngraveParams params, copy;
    FLDefault_LoadEngraveParams(params);
    Require(params.RotationSpeed == 450, "the file was not read");
    Compare([&] { FLDefault_LoadEngraveParams(params); },
            [&] {
                struct stat status;
                Keep(stat(path.c_str(), &status));
                Keep(copy = params);
            });
    DirAcces_RemoveFile(path);
});

} // namespace
