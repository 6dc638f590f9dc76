#include "common/lib/document/xml.h"
#include "common/lib/document/xml_parts.h"

#include <cstring>

namespace tarv_os {

// Reads a complete text. Not recursive: the open elements are the parents of the current one.
struct xml_io::decoder {
    xml_io& doc;
    const bool with_references;
    char* at;

    bool run();
    bool skip_comment_or_instruction();
    bool text(char* begin);
    bool start_tag();
    bool attribute();
    bool end_tag();
    bool close_element();

    // ---- References (SOAP 1.1, section 5)

    // An empty element with href="#a" stands for the element with id="a", which may be anywhere in
    // the document. If the element with the id starts with a text, the empty element stands for
    // that text.

    static constexpr size_t most_references = 32;
    struct named_node {
        std::string_view name;
        index node = none;
    };

    std::vector<named_node> ids;
    std::vector<named_node> waiting; // references whose id wasn't read yet
    named_node pending_id;           // id of an element that has no content yet
    std::string_view href;           // `href` of the current element, while that is empty

    void remember(index element, std::string_view name, std::string_view value);
    void content_begins(index node);
    bool refer(index element);
    void identify(index node);
    void resolve(index place, index node);
};

bool xml_io::decode(bool references) {
    reset();
    // Some clients begin with a byte-order mark.
    decoder run{*this, references, buffer_ + (strncmp(buffer_, "\xef\xbb\xbf", 3) ? 0 : 3)};
    const bool sound = run.run();
    resume_ = end_ = run.at;
    return sound;
}

bool xml_io::decoder::run() {
    do {
        char* begin = at;
        at = skip_document_blanks(at);
        while (*at == '<' && (at[1] == '!' || at[1] == '?')) {
            if (!skip_comment_or_instruction())
                return false;
            begin = at;
            at = skip_document_blanks(at);
        }
        if (*at != '<') {
            if (!text(doc.keep_whitespace_ ? begin : at))
                return false;
            continue;
        }
        *at++ = 0; // also ends the text before it
        if (*at == '/' ? !end_tag() : !start_tag())
            return false;
    } while (doc.current_ != none);
    return true;
}

bool xml_io::decoder::skip_comment_or_instruction() {
    *at++ = 0; // ends the text before it
    const bool comment = !strncmp(at, "!--", 3);
    if (!comment && *at == '!')
        return false;
    char* end = comment ? strstr(at + 3, "-->") : strstr(at + 1, "?>");
    if (end)
        at = end + (comment ? 3 : 2);
    return end;
}

bool xml_io::decoder::text(char* begin) {
    if (doc.current_ == none || !*at)
        return false;
    at = strchrnul(at, '<');
    const index node = doc.append(node_type::content, doc.current_, begin, at - begin);
    content_begins(node);
    return node != none;
}

bool xml_io::decoder::start_tag() {
    char* const name = at;
    while (*(at = skip_xml(at, xml_part::tag_name)) == '/' && at[1] != '>')
        ++at;
    if (at == name)
        return false;
    const index element = doc.append(node_type::element, doc.current_, name, at - name);
    if (element == none)
        return false;
    content_begins(element);
    doc.current_ = element;

    for (;;) {
        const bool ends_empty = *at == '/' && at[1] == '>';
        if (*at == '>' || ends_empty) {
            *at = 0;
            at += ends_empty ? 2 : 1;
            return !ends_empty || close_element();
        }
        if (!*at)
            return false;
        const bool between = is_document_blank(*at);
        if (between)
            *at = 0;
        ++at; // skips any other character after a closing quote
        if (between) {
            at = skip_document_blanks(at);
            if (*at && *at != '>' && *at != '/' && !attribute())
                return false;
        }
    }
}

bool xml_io::decoder::attribute() {
    char* const name = at;
    at = skip_xml(at, xml_part::name_and_blanks);
    if (*at != '=')
        return false;
    char* name_end = at;
    while (name_end > name && is_document_blank(name_end[-1]))
        --name_end;
    *name_end = 0;

    const char quote = *++at;
    if (quote != '"' && quote != '\'')
        return false;
    char* const value = ++at;
    bool has_entities = false;
    at = end_of_xml_value(at, quote, has_entities);
    if (!*at)
        return false;
    *at++ = 0;
    const size_t length = has_entities ? xml_decode_entities(value, value) : at - 1 - value;
    doc.append(node_type::attribute, doc.current_, name, name_end - name);
    if (doc.append(node_type::value, doc.current_, value, length) == none)
        return false;
    if (with_references)
        remember(doc.current_, {name, name_end}, {value, length});
    return true;
}

bool xml_io::decoder::end_tag() {
    if (doc.current_ == none)
        return false;
    char* const name = ++at;
    at = skip_xml(at, xml_part::tag_name);
    if (*at != '>')
        at = strchrnul(at, '>');
    if (!*at)
        return false;
    char* name_end = at++;
    while (name_end > name && is_document_blank(name_end[-1]))
        --name_end;
    const std::string_view closed(name, name_end - name);
    return (closed.empty() || closed == doc.view(doc.current_)) && close_element();
}

bool xml_io::decoder::close_element() {
    const index element = doc.current_;
    if (!href.empty() && !refer(element))
        return false;
    if (pending_id.node == element)
        identify(element);
    doc.current_ = doc.nodes_[element].parent;
    return true;
}

// ---- References

void xml_io::decoder::remember(index element, std::string_view name, std::string_view value) {
    if (name == "id")
        pending_id = {value, element};
    else if (name == "href" && value.starts_with('#'))
        href = value.substr(1);
}

// Must be called when a text or a child element starts. Only an empty element may refer to another,
// so the current element's "href" is dropped. Its "id" names the text, if that comes first.
void xml_io::decoder::content_begins(index node) {
    href = {};
    if (pending_id.node == none)
        return;
    const bool is_text = node != none && doc.type(node) == node_type::content;
    identify(is_text ? node : pending_id.node);
}

// Adds a placeholder for the contents that the element refers to.
bool xml_io::decoder::refer(index element) {
    const index place = doc.append(node_type::content, element, "", 0);
    if (place == none)
        return false;
    const std::string_view name = std::exchange(href, {});
    const auto known = std::ranges::find(ids, name, &named_node::name);
    if (known != ids.end())
        resolve(place, known->node);
    else if (waiting.size() < most_references)
        waiting.push_back({name, place});
    return true;
}

// Assigns the pending id to the node, and resolves the references that waited for it.
void xml_io::decoder::identify(index node) {
    const std::string_view name = std::exchange(pending_id, {}).name;
    std::erase_if(waiting, [&](const named_node& place) {
        if (place.name == name)
            resolve(place.node, node);
        return place.name == name;
    });
    if (ids.size() < most_references)
        ids.push_back({name, node});
}

void xml_io::decoder::resolve(index place, index node) {
    const xml_io::node& target = doc.nodes_[node];
    if (target.type == node_type::content) {
        doc.nodes_[place].text = target.text;
        doc.nodes_[place].length = target.length;
        return;
    }
    doc.nodes_[place].type = node_type::reference;
    doc.nodes_[doc.parent(place)].refers_to = node;
}

} // namespace tarv_os
