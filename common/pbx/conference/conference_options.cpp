// The editor's options. Most have the names of the attributes, "ELEMENT.ATTRIBUTE", so they are
// converted to XML elements and read from these.
#include "common/pbx/conference/conference_config.h"
#include "common/pbx/record/record_xml.h"

#include <map>

namespace tarv_os {

namespace {

using option_attributes = std::map<std::string, std::string>;

// Options that need no value, and the letter that each adds to an attribute.
constexpr struct {
    const char *option, *attribute;
    char letter;
} conference_flag_options[] = {
    {"audio", "media", 'a'},
    {"video", "media", 'v'},
    {"collab", "media", 'c'},
    {"fake-audio", "media", 'f'},
    {"tarvelonics", "flags", 'i'},
    {"ad-hoc.audio", "ad-hoc-media", 'a'},
    {"ad-hoc.video", "ad-hoc-media", 'v'},
    {"ad-hoc.collab", "ad-hoc-media", 'c'},
};

constexpr const char* conference_value_options[] = {"trace",
                                                    "with-reservations",
                                                    "room-number-length",
                                                    "announcement-url",
                                                    "pin",
                                                    "h323",
                                                    "e164",
                                                    "enabled",
                                                    "number",
                                                    "hw",
                                                    "number-of-channels",
                                                    "numbers",
                                                    "room-number",
                                                    "guid",
                                                    "start-date",
                                                    "start-time",
                                                    "end-date",
                                                    "end-time"};

void read_conference_option(option_attributes& element, std::string_view name, const char* value) {
    for (const auto& flag : conference_flag_options)
        if (name == flag.option)
            element[flag.attribute] += flag.letter;
    for (const char* attribute : conference_value_options)
        if (name == attribute && *value)
            element[attribute] = str::url_decode(value);
}

xml_body_node add_option_element(xml_body_node parent, std::string_view name,
                                 const option_attributes& attributes) {
    const xml_body_node element = parent.add(name);
    for (const auto& [attribute, value] : attributes)
        element.attribute(parent.document().keep(attribute), value);
    return element;
}

std::string conference_options_as_xml(arguments options) {
    // Attributes by element name; the name of the top element is empty.
    std::map<std::string_view, option_attributes> open;
    std::vector<std::pair<std::string_view, option_attributes>> ended;
    for (size_t i = 0; i < options.size(); i++) {
        if (options[i][0] != '/')
            continue;
        std::string_view name = options[i] + 1;
        const std::string_view element = str::contains(name, ".") ? str::take_until(name, ".") : "";
        const bool has_value = i + 1 < options.size() && options[i + 1][0] != '/';
        if (name != "end")
            read_conference_option(open[element], name, has_value ? options[i + 1] : "");
        else if (element == "mcu-device" || element == "static-room" || element == "reservation")
            ended.emplace_back(element, std::exchange(open[element], {}));
    }
    return xml_text_of([&](xml_body_node top) {
        const xml_body_node pseudo = add_option_element(top, "pseudo", open[""]);
        for (const char* name : {"ext-announce", "operator"})
            add_option_element(pseudo, name, open[name]);
        for (const auto& [name, attributes] : ended)
            add_option_element(pseudo, name, attributes);
    });
}

// Unlike a stored configuration, this keeps rooms that collide: the editor must show them.
pbx_conference_config conference_config_of_options(arguments options) {
    const stored_xml xml(conference_options_as_xml(options));
    pbx_conference_config config = pbx_conference_config::read_settings(xml.root());
    const auto read = [&](const char* name, auto read_plan, auto& plans, size_t most) {
        for (const xml_body_element each : xml.root().children(name))
            if (const auto plan = read_plan(each, config.room_number_length))
                if (plan->channels && plans.size() < most)
                    plans.push_back(*plan);
    };
    read("static-room", conference_room_plan::read_static, config.static_rooms,
         config.max_static_rooms);
    read("reservation", conference_room_plan::read_reservation, config.reservations,
         config.max_reservations);
    return config;
}

struct room_collisions {
    std::vector<std::pair<guid, guid>> overlaps;
    std::vector<uint32_t> duplicates;
};

room_collisions collisions_of(const pbx_conference_config& config) {
    room_collisions found;
    if (!config.room_number_length)
        return found;
    const auto& reservations = config.reservations;
    for (auto a = reservations.begin(); config.with_reservations && a != reservations.end(); ++a) {
        for (auto b = a + 1; b != reservations.end(); ++b)
            if (a->overlaps(*b))
                found.overlaps.emplace_back(a->reserved->id, b->reserved->id);
        if (config.find_static_room(a->number))
            found.duplicates.push_back(a->number);
    }
    for (auto a = config.static_rooms.begin(); a != config.static_rooms.end(); ++a)
        for (auto b = a + 1; b != config.static_rooms.end(); ++b)
            if (a->number == b->number)
                found.duplicates.push_back(a->number);
    return found;
}

} // namespace

packet conference_xml_of_options(arguments options, text& error) {
    const pbx_conference_config config = conference_config_of_options(options);
    const room_collisions collisions = collisions_of(config);
    if (!collisions.overlaps.empty())
        error = "some reservations overlap";
    if (!collisions.duplicates.empty())
        error = "duplicate room number";

    packet out;
    append_xml(out, "pseudo", [&](xml_body_node pseudo) {
        pseudo.attribute("type", "conference");
        config.write_rooms(pseudo);
        config.write_settings(pseudo);
        config.write_devices(pseudo);
        for (const auto& [first, second] : collisions.overlaps)
            pseudo.add("overlap")
                .attribute("guid", hex_of_bytes(first))
                .attribute("guid2", hex_of_bytes(second));
        for (const uint32_t number : collisions.duplicates)
            pseudo.add("duplicate")
                .attribute("room-number", room_number_text(number, config.room_number_length));
        if (!error.empty())
            config.write_limits(pseudo);
    });
    return out;
}

} // namespace tarv_os
