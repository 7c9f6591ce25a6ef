#include "containers/print/IntrConv.h"

#include "containers/print/BConv.h"
#include "containers/print/BMisc.h"

#include <string>

constinit IntrConvModifiers IntrConv_modifiers{};

void IntrConv_InitModifiers() {
    IntrConv_modifiers = {};
}

bool IntrConv_PutNumber(TextOut output, std::string_view text, std::int32_t width) {
    constexpr std::int64_t centred = 1000;
    text = UpToNul(text);
    const std::int64_t wide = width;
    const std::int64_t field = wide < 0 ? -wide : wide > centred ? wide - centred : wide;
    const auto length = static_cast<std::int64_t>(text.size());
    const std::int64_t room = field > length ? field - length : 0;
    const std::int64_t before = wide < 0 ? 0 : wide > centred ? room / 2 : room;

    std::string placed(static_cast<std::size_t>(before), IntrConv_modifiers.fill);
    placed.append(text).append(static_cast<std::size_t>(room - before), IntrConv_modifiers.fill);
    BMisc_serviceDone = output.append(placed);
    if (!BMisc_serviceDone) BConv_convError = BConvError::Cut;
    return BMisc_serviceDone;
}

bool IntrConv_SSkipWhite(std::string_view& text) {
    text = UpToNul(text);
    text.remove_prefix(std::min(text.find_first_not_of(IntrConv_modifiers.white), text.size()));
    return !text.empty();
}
