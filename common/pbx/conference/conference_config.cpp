#include "common/pbx/conference/conference_config.h"

#include "common/pbx/record/stored_address.h"

namespace tarv_os {

namespace conference_media {

static constexpr std::string_view letter_of_bit = "avcf";

uint32_t of_letters(std::string_view letters) {
    uint32_t media = 0;
    for (const char letter : letters)
        if (const size_t bit = letter_of_bit.find(letter); bit != letter_of_bit.npos)
            media |= 1u << bit;
    return media;
}

std::string letters(uint32_t media) {
    std::string out;
    for (size_t bit = 0; bit < letter_of_bit.size(); bit++)
        if (media >> bit & 1)
            out += letter_of_bit[bit];
    return out;
}

std::string words(uint32_t media) {
    std::string out;
    for (const char* word : {" audio", " video", " collaboration", " fake-audio"}) {
        if (media & 1)
            out += word;
        media >>= 1;
    }
    return out;
}

} // namespace conference_media

std::string conference_pin(str::view digits) {
    const std::string_view value = str::trim(digits);
    const std::string padded =
        "0000" + std::string(value.substr(0, value.find_first_not_of("0123456789")));
    return padded.substr(padded.size() - conference_pin_length);
}

// ---- MCU devices

conference_mcu_device conference_mcu_device::read_xml(xml_body_element from) {
    conference_mcu_device device;
    device.hw = from.text_attribute("hw");
    device.same_vendor = str::contains(from.text_attribute("flags"), "i");
    device.media = conference_media::of_letters(from.text_attribute("media"));
    device.channels = static_cast<uint16_t>(from.number_attribute("number-of-channels", 0));
    const std::string numbers = from.text_attribute("numbers");
    for (std::string_view rest = numbers; !rest.empty() && device.numbers.size() < max_numbers;) {
        const party_number number = party_number::from_text(str::trim(str::take_until(rest, ",")));
        if (number.digit_count())
            device.numbers.push_back(number);
    }
    return device;
}

void conference_mcu_device::write_xml(xml_body_node parent) const {
    std::string list;
    for (const party_number& number : numbers)
        list += lib_string("%s%n", list.empty() ? "" : ",", number);
    parent.add("mcu-device")
        .attribute("hw", hw)
        .attribute("flags", same_vendor ? "i" : "")
        .attribute("media", conference_media::letters(media))
        .number_attribute("number-of-channels", channels)
        .text_if_any("numbers", list);
}

std::string conference_mcu_device::dump() const {
    std::string out =
        lib_string("      mcu-device: %s, flags: %s, number of channels: %u, media:%s", hw,
                   same_vendor ? "tarvelonics" : "-", channels, conference_media::words(media));
    for (const party_number& number : numbers)
        out += lib_string("%s %n", &number == &numbers.front() ? " | numbers:" : "", number);
    return out + "\r\n";
}

// ---- The whole configuration

static std::string pin_attribute_of(xml_body_element element) {
    const text pin = element.attribute("pin");
    return pin ? conference_pin(pin) : "";
}

static void read_room_plans(xml_body_element pseudo, pbx_conference_config& config) {
    for (const xml_body_element each : pseudo.children("static-room")) {
        const auto room = conference_room_plan::read_static(each, config.room_number_length);
        if (room && config.static_rooms.size() < config.max_static_rooms &&
            !config.find_static_room(room->number))
            config.static_rooms.push_back(*room);
    }
    for (const xml_body_element each : pseudo.children("reservation")) {
        if (config.reservations.size() == config.max_reservations)
            break;
        const auto room = conference_room_plan::read_reservation(each, config.room_number_length);
        if (!room)
            continue;
        const auto overlaps = [&](const auto& earlier) { return earlier.overlaps(*room); };
        if (!config.with_reservations || !(config.find_static_room(room->number) ||
                                           std::ranges::any_of(config.reservations, overlaps)))
            config.reservations.push_back(*room);
    }
}

pbx_conference_config pbx_conference_config::read_settings(xml_body_element pseudo) {
    pbx_conference_config config;
    config.trace = pseudo.flag_attribute("trace");
    config.with_reservations = pseudo.flag_attribute("with-reservations");
    config.room_number_length = static_cast<uint16_t>(std::clamp<int32_t>(
        pseudo.number_attribute("room-number-length", 0), 0, max_room_number_length));
    config.announcement_url = pseudo.text_attribute("announcement-url");
    config.pin = pin_attribute_of(pseudo);

    const xml_body_element announcer = pseudo.child("ext-announce");
    config.ext_announce.set_e164(announcer.text_attribute("e164"));
    config.ext_announce.h323 = ucs2_text::from_utf8(announcer.text_attribute("h323"));

    const xml_body_element desk = pseudo.child("operator");
    config.operator_enabled = desk.flag_attribute("enabled");
    config.operator_number = party_number::from_text(desk.text_attribute("number")).if_digits();
    config.operator_pin = pin_attribute_of(desk);
    config.ad_hoc_media =
        conference_media::of_letters(desk.text_attribute("ad-hoc-media")) & conference_media::all;

    for (const xml_body_element each : pseudo.children("mcu-device")) {
        conference_mcu_device device = conference_mcu_device::read_xml(each);
        if (!device.hw.empty() && config.devices.size() < config.max_devices &&
            !std::ranges::count(config.devices, device.hw, &conference_mcu_device::hw))
            config.devices.push_back(std::move(device));
    }
    return config;
}

pbx_conference_config pbx_conference_config::read_xml(xml_body_element pseudo) {
    pbx_conference_config config = read_settings(pseudo);
    read_room_plans(pseudo, config);
    return config;
}

void pbx_conference_config::write_settings(xml_body_node pseudo) const {
    xml_io& xml = pseudo.document();
    xml.add_attrib_bool(pseudo.index(), "trace", trace);
    xml.add_attrib_bool(pseudo.index(), "with-reservations", with_reservations);
    pseudo.number_attribute("room-number-length", room_number_length)
        .text_if_any("announcement-url", announcement_url)
        .text_if_any("pin", pin);
    store_address(pseudo, "ext-announce", ext_announce);

    const xml_body_node desk = pseudo.add("operator");
    xml.add_attrib_bool(desk.index(), "enabled", operator_enabled);
    if (operator_number)
        desk.attribute("number", lib_string("%n", operator_number));
    desk.text_if_any("pin", operator_pin)
        .text_if_any("ad-hoc-media", conference_media::letters(ad_hoc_media));
}

static void write_each(const auto& list, xml_body_node pseudo, const char* before_each) {
    for (const auto& each : list) {
        if (before_each)
            pseudo.document().add_content(pseudo.index(), before_each);
        each.write_xml(pseudo);
    }
}

void pbx_conference_config::write_devices(xml_body_node pseudo, const char* before_each) const {
    write_each(devices, pseudo, before_each);
}

void pbx_conference_config::write_rooms(xml_body_node pseudo, const char* before_each) const {
    write_each(static_rooms, pseudo, before_each);
    write_each(reservations, pseudo, before_each);
}

void pbx_conference_config::write_limits(xml_body_node element) {
    element.number_attribute("max-static-rooms", max_static_rooms)
        .number_attribute("max-static-reservations", max_reservations)
        .number_attribute("max-mcu-devices", max_devices)
        .number_attribute("max-mcu-device-numbers", conference_mcu_device::max_numbers)
        .number_attribute("max-room-number-length", max_room_number_length)
        .number_attribute("default-room-number-length", 0)
        .number_attribute("pin-length", conference_pin_length);
}

namespace {

// The parts of an announcement URL before and after the prompt's name.
struct prompt_url_parts {
    explicit prompt_url_parts(const std::string& url) {
        constexpr std::string_view marker = "$type";
        if (url.empty())
            return;
        const size_t at = url.find(marker);
        has_type = at != url.npos;
        prefix = has_type ? url.substr(0, at) : "";
        suffix = url.substr(has_type ? at + marker.size() : 0) +
                 (str::contains(url, "?") ? '&' : '?') + "uui-dtmf=on";
    }

    bool has_type = false;
    std::string prefix, suffix;
};

} // namespace

std::string pbx_conference_config::prompt_url(const char* name,
                                              std::optional<uint32_t> room) const {
    const prompt_url_parts parts(announcement_url);
    if (!parts.has_type)
        return parts.suffix;
    std::string url = parts.prefix + name;
    if (room)
        url += '_' + (room_number_length ? room_number_text(*room, room_number_length) : "");
    return url + parts.suffix;
}

const conference_room_plan* pbx_conference_config::find_static_room(uint32_t number) const {
    const auto found = std::ranges::find(static_rooms, number, &conference_room_plan::number);
    return room_number_length && found != static_rooms.end() ? &*found : nullptr;
}

const conference_room_plan*
pbx_conference_config::find_reservation(uint32_t number, std::optional<int64_t> valid_at) const {
    for (const conference_room_plan& each : reservations)
        if (each.number == number &&
            (!valid_at || (each.reserved->start <= *valid_at && *valid_at <= each.reserved->end)))
            return &each;
    return nullptr;
}

std::string pbx_conference_config::dump() const {
    const prompt_url_parts url(announcement_url);
    std::string out = "    configuration:";
    out += lib_string("\r\n      trace: %s", trace ? "enabled" : "disabled");
    out += lib_string("\r\n      with reservations: %s", with_reservations ? "true" : "false");
    out += lib_string("\r\n      room number length: %i", room_number_length);
    out += lib_string("\r\n      pin: %s", masked_pin(pin));
    out += lib_string("\r\n      operator %s | number: %n | pin: %s | media: %u",
                      operator_enabled ? "enabled" : "disabled", operator_number,
                      masked_pin(operator_pin), ad_hoc_media);
    out += lib_string("\r\n      announcement url: %s", announcement_url);
    out += lib_string("\r\n      announcement url prefix: %s", url.prefix);
    out += lib_string("\r\n      announcement url suffix: %s", url.suffix);
    out += lib_string("\r\n      extern announcement: %s %s\r\n", ext_announce.h323.utf8(),
                      ext_announce.number.digits());
    for (const conference_mcu_device& device : devices)
        out += device.dump();
    for (const auto* plans : {&static_rooms, &reservations})
        for (const conference_room_plan& plan : *plans)
            out += plan.dump();
    return out;
}

} // namespace tarv_os
