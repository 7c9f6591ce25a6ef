// The messages between the server and a board simulator: a name and typed parameters, as text behind a
// length of four bytes, most significant first.
#pragma once

#include <cstdint>
#include <map>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

// A value with the letter of its type: B bool, c e W C cardinals of 32, 8, 16 and 64 bits, i I integers
// of 32 and 64 bits, R real, S string, b bytes, A array.
struct Value {
    char type = 0;
    std::int64_t number = 0; // a C above the signed range keeps its bits
    double real = 0;
    std::string_view bytes; // lies in the text that was read
    std::vector<Value> elements;
};

struct MessageError : std::runtime_error {
    using std::runtime_error::runtime_error;
};

class Message {
public:
    // Reads the text of a message, which must stay as long as the message. Throws MessageError.
    explicit Message(std::string_view text);

    const std::string& name() const { return name_; }
    // A parameter of exactly this type; throws MessageError when there is none.
    const Value& get(const std::string& parameter, char type) const;
    bool flag(const std::string& parameter) const { return get(parameter, 'B').number != 0; }
    std::uint32_t card(const std::string& parameter) const {
        return static_cast<std::uint32_t>(get(parameter, 'c').number);
    }
    std::int32_t integer(const std::string& parameter) const {
        return static_cast<std::int32_t>(get(parameter, 'i').number);
    }
    double real(const std::string& parameter) const { return get(parameter, 'R').real; }
    // An array of exactly this many elements of this type.
    const std::vector<Value>& array(const std::string& parameter, char type, std::size_t length) const;

private:
    std::string name_;
    std::map<std::string, Value> parameters_;
};

// Puts an answer together, and frames it.
class Reply {
public:
    explicit Reply(const std::string& name) : text_(name) {}
    Reply& flag(const char* parameter, bool value);
    Reply& number(const char* parameter, char type, std::uint64_t value);
    Reply& real(const char* parameter, double value);
    std::string frame() const;

private:
    std::string text_;
};
