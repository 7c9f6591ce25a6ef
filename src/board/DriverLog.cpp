#include "board/DriverLog.h"

#include <Poco/AutoPtr.h>
#include <Poco/FileChannel.h>
#include <Poco/FormattingChannel.h>
#include <Poco/Logger.h>
#include <Poco/Message.h>
#include <Poco/PatternFormatter.h>
#include <Poco/SplitterChannel.h>

#include <unistd.h>

namespace {
constinit bool prepared = false;
} // namespace

void UserChannel::log(const Poco::Message& message) {
    if (callback_) callback_(message.getPriority(), message.getText());
}

void logging_prepare(const std::string& path, int rotationMB, int purgeCount, TarvLogCallback callback) {
    auto file = Poco::makeAuto<Poco::FileChannel>();
    file->setProperty("path", path);
    file->setProperty("rotation", Formatted("%i M", rotationMB));
    file->setProperty("purgeCount", Formatted("%i", purgeCount));
    file->setProperty("archive", "timestamp");
    file->setProperty("compress", "true");

    auto splitter = Poco::makeAuto<Poco::SplitterChannel>();
    splitter->addChannel(file);
    splitter->addChannel(Poco::makeAuto<UserChannel>(std::move(callback)));

    auto formatter = Poco::makeAuto<Poco::PatternFormatter>();
    formatter->setProperty("pattern", "%Y-%m-%d %H:%M:%S:%i [%q:%T][%s] %t");
    formatter->setProperty("times", "local");

    // The root logger holds the chain from here on and releases an earlier one.
    Poco::Logger::root().setLevel(driver_log::debug);
    Poco::Logger::root().setChannel(Poco::makeAuto<Poco::FormattingChannel>(formatter, splitter));
    prepared = true;
}

bool logging_isPrepared() {
    return prepared;
}

void driver_log::Write(Priority priority, const char* source, const std::string& text) noexcept {
    try {
        Poco::Message message(source, text, static_cast<Poco::Message::Priority>(priority));
        message.setThread(Formatted("%08x", ::gettid()));
        Poco::Logger::root().log(message);
    } catch (const std::exception&) {
        // A stream that failed once stays so: the next message opens the file afresh.
        try {
            Poco::Logger::root().getChannel()->close();
        } catch (const std::exception&) {
        }
    }
}
