// The site's files about its Laserstar engravers, for SEngFreq and SMstDflt.
#pragma once

#include "base/files/DirAcces.h"
#include "containers/text/SDataIOFields.h"

// From the working directory, else along the search path. What stands in front of a damage counts.
inline void Laserstar_Load(std::string_view name, SDataIOFieldList fields) {
    std::string path(name), message;
    if (DirAcces_Access(path, AccessMode::Read) ||
        DirAcces_AccessSpecial(SpecialPath::SearchPath, name, AccessMode::Read, path))
        SDataIO_LoadFields(path, fields, message);
}
