#include "common/lib/document/xml.h"
#include "common/lib/document/xml_parts.h"

#include "common/os/debug.h"

#include <cstring>

namespace tarv_os {

// The part of a document that the reader expects next.
enum class xml_io::state : uint8_t {
    start,     // the first '<', maybe after a byte order mark
    markup,    // a name or sign after a '<'
    tag,       // an attribute, or the end of the start tag
    value,     // the value of an attribute
    empty_tag, // the '>' after a '/'
    text,
    no_text, // the next '<' after an instruction, or outside the top element
    done,
};

// Reads the text token by token. A token that isn't complete yet is left for the next call, which
// searches only the new text for its end.
struct xml_io::reader {
    xml_io& doc;
    const when_full full;

    result token();
    result markup();
    result end_tag();
    result instruction();
    result declaration();
    result tag();
    result value();
    result text();

    result go_on(char* from, state next) {
        doc.resume_ = from;
        doc.state_ = next;
        return result::complete;
    }
    result text_ended(char* end) {
        doc.end_ = end;
        return result::text_ended;
    }
    result syntax_error(char* at) {
        doc.end_ = at;
        return result::syntax_error;
    }

    index add(node_type type, const char* text, const char* end) {
        const index added = doc.append(type, doc.current_, text, end - text);
        if (added == none && full == when_full::end_run)
            assertion_failed("XML read max index.");
        return added;
    }
    result close_element(char* after) {
        doc.nodes_[doc.current_].closed = true;
        doc.current_ = doc.nodes_[doc.current_].parent;
        return go_on(after, doc.current_ == none ? state::done : state::text);
    }
    state after_markup() const { return doc.current_ == none ? state::no_text : state::text; }

    // Returns where to continue the search for the end of the token.
    char* unseen(char* token) const { return std::max(token, doc.end_); }
    // Finds the mark, which must end with '>'. Returns the end of the text if it isn't there yet.
    char* find(char* from, std::string_view mark) const {
        char* at = strchrnul(unseen(from), '>');
        while (*at && (at < from + mark.size() - 1 ||
                       std::string_view(at + 1 - mark.size(), mark.size()) != mark))
            at = strchrnul(at + 1, '>');
        return *at ? at + 1 - mark.size() : at;
    }
};

xml_io::result xml_io::read(when_full full) {
    result r = result::complete;
    while (state_ != state::done && r == result::complete)
        r = reader{*this, full}.token();
    if (r == result::complete)
        end_ = resume_;
    return r;
}

xml_io::result xml_io::reader::token() {
    char* at = doc.resume_;
    switch (doc.state_) {
    case state::start:
        if (!strncmp(at, "\xef\xbb\xbf", 3))
            at += 3;
        at = skip_document_blanks(at);
        return *at == '<' ? go_on(at + 1, state::markup) : syntax_error(at);
    case state::markup:
        return markup();
    case state::tag:
        return tag();
    case state::value:
        return value();
    case state::empty_tag:
        if (!*at)
            return text_ended(at);
        return *at == '>' ? close_element(at + 1) : syntax_error(at);
    case state::text:
        return text();
    case state::no_text:
        at = doc.resume_ = skip_document_blanks(at);
        if (!*at)
            return text_ended(at);
        return *at == '<' ? go_on(at + 1, state::markup) : syntax_error(at);
    case state::done:
        break;
    }
    return result::complete;
}

xml_io::result xml_io::reader::markup() {
    char* const name = doc.resume_;
    switch (*name) {
    case '/':
        return end_tag();
    case '?':
        return instruction();
    case '!':
        return declaration();
    }
    char* const end = skip_xml(unseen(name), xml_part::tag_name);
    if (!*end)
        return text_ended(end);
    if (end == name)
        return syntax_error(end);
    const char delimiter = std::exchange(*end, 0);
    const index element = add(node_type::element, name, end);
    if (element == none)
        return syntax_error(end);
    doc.current_ = element;
    return go_on(end + 1, delimiter == '>'   ? state::text
                          : delimiter == '/' ? state::empty_tag
                                             : state::tag);
}

// Reads an end tag, without comparing its name with that of the element.
xml_io::result xml_io::reader::end_tag() {
    if (doc.current_ == none)
        return syntax_error(doc.resume_);
    char* end = strchrnul(unseen(doc.resume_), '>');
    return *end ? close_element(end + 1) : text_ended(end);
}

xml_io::result xml_io::reader::instruction() {
    char* const content = doc.resume_ + 1;
    char* const end = find(content, "?>");
    if (!*end)
        return text_ended(end);
    *end = 0;
    if (!strncmp(content, "xml", 3) && is_document_blank(content[3])) {
        char* value = strstr(content, "encoding");
        value = value ? strchr(value, '"') : nullptr;
        char* closing = value ? strchr(value + 1, '"') : nullptr;
        if (closing) {
            *closing = 0;
            doc.encoding_ = value + 1;
        }
    }
    return go_on(end + 2, state::no_text);
}

// Reads a comment or a CDATA section.
xml_io::result xml_io::reader::declaration() {
    static constexpr std::string_view comment = "!--", data = "![CDATA[";
    char* const at = doc.resume_;
    const std::string_view begin(at, strnlen(at, data.size()));
    if (begin.starts_with(comment)) {
        char* end = find(at + comment.size(), "-->");
        return *end ? go_on(end + 3, after_markup()) : text_ended(end);
    }
    if (begin == data) {
        if (doc.current_ == none)
            return syntax_error(at);
        char* const text = at + data.size();
        char* end = find(text, "]]>");
        if (!*end)
            return text_ended(end);
        *end = 0;
        const index content = add(node_type::content, text, end);
        if (content == none)
            return syntax_error(end);
        doc.nodes_[content].cdata = true;
        return go_on(end + 3, state::text);
    }
    const bool may_become_one = comment.starts_with(begin) || data.starts_with(begin);
    return may_become_one ? text_ended(at + begin.size()) : syntax_error(at);
}

xml_io::result xml_io::reader::tag() {
    char* const name = doc.resume_ = skip_document_blanks(doc.resume_);
    if (*name == '>')
        return go_on(name + 1, state::text);
    if (*name == '/')
        return go_on(name + 1, state::empty_tag);
    char* const end = skip_xml(unseen(name), xml_part::attribute_name);
    if (!*end)
        return text_ended(end);
    if (end == name || *end != '=')
        return syntax_error(end);
    *end = 0;
    if (add(node_type::attribute, name, end) == none)
        return syntax_error(end);
    return go_on(end + 1, state::value);
}

xml_io::result xml_io::reader::value() {
    char* const quote = doc.resume_ = skip_document_blanks(doc.resume_);
    if (!*quote)
        return text_ended(quote);
    if (*quote != '"' && *quote != '\'')
        return syntax_error(quote);
    char* const text = quote + 1;
    char* const from = unseen(text);
    bool may_have_entities = from != text;
    char* const end = end_of_xml_value(from, *quote, may_have_entities);
    if (!*end)
        return text_ended(end);
    *end = 0;
    const char* const text_end = may_have_entities ? text + xml_decode_entities(text, text) : end;
    if (add(node_type::value, text, text_end) == none)
        return syntax_error(end);
    return go_on(end + 1, state::tag);
}

// Reads the text between two tags, which gets a node even if it is empty.
xml_io::result xml_io::reader::text() {
    if (!doc.keep_whitespace_)
        doc.resume_ = skip_document_blanks(doc.resume_);
    char* end = strchrnul(unseen(doc.resume_), '<');
    if (!*end)
        return text_ended(end);
    *end = 0;
    if (add(node_type::content, doc.resume_, end) == none)
        return syntax_error(end);
    return go_on(end + 1, state::markup);
}

} // namespace tarv_os
