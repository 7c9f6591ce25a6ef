#include "Bench.h"

#include "base/messages/Messages.h"

#include <fcntl.h>

namespace {

// Callers catch errors instead of asking first.
const Row raise("error: raised and caught", "the open(2) that failed", 2, [] {
    Compare(
        [] {
            ErrorLevel level;
            Messages_SupplyAdditionalInfo("/nowhere/at/all");
            Messages_Error("FileIO", 3);
            Keep(level.Catch());
        },
        [] { Keep(open("/nowhere/at/all", O_RDONLY)); });
});

} // namespace
