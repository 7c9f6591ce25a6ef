#include "simulator/Message.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <limits>

namespace {

constexpr std::string_view whiteSpace{"\t\n \0", 4};

// Reads from the front of a text.
class Reader {
public:
    explicit Reader(std::string_view text) : rest_(text) {}

    bool atEnd() const { return rest_.empty(); }
    void skipWhiteSpace() {
        rest_.remove_prefix(std::min(rest_.find_first_not_of(whiteSpace), rest_.size()));
    }
    // Up to a separator, which is taken too; the whole rest when there is none.
    std::string_view upTo(char separator) {
        const std::size_t end = std::min(rest_.find(separator), rest_.size());
        std::string_view token = rest_.substr(0, end);
        if (end == rest_.size() && token.ends_with('\n')) token.remove_suffix(1);
        rest_.remove_prefix(std::min(end + 1, rest_.size()));
        return token;
    }
    Value value() {
        if (rest_.empty()) throw MessageError("a value is missing");
        Value value;
        value.type = rest_.front();
        rest_.remove_prefix(1);
        switch (value.type) {
        case 'B':
            value.number = upTo(' ') == "true";
            break;
        case 'c':
            value.number = whole<std::uint32_t>(upTo(' '));
            break;
        case 'e':
            value.number = whole<std::uint8_t>(upTo(' '));
            break;
        case 'W':
            value.number = whole<std::uint16_t>(upTo(' '));
            break;
        case 'C':
            value.number = static_cast<std::int64_t>(whole<std::uint64_t>(upTo(' ')));
            break;
        case 'i':
            value.number = whole<std::int32_t>(upTo(' '));
            break;
        case 'I':
            value.number = whole<std::int64_t>(upTo(' '));
            break;
        case 'R':
            value.real = whole<double>(upTo(' '));
            break;
        case 'S':
        case 'b': {
            const auto length = whole<std::uint32_t>(upTo(':'));
            if (length > rest_.size()) throw MessageError("the text ends within a value");
            value.bytes = rest_.substr(0, length);
            rest_.remove_prefix(length);
            break;
        }
        case 'A': {
            const auto length = whole<std::uint32_t>(upTo(' '));
            for (std::uint32_t i = 0; i < length; ++i) {
                // Only values with a length leave the blank behind them.
                if (i > 0 && (value.elements.back().type == 'S' || value.elements.back().type == 'b'))
                    skipWhiteSpace();
                value.elements.push_back(this->value());
            }
            break;
        }
        default:
            throw MessageError(std::string("there is no type '") + value.type + "'");
        }
        return value;
    }

private:
    template <typename Number> static Number whole(std::string_view token) {
        Number number{};
        const char* end = token.data() + token.size();
        const auto result = std::from_chars(token.data(), end, number);
        if (result.ec != std::errc{} || result.ptr != end)
            throw MessageError("\"" + std::string(token.substr(0, 40)) + "\" is no number of its type");
        return number;
    }

    std::string_view rest_;
};

} // namespace

Message::Message(std::string_view text) {
    Reader reader(text);
    name_ = reader.upTo(' ');
    reader.skipWhiteSpace();
    while (!reader.atEnd()) {
        const std::string parameter(reader.upTo('='));
        if (parameter.empty()) throw MessageError("a parameter has no name");
        parameters_[parameter] = reader.value();
        reader.skipWhiteSpace();
    }
}

const Value& Message::get(const std::string& parameter, char type) const {
    const auto found = parameters_.find(parameter);
    if (found == parameters_.end()) throw MessageError("parameter " + parameter + " is missing");
    if (found->second.type != type)
        throw MessageError("parameter " + parameter + " has type '" + found->second.type + "', not '" + type +
                           "'");
    return found->second;
}

const std::vector<Value>& Message::array(const std::string& parameter, char type, std::size_t length) const {
    const std::vector<Value>& elements = get(parameter, 'A').elements;
    const bool right =
        elements.size() == length &&
        std::all_of(elements.begin(), elements.end(), [&](const Value& v) { return v.type == type; });
    if (!right)
        throw MessageError("parameter " + parameter + " is not an array of " + std::to_string(length) +
                           " values of type '" + type + "'");
    return elements;
}

Reply& Reply::flag(const char* parameter, bool value) {
    text_.append(" ").append(parameter).append(value ? "=Btrue" : "=Bfalse");
    return *this;
}

Reply& Reply::number(const char* parameter, char type, std::uint64_t value) {
    text_.append(" ").append(parameter).append("=").append(1, type).append(std::to_string(value));
    return *this;
}

Reply& Reply::real(const char* parameter, double value) {
    char digits[400];
    std::snprintf(digits, sizeof digits, "%.12f", value);
    text_.append(" ").append(parameter).append("=R").append(digits);
    return *this;
}

std::string Reply::frame() const {
    std::string frame;
    for (int shift = 24; shift >= 0; shift -= 8) frame += static_cast<char>(text_.size() >> shift);
    return frame + text_;
}
