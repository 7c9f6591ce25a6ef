// The files and programs of a production site, for tests.
#pragma once

#include "base/files/DirAcces.h"
#include "support/Files.h"
#include "support/Loopback.h"

#include <cstdlib>
#include <filesystem>
#include <string>

namespace site {

inline std::string CustomerFile(const std::string& name) {
    return DirAcces_IncludeSpecialPath(SpecialPath::Customer, name);
}

inline void Configure(const std::string& name, const std::string& text) {
    WriteFile(CustomerFile(name), text);
}

inline void Install(const std::string& sample) {
    Configure(sample, ReadFile(SITE "/" + sample));
}

inline void PutInFrontOfPath(const std::string& directory) {
    setenv("PATH", (directory + ":" + std::getenv("PATH")).c_str(), 1);
}

// Its first client starts it; it ends with the test's directory.
inline void OfferResourceManager() {
    PutInFrontOfPath(VADAZEV);
    setenv("QL_VADAZEV_PORT", std::to_string(FreePort()).c_str(), 1);
}

} // namespace site
