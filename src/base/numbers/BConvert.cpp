#include "base/numbers/BConvert.h"

#include "base/files/DirAcces.h"
#include "base/numbers/RealText.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <concepts>
#include <limits>
#include <string>

bool BConvert_done = true;

namespace {

constinit double prettyTolerance = 1e-10;

bool Done(bool done) {
    return BConvert_done = done;
}

bool PutInteger(TextOut text, std::integral auto value, std::size_t width) {
    char digits[24];
    const std::size_t length =
        static_cast<std::size_t>(std::to_chars(digits, digits + sizeof digits, value).ptr - digits);
    std::string field(width > length ? width - length : 0, ' ');
    return Done(text.append(field.append(digits, length)));
}

// A number that is too large is taken off whole, and fails.
bool TakeInteger(std::string_view& text, std::integral auto& value) {
    text = UpToNul(text);
    text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    std::size_t taken = static_cast<std::size_t>(end - text.data());
    if (taken == 0 && std::signed_integral<std::remove_reference_t<decltype(value)>> &&
        text.starts_with('-')) {
        taken = 1;
    }
    text.remove_prefix(taken);
    return Done(error == std::errc());
}

} // namespace

void BConvert_Body() {
    static constinit bool done = false;
    if (done) return;
    done = true;
    DirAcces_Body();
    if (DirAcces_CheckFlag("REDUCED_PRETTYREAL_PRECISION")) prettyTolerance = 1e-7;
}

bool BConvert_CardToStr(TextOut text, std::uint32_t value, std::size_t width) {
    return PutInteger(text, value, width);
}

bool BConvert_Card64ToStr(TextOut text, std::uint64_t value, std::size_t width) {
    return PutInteger(text, value, width);
}

bool BConvert_IntToStr(TextOut text, std::int32_t value, std::size_t width) {
    return PutInteger(text, value, width);
}

bool BConvert_Int64ToStr(TextOut text, std::int64_t value, std::size_t width) {
    return PutInteger(text, value, width);
}

bool BConvert_CardToStrInHex(TextOut text, std::uint32_t value, std::size_t digits) {
    std::string hex;
    do {
        hex += "0123456789ABCDEF"[value % 16];
        value /= 16;
    } while (value != 0);
    if (hex.size() < digits) hex.append(digits - hex.size(), '0');
    std::reverse(hex.begin(), hex.end());
    return Done(text.insert(text.view().size(), hex));
}

bool BConvert_RealToStr(TextOut text, std::int32_t width, std::int32_t digits, double value) {
    const bool whole = text.append(FormatReal(width, digits, value, ExponentDigits::Three));
    return Done(whole || digits >= 0); // digits that don't fit may be dropped, an exponent may not
}

bool BConvert_PrettyRealToStr(TextOut text, double value) {
    double rest = std::fabs(value);
    if (rest == 0) return Done(text.append("0"));
    if (!(rest < 100000 && rest >= 0.00001)) return BConvert_RealToStr(text, 18, -1, value);

    std::int32_t decimals = 0;
    double tolerance = prettyTolerance;
    for (; rest >= 10; rest /= 10) --decimals;
    for (; rest <= 1 - tolerance; rest *= 10) ++decimals;
    const auto dropInteger = [&] {
        rest -= std::trunc(rest + tolerance);
        tolerance *= 10;
    };
    dropInteger();
    while (rest > tolerance) {
        rest *= 10;
        ++decimals;
        dropInteger();
    }
    return BConvert_RealToStr(text, 0, std::max(decimals, 0), value);
}

void BConvert_SetPrettyRealPrecision(double tolerance) {
    prettyTolerance = tolerance;
}

void BConvert_StrToStr(TextOut text, std::string_view other) {
    text.append(other);
}

bool BConvert_StrToCard(std::string_view& text, std::uint32_t& value) {
    return TakeInteger(text, value);
}

bool BConvert_StrToCard64(std::string_view& text, std::uint64_t& value) {
    return TakeInteger(text, value);
}

bool BConvert_StrToInt(std::string_view& text, std::int32_t& value) {
    return TakeInteger(text, value);
}

bool BConvert_StrToInt64(std::string_view& text, std::int64_t& value) {
    return TakeInteger(text, value);
}

bool BConvert_StrToReal(std::string_view& text, double& value) {
    text = UpToNul(text);
    text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
    RealReader reader;
    while (!text.empty() && reader.Take(text.front())) text.remove_prefix(1);
    if (reader.Found()) value = reader.Value();
    return Done(reader.Found());
}
