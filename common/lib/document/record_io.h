// Reads and writes a record as an element by one description of it:
//
//     static bool layout(record_io& io, location_cancel& m) {
//         return io.element("lc") && io.needed("ipei", m.ipei) && io.given("error", m.error);
//     }
#pragma once

#include "common/lib/document/xml_body.h"
#include "common/lib/enum_words.h"

#include <optional>

namespace tarv_os {

// The values of attributes. Numbers may be decimal, hexadecimal or octal; of bytes at most 32 are
// read.
std::string value_text(const std::string& value);
std::string value_text(bool value);
std::string value_text(int32_t value);
std::string value_text(uint32_t value);
std::string value_text(uint64_t value);
std::string value_text(const ip_addr& value);
std::string value_text(const octets& value);
void read_value(const text& from, std::string& value);
void read_value(const text& from, bool& value);
void read_value(const text& from, uint8_t& value);
void read_value(const text& from, uint16_t& value);
void read_value(const text& from, int32_t& value);
void read_value(const text& from, uint32_t& value);
void read_value(const text& from, uint64_t& value);
void read_value(const text& from, ip_addr& value);
void read_value(const text& from, octets& value);

// Each call names an attribute or a child and the member that holds it. Only reading gives false:
// the element is another one, or lacks what was needed.
class record_io {
public:
    explicit record_io(xml_body_element read) : from_(read) {}
    // Writes the top element, or one that was added.
    explicit record_io(xml_io& written, xml_io::index node = xml_io::none)
        : to_(&written), node_(node) {}

    bool reading() const { return !to_; }

    // The element itself. `cmd` is its first attribute.
    bool element(const char* name, const char* cmd = nullptr);

    // An enum whose values have these words.
    template <class Enum>
    using words = const enum_words<std::type_identity_t<Enum>>&;
    template <class Enum>
    bool element_of(words<Enum> names, Enum& value) { // the name of the element
        return to_ ? element(names[value]) : read_word(from_.name(), names, value);
    }
    template <class Enum>
    bool word(const char* name, words<Enum> values, Enum& value) {
        return to_ ? write(name, values[value]) : read_word(from_.attribute(name), values, value);
    }

    template <class Enum>
    bool word_if_any(const char* name, words<Enum> values, std::optional<Enum>& value) {
        Enum found = value.value_or(Enum{});
        if ((!to_ || value) && word(name, values, found))
            value = found;
        return true;
    }

    // Always written, and there when a message comes in.
    template <class Value>
    bool needed(const char* name, Value& value) {
        return always(name, value) && (to_ || from_.attribute(name));
    }
    bool needed(const char* name, ip_addr& value) { // and some address
        return always(name, value) && (to_ || !ip_addr_is_any(value));
    }

    // Always written, and the default when it is missing.
    template <class Value>
    bool always(const char* name, Value& value) {
        if (to_)
            return write(name, value_text(value));
        read_value(from_.attribute(name), value);
        return true;
    }

    // Left out when it is none.
    bool given(const char* name, text& value);
    template <class Value>
    bool given(const char* name, std::optional<Value>& value) {
        if (to_ ? !value : !from_.attribute(name))
            return true;
        return always(name, value ? *value : value.emplace());
    }

    // Left out when it is empty, unspecified or 0, or the value that stands for a missing one.
    template <class Value>
    bool if_any(const char* name, Value& value, std::type_identity_t<Value> missing = {}) {
        if (to_ ? value == missing : !from_.attribute(name))
            return true;
        return always(name, value);
    }
    bool if_any(const char* name, text& value) {
        return (to_ && value.empty()) || given(name, value);
    }
    bool flag(const char* name, bool& value, const char* set = "true");

    // A child that is written when it is wanted, and read when it is there.
    template <class Inside>
    bool child(const char* name, bool wanted, Inside inside) {
        const xml_body_element found = from_.child(name);
        if (to_ ? !wanted : !found)
            return true;
        record_io io = to_ ? add(name) : record_io(found);
        return inside(io);
    }
    template <class Part>
    bool child(const char* name, std::optional<Part>& part) {
        return child(name, part.has_value(),
                     [&](record_io& io) { return layout(io, part ? *part : part.emplace()); });
    }

    // The children of that name. One that lacks something is passed over.
    template <class Item>
    bool list(const char* name, std::vector<Item>& items) {
        for (const xml_body_element each : from_.children(name)) {
            Item item{};
            if (record_io io(each); layout(io, item))
                items.push_back(std::move(item));
        }
        for (size_t i = 0; to_ && i < items.size(); ++i) {
            record_io io = add(name);
            layout(io, items[i]);
        }
        return true;
    }

    bool source(const char* name, packet& child); // a child as it stands

private:
    bool write(const char* name, document_text value);
    record_io add(const char* name) { return record_io(*to_, to_->add_tag(node_, name)); }

    template <class Enum>
    static bool read_word(str::view word, words<Enum> values, Enum& value) {
        const std::optional<Enum> found = values.value_of(word);
        value = found.value_or(value);
        return found.has_value();
    }

    xml_body_element from_; // none when writing
    xml_io* to_ = nullptr;  // null when reading
    xml_io::index node_ = xml_io::none;
};

} // namespace tarv_os
