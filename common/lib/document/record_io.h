// Reads and writes a record as an element by one description of it:
//
//     bool allow_record::layout(record_io& io) {
//         return io.always("name", name) && io.flag("grp", group) && io.if_any("note", note);
//     }
//
//     allow_record allow = read_record<allow_record>(element);
//     write_record(element, allow); // into that element
//     add_record(parent, allow);    // into a new one, which allow_record::element_name names
//
// In place of the member, a function layout(io, record) may stand where the record is read and
// written, so that its header needs to know nothing of that.
#pragma once

#include "common/lib/document/xml_body.h"
#include "common/lib/enum_words.h"

#include <optional>

namespace tarv_os {

// The values of attributes. Numbers may be decimal, hexadecimal or octal; of bytes at most 32 are
// read.
const std::string& value_text(const std::string& value);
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

class record_io;

template <class Record>
requires requires(Record& record, record_io& io) {
    record.layout(io);
}
bool layout(record_io& io, Record& record) {
    return record.layout(io);
}

// Each call names an attribute or a child and the member that holds it, and that reading sets. Only
// reading gives false: the element is another one, or lacks what was needed.
class record_io {
public:
    explicit record_io(xml_body_element read) : from_(read) {}
    // Writes into an element that was added, or a document's top element.
    explicit record_io(xml_body_node written) : to_(&written.document()), node_(written.index()) {}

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
        return to_ ? write(name, values[value]) : read_word(read(name), values, value);
    }

    // The value whose word is null is left out, and read where there is no attribute. Any word that
    // isn't among them is read as `unknown`.
    template <class Enum>
    requires std::is_enum_v<Enum>
    bool word_if_any(const char* name, words<Enum> values, Enum& value, Enum unknown = {}) {
        if (!word(name, values, value))
            value = unknown;
        return true;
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
        read_value(read(name), value);
        return true;
    }

    // Left out when it is none.
    bool given(const char* name, text& value);
    template <class Value>
    bool given(const char* name, std::optional<Value>& value) {
        if (to_)
            return !value || write(name, value_text(*value));
        value.reset();
        if (const text found = read(name))
            read_value(found, value.emplace());
        return true;
    }

    // Left out when it is empty, unspecified or 0, or the value that stands for a missing one.
    template <class Value>
    bool if_any(const char* name, Value& value, std::type_identity_t<Value> missing = {}) {
        if (to_)
            return value == missing || write(name, value_text(value));
        value = std::move(missing);
        if (const text found = read(name))
            read_value(found, value);
        return true;
    }
    bool if_any(const char* name, text& value) {
        return (to_ && value.empty()) || given(name, value);
    }
    bool flag(const char* name, bool& value, const char* set = "true");
    bool flag(const char* name, uint32_t& bits, uint32_t bit); // one of several in a number

    // In decimal only, and 0 when negative.
    template <class Number>
    bool count(const char* name, Number& value) {
        if (to_)
            return write(name, value_text(value));
        value = static_cast<Number>(std::max(str::to_int(read(name), 10), 0));
        return true;
    }
    template <class Number>
    bool count_if_any(const char* name, Number& value) {
        return (to_ && !value) || count(name, value);
    }

    // A value with a text of its own: none is left out, and a missing one is read as "".
    template <class Value>
    bool spelt(const char* name, Value& value, auto text_of, auto value_of) {
        text spelling = to_ ? text(text_of(value)) : text();
        given(name, spelling);
        if (!to_)
            value = value_of(spelling.c_str());
        return true;
    }

    // The attributes that no call before has named.
    bool others(std::vector<std::pair<std::string, std::string>>& attributes);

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
        if (!to_)
            part.reset();
        return child(name, part.has_value(), [&](record_io& io) {
            return layout(io, part ? *part : part.emplace(Part{}));
        });
    }
    template <class Part>
    bool child(const char* name, Part& part) { // always written
        return child(name, true, [&](record_io& io) { return layout(io, part); });
    }

    // The children of that name. One that lacks something is passed over.
    template <class Item>
    bool list(const char* name, std::vector<Item>& items) {
        if (!to_)
            items.clear();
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
    text read(const char* name);
    bool write(const char* name, document_text value);
    record_io add(const char* name) {
        return record_io(xml_body_node(*to_, to_->add_tag(node_, name)));
    }

    template <class Enum>
    static bool read_word(str::view word, words<Enum> values, Enum& value) {
        const std::optional<Enum> found = values.value_of(word);
        value = found.value_or(value);
        return found.has_value();
    }

    xml_body_element from_;               // none when writing
    std::vector<std::string_view> named_; // the attributes that were read
    xml_io* to_ = nullptr;                // null when reading
    xml_io::index node_ = xml_io::none;
};

template <class Record>
bool read_record(xml_body_element from, Record& into) {
    record_io io(from);
    return layout(io, into);
}
template <class Record>
Record read_record(xml_body_element from) {
    Record record;
    read_record(from, record);
    return record;
}

template <class Record>
void write_record(xml_body_node into, Record record) {
    record_io io(into);
    layout(io, record);
}
template <class Record>
void add_record(xml_body_node parent, const Record& record) {
    write_record(parent.add(Record::element_name), record);
}

} // namespace tarv_os
