#include "server/qgf/SQGFHandle.h"

#include "base/files/BOutIn.h"
#include "base/messages/Messages.h"
#include "base/texts/SPrintf.h"
#include "ipc/Socket.h"

#include <algorithm>
#include <cstdlib>

namespace {

constexpr std::int32_t mostAtOnce = 1024;

// The lines of a file, on their way to a connection.
class Sender {
public:
    Sender(SQGF& qgf, SocketConnection& connection, bool backwards, const SQGFLut* lut)
        : qgf_(qgf), connection_(connection), backwards_(backwards), lut_(lut),
          line_(backwards ? qgf.params.lines - 1 : 0) {}

    bool run() {
        std::array<std::byte, SQGF_headerSize> header;
        BFileIO_Seek64(qgf_.file, 0, SeekOrigin::Start);
        if (!SQGF_TakeBytes(qgf_, header)) return false;
        Socket_WriteData(connection_, header);
        while (left() > 0)
            if (!connected() || !sendLine()) return false;
        sendSkip();
        Socket_FlushConn(&connection_);
        return connected();
    }

private:
    bool connected() const { return Socket_GetConnStatus(&connection_) == SocketStatus::Open; }
    std::int32_t left() const { return backwards_ ? line_ + 1 : qgf_.params.lines - line_; }

    bool sendLine() {
        std::int32_t code = 0, lines = 1;
        if (!SQGF_ReadCode(qgf_, line_, code)) return false;
        if (code != 0) {
            lines = static_cast<std::int32_t>(std::min<std::int64_t>(std::abs(std::int64_t{code}), left()));
            if (lut_) {
                addSkip(lines, code > 0, lines);
            } else {
                Socket_WriteInteger(connection_, code > 0 ? lines : -lines);
            }
        } else if (isBlank()) {
            addSkip(1, (*lut_)[0] == 0, 0);
        } else {
            sendSkip();
            std::string record;
            if (!SQGF_GetRawTrack(&qgf_, line_, record) || record.size() < 4) return false;
            Socket_WriteData(connection_, record);
        }
        line_ += backwards_ ? -lines : lines;
        return true;
    }

    // The layer engraves nothing of it, and has a level that says so.
    bool isBlank() const {
        return lut_ && ((*lut_)[0] == 0 || (*lut_)[255] == 0) &&
               SQGF_LineIsWhite(qgf_.greyLevelDir[static_cast<std::size_t>(line_)], *lut_);
    }

    void addSkip(std::int32_t lines, bool white, std::int32_t fromFile) {
        if (skip_.white != white) sendSkip();
        if (skip_.count == 0) firstSkipped_ = line_;
        skip_.white = white;
        skip_.count += lines;
        fromFile_ += fromFile;
        if (skip_.count >= mostAtOnce) sendSkip();
    }

    void sendSkip() {
        if (skip_.count == 0) return;
        Socket_WriteInteger(connection_, skip_.white ? skip_.count : -skip_.count);
        if (skip_.count > fromFile_) {
            const std::int32_t first = backwards_ ? firstSkipped_ - skip_.count + 1 : firstSkipped_;
            BOutIn_WriteStringLn(BFileIO_StdErr(),
                                 SPrintf_Format("  Generated layer specific skip: track %d - %d", first,
                                                first + skip_.count - 1));
        }
        skip_.count = fromFile_ = 0;
    }

    SQGF& qgf_;
    SocketConnection& connection_;
    bool backwards_;
    const SQGFLut* lut_; // null: every line as it is stored
    std::int32_t line_;
    SQGFSkip skip_;
    std::int32_t firstSkipped_ = 0;
    std::int32_t fromFile_ = 0; // lines of the skip that the file skips, too
};

} // namespace

bool SQGF_Send(std::string_view name, SocketConnection* connection, bool backwards, bool layerSpecific,
               const SQGFLut* lut) {
    if (!connection) return false;
    ErrorLevel level;
    bool sent = false;
    if (auto qgf = SQGF_Open(name, SQGFAccess::Read, SQGFOrder::FirstToLast)) {
        const bool byLevels = layerSpecific && lut && SQGF_UseGreyLevelDir(*qgf) && !SQGF_noSkip &&
                              !SQGF_noLayerSpecificSkip && SQGF_ReadGreyLevelDir(*qgf);
        sent = Sender(*qgf, *connection, backwards, byLevels ? lut : nullptr).run();
    }
    level.CatchLogAndIgnore();
    return sent;
}
