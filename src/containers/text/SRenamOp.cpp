#include "containers/text/SRenamOp.h"

#include <algorithm>
#include <utility>

bool SRenamOp_IsNumerical(SegmentKeyword keyword) {
    using enum SegmentKeyword;
    return keyword == Digits || keyword == Num1 || keyword == Num2 || keyword == Counter;
}

bool SRenamOp_HasCharProperties(SegmentKeyword keyword) {
    using enum SegmentKeyword;
    return keyword == Chars || keyword == Name1 || keyword == Name2 || keyword == Name3;
}

void SRenamOp_SetKeyword(RenameSource& source, SegmentKeyword keyword) {
    source.keyword = keyword;
    if (!SRenamOp_IsNumerical(keyword)) {
        source.smallest = 0;
        source.largest = RenameSource::noLimit;
        source.parity = NumParity::None;
    }
    if (!SRenamOp_HasCharProperties(keyword)) source.characters = {};
    if (keyword != SegmentKeyword::Delimiter) source.delimiter.clear();
    if (keyword != SegmentKeyword::Variant) source.variants.clear();
}

void SRenamOp_SetRange(RenameSource& source, std::uint32_t a, std::uint32_t b) {
    source.lengths.clear();
    source.shortest = std::min(a, b);
    source.longest = std::max(a, b);
}

void SRenamOp_SetNumRange(RenameSource& source, std::uint32_t a, std::uint32_t b) {
    source.smallest = std::min(a, b);
    source.largest = std::max(a, b);
}

void SRenamOp_AddFixedLength(RenameSource& source, std::uint32_t length) {
    std::vector<std::uint32_t>& lengths = source.lengths;
    const auto place = std::lower_bound(lengths.begin(), lengths.end(), length);
    if (place == lengths.end() || *place != length) lengths.insert(place, length);
}

void SRenamOp_AddVariant(RenameSource& source, std::string_view text) {
    std::vector<std::string>& variants = source.variants;
    if (std::find(variants.begin(), variants.end(), text) != variants.end()) return;
    const auto length = static_cast<std::uint32_t>(text.size());
    if (source.lengths.empty()) {
        source.shortest = variants.empty() ? length : std::min(source.shortest, length);
        source.longest = variants.empty() ? length : std::max(source.longest, length);
    }
    variants.emplace_back(text);
}

void SRenamOp_RemoveVariant(RenameSource& source, std::string_view text) {
    if (std::erase(source.variants, text) == 0 || !source.lengths.empty()) return;
    const std::vector<std::string> rest = std::move(source.variants);
    source.variants.clear();
    source.shortest = source.longest = 0;
    for (const std::string& variant : rest) SRenamOp_AddVariant(source, variant);
}

void SRenamOp_RemoveOp(RenameDestination& destination, const RenameOperation& operation) {
    std::vector<RenameOperation>& operations = destination.operations;
    const auto found = std::find(operations.begin(), operations.end(), operation);
    if (found != operations.end()) operations.erase(found);
}
