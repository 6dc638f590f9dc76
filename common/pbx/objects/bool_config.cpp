#include "common/pbx/objects/bool_config.h"

#include "common/lib/document/record_io.h"
#include "common/os/kernel.h"
#include "common/pbx/record/stored_address.h"

#include <algorithm>

namespace tarv_os {

namespace {

constexpr struct {
    const char* name;
    text bool_config::*member;
} bool_announcements[] = {
    {"true-time", &bool_config::true_time},
    {"true-man", &bool_config::true_man},
    {"false-time", &bool_config::false_time},
    {"false-man", &bool_config::false_man},
};

// The editor's options. Their order matters: "/time-map" closes an entry.
class bool_options {
public:
    explicit bool_options(arguments words) {
        size_t at = 0;
        while (auto option = str::args_next(words, at, keywords, str::args_form::url_decoded)) {
            if (option->keyword == time_map)
                close_entry();
            else if (option->keyword >= mon && option->keyword < start_h)
                given_.days |= 1 << (option->keyword - mon);
            else if (option->keyword >= 0)
                given_.values[option->keyword] = std::move(option->value);
        }
    }

    size_t entry_count() const { return entries_.size(); }
    void write_xml(xml_io& xml, xml_io::index pseudo) const {
        given_.write(xml, pseudo, true_time, ext_name);
        given_.write(xml, pseudo, bool_man, mon);
        if (given_.any(ext_name, bool_man)) {
            const xml_io::index child = xml.add_tag(pseudo, "ext-announce");
            given_.write_as("h323", xml, child, ext_name);
            given_.write_as("e164", xml, child, ext_no);
        }
        for (const state& entry : entries_) {
            const xml_io::index child = xml.add_tag(pseudo, "time-map");
            xml.add_attrib(child, "days", time_map_days_text(entry.days));
            entry.write(xml, child, start_h, time_map);
        }
    }

private:
    static constexpr const char* keywords[] = {
        "true-time",  "true-man", "false-time", "false-man", "ext-name",
        "ext-no",     "bool-man", "mon",        "tue",       "wed",
        "thu",        "fri",      "sat",        "sun",       "start-h",
        "start-m",    "end-h",    "end-m",      "start-day", "start-month",
        "start-year", "end-day",  "end-month",  "end-year",  "time-map"};
    // Indexes of keywords
    static constexpr int true_time = 0, ext_name = 4, ext_no = 5, bool_man = 6, mon = 7,
                         start_h = 14, start_day = 18, time_map = 24;

    // The keywords in a range end before `to`.
    struct state {
        bool any(int from, int to) const {
            return std::any_of(values + from, values + to,
                               [](const auto& value) { return value.has_value(); });
        }
        void write(xml_io& xml, xml_io::index element, int from, int to) const {
            for (int keyword = from; keyword < to; ++keyword)
                write_as(keywords[keyword], xml, element, keyword);
        }
        void write_as(const char* name, xml_io& xml, xml_io::index element, int keyword) const {
            if (values[keyword])
                xml.add_attrib(element, name, *values[keyword]);
        }

        uint16_t days = 0;
        std::optional<std::string> values[std::size(keywords)];
    };

    void close_entry() { // the next entry starts with the same dates
        if (given_.days || given_.any(start_h, time_map))
            entries_.push_back(given_);
        given_.days = 0;
        std::fill(given_.values + start_h, given_.values + start_day, std::nullopt);
    }

    state given_;
    std::vector<state> entries_;
};

} // namespace

bool bool_config::value() const {
    if (is_manual())
        return mode == bool_mode::manual_true;
    const std::tm now = kernel::get_local_date();
    return std::ranges::any_of(time_map,
                               [&](const time_map_entry& entry) { return entry.matches(now); });
}

const text& bool_config::announcement() const {
    const bool is_true = value();
    const text& manual = is_true ? true_man : false_man;
    if (is_manual() && !manual.empty())
        return manual;
    return is_true ? true_time : false_time;
}

bool_mode bool_config::mode_for_request(bool_mode requested) const {
    if (requested != bool_mode::automatic || !time_map.empty())
        return requested;
    return mode == bool_mode::manual_true ? bool_mode::manual_false : bool_mode::manual_true;
}

void bool_config::read_xml(const xml_io& xml, xml_io::index pseudo) {
    for (const auto& [name, member] : bool_announcements)
        this->*member = xml.get_attrib(pseudo, name);
    mode = static_cast<bool_mode>(xml.get_attrib_int(pseudo, "bool-man"));
    if (const xml_io::index child = xml.get_tag(pseudo, "ext-announce"); child != xml_io::none)
        ext_announce.read_xml(xml, child);
    for (const xml_body_element child : xml_body_element(&xml, pseudo).children("time-map"))
        if (time_map.size() < max_time_map)
            time_map.push_back(read_record<time_map_entry>(child));
}

void bool_config::write_xml(xml_io& xml, xml_io::index pseudo) const {
    for (const auto& [name, member] : bool_announcements)
        xml.add_attrib(pseudo, name, this->*member);
    if (is_manual())
        xml.add_attrib_unsigned(pseudo, "bool-man", static_cast<uint16_t>(mode));
    store_address({xml, pseudo}, "ext-announce", ext_announce);
    for (const time_map_entry& entry : time_map)
        add_record({xml, pseudo}, entry);
}

size_t bool_config::options_to_xml(arguments options, xml_io& xml, xml_io::index pseudo) {
    const bool_options given(options);
    given.write_xml(xml, pseudo);
    return given.entry_count();
}

} // namespace tarv_os
