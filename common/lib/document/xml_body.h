// Reads and writes the XML bodies of protocol messages, using xml_io but hiding its node indexes.
// Entities are decoded when reading and added when writing.
#pragma once

#include "common/lib/document/xml.h"
#include "common/lib/str.h"

#include <set>

namespace tarv_os {

// ---- Reading

// The prefixes that stand for one namespace. The empty prefix stands for names without a prefix.
using xml_prefixes = std::set<std::string_view>;

// An element of a body, valid as long as its reader; or none, which has no attributes, text or
// children. So a path needs no check on the way: root.child("a").child("b").content().
class xml_body_element {
public:
    xml_body_element() = default;
    xml_body_element(const xml_io* document, xml_io::index node)
        : document_(node == xml_io::none ? nullptr : document), node_(node) {}
    explicit operator bool() const { return document_; }

    std::string_view name() const;
    std::string_view local_name() const; // the name without its prefix
    bool is(std::string_view name, const xml_prefixes& prefixes = no_prefix()) const;
    // The prefixes that this element declares for the namespaces. Peers that declare none use no
    // prefix.
    xml_prefixes prefixes_of(std::initializer_list<std::string_view> namespaces) const;

    xml_body_element first_child() const;
    xml_body_element child(std::string_view name, const xml_prefixes& prefixes = no_prefix()) const;
    std::vector<xml_body_element> children() const;
    std::vector<xml_body_element> children(std::string_view name,
                                           const xml_prefixes& prefixes = no_prefix()) const;

    text attribute(const char* name) const;      // none if the attribute is missing
    text content() const;                        // the text: none for <a/>, empty for <a></a>
    text content_as_utf8() const;                // also converts a document in Latin-1
    uint32_t number() const;                     // the content as a decimal number, or 0
    bool flag_attribute(const char* name) const; // true if the attribute exists and isn't "false"
    // A decimal number; `absent` if the attribute is missing.
    int32_t number_attribute(const char* name, int32_t absent) const;
    std::string text_attribute(const char* name) const; // empty if the attribute is missing
    // Names and values of all attributes.
    std::vector<std::pair<const char*, const char*>> attributes() const;

    std::string source() const; // the element with all its contents, as XML

private:
    static const xml_prefixes& no_prefix();
    xml_body_element next_sibling() const;
    enum class character_set : uint8_t { as_it_is, latin1 };
    text joined_content(character_set bytes) const;

    const xml_io* document_ = nullptr;
    xml_io::index node_ = xml_io::none;
};

// Reads a copy of the first `limit` bytes of a body. A malformed or very long text is never a fatal
// error.
class xml_body_reader {
public:
    explicit xml_body_reader(str::view body, size_t limit = str::no_limit);
    xml_body_reader(const packet& body, int limit);
    xml_body_reader(xml_io::unlimited_nodes, str::view body);

    // False if the text is malformed, incomplete or has too many nodes.
    explicit operator bool() const { return complete_; }
    xml_body_element root() const; // none if the text is malformed
    // Returns none if the text is malformed or has another root element.
    xml_body_element root(std::string_view name) const;

private:
    xml_io document_;
    const bool complete_;
};

// ---- Writing

// An element that is being written, valid as long as its writer. Elements must be written in
// document order: nothing can be added to an element once a later one was started outside it.
class xml_body_node {
public:
    // Writes into an element of an existing document. For `node` = xml_io::none, add() adds the top
    // element.
    xml_body_node(xml_io& document, xml_io::index node) : document_(&document), node_(node) {}
    xml_io& document() const { return *document_; }
    xml_io::index index() const { return node_; }

    // The functions that add an attribute return this element. A value that is none adds no
    // attribute.
    xml_body_node attribute(const char* name, document_text value) const;
    xml_body_node number_attribute(const char* name, int64_t value) const;
    // These functions add no attribute if the value is an empty text, 0 or false.
    xml_body_node text_if_any(const char* name, std::string_view value) const;
    xml_body_node number_if_any(const char* name, int64_t value) const;
    xml_body_node flag(const char* name, bool value) const;

    void add_xml(std::string_view elements) const; // adds XML without escaping it

    // The add() functions return the new child.
    xml_body_node add(std::string_view name) const;
    xml_body_node add(std::string_view name, document_text content) const;
    void add_if_given(std::string_view name, document_text content) const;
    void add_number(std::string_view name, int64_t value) const;

private:
    xml_io* document_;
    xml_io::index node_;
};

enum class xml_declaration : uint8_t { none, plain, utf8 };

class xml_body_writer {
public:
    xml_body_writer(xml_declaration declaration, const char* root);

    xml_body_node root() { return {document_, 0}; }
    std::string str(size_t limit = str::no_limit); // empty if the document exceeds the limit
    packet to_packet();

private:
    const xml_declaration declaration_;
    xml_io document_;
};

} // namespace tarv_os
