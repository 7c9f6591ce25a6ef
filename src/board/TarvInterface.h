/* The controller board behind a plain C interface.
 *
 * A function that can fail says so in *ok (set by every call) and keeps the reason for tarv_lastError();
 * it then returns 0 and leaves records and buffers untouched. No function waits until the machine has moved:
 * moves, stops and settings are handed to the board, and its refusal of one is reported by a later call, the
 * next that reads the board's answers. Only what a drive refuses waits until somebody asks for it.
 *
 * One thread only. Signals (but SIGQUIT and faults) wait until the call returns.
 */
#ifndef BOARD_TARVINTERFACE_H
#define BOARD_TARVINTERFACE_H

#include <assert.h>
#include <stdbool.h>
#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

/* A board, from the tarv_open() that returned it to the next tarv_open(). */
typedef struct TarvDeviceEntry* TarvDeviceHandle;

enum ENUM_TAG_TarvRebootOption {
    TarvKeepRunning = 0,
    TarvReboot = 1,
    TarvRebootToFallback = 2,
};

enum { TarvNumBeams = 8 };

typedef struct TarvEngraveParameters {
    uint32_t numDrumPixels; /* pixels per drum revolution */
    bool isBilevel;         /* with the three neighbour intensities below */
    bool spiral;            /* else block mode */
    uint8_t fullPixelBeamDelays[TarvNumBeams];
    uint16_t subPixelBeamDelays[TarvNumBeams];
    double neighborIntensityOff[TarvNumBeams]; /* 0.0 to 1.0, with no neighbour set */
    double neighborIntensitySingle[TarvNumBeams];
    double neighborIntensityBoth[TarvNumBeams];
    double advanceTicksPerRotation; /* the sign is the direction */
    uint32_t headSettleTime;
} TarvEngraveParameters;

/* The board's plot states that the host knows. */
enum TarvPlotPhase {
    TarvPlotIdle = 0,
    TarvPlotPaused = 5,
    TarvPlotPausedToo = 8, /* how the two differ is the firmware's secret */
    TarvPlotUnderrun = 9,
    TarvPlotHighest = 15
};
enum TarvPlotStop { TarvStopUnderWay = 0, TarvStopNone = 4 /* the plot is not paused */ };

typedef struct TarvPlotState {
    uint8_t state;     /* TarvPlotPhase, or another one up to the highest */
    uint8_t stopState; /* TarvPlotStop, or between the two when the board stands */
} TarvPlotState;

typedef struct AxialStatus {
    uint8_t axialState;
    bool referenceComplete;
    bool signalVINI0;
    bool signalVINIK;
    bool signalVDIR;
    uint32_t currentPos;
    uint32_t currentSpeed;
    uint32_t currentCmdTime;
    uint32_t prevCmd;
    uint32_t prevCmdTime;
} AxialStatus;

typedef struct FocusStatus {
    uint8_t focusState;
    bool referenceComplete;
    bool signalFINI0;
    bool signalFINIK;
    bool signalFINIMAX;
    bool signalFDIR;
    uint32_t currentPos;
    uint32_t currentSpeed;
    uint32_t currentCmdTime;
    uint32_t prevCmd;
    uint32_t prevCmdTime;
} FocusStatus;

typedef struct TarvStatus {
    float fpgaTemperature; /* degrees Celsius */
    float vccInt;          /* V */
    float vccAux;          /* V */
    uint32_t encoderTicks;
    uint32_t encoderTicksMeasured;
    uint32_t encoderPosition;
    uint32_t maxTickPeriod; /* units of 5 ns */
    uint32_t minTickPeriod;
    uint32_t encoderJitter;
    uint32_t encoderErrors;
    uint32_t numDrumPixelsRequested;
    uint32_t numDrumPixelsMeasured;
    uint32_t numPixelClockErrors;
    uint32_t numPlotRotationsRequested;
    uint32_t numPlotRotationsLeft;
    uint32_t plotStatus;
    uint64_t fpgaUptime;
    uint64_t osUptime;
    uint32_t rearPanelInputs;
} TarvStatus;

#ifdef __x86_64__
static_assert(sizeof(TarvEngraveParameters) == 240, "layout of the engraving parameters");
static_assert(sizeof(TarvPlotState) == 2, "layout of the plot state");
static_assert(sizeof(AxialStatus) == 28, "layout of the axial drive's status");
static_assert(sizeof(FocusStatus) == 28, "layout of the focus drive's status");
static_assert(sizeof(TarvStatus) == 88, "layout of the board status");
#endif

/* Boards and what they are. */

/* The driver's own log: a file that rotates at 10 MB and keeps 10 compressed archives. Before tarv_open(). */
void tarv_prepareLogging(const char* path);

/* The reason of the last failure, also after later successes; "No error." before the first. */
const char* tarv_lastError(void);

uint32_t tarv_countDevices(void);
TarvDeviceHandle tarv_open(int32_t index, bool* ok); /* looks for the boards afresh; NULL on failure */
void tarv_close(TarvDeviceHandle handle, uint32_t rebootOption, bool* ok);

/* Versions are major << 20 | minor << 10 | patch. */
uint32_t tarv_hdlVersion(TarvDeviceHandle handle, bool* ok);
uint32_t tarv_firmwareVersion(TarvDeviceHandle handle, bool* ok);
uint32_t tarv_serialNumber(TarvDeviceHandle handle, bool* ok);
void tarv_firmwareCompilationDate(TarvDeviceHandle handle, uint32_t* year, uint32_t* month, uint32_t* day,
                                  bool* ok);
uint32_t tarv_features(TarvDeviceHandle handle, bool* ok);
void tarv_getStatus(TarvDeviceHandle handle, TarvStatus* status, bool* ok);

/* Engraving: prepare, fill buffers (one for each drum revolution), start at any time, close the downloads,
 * wait until all are plotted. */

void tarv_setNumEncoderTicks(TarvDeviceHandle handle, uint32_t ticks, bool* ok);
void tarv_prepareEngraving(TarvDeviceHandle handle, const TarvEngraveParameters* parameters, bool* ok);
uint32_t tarv_getBufferSize(TarvDeviceHandle handle, bool* ok); /* bytes */
uint32_t tarv_getTotalBuffers(TarvDeviceHandle handle, bool* ok);
uint32_t tarv_getFreeBuffers(TarvDeviceHandle handle, bool* ok);
uint32_t tarv_getPlottedBuffers(TarvDeviceHandle handle, bool* ok);
bool tarv_engravingSystemIsArmed(TarvDeviceHandle handle, bool* ok);
void tarv_skipToEngravingPosition(TarvDeviceHandle handle, uint32_t position, bool* ok);
void tarv_fillNextBuffer(TarvDeviceHandle handle, const uint8_t* data, bool blockDone, bool* ok);
void tarv_signalEndOfDownloads(TarvDeviceHandle handle, bool* ok);
bool tarv_allBuffersPlotted(TarvDeviceHandle handle, bool* ok);
void tarv_startEngraving(TarvDeviceHandle handle, bool* ok);
void tarv_stopEngraving(TarvDeviceHandle handle, bool* ok);
void tarv_pauseEngraving(TarvDeviceHandle handle, bool* ok);
void tarv_resumeEngraving(TarvDeviceHandle handle, bool* ok);

/* Puts the beams out in any mode, without the heap: for a program that is crashing. A stop has to follow.
 * From then on SIGALRM doesn't wait, either, so that an alarm can end a call that hangs. */
void tarv_cutBeams(TarvDeviceHandle handle, bool* ok);

/* The status queries return the last known answer, unless they are blocking or there is none. */
void tarv_getPlotState(TarvDeviceHandle handle, bool blocking, TarvPlotState* state, bool* ok);

/* The focus drive and the axial (advance) drive. */

void tarv_setFocusSignalPolarities(TarvDeviceHandle handle, uint32_t mask, bool* ok);
void tarv_setAxialSignalPolarities(TarvDeviceHandle handle, uint32_t mask, bool* ok);
void tarv_setFocusConfig(TarvDeviceHandle handle, uint32_t activeTime, uint32_t maxInactiveTime,
                         uint32_t minInactiveTime, uint32_t inactiveTimeDelta, uint32_t maxSteps,
                         uint32_t maxStepsFromINI0, bool* ok);
void tarv_setAxialConfig(TarvDeviceHandle handle, uint32_t activeTime, uint32_t maxInactiveTime,
                         uint32_t minInactiveTime, uint32_t inactiveTimeDelta, uint32_t maxSteps,
                         uint32_t maxStepsFromINI0, bool* ok);
void tarv_getFocusStatus(TarvDeviceHandle handle, bool blocking, FocusStatus* status, bool* ok);
void tarv_getAxialStatus(TarvDeviceHandle handle, bool blocking, AxialStatus* status, bool* ok);
void tarv_focusReset(TarvDeviceHandle handle, bool* ok);
void tarv_axialReset(TarvDeviceHandle handle, bool* ok);
void tarv_focusReference(TarvDeviceHandle handle, bool* ok);
void tarv_axialReference(TarvDeviceHandle handle, bool* ok);
void tarv_focusMove(TarvDeviceHandle handle, int32_t steps, bool slow, bool* ok);
void tarv_axialMove(TarvDeviceHandle handle, int32_t steps, bool slow, bool* ok);
void tarv_focusMoveAbsolute(TarvDeviceHandle handle, uint32_t position, bool slow, bool* ok);
void tarv_axialMoveAbsolute(TarvDeviceHandle handle, uint32_t position, bool slow, bool* ok);
void tarv_focusStop(TarvDeviceHandle handle, bool emergency,
                    bool* ok); /* an emergency overtakes all commands */
void tarv_axialStop(TarvDeviceHandle handle, bool emergency, bool* ok);

/* Whether the board has refused a reset, reference run, move or stop that was not told yet; the reason is
 * then that of tarv_lastError(). */
bool tarv_takeDriveRefusal(TarvDeviceHandle handle, bool* ok);

/* Beams held at a level, 0.0 to 1.0, without plot data. */

void tarv_enableDirectAccess(TarvDeviceHandle handle, bool enable, bool* ok);
void tarv_setBeamToLevel(TarvDeviceHandle handle, int32_t beam, double level, bool* ok);
bool tarv_getPrintEnable(TarvDeviceHandle handle, bool* ok);
void tarv_setBlockDone(TarvDeviceHandle handle, bool done, bool* ok);

/* The board's LCD panel: lines of at most 23 characters. The texts end at their NUL, whatever the length
 * says. */

void tarv_setLcdBeamConfigInfo(TarvDeviceHandle handle, const char* text, uint32_t length, bool* ok);
void tarv_setLcdStatusLine(TarvDeviceHandle handle, const char* text, uint32_t length, bool statusFlag,
                           bool* ok);
bool tarv_getLcdStatusLine(TarvDeviceHandle handle, char* buffer, uint32_t capacity, bool* ok);

/* Maintenance of an idle board. */

void tarv_updateLcdEeprom(TarvDeviceHandle handle, const uint8_t* data, uint64_t size, bool* ok);
double tarv_measurePcieTransferSpeed(TarvDeviceHandle handle, uint32_t blockSizeMiB, uint32_t repetitions,
                                     bool verify, bool* ok); /* MiB/s */

#ifdef __cplusplus
}
#endif
#endif
