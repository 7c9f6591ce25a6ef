#include "containers/print/BLongs.h"

#include "containers/print/Digits.h"

namespace {

template <class Number> bool Holds(Number a, Number b, LongRelation relation) {
    switch (relation) {
    case LongRelation::Less:
        return a < b;
    case LongRelation::LessOrEqual:
        return a <= b;
    case LongRelation::Equal:
        return a == b;
    case LongRelation::GreaterOrEqual:
        return a >= b;
    case LongRelation::Greater:
        return a > b;
    }
    BMisc_Halt();
}

} // namespace

bool BLongs_LICmp(std::int64_t a, std::int64_t b, LongRelation relation) {
    return Holds(a, b, relation);
}

bool BLongs_LCCmp(std::uint64_t a, std::uint64_t b, LongRelation relation) {
    return Holds(a, b, relation);
}

bool BLongs_LongToStr(TextOut text, std::int64_t value, const BConvNumber& form) {
    return PutInteger(text, value, form);
}

bool BLongs_LongToStr(TextOut text, std::uint64_t value, const BConvNumber& form) {
    return PutInteger(text, value, form);
}

bool BLongs_StrToLong(std::string_view& text, std::uint32_t base, bool digitFirst, std::int64_t& value) {
    return TakeInteger(text, base, digitFirst, value);
}

bool BLongs_StrToLong(std::string_view& text, std::uint32_t base, bool digitFirst, std::uint64_t& value) {
    return TakeInteger(text, base, digitFirst, value);
}
