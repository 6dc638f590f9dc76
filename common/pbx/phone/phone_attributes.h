// Tables that map the members of a record to XML attributes, for reading, writing and removing.
// Used only in this folder.
#pragma once

#include "common/lib/document/xml.h"
#include "common/lib/ip_addr.h"
#include "common/lib/str.h"
#include "common/os/hidden_password.h"
#include "common/pbx/phone/phone_values.h"

#include <span>
#include <variant>

namespace tarv_os {

// Parsing never fails: invalid numbers are read as 0, and numbers that are too large as the highest
// possible number.
void phone_value_parse(phone_switch& value, std::string_view text);
void phone_value_parse(uint8_t& value, std::string_view text);
void phone_value_parse(uint16_t& value, std::string_view text);
void phone_value_parse(ip_addr& value, std::string_view text);
void phone_value_parse(phone_digits& value, std::string_view text);
void phone_value_parse(std::string& value, std::string_view text);
void phone_value_parse(phone_password& value, std::string_view text);
void phone_value_parse(phone_lamp& value, std::string_view text);
void phone_value_parse(phone_protocol& value, std::string_view text);

// Returns a value as text, without XML escaping. Passwords are in clear text.
std::string phone_value_text(phone_switch value);
std::string phone_value_text(unsigned value);
std::string phone_value_text(const ip_addr& value);
std::string phone_value_text(const phone_digits& value);
std::string phone_value_text(const std::string& value);
std::string phone_value_text(const phone_password& value);
std::string phone_value_text(phone_lamp value);
std::string phone_value_text(phone_protocol value);

std::string phone_attr_text(std::string_view name, std::string_view value); // " name='value'"
// "<name attributes/>"; empty without attributes.
std::string phone_element_text(std::string_view name, std::string_view attributes);

template <class Record>
struct phone_attr_desc {
    const char* name;
    std::variant<phone_switch Record::*, uint8_t Record::*, uint16_t Record::*, ip_addr Record::*,
                 phone_digits Record::*, std::string Record::*, phone_password Record::*,
                 phone_lamp Record::*, phone_protocol Record::*>
        member;

    void parse(Record& record, std::string_view text) const {
        with_member([&](auto m) { phone_value_parse(record.*m, text); });
    }

    static const Record& untouched() {
        static const Record record{};
        return record;
    }

    // Resets the member to its initial value if its text equals `text`.
    void remove_matching(Record& record, std::string_view text) const {
        if (text_of(record) == text)
            with_member([&](auto m) { record.*m = untouched().*m; });
    }

    std::string write(const Record& record, const Record& defaults,
                      phone_write_options options) const {
        const std::string text = text_of(record);
        const bool forced = options.all_values || name == std::string_view("id");
        bool is_default = false;
        with_member([&](auto m) { is_default = record.*m == defaults.*m; });
        if (!forced && (is_default || text.empty()))
            return {};
        if (holds<phone_password>() && !options.passwords && !text.empty())
            return phone_attr_text(name, hidden_password);
        return phone_attr_text(name, text);
    }

    template <class Value>
    bool holds() const {
        return std::holds_alternative<Value Record::*>(member);
    }
    template <class Value>
    Value& value_in(Record& record) const {
        return record.*std::get<Value Record::*>(member);
    }

private:
    std::string text_of(const Record& record) const {
        std::string text;
        with_member([&](auto m) { text = phone_value_text(record.*m); });
        return text;
    }

    template <class Use>
    void with_member(Use use) const {
        std::visit(
            [&]<class Value>([[maybe_unused]] Value Record::*m) {
                // Avoids a compiler warning about members larger than the record.
                if constexpr (sizeof(Value) <= sizeof(Record))
                    use(m);
            },
            member);
    }
};

// The attributes of a record, in the order in which they are written.
template <class Record>
using phone_attr_table = std::span<const phone_attr_desc<std::type_identity_t<Record>>>;

// Calls `handle` for each attribute that is in the table and in the element, and returns their
// number. Ignores empty attributes.
template <class Record, class Handler>
int phone_attrs_given(phone_attr_table<Record> table, const xml_io& xml, xml_io::index element,
                      Handler handle) {
    int count = 0;
    for (const auto& attribute : table) {
        const str::view text = xml.get_attrib(element, attribute.name);
        if (text.empty())
            continue;
        handle(attribute, text);
        count++;
    }
    return count;
}

template <class Record>
int phone_attrs_load(Record& record, phone_attr_table<Record> table, const xml_io& xml,
                     xml_io::index element) {
    return phone_attrs_given<Record>(table, xml, element,
                                     [&](auto& a, str::view text) { a.parse(record, text); });
}

template <class Record>
std::string phone_attrs_write(const Record& record, phone_attr_table<Record> table,
                              phone_write_options options,
                              const Record& defaults = phone_attr_desc<Record>::untouched()) {
    std::string written;
    for (const auto& attribute : table)
        written += attribute.write(record, defaults, options);
    return written;
}

} // namespace tarv_os
