// Maps the options of a configuration line to the members of a record, as described by a table.
#pragma once

#include "common/lib/command_line.h"
#include "common/lib/document/xml.h"
#include "common/protocol/inet/ip4/ip4_addr.h"

#include <variant>

namespace tarv_os {

// Options with their values, in their original order.
class option_line {
public:
    struct option {
        std::string name; // name without the slash
        std::optional<std::string> value;
    };

    option_line() = default;
    explicit option_line(arguments words); // an option's value is the word after it

    const option* find(str::view name) const; // ignores the case of the name
    // Returns "" if the option is missing or has no value.
    std::string value_of(str::view name) const;
    void set(std::string name, std::optional<std::string> value);
    void remove(str::view name);

    auto begin() const { return options_.begin(); }
    auto end() const { return options_.end(); }

    std::vector<std::string> words() const;

private:
    std::vector<option> options_;
};

// Common base of all records of the configuration.
struct option_record {
    option_line line; // the known options, spelled as in the table
    text error;       // error of the last attempt to apply the line; shown only once
};

struct option_kind {
    const char* name;
    bool is_flag;
    bool apart; // true if forms don't show the option as an attribute
};

// The part of a table that doesn't depend on the type of its record.
class option_kinds {
public:
    option_line known(arguments words) const;
    void add_attributes(xml_io& xml, xml_io::index element, const option_record& record,
                        bool restart_required) const;
    // Applies the fields of a form to a line. Returns " /name value" for each resulting option.
    std::string merge(const option_line& line, const option_line& posted) const;

protected:
    const option_kind* find(str::view name) const;
    std::vector<option_kind> kinds_;
};

void read_option(bool& field, const std::string&);
void read_option(uint32_t& field, const std::string& value);
void read_option(ip4_addr& field, const std::string& value);
void read_option(mac_addr& field, const std::string& value);
void read_option(text& field, const std::string& value);

constexpr bool listed_apart = true;

template <class Record>
class option_table : public option_kinds {
public:
    struct row {
        const char* name;
        std::variant<bool Record::*, uint32_t Record::*, ip4_addr Record::*, mac_addr Record::*,
                     text Record::*>
            member;
        bool apart = false;
    };

    option_table(std::initializer_list<row> rows) : rows_(rows) {
        for (const row& r : rows)
            kinds_.push_back({r.name, r.member.index() == 0, r.apart});
    }

    Record parse(arguments words) const {
        Record record;
        record.line = known(words);
        for (const row& r : rows_)
            if (record.line.find(r.name))
                std::visit(
                    [&](auto member) { read_option(record.*member, record.line.value_of(r.name)); },
                    r.member);
        return record;
    }

    bool same(const Record& a, const Record& b, std::string_view except = {}) const {
        return std::ranges::all_of(rows_, [&](const row& r) {
            return r.name == except ||
                   std::visit([&](auto member) { return a.*member == b.*member; }, r.member);
        });
    }

    const std::vector<row>& rows() const { return rows_; }

private:
    std::vector<row> rows_;
};

} // namespace tarv_os
