#include "containers/print/BMisc.h"

#include "base/files/BFileIO.h"
#include "base/files/BOutIn.h"
#include "base/messages/Messages.h"
#include "base/process/Processe.h"

#include <cmath>
#include <unistd.h>

constinit bool BMisc_serviceDone = true;

void BMisc_Halt() {
    {
        ErrorLevel level; // a lost standard output must not hide what happened
        BOutIn_WriteString(BFileIO_StdOut(), "\n *** HALT called ***\n");
        BFileIO_Flush(BFileIO_StdOut());
    }
    Processe_Kill(Processe_GetPID(), QLsignal::Quit);
    _exit(1);
}

std::int64_t BMisc_LITrunc(double value) {
    if (std::isnan(value)) return 0;
    if (value >= 0x1p63) return INT64_MAX;
    return value <= -0x1p63 ? INT64_MIN : static_cast<std::int64_t>(value);
}

std::uint64_t BMisc_LCTrunc(double value) {
    if (std::isnan(value) || value <= 0) return 0;
    return value >= 0x1p64 ? UINT64_MAX : static_cast<std::uint64_t>(value);
}
