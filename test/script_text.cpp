#include "test/script_text.h"

namespace tarv_os {

script_text::script_text(size_t size)
    : size(size), buffer(std::make_unique_for_overwrite<char[]>(size + sizeof closing_tags)),
      document(buffer.get()), was_read(xml_io::max_nodes) {
    buffer[0] = 0;
}

char* script_text::end() {
    return buffer.get() + (document.end_position() - buffer.get());
}

// ---- Elements

script_element::script_element(std::shared_ptr<script_text> text, xml_io::index index)
    : text_(index == xml_io::none ? nullptr : std::move(text)), index_(index) {}

const xml_io& script_element::document() const {
    return text_->document;
}

const char* script_element::name() const {
    return text_ ? document().text(index_) : "";
}

const char* script_element::attribute(const char* name) const {
    const auto value = text_ ? document().get_attrib_index(index_, name) : xml_io::none;
    if (value == xml_io::none)
        return nullptr;
    text_->was_read[value - 1] = true;
    return document().text(value);
}

script_element script_element::mark_read(xml_io::index index) const {
    if (index != xml_io::none)
        text_->was_read[index] = true;
    return {text_, index};
}

script_element script_element::child(const char* name) const {
    return text_ ? mark_read(document().get_tag(index_, name)) : script_element();
}

script_element script_element::first_child() const {
    return child(nullptr);
}

script_element script_element::next_sibling(const char* name) const {
    if (!text_)
        return {};
    return mark_read(document().get_next_tag(document().parent(index_), name, index_));
}

script_element script_element::next_sibling() const {
    return next_sibling(nullptr);
}

void script_element::ignore() const {
    if (text_)
        text_->was_read[index_] = false;
}

std::vector<std::string> script_element::ignored() const {
    std::vector<std::string> found;
    if (!text_)
        return found;
    const xml_io& all = document();
    for (auto at = all.get_first(index_); at != xml_io::none; at = all.get_next(index_, at)) {
        const auto type = all.type(at);
        if (type == xml_io::node_type::element && text_->was_read[at])
            std::ranges::move(script_element(text_, at).ignored(), std::back_inserter(found));
        else if (type == xml_io::node_type::element)
            found.push_back(lib_string("<%s>", all.text(at)));
        else if (type == xml_io::node_type::attribute && !text_->was_read[at])
            found.push_back(script_attribute(all.text(at), all.text(at + 1)));
    }
    return found;
}

} // namespace tarv_os
