// The vocabulary of the board's command FIFOs: codes, records and registers. All words are little-endian.
#pragma once

#include <array>
#include <cstdint>

// One list gives the codes and their names.
#define TARV_CMD_CODES(X)                                                                                    \
    X(None, 0x0000)                                                                                          \
    X(NoOperation, 0x0001)                                                                                   \
    X(InfoGetFpgaDesignVersion, 0x0100)                                                                      \
    X(InfoGetFirmwareVersionAndDate, 0x0101)                                                                 \
    X(InfoGetTarvBoxSerialNumber, 0x0102)                                                                    \
    X(InfoGetTarvBoxSysInfoTable, 0x0103)                                                                    \
    X(InfoGetSetTarvBoxSysInfoTableBufferAddress, 0x0104)                                                    \
    X(InfoGetFirmwareUpdateBufferAddress, 0x0105)                                                            \
    X(InfoGetPlotDataBufferAddress, 0x0106)                                                                  \
    X(InfoGetStatusTable, 0x0107)                                                                            \
    X(InfoGetDebugBufferAddress, 0x0108)                                                                     \
    X(InfoGetTarvBoxFeatures, 0x0109)                                                                        \
    X(InfoGetCmdNumber, 0x010A)                                                                              \
    X(InfoGetLcdUpdateBufferAddress, 0x010B)                                                                 \
    X(InfoGetValidRangeNumEncoderTicks, 0x0200)                                                              \
    X(InfoGetValidRangeNumDrumPixels, 0x0201)                                                                \
    X(PlotSetNumEncoderTicks, 0x0300)                                                                        \
    X(PlotSetBeamDelays, 0x0301)                                                                             \
    X(PlotPrepare, 0x0302)                                                                                   \
    X(PlotGetNumUsedEntries, 0x0303)                                                                         \
    X(PlotGetBufferEntryAddress, 0x0304)                                                                     \
    X(PlotRegisterBufferEntry, 0x0305)                                                                       \
    X(PlotStart, 0x0306)                                                                                     \
    X(PlotCloseDownload, 0x0307)                                                                             \
    X(PlotReset, 0x0308)                                                                                     \
    X(PlotEnterDirectAccessMode, 0x0309)                                                                     \
    X(PlotLeaveDirectAccessMode, 0x030A)                                                                     \
    X(PlotGetDirectAccessValues, 0x030B)                                                                     \
    X(PlotSetDirectAccessValues, 0x030C)                                                                     \
    X(PlotSetBilevelIntensities, 0x030D)                                                                     \
    X(PlotSkipToPosition, 0x030E)                                                                            \
    X(PlotStopAndInspect, 0x030F)                                                                            \
    X(PlotContinue, 0x0310)                                                                                  \
    X(PlotGetState, 0x0311)                                                                                  \
    X(LcdAccessStatusLine, 0x0400)                                                                           \
    X(FocusSetPolarity, 0x0500)                                                                              \
    X(FocusSetConfig, 0x0501)                                                                                \
    X(FocusGetState, 0x0502)                                                                                 \
    X(FocusReset, 0x0503)                                                                                    \
    X(FocusReference, 0x0504)                                                                                \
    X(FocusMove, 0x0505)                                                                                     \
    X(FocusMoveAbs, 0x0506)                                                                                  \
    X(FocusStop, 0x0507)                                                                                     \
    X(FocusSetTickLen, 0x0508)                                                                               \
    X(AxialSetPolarity, 0x0600)                                                                              \
    X(AxialSetConfig, 0x0601)                                                                                \
    X(AxialGetState, 0x0602)                                                                                 \
    X(AxialReset, 0x0603)                                                                                    \
    X(AxialReference, 0x0604)                                                                                \
    X(AxialMove, 0x0605)                                                                                     \
    X(AxialMoveAbs, 0x0606)                                                                                  \
    X(AxialStop, 0x0607)                                                                                     \
    X(AxialSetTickLen, 0x0608)                                                                               \
    X(SysReboot, 0xE000)                                                                                     \
    X(SysUpdateFirmware, 0xE001)                                                                             \
    X(SysSetBeamConfigInfo, 0xE002)                                                                          \
    X(SysSetGMSignature, 0xE003)                                                                             \
    X(SysEnterLcdModeGMU, 0xE004)                                                                            \
    X(SysQueryLcdModeGMU, 0xE005)                                                                            \
    X(SysLeaveLcdModeGMU, 0xE006)                                                                            \
    X(SysRebootToFallbackMode, 0xE007)                                                                       \
    X(ProductionSetSysInfoTable, 0xF000)                                                                     \
    X(ProductionFlashGoldenMaster, 0xF001)                                                                   \
    X(ProductionUpdateLcdEeprom, 0xF002)

enum class ENUM_TAG_CmdCode : std::uint16_t {
#define TARV_CODE(name, code) name = code,
    TARV_CMD_CODES(TARV_CODE)
#undef TARV_CODE
};

// The result codes that the driver tells apart; every other one is a failure with a text.
enum class TarvCmdResult : std::uint16_t {
    Success = 0x0003,
    CodeUnknown = 0x8000,
    IllegalArgument = 0x8002,
    InternalError = 0x8004,
    Aborted = 0x8005,
    UnsupportedFeature = 0x8007,
    InconsistentCmdNumber = 0x8008,
    PlotBufferUnderrun = 0x9007,
};

// What is written to an input FIFO, and what an output FIFO answers for each command.
struct TarvCmdRecord {
    std::uint32_t code;
    std::uint32_t number;
    std::array<std::uint32_t, 6> arguments;
};
struct TarvCmdResultRecord {
    std::uint16_t code;
    std::uint16_t result;
    std::uint32_t number;
    std::array<std::uint32_t, 6> data;
};
static_assert(sizeof(TarvCmdRecord) == 32 && sizeof(TarvCmdResultRecord) == 32);

enum class TarvCmdFifoId { PriorityInput, PriorityOutput, NormalInput, NormalOutput };

// The registers of a FIFO, blocks of 16 bytes each. A record takes two of them from `cmd` on. A change of the
// first word of `ctrl` from 0 to 1 hands the record in `cmd` over, or brings the next result there.
struct TarvCmdFifoRegisters {
    std::uint32_t stats, cmd, ctrl;
    const char *statsName, *cmdName, *cmdRestName, *ctrlName;
};
const TarvCmdFifoRegisters& RegistersOf(TarvCmdFifoId id);

struct TarvCmdFifoStats {
    std::uint32_t size, used, free, reserved;
};

// A FIFO as it was seen at some time.
struct TarvCmdFifoState {
    TarvCmdFifoId id;
    std::uint32_t used, free;
    bool operator==(const TarvCmdFifoState&) const = default;
};
