// Reads and writes a record as an XML element, both by the same description:
//
//     bool allow_record::layout(record_io& io) {
//         return io.always("name", name) && io.flag("grp", group) &&
//                io.unless_default("note", note);
//     }
//
//     allow_record allow = read_record<allow_record>(element);
//     write_record(element, allow); // into that element
//     add_record(parent, allow);    // into a new one, which allow_record::element_name names
//
// Instead of the member function, there can be a function layout(io, record) in the file that reads
// and writes the record. Then the record's header doesn't depend on this one.
#pragma once

#include "common/lib/document/xml_body.h"
#include "common/lib/enum_words.h"

#include <optional>

namespace tarv_os {

// The values of attributes. When reading, numbers may be decimal, hexadecimal or octal, and octets
// are limited to 32 bytes.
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

// Each call takes the name of an attribute or child element, and the member that holds its value.
// Returns false only when reading: if the element has another name, or lacks a required part.
class record_io {
public:
    explicit record_io(xml_body_element read) : from_(read) {}
    // Writes into an element that was added, or a document's top element.
    explicit record_io(xml_body_node written) : to_(&written.document()), node_(written.index()) {}

    bool reading() const { return !to_; }

    // The name of the element itself and, optionally, its first attribute `cmd`.
    bool element(const char* name, const char* cmd = nullptr);

    // An enum value, which is written as a word.
    template <class Enum>
    using words = const enum_words<std::type_identity_t<Enum>>&;
    template <class Enum>
    // Reads and writes the value as the element's name.
    bool element_of(words<Enum> names, Enum& value) {
        return to_ ? element(names[value]) : read_word(from_.name(), names, value);
    }
    template <class Enum>
    bool word(const char* name, words<Enum> values, Enum& value) {
        return to_ ? write(name, values[value]) : read_word(read(name), values, value);
    }

    // For an enum whose default value has no word (null). The attribute is left out for the
    // default, and a missing attribute is read as the default. An unknown word is read as
    // `unknown`.
    template <class Enum>
    requires std::is_enum_v<Enum>
    bool word_unless_default(const char* name, words<Enum> values, Enum& value, Enum unknown = {}) {
        if (!word(name, values, value))
            value = unknown;
        return true;
    }
    template <class Enum>
    bool word_unless_default(const char* name, words<Enum> values, std::optional<Enum>& value) {
        Enum found = value.value_or(Enum{});
        if ((!to_ || value) && word(name, values, found))
            value = found;
        return true;
    }

    // An attribute that is always written, and required when reading.
    template <class Value>
    bool needed(const char* name, Value& value) {
        return always(name, value) && (to_ || from_.attribute(name));
    }
    bool needed(const char* name, ip_addr& value) { // reading fails for the unspecified address
        return always(name, value) && (to_ || !ip_addr_is_any(value));
    }

    // An attribute that is always written. If it is missing, reading gives the default.
    template <class Value>
    bool always(const char* name, Value& value) {
        if (to_)
            return write(name, value_text(value));
        read_value(read(name), value);
        return true;
    }

    // An optional text, which isn't written if it is none.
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

    // An attribute that is left out if its value equals `missing`. By default, that is an empty
    // text, the unspecified address or 0.
    template <class Value>
    bool unless_default(const char* name, Value& value, std::type_identity_t<Value> missing = {}) {
        if (to_)
            return value == missing || write(name, value_text(value));
        value = std::move(missing);
        if (const text found = read(name))
            read_value(found, value);
        return true;
    }
    bool unless_default(const char* name, text& value) {
        return (to_ && value.empty()) || given(name, value);
    }
    bool flag(const char* name, bool& value, const char* set = "true");
    bool flag(const char* name, uint32_t& bits, uint32_t bit); // one bit of a number

    // A number that is read only in decimal. A negative number is read as 0.
    template <class Number>
    bool count(const char* name, Number& value) {
        if (to_)
            return write(name, value_text(value));
        value = static_cast<Number>(std::max(str::to_int(read(name), 10), 0));
        return true;
    }
    template <class Number>
    bool count_unless_default(const char* name, Number& value) {
        return (to_ && !value) || count(name, value);
    }

    // A value that is converted by text_of and value_of. The attribute isn't written if the text is
    // none. If it is missing, the value is read from "".
    template <class Value>
    bool converted(const char* name, Value& value, auto text_of, auto value_of) {
        text spelling = to_ ? text(text_of(value)) : text();
        given(name, spelling);
        if (!to_)
            value = value_of(spelling.c_str());
        return true;
    }

    // Reads or writes all attributes that earlier calls haven't read.
    bool others(std::vector<std::pair<std::string, std::string>>& attributes);

    // A child element, written if it is wanted and read if it exists.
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
    bool child(const char* name, Part& part) { // a child element that is always written
        return child(name, true, [&](record_io& io) { return layout(io, part); });
    }

    // All children of that name. Incomplete ones are skipped when reading.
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

    bool source(const char* name, packet& child); // a child element as raw XML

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

    xml_body_element from_;               // the element to be read; none when writing
    std::vector<std::string_view> named_; // the attributes that were read
    xml_io* to_ = nullptr;                // the document to be written; null when reading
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
