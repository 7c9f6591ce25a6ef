#include "server/board/TarvBoxSimulator.h"

#include "base/process/Utility.h"
#include "ipc/Socket.h"
#include "server/protocol/FVconfiguration.h"
#include "server/protocol/FVlog.h"
#include "server/protocol/FVmessage.h"
#include "server/protocol/FVrequest.h"

#include <malloc.h>
#include <utility>

struct TarvBoxSimulator {
    Owned<SocketConnection> connection;
    std::string host;
    std::uint32_t bufferSize = 0;  // 0: ask
    std::uint32_t freeBuffers = 0; // 0: ask
};

namespace {

constexpr std::string_view peerName = "TarvBoxSimulator";
constexpr std::uint16_t port = 4005;
constexpr std::size_t ringSize = 32768;
constexpr std::int32_t answerTime = 3000; // ms
constexpr int connectionAttempts = 300;   // every 10 ms

bool Connect(TarvBoxSimulator& client) {
    client.connection = Socket_Connect(client.host, port, ringSize);
    Socket_SetNoDelay(client.connection, true);
    return bool(client.connection);
}

bool Reconnect(TarvBoxSimulator& client) {
    client.connection = nullptr;
    for (int attempt = 0; attempt < connectionAttempts; ++attempt) {
        if (Connect(client)) return true;
        Utility_Delay(10);
    }
    return false;
}

template <class... Arguments> void logError(const FVrequest* request, std::uint32_t number,
                                            std::string_view text, Arguments&&... arguments) {
    std::string name;
    FVrequest_GetName(request, name);
    FVlog_LogMessage(FVlog_log,
                     FVmessage_With(FVmessage_CreateRequestError(peerName, name, peerName, number, text),
                                    std::forward<Arguments>(arguments)...));
}

bool Send(TarvBoxSimulator& client, const FVrequest* request) {
    if (client.connection) Socket_Available(*client.connection); // notices that the simulator has gone
    if (Socket_GetConnStatus(client.connection) != SocketStatus::Open && !Reconnect(client)) {
        FVlog_LogMessage(FVlog_log, FVmessage_Create(FVmessageCategory::Error, peerName, 5,
                                                     "Cannot connect to TarvBoxSimulator"));
        return false;
    }
    if (FVrequest_Send(request, client.connection, true)) return true;
    logError(request, 4, "cannot send request");
    return false;
}

Owned<FVrequest> WaitForAnswer(TarvBoxSimulator& client, const FVrequest* request) {
    std::int32_t left = answerTime;
    if (!Socket_WaitAvailable(*client.connection, 4, left)) {
        logError(request, 3, "no response within %s ms", answerTime);
        client.connection = nullptr; // an answer that still comes belongs to no request
        return nullptr;
    }
    std::size_t length = 0;
    Socket_ObjectAvailable(*client.connection, length); // ends a connection that is out of step
    Owned<FVrequest> answer;
    Owned<FVmessage> message;
    if (!FVrequest_Read(client.connection, peerName, answer, message)) {
        logError(request, 2, "cannot read response: %s", std::move(message));
        return nullptr;
    }
    std::string expected, name;
    FVrequest_GetName(request, expected);
    FVrequest_GetName(answer, name);
    if (name == expected) return answer;
    logError(answer, 1, "response '%s' expected but got '%s'", expected, name);
    return nullptr;
}

// A request that is put together, sent, and freed with its answer.
class Request {
public:
    Request(TarvBoxSimulator* client, std::string_view name)
        : client_(client), request_(client ? FVrequest_Create(name, peerName) : nullptr) {}

    Request& add(std::string_view name, Owned<FVparameter> value) {
        FVrequest_AddParameter(request_, name, std::move(value));
        return *this;
    }
    Request& add(const void* record, const FVrecordDef* definition) {
        FVrequest_AddRecord(request_, record, definition);
        return *this;
    }

    // Without an answer. What became of it is logged; only a null client is a failure.
    bool command() {
        if (client_ && !Send(*client_, request_)) logError(request_, 4, "cannot send request");
        return client_ != nullptr;
    }

    // The answer's "result"; 0 or FALSE without one.
    std::uint32_t card() { return knownCard().value_or(0); }
    bool flag() { return result<bool>(FVrequest_GetBool).value_or(false); }
    std::optional<std::uint32_t> knownCard() { return result<std::uint32_t>(FVrequest_GetCard); }

    // Without a whole answer the record keeps its other fields.
    void record(const FVrecordDef* definition, void* record) {
        const Owned<FVrequest> answer = query();
        Owned<FVmessage> message;
        if (answer && !FVrequest_GetRecord(answer, definition, record, message))
            FVlog_LogMessage(FVlog_log, message);
    }

private:
    Owned<FVrequest> query() {
        return client_ && Send(*client_, request_) ? WaitForAnswer(*client_, request_) : nullptr;
    }

    template <class Value> std::optional<Value> result(bool (*get)(FVrequest*, std::string_view, Value&)) {
        Value value{};
        const Owned<FVrequest> answer = query();
        if (!answer) return std::nullopt;
        if (get(answer, "result", value)) return value;
        logError(request_, 6, "parameter %s misses in response", "result");
        return std::nullopt;
    }

    TarvBoxSimulator* client_;
    Owned<FVrequest> request_;
};

bool Command(TarvBoxSimulator* client, std::string_view name) {
    return Request(client, name).command();
}

bool Move(TarvBoxSimulator* client, std::string_view name, std::string_view parameter,
          Owned<FVparameter> value, DriveSpeed speed) {
    return Request(client, name)
        .add(parameter, std::move(value))
        .add("slow", FVparameter_CreateBool(speed == DriveSpeed::Slow))
        .command();
}

void Stop(TarvBoxSimulator* client, std::string_view name, DriveStop mode) {
    Request(client, name).add("emergency", FVparameter_CreateBool(mode == DriveStop::Emergency)).command();
}

bool Set(TarvBoxSimulator* client, std::string_view name, std::string_view parameter, std::uint32_t value) {
    return Request(client, name).add(parameter, FVparameter_CreateCard(value)).command();
}

void Read(TarvBoxSimulator* client, std::string_view name, StatusReading reading,
          const FVrecordDef* definition, void* record) {
    Request(client, name)
        .add("blockingCall", FVparameter_CreateBool(reading == StatusReading::Fresh))
        .record(definition, record);
}

// One buffer or jump more on the board.
void CountDown(TarvBoxSimulator& client) {
    if (client.freeBuffers > 0) --client.freeBuffers;
}

} // namespace

void Free(TarvBoxSimulator* client) noexcept {
    FreeRecord(client);
}

Owned<TarvBoxSimulator> TarvBoxSimulator_Open(std::string_view host) {
    // Every board buffer passes through memory of its size. The system would take that back each time, which
    // costs more than sending it.
    mallopt(M_MMAP_THRESHOLD, 32 << 20);
    mallopt(M_TRIM_THRESHOLD, 64 << 20);

    Owned<TarvBoxSimulator> client = MakeOwned<TarvBoxSimulator>();
    client->host = host.empty() ? "localhost" : host;
    return Connect(*client) ? std::move(client) : nullptr;
}

void TarvBoxSimulator_Close(Owned<TarvBoxSimulator>& client) {
    client = nullptr;
}

// Queries.

std::uint32_t TarvBoxSimulator_FirmwareVersion(TarvBoxSimulator* client) {
    return Request(client, "firmwareVersion").card();
}
std::uint32_t TarvBoxSimulator_SerialNumber(TarvBoxSimulator* client) {
    return Request(client, "serialNumber").card();
}
std::uint32_t TarvBoxSimulator_GetTotalBuffers(TarvBoxSimulator* client) {
    return Request(client, "getTotalBuffers").card();
}
std::uint32_t TarvBoxSimulator_GetPlottedBuffers(TarvBoxSimulator* client) {
    return Request(client, "getPlottedBuffers").card();
}

std::uint32_t TarvBoxSimulator_GetBufferSize(TarvBoxSimulator* client) {
    if (!client) return 0;
    if (client->bufferSize == 0) client->bufferSize = Request(client, "getBufferSize").card();
    return client->bufferSize;
}

std::uint32_t TarvBoxSimulator_GetFreeBuffers(TarvBoxSimulator* client) {
    return TarvBoxSimulator_CountFreeBuffers(client, StatusReading::Last).value_or(0);
}

std::optional<std::uint32_t> TarvBoxSimulator_CountFreeBuffers(TarvBoxSimulator* client,
                                                               StatusReading reading) {
    if (!client) return std::nullopt;
    if (reading == StatusReading::Last && client->freeBuffers > 0) return client->freeBuffers;
    const auto count = Request(client, "getFreeBuffers").knownCard();
    client->freeBuffers = count.value_or(0);
    return count;
}

bool TarvBoxSimulator_AllBuffersPlotted(TarvBoxSimulator* client) {
    return !client || Request(client, "allBuffersPlotted").flag();
}

void TarvBoxSimulator_GetStatus(TarvBoxSimulator* client, TarvStatus& status) {
    TarvBox_InitTarvStatus(status);
    Request(client, "getStatus").record(TarvBox_tarvStatusDef, &status);
}
void TarvBoxSimulator_GetPlotState(TarvBoxSimulator* client, StatusReading reading, TarvPlotState& state) {
    TarvBox_InitTarvPlotState(state);
    Read(client, "getPlotState", reading, TarvBox_tarvPlotStateDef, &state);
}
void TarvBoxSimulator_GetAxialStatus(TarvBoxSimulator* client, StatusReading reading, AxialStatus& status) {
    TarvBox_InitAxialStatus(status);
    Read(client, "getAxialStatus", reading, TarvBox_axialStatusDef, &status);
}
void TarvBoxSimulator_GetFocusStatus(TarvBoxSimulator* client, StatusReading reading, FocusStatus& status) {
    TarvBox_InitFocusStatus(status);
    Read(client, "getFocusStatus", reading, TarvBox_focusStatusDef, &status);
}

// Engraving.

bool TarvBoxSimulator_PrepareEngraving(TarvBoxSimulator* client, const TarvEngraveParameters& parameters) {
    const bool done =
        Request(client, "prepareEngraving").add(&parameters, TarvBox_tarvEngraveParametersDef).command();
    if (client) client->bufferSize = client->freeBuffers = 0;
    return done;
}
void TarvBoxSimulator_PrepareImageStoring(TarvBoxSimulator* client, const ImageParameters& parameters) {
    Request(client, "prepareImageStoring").add(&parameters, TarvBox_imageParametersDef).command();
}

void TarvBoxSimulator_FillNextBuffer(TarvBoxSimulator& client, BytesIn buffer, bool blockDone) {
    Request(&client, "fillNextBuffer")
        .add("blockDone", FVparameter_CreateBool(blockDone))
        .add("buffer", FVparameter_CreateByteArray(buffer))
        .command();
    CountDown(client);
}
void TarvBoxSimulator_SkipToEngravingPosition(TarvBoxSimulator& client, std::int32_t position) {
    Request(&client, "skipToEngravingPosition").add("position", FVparameter_CreateInt(position)).command();
    CountDown(client);
}

void TarvBoxSimulator_SignalEndOfDownloads(TarvBoxSimulator* client) {
    Command(client, "signalEndOfDownloads");
}
bool TarvBoxSimulator_StartEngraving(TarvBoxSimulator* client) {
    return Command(client, "startEngraving");
}
bool TarvBoxSimulator_StopEngraving(TarvBoxSimulator* client) {
    return Command(client, "stopEngraving");
}
bool TarvBoxSimulator_PauseEngraving(TarvBoxSimulator* client) {
    return Command(client, "pauseEngraving");
}
bool TarvBoxSimulator_ResumeEngraving(TarvBoxSimulator* client) {
    return Command(client, "resumeEngraving");
}

// Drives.

bool TarvBoxSimulator_AxialMove(TarvBoxSimulator* client, DriveSpeed speed, std::int32_t steps) {
    return Move(client, "axialMove", "steps", FVparameter_CreateInt(steps), speed);
}
bool TarvBoxSimulator_FocusMove(TarvBoxSimulator* client, DriveSpeed speed, std::int32_t steps) {
    return Move(client, "focusMove", "steps", FVparameter_CreateInt(steps), speed);
}
bool TarvBoxSimulator_AxialMoveAbsolute(TarvBoxSimulator* client, DriveSpeed speed, std::uint32_t position) {
    return Move(client, "axialMoveAbsolute", "position", FVparameter_CreateCard(position), speed);
}
bool TarvBoxSimulator_FocusMoveAbsolute(TarvBoxSimulator* client, DriveSpeed speed, std::uint32_t position) {
    return Move(client, "focusMoveAbsolute", "position", FVparameter_CreateCard(position), speed);
}

void TarvBoxSimulator_AxialStop(TarvBoxSimulator* client, DriveStop mode) {
    Stop(client, "axialStop", mode);
}
void TarvBoxSimulator_FocusStop(TarvBoxSimulator* client, DriveStop mode) {
    Stop(client, "focusStop", mode);
}

bool TarvBoxSimulator_AxialReset(TarvBoxSimulator* client) {
    return Command(client, "axialReset");
}
bool TarvBoxSimulator_FocusReset(TarvBoxSimulator* client) {
    return Command(client, "focusReset");
}
bool TarvBoxSimulator_AxialReference(TarvBoxSimulator* client) {
    return Command(client, "axialReference");
}
bool TarvBoxSimulator_FocusReference(TarvBoxSimulator* client) {
    return Command(client, "focusReference");
}

bool TarvBoxSimulator_SetNumEncoderTicks(TarvBoxSimulator* client, std::uint32_t ticks) {
    return Set(client, "setNumEncoderTicks", "encoderTicks", ticks);
}
bool TarvBoxSimulator_SetAxialConfig(TarvBoxSimulator* client, const FVstepperConfig& config) {
    return Request(client, "setAxialConfig").add(&config, FVconfiguration_stepperConfigDef).command();
}
bool TarvBoxSimulator_SetFocusConfig(TarvBoxSimulator* client, const FVstepperConfig& config) {
    return Request(client, "setFocusConfig").add(&config, FVconfiguration_stepperConfigDef).command();
}
bool TarvBoxSimulator_SetAxialSignalPolarities(TarvBoxSimulator* client, std::uint32_t polarities) {
    return Set(client, "setAxialSignalPolarities", "polarities", polarities);
}
bool TarvBoxSimulator_SetFocusSignalPolarities(TarvBoxSimulator* client, std::uint32_t polarities) {
    return Set(client, "setFocusSignalPolarities", "polarities", polarities);
}

// Direct beams.

bool TarvBoxSimulator_EnableDirectAccess(TarvBoxSimulator* client, bool enable) {
    return Request(client, "enableDirectAccess").add("enable", FVparameter_CreateBool(enable)).command();
}
bool TarvBoxSimulator_SetBeamToLevel(TarvBoxSimulator* client, std::uint32_t beam, double level) {
    return Request(client, "setBeamToLevel")
        .add("id", FVparameter_CreateInt(static_cast<std::int32_t>(beam)))
        .add("value", FVparameter_CreateReal(level))
        .command();
}
