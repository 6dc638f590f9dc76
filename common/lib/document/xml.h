// XML documents: built node by node and written as text, or read in place from a text buffer. For
// the bodies of protocol messages, xml_body.h is easier to use.
#pragma once

#include "common/lib/document/document.h"
#include "common/lib/format.h"
#include "common/lib/packet.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace tarv_os {

// A table of nodes in document order. Reading splits the text in place into names and values. When
// building, texts are copied as valid_text gives them, but names must be constants or come from
// keep().
//
// Nodes are identified by their index. `none` is no node or, as a parent, the top level. The only
// top-level element has index 0. An attribute is a node with its name, directly followed by a node
// with its value.
class xml_io {
public:
    using index = int32_t;
    static constexpr index none = 0x7fffffff;
    static constexpr int max_nodes = 3072; // largest number of nodes that can be read

    enum class node_type : uint8_t { element, attribute, value, content, packet, reference };
    enum class result : uint8_t { complete = 0, text_ended = 1, syntax_error = 2 };

    xml_io() = default; // creates an empty document, to be built
    // Creates a document from this text.
    explicit xml_io(std::string text, bool keep_whitespace = false);
    // Reads the buffer up to a zero byte. More text may be appended there for read().
    explicit xml_io(char* buffer, bool keep_whitespace = false);
    struct unlimited_nodes {}; // no limit on nodes: for texts that the system itself has stored
    xml_io(unlimited_nodes, std::string text);
    xml_io(const xml_io&) = delete;
    xml_io& operator=(const xml_io&) = delete;

    void reset(); // prepares for the next document in the same buffer
    int node_count() const { return nodes_.size(); }

    // ---- Building

    // Nodes must be added in document order. Otherwise, or if a document that was read is full,
    // nothing is added and the result is 0.
    index add_tag(index parent, const char* name);
    // Adds a text that is written without escaping it.
    void add_content(index element, document_text content);
    void add_content_escaped(index element, std::string_view content);
    // add_packet() and add_attrib() add nothing if the content or value is none. encode() moves
    // packets out of the document, so a second call leaves them out.
    void add_packet(index element, packet content);
    void add_attrib(index element, const char* name, document_text value);

    void add_attrib_bool(index element, const char* name, bool value);
    void add_flag(index element, const char* name, bool set); // adds "true" if set
    void add_attrib_int(index element, const char* name, int64_t value);
    void add_attrib_unsigned(index element, const char* name, uint64_t value);
    // Adds a number such as "0x1f".
    void add_attrib_hex(index element, const char* name, uint64_t value);
    void add_attrib_hexstring(index element, const char* name, std::span<const uint8_t> bytes);
    void add_attrib_id8(index element, const char* name, const id8& value);
    void add_attrib_ipv4(index element, const char* name, const uint8_t* address);
    void add_attrib_ip(index element, const char* name, const ip_addr& address);
    void add_attrib_ip_prefix(index element, const char* name, const ip_addr& address, int prefix);
    void add_attrib_utf16(index element, const char* name, std::u16string_view value);
    void add_attrib_url_decoded(index element, const char* name, const char* value);
    template <class... Values>
    void add_attrib_printf(index element, const char* name, format_for<Values...> format,
                           const Values&... values) {
        add_attrib(element, name, lib_string(format, values...));
    }
    const char* keep(std::string_view text) { // returns a copy that lives as long as the document
        return texts_.keep(text);
    }

    void set_text(index node, std::string_view text); // stores a copy of the text
    void remove_attrib(index element, const char* name);
    void close(index element) { nodes_[element].closed = true; }
    bool closed(index element) const { return nodes_[element].closed; }

    // ---- Navigation

    // Names are case-sensitive. An element that refers to another element appears to have the
    // other's attributes and children.
    index parent(index node) const { return nodes_[node].parent; } // none for the top element
    node_type type(index node) const { return nodes_[node].type; }
    const char* text(index node) const { return nodes_[node].text; } // null for a packet
    size_t text_length(index node) const { return nodes_[node].length; }
    bool is_cdata(index node) const { return nodes_[node].cdata; } // '&' begins no entity in CDATA
    index get_first(index parent) const;                           // first child of any type
    index get_first(node_type type, index parent) const;
    index get_next(index parent, index after) const;
    index get_next(node_type type, index parent, index after) const;
    // The first child element of that name; null finds any. If `prefix` is given, it must start
    // with the child's prefix, and `name` is compared with what follows the child's colon. So
    // `prefix` can be a full name.
    index get_tag(index parent, const char* name = nullptr, const char* prefix = nullptr) const;
    index get_next_tag(index parent, const char* name, index after) const;
    // Follows a path such as "a/b@c": returns the child b of the child a, and sets `attribute` to
    // "c", or to null without '@'. Returns none if a child is missing.
    index find_path(index element, const char* path, const char*& attribute) const;

    // ---- Attributes: `present` receives whether there is one
    // Null if there is no such attribute.
    const char* get_attrib(index element, const char* name) const;
    index get_attrib_index(index element, const char* name) const; // index of the attribute's value
    bool get_attrib_bool(index element, const char* name, bool* present = nullptr) const;
    int32_t get_attrib_dec(index element, const char* name, bool* present = nullptr) const;
    int32_t get_attrib_int(index element, const char* name, bool* present = nullptr) const;
    uint32_t get_attrib_unsigned(index element, const char* name, bool* present = nullptr) const;
    uint32_t get_attrib_hex(index element, const char* name, bool* present = nullptr) const;
    ip_addr get_attrib_ip(index element, const char* name, bool* present = nullptr) const;
    ip_addr get_attrib_ip6(index element, const char* name, bool* present = nullptr) const;

    // ---- Writing: consumes the packets in the document
    void encode(packet& out); // appends the document's text to `out`
    void encode_node(index node, packet& out);
    packet encode() {
        packet out;
        encode(out);
        return out;
    }

    // ---- Reading
    // Continues where the last call stopped: after text_ended, append to the text and call again.
    // Use `end_run` only for texts that don't come from outside, because more than max_nodes are
    // then a fatal error.
    enum class when_full : uint8_t { syntax_error, end_run };
    result read(when_full full = when_full::syntax_error);
    // Reads a complete text in one pass. Returns false unless it is a single well-formed element.
    // `references` resolves "id" and "href" attributes.
    bool decode(bool references = false);
    // Encoding named in the XML declaration, or null.
    const char* encoding() const { return encoding_; }
    const char* resume_position() const { return resume_; }
    const char* end_position() const { return end_; } // where more text belongs after text_ended

    // ---- Copying between documents
    // Copies the element and its ancestors, without attributes. The copy of the element becomes the
    // target's current element.
    void copy_path(index element, xml_io& target, index target_parent) const;
    // Copies the element with all its contents.
    void copy_children(index element, xml_io& target, index target_parent) const;
    // Continues an endless stream in another reader, whose buffer must be at least as large. Copies
    // the parent with its ancestors, the element with its contents unless it is `none`, and the
    // unread text. The target then continues where this reader stopped.
    void copy_subtree(index parent, index element, xml_io& target) const;

    // Save the complete state of a reader in two packets, and restore it later over any buffer that
    // is large enough.
    void save_packets(packet& table, packet& text) const;
    void load_packets(packet table, packet text);

private:
    struct reader;  // reads a text piece by piece
    struct decoder; // reads a complete text
    struct saved_reader;
    enum class state : uint8_t;

    struct node {
        index parent; // `parent` and `end` are set by the tree
        index end;
        node_type type;
        bool closed;
        bool removed; // true if the attribute was removed
        bool cdata;
        index refers_to; // the element whose children replace its own; 0: none
        uint32_t length; // length of the text; for a packet, its index in packets_
        const char* text;
    };

    // Returns none if the node can't be added.
    index append(node_type type, index parent, const char* text, size_t length);
    index referred(index parent) const;
    index find_tag(std::string_view name, index from, index parent) const;
    std::string_view view(index node) const { return {nodes_[node].text, nodes_[node].length}; }
    bool write_start_tag(index element, packet_writer& out) const;

    index copy_node(index from, xml_io& target, index under, char*& area) const;
    void copy_path(index element, xml_io& target, index target_parent, char*& area) const;
    void copy_nodes(index element, xml_io& target, index target_parent, char*& area) const;

    document_tree<node> nodes_;
    std::vector<packet> packets_;
    text_arena texts_;

    std::string own_text_; // the text, unless the caller provided a buffer
    char* buffer_ = nullptr;
    bool keep_whitespace_ = false;
    state state_{};          // the part that the reader expects next
    index current_ = none;   // the element that the reader adds to
    char* resume_ = nullptr; // start of the first incomplete token
    char* end_ = nullptr;
    const char* encoding_ = nullptr;
};

// ---- Escaping

// Writes up to six bytes for a character, and no zero byte.
size_t xml_escape(const char* text, size_t n, char* out);
std::string xml_escape(std::string_view text); // escapes CR and LF, too
std::string xml_escape_latin1(std::string_view text, bool is_utf8);
std::string xml_escape_utf16(std::u16string_view units);
// Escapes all special characters but CR and LF.
void xml_escape_to_packet(packet& into, std::string_view text);
packet xml_escape_packet(const packet& from);
size_t xml_decode_entities(char* to, const char* from); // `to` may equal `from`; returns the length

enum class entity_bytes : uint8_t { single, latin1 };
size_t xml_decode_entities_ex(char* to, const char* from, entity_bytes mode);

} // namespace tarv_os
