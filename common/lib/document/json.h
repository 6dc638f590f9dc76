// JSON documents: built item by item and written as text, or read in place from a text buffer.
#pragma once

#include "common/lib/document/document.h"
#include "common/lib/format.h"

#include <cstdint>
#include <string>
#include <string_view>

namespace tarv_os {

// A table of items in document order: objects, arrays and values. Reading splits the text in place
// into names and values. When building, values are copied as valid_text gives them, but names
// must be constants or come from keep().
//
// Items are identified by their index. `none` is no item or, as a parent, the top level. The only
// top-level item has index 0.
class json_io {
public:
    using index = int32_t;
    static constexpr index none = 0x7fffffff;
    static constexpr int max_items = 3072; // largest number of items that can be read

    enum class item_type : uint8_t { object, array, value };
    enum class form : uint8_t { bare, quoted }; // a bare value is a number, true, false or null

    json_io() = default;               // creates an empty document, to be built
    explicit json_io(std::string text) // creates a document from this text
        : items_(max_items), own_text_(std::move(text)), text_(own_text_.data()) {}
    explicit json_io(char* text) // reads the caller's buffer in place, up to a zero byte
        : items_(max_items), text_(text) {}
    json_io(const json_io&) = delete;
    json_io& operator=(const json_io&) = delete;

    int item_count() const { return items_.size(); }

    // ---- Building

    // Members of an object need a name, elements of an array have none (null). Items must be added
    // in document order. Otherwise, or if a document that was read is full, nothing is added and
    // the result is 0.
    index add_object(index parent, const char* name);
    index add_array(index parent, const char* name);
    // Adds a string. Does nothing if the value is none.
    void add_string(index parent, const char* name, document_text value);
    void add_bool(index parent, const char* name, bool value);
    void add_int(index parent, const char* name, int64_t value);
    void add_unsigned(index parent, const char* name, uint64_t value);
    void add_ip(index parent, const char* name, const ip_addr& address);
    void add_hexstring(index parent, const char* name, std::span<const uint8_t> bytes);
    template <class... Values>
    void add_printf(index parent, const char* name, format_for<Values...> format,
                    const Values&... values) {
        add("json_io::add_printf", parent, name, item_type::value, form::quoted,
            lib_string(format, values...));
    }

    const char* keep(std::string_view text) { // returns a copy that lives as long as the document
        return texts_.keep(text);
    }

    void encode(packet& out) const; // appends the document's text to `out`
    packet encode() const {
        packet out;
        encode(out);
        return out;
    }

    // ---- Reading

    // Returns false if the text is malformed or has more than max_items. An empty text is a
    // document without items.
    bool decode();

    // ---- Navigation: names are case-sensitive
    index parent(index item) const { return items_[item].parent; }
    item_type type(index item) const { return items_[item].type; }
    // Null for an element of an array.
    const char* name(index item) const { return items_[item].name; }
    const char* value(index item) const { return items_[item].value; }
    index first_child(index parent) const; // first child of any type
    index first_child(item_type type, index parent) const;
    index next_child(index parent, index after) const;
    index next_child(item_type type, index parent, index after) const;
    index get_object(index parent, const char* name) const;
    index get_array(index parent, const char* name) const;

    // Return the next child of that type, or none after the last one. Start with iterator = 0.
    index next_object(index parent, index& iterator) const;
    index next_array(index parent, index& iterator) const;

    // ---- Values: `present` receives whether there is one
    // Null if there is no such member.
    const char* get_value(index parent, form written, const char* name) const;
    const char* get_string(index parent, const char* name) const {
        return get_value(parent, form::quoted, name);
    }
    int32_t get_int(index parent, const char* name, bool* present = nullptr) const;
    uint32_t get_unsigned(index parent, const char* name, bool* present = nullptr) const;
    bool get_bool(index parent, const char* name, bool* present = nullptr) const;
    ip_addr get_ip(index parent, const char* name, bool* present = nullptr) const;

    void dump() const; // prints the first 256 items as debug output

private:
    struct item {
        index parent; // `parent` and `end` are set by the tree
        index end;
        item_type type;
        form written;
        uint32_t length;
        const char* name;
        const char* value;
    };

    index add(const char* operation, index parent, const char* name, item_type type,
              form written = form::bare, document_text value = nullptr);
    index find(index parent, item_type type, form written, const char* name) const;
    index next(item_type type, index parent, index& iterator) const;

    document_tree<item> items_;
    text_arena texts_;
    std::string own_text_; // the text, unless the caller provided a buffer
    char* text_ = nullptr;
};

std::string json_escape(std::string_view text);   // escapes the text up to a zero byte
size_t json_unescape(char* to, const char* from); // `to` may equal `from`; returns the length

} // namespace tarv_os
