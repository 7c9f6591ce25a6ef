#include "base/Text.h"

bool TextOut::set(std::string_view text) {
    if (!string_) return PutText(field_, size_, 0, text);
    text = UpToNul(text);
    string_->assign(text.data(), text.size()); // copes with a part of itself
    return true;
}

bool TextOut::append(std::string_view text) {
    const std::size_t old = view().size();
    if (!string_) return PutText(field_, size_, old, text);
    text = UpToNul(text);
    if (old == string_->size()) {
        string_->append(text.data(), text.size());
    } else {
        *string_ = std::string(view()).append(text);
    }
    return true;
}

bool TextOut::insert(std::size_t at, std::string_view text) {
    text = UpToNul(text);
    const std::string_view old = view();
    if (at > old.size() || (!string_ && old.size() + text.size() >= size_)) return false;
    std::string result;
    result.reserve(old.size() + text.size());
    result.append(old.substr(0, at)).append(text).append(old.substr(at));
    return set(result);
}

void TextOut::erase(std::size_t at, std::size_t count) {
    const std::string_view old = view();
    if (at >= old.size()) return;
    std::string result(old);
    set(result.erase(at, count));
}
