#include "common/pbx/admin/import_export/xml_element_stream.h"

#include "common/lib/str.h"

namespace tarv_os {

void xml_element_stream::append(std::string_view piece) {
    const size_t start = open_.size() > 1 ? element_ : in_markup_ ? markup_ : at_;
    text_.erase(0, start);
    at_ -= start;
    element_ -= std::min(element_, start);
    markup_ -= std::min(markup_, start);
    text_ += piece;
}

std::optional<std::string> xml_element_stream::next() {
    while (!broken_ && at_ < text_.size())
        if (read_character(text_[at_++]) == outcome::element)
            return text_.substr(element_, at_ - element_);
    return {};
}

xml_element_stream::outcome xml_element_stream::read_character(char c) {
    constexpr std::string_view around_document = " \t\r\n\xef\xbb\xbf"; // also a byte-order mark
    line_ += c == '\n';
    if (!in_markup_ && c == '<') {
        in_markup_ = true;
        markup_ = at_ - 1;
    } else if (!in_markup_) {
        broken_ = open_.empty() && !str::is_one_of(c, around_document);
    } else if (quote_) {
        quote_ = c == quote_ ? char(0) : quote_;
    } else if (c == '>' && ends_markup()) {
        in_markup_ = false;
        return end_markup();
    } else if ((c == '"' || c == '\'') && !markup().starts_with("<!") &&
               !markup().starts_with("<?")) {
        quote_ = c;
    }
    return outcome::none;
}

bool xml_element_stream::ends_markup() const {
    constexpr std::string_view comment = "<!--", section = "<![CDATA[";
    const std::string_view all = markup();
    if (all.starts_with(comment))
        return all.substr(comment.size()).ends_with("-->");
    if (all.starts_with(section))
        return all.ends_with("]]>");
    return !all.starts_with("<?") || all.ends_with("?>");
}

xml_element_stream::outcome xml_element_stream::end_markup() {
    const std::string_view all = markup();
    if (all.starts_with("<!") || all.starts_with("<?"))
        return outcome::none;
    const bool closes = all.starts_with("</"), is_empty = all.ends_with("/>"); // </a> or <a/>
    const size_t start = closes ? 2 : 1;
    const std::string_view name = all.substr(start, all.find_first_of(" \t\r\n/>", start) - start);
    broken_ = complete_ || (closes && (open_.empty() || open_.back() != name));
    if (broken_)
        return outcome::none;
    if (!closes && open_.size() == 1) // a child of the top element begins
        element_ = markup_;
    if (closes)
        open_.pop_back();
    else if (!is_empty)
        open_.emplace_back(name);
    complete_ = open_.empty();
    return open_.size() == 1 && (closes || is_empty) ? outcome::element : outcome::none;
}

} // namespace tarv_os
