#include "server/protocol/FVmachine.h"

#include "ipc/Socket.h"
#include "server/protocol/FVconfiguration.h"
#include "server/protocol/FVlog.h"
#include "server/protocol/FVmessage.h"
#include "server/protocol/FVrecord.h"
#include "server/protocol/FVrequest.h"

#include <array>
#include <chrono>
#include <cmath>
#include <map>
#include <optional>
#include <utility>

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

namespace {

constexpr std::uint16_t port = 4004;
constexpr std::size_t ringSize = 65536;
constexpr std::uint32_t silence = 10; // s, after which a front-end that doesn't answer is lost
constexpr auto longestService = 50ms; // of requests in a row, before the caller's other work goes on

constinit FVrecordDef* statusDef = nullptr;
constinit std::array<std::string_view, 64> signalNames;

struct Client {
    Owned<SocketConnection> connection;
    FVmachineStatus lastStatus; // as the front-end knows it
    bool firstStatus = true;

    std::optional<std::uint32_t> length; // of the request that is arriving
    std::string bytes;                   // what has come of it
    std::optional<Clock::time_point> busySince;
};

} // namespace

struct FVmachine {
    Owned<SocketService> service;
    std::optional<Client> client;
    std::uint32_t clients = 0;             // so far
    std::map<FVsignal, bool> signals;      // that no front-end has got yet
    std::optional<FVmachineStatus> status; // the newest; none before the board is open
};

namespace {

Owned<FVmessage> LinkMessage(FVmessageCategory category, std::uint32_t number, std::string_view text) {
    return FVmessage_Create(category, "FVmachine", number, text);
}

void AcceptClient(FVmachine& machine) {
    Owned<SocketConnection> connection = Socket_AcceptConn(*machine.service);
    if (!connection) return;
    Client& client = machine.client.emplace();
    ++machine.clients;
    client.connection = std::move(connection);
    FVmachine_InitStatus(client.lastStatus);
    Socket_EndWhenSilent(client.connection, silence);
    if (!Socket_SetNoDelay(client.connection, true))
        FVlog_LogMessage(
            FVlog_log, LinkMessage(FVmessageCategory::Warning, 1,
                                   "Cannot set socket option TCP_NODELAY for connection to Fotravo (Java)"));
}

// Takes in what has arrived of the next request. TRUE when it is whole.
bool Collect(Client& client) {
    SocketConnection& connection = *client.connection;
    bool done = false;
    if (!client.length) {
        if (Socket_Available(connection) < 4) return false;
        client.length = Socket_ReadCardinal(connection, done);
        client.bytes.clear();
    }
    if (*client.length > FVrequest_maxLength) return false;
    while (client.bytes.size() < *client.length) {
        const std::size_t old = client.bytes.size();
        const std::size_t count = std::min(Socket_Available(connection), *client.length - old);
        if (count == 0) return false;
        client.bytes.resize(old + count);
        Socket_ReadData(connection, BytesOut(&client.bytes[old], count), done);
    }
    return true;
}

// A front-end that doesn't take what it is sent holds nobody up: what finds no room is not sent.
bool Transmit(FVmachine* machine, const FVrequest* request, bool flush) {
    SocketConnection* connection = machine->client->connection;
    // First of all what has come from it, which a connection that breaks would lose.
    Socket_Available(*connection);
    Socket_TryFlush(connection);
    std::string bytes;
    FVrequest_ToString(request, bytes);
    return bytes.size() + 4 <= Socket_OutBufferFree(connection) && FVrequest_Send(request, connection, flush);
}

// A new front-end learns how the machine stands before it is told or asked anything else.
bool Send(FVmachine* machine, const FVrequest* request, bool flush) {
    if (!machine || !machine->client) return false;
    if (machine->client->firstStatus && machine->status) FVmachine_SendStatus(machine, *machine->status);
    return Transmit(machine, request, flush);
}

void SendValue(FVmachine* machine, std::string_view name, std::string_view parameter,
               Owned<FVparameter> value) {
    if (!machine || !machine->client) return;
    const Owned<FVrequest> request = FVrequest_Create(name, FVmachine_peerName);
    FVrequest_AddParameter(request, parameter, std::move(value));
    Send(machine, request, false);
}

bool IsComplete(const FVmachineStatus& status) {
    return std::abs(status.engraving.areaDonePercent - 100.0) < 1e-6;
}

} // namespace

void FVmachine_Body() {
    static constinit bool done = false;
    if (std::exchange(done, true)) return;
    FVconfiguration_Body();
    TarvBox_Body();
    FVmachine_InitDefs();
    FVmachine_InitOutSignals();
}

void FVmachine_InitDefs() {
    if (statusDef) return;
    FVrecordDef* def = statusDef = FVrecord_CreateDefinition().release();
    const FVmachineStatus s{};
    FVrecord_AddField(def, "advancePositionSteps", s, s.box.advance.currentPos);
    FVrecord_AddField(def, "advanceSignalMinPos", s, s.box.advance.signalVINI0);
    FVrecord_AddField(def, "advanceSignalCollision", s, s.box.advance.signalVINIK);
    FVrecord_AddField(def, "advanceSignalDirection", s, s.box.advance.signalVDIR);
    FVrecord_AddField(def, "advanceCalibrated", s, s.box.advance.referenceComplete);
    FVrecord_AddField(def, "focusPositionSteps", s, s.box.focus.currentPos);
    FVrecord_AddField(def, "focusSignalMinPos", s, s.box.focus.signalFINI0);
    FVrecord_AddField(def, "focusSignalMaxPos", s, s.box.focus.signalFINIMAX);
    FVrecord_AddField(def, "focusSignalCollision", s, s.box.focus.signalFINIK);
    FVrecord_AddField(def, "focusSignalDirection", s, s.box.focus.signalFDIR);
    FVrecord_AddField(def, "focusCalibrated", s, s.box.focus.referenceComplete);
    FVrecord_AddRealField(def, "rotations", s, s.rotations, 0.1);
    FVrecord_AddField(def, "engravingDescription", s, s.engraving.description);
    FVrecord_AddField(def, "engravingAreaNumber", s, s.engraving.areaNumber);
    FVrecord_AddField(def, "engravingAreaCount", s, s.engraving.areaCount);
    FVrecord_AddRealField(def, "engravingAreaDonePercent", s, s.engraving.areaDonePercent, 0.1);
    FVrecord_AddRealField(def, "engravingTimeLeft", s, s.engraving.timeLeft, 0.5);
}

void FVmachine_InitOutSignals() {
    const auto name = [](FVsignal signal) -> std::string_view& {
        return signalNames[static_cast<std::uint8_t>(signal)];
    };
    name(FVsignal::LaserStart) = "LASER_START";
    name(FVsignal::LaserStartPump) = "LASER_START_PUMP";
    name(FVsignal::LaserPower) = "LASER_POWER";
    name(FVsignal::LaserStandby) = "LASER_STANDBY";
    name(FVsignal::LaserStop) = "LASER_STOP";
    name(FVsignal::LaserOpenShutter) = "LASER_OPEN_SHUTTER";
    name(FVsignal::LaserCloseShutter) = "LASER_CLOSE_SHUTTER";
    name(FVsignal::MachineLockCover) = "MACHINE_LOCK_COVER";
    name(FVsignal::TowerGreen) = "SIGNAL_TOWER_GREEN";
    name(FVsignal::TowerYellow) = "SIGNAL_TOWER_YELLOW";
    name(FVsignal::TowerRed) = "SIGNAL_TOWER_RED";
}

void FVmachine_InitStatus(FVmachineStatus& status) {
    status.status = FVstatusCode::Idle;
    status.rotations = 0;
    TarvBox_InitTarvBoxStatus(status.box);
    FVbase_InitEngravingStatus(status.engraving);
}

void Free(FVmachine* machine) noexcept {
    FreeRecord(machine);
}

Owned<FVmachine> FVmachine_Create(Owned<FVmessage>& message) {
    message = nullptr;
    Owned<FVmachine> machine = MakeOwned<FVmachine>();
    machine->service = Socket_SetupService(port, ringSize);
    if (machine->service) return machine;
    message =
        FVmessage_With(LinkMessage(FVmessageCategory::Error, 2,
                                   "Cannot setup socket service at port %s (connection to Fotravo (Java))"),
                       std::uint32_t{port});
    return nullptr;
}

void FVmachine_Destroy(Owned<FVmachine>& machine) {
    machine = nullptr;
}

bool FVmachine_IsConnected(const FVmachine* machine) {
    return machine && machine->client &&
           Socket_GetConnStatus(machine->client->connection) == SocketStatus::Open;
}

std::uint32_t FVmachine_FrontEndNumber(const FVmachine* machine) {
    return FVmachine_IsConnected(machine) ? machine->clients : 0;
}

bool FVmachine_ReceiveRequest(FVmachine* machine, Owned<FVrequest>& request) {
    request = nullptr;
    if (!machine) return false;
    if (!machine->client) AcceptClient(*machine);
    if (!machine->client) return false;
    Client& client = *machine->client;

    if (!client.busySince) client.busySince = Clock::now();
    while (Clock::now() - *client.busySince < longestService && Collect(client)) {
        client.length.reset();
        Owned<FVmessage> message;
        if (FVrequest_Parse(client.bytes, "TarvBoxServer", request, message)) return true;
        FVlog_LogMessage(FVlog_log, message);
    }
    client.busySince.reset();
    const bool outOfStep = client.length > FVrequest_maxLength;
    if (outOfStep)
        FVlog_LogMessage(FVlog_log, FVmessage_With(FVmessage_Create(FVmessageCategory::Error, "FVrequest", 2,
                                                                    "Cannot read request (%s bytes)"),
                                                   *client.length));
    if (outOfStep || (Socket_GetConnStatus(client.connection) != SocketStatus::Open && !Collect(client))) {
        Socket_CloseConnWithoutFlush(client.connection);
        machine->client.reset();
    }
    return false;
}

bool FVmachine_SendRequest(FVmachine* machine, const FVrequest* request, bool flush) {
    return Send(machine, request, flush);
}

void FVmachine_SendStatus(FVmachine* machine, const FVmachineStatus& status) {
    if (!machine) return;
    machine->status = status;
    if (!machine->client) return;
    Client& client = *machine->client;
    const FVmachineStatus& last = client.lastStatus;
    const bool all = client.firstStatus;

    const Owned<FVrequest> request = FVrequest_Create("setStatus", FVmachine_peerName);
    if (all) {
        FVrequest_AddRecord(request, &status, statusDef);
    } else {
        FVrequest_AddChangedRecordFields(request, &status, &last, statusDef);
        if (IsComplete(status) && !IsComplete(last))
            FVrequest_AddParameter(request, "engravingAreaDonePercent",
                                   FVparameter_CreateReal(status.engraving.areaDonePercent));
    }
    const auto addName = [&](std::string_view parameter, auto now, auto before, auto toString) {
        if (!all && now == before) return;
        std::string name;
        toString(now, name);
        FVrequest_AddParameter(request, parameter, FVparameter_CreateString(name));
    };
    addName("status", status.status, last.status, FVbase_StatusToString);
    addName("advanceStatus", status.box.advance.axialState, last.box.advance.axialState,
            TarvBox_AxialStatusToString);
    addName("focusStatus", status.box.focus.focusState, last.box.focus.focusState,
            TarvBox_FocusStatusToString);

    if (FVrequest_ParameterCount(request) == 0) {
        Socket_TryFlush(client.connection);
        return;
    }
    if (!Transmit(machine, request, false)) return;
    // Only what was sent: a value that creeps is sent once it has moved far enough.
    FVrecord_Update(FVrequest_GetParameterTableRef(request), 0, &client.lastStatus, statusDef);
    client.lastStatus.status = status.status;
    client.lastStatus.box.advance.axialState = status.box.advance.axialState;
    client.lastStatus.box.focus.focusState = status.box.focus.focusState;
    client.firstStatus = false;
}

void FVmachine_SendMessage(FVmachine* machine, const FVmessage* message) {
    if (!machine || !machine->client || !message) return;
    std::string category, text, translated;
    FVmessage_CategoryToString(FVmessage_Category(message), category);
    FVmessage_GetText(message, false, text);
    FVmessage_GetText(message, true, translated);
    const Owned<FVrequest> request = FVrequest_Create("setMessage", FVmachine_peerName);
    FVrequest_AddParameter(request, "category", FVparameter_CreateString(category));
    FVrequest_AddParameter(request, "text", FVparameter_CreateString(text));
    FVrequest_AddParameter(request, "text_i18n", FVparameter_CreateString(translated));
    Send(machine, request, false);
}

void FVmachine_SetLaserLampCurrent(FVmachine* machine, double current) {
    SendValue(machine, "setLaserLampCurrent", "laserLampCurrent", FVparameter_CreateReal(current));
}

void FVmachine_SetRotations(FVmachine* machine, double rotations) {
    SendValue(machine, "setRotations", "rotations", FVparameter_CreateReal(rotations));
}

void FVmachine_SetSignal(FVmachine* machine, FVsignal signal, bool value) {
    if (machine) machine->signals[signal] = value;
}

void FVmachine_SendSignals(FVmachine* machine, std::initializer_list<std::pair<FVsignal, bool>> more) {
    for (const auto& [signal, value] : more) FVmachine_SetSignal(machine, signal, value);
    if (!machine || !machine->client || machine->signals.empty()) return;
    const Owned<FVrequest> request = FVrequest_Create("setOutSignals", FVmachine_peerName);
    for (const auto& [signal, value] : machine->signals) {
        const auto number = static_cast<std::uint8_t>(signal);
        const std::string_view name = number < signalNames.size() ? signalNames[number] : "";
        FVrequest_AddParameter(
            request, std::to_string(number) + "_" + std::string(name.empty() ? "UNKNOWN_SIGNAL" : name),
            FVparameter_CreateBool(value));
    }
    if (Send(machine, request, false)) machine->signals.clear();
}

void FVmachine_LogEngravingEnd(FVmachine* machine, bool successful) {
    SendValue(machine, "logEngravingEnd", "successful", FVparameter_CreateBool(successful));
}
