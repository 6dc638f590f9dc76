// Static rooms and reservations.
#include "common/lib/date.h"
#include "common/pbx/conference/conference_config.h"
#include "common/pbx/record/record_xml.h"

namespace tarv_os {

namespace {

constexpr int64_t reserved_hour = 3600, reserved_day = 24 * reserved_hour;

int take_date_field(std::string_view& rest, std::string_view separators, uint32_t most) {
    return static_cast<int>(
        std::min(str::to_unsigned(str::take_until(rest, separators), 10), most));
}

// Reduces values that are too large, such as day 31 in April. 0 if the date is still invalid.
int64_t reservation_time(std::string_view date, std::string_view time) {
    std::tm utc{};
    utc.tm_mday = take_date_field(date, "./", 31);
    utc.tm_mon = take_date_field(date, "./", 12) - 1;
    utc.tm_year = take_date_field(date, "./", 9999) - 1900;
    utc.tm_hour = take_date_field(time, ":", 23);
    utc.tm_min = take_date_field(time, ":", 59);
    while (utc.tm_mday > 28 && !lib_timegm(utc))
        utc.tm_mday--;
    return lib_timegm(utc);
}

std::string reservation_day_text(int64_t date) {
    const std::tm utc = lib_gmtime(date);
    return lib_string("%02i.%02i.%04i", utc.tm_mday, utc.tm_mon + 1, utc.tm_year + 1900);
}

std::string reservation_clock_text(int64_t date) {
    const std::tm utc = lib_gmtime(date);
    return lib_string("%02i:%02i", utc.tm_hour, utc.tm_min);
}

} // namespace

std::string conference_time_text(int64_t date) {
    return reservation_day_text(date) + ' ' + reservation_clock_text(date);
}

std::string room_number_text(uint32_t number, uint16_t digits) {
    const std::string bare = std::to_string(number);
    return std::string(digits - std::min<size_t>(digits, bare.size()), '0') + bare;
}

std::optional<conference_room_plan> conference_room_plan::read_static(xml_body_element from,
                                                                      uint16_t digits) {
    const text number = from.attribute("room-number");
    if (!number)
        return std::nullopt;
    uint32_t numbers = 1;
    for (uint16_t i = 0; i < digits; i++)
        numbers *= 10;

    conference_room_plan plan;
    plan.number = str::to_unsigned(number, 10) % numbers;
    plan.digits = digits;
    plan.media = conference_media::of_letters(from.text_attribute("media")) & conference_media::all;
    plan.channels = static_cast<uint16_t>(from.number_attribute("number-of-channels", 0));
    if (const std::string pin = from.text_attribute("pin"); !pin.empty())
        plan.pin = conference_pin(pin);
    return plan;
}

std::optional<conference_room_plan> conference_room_plan::read_reservation(xml_body_element from,
                                                                           uint16_t digits) {
    reservation window{.id = kernel::create_guid()};
    if (const text id = from.attribute("guid"))
        str::hex_to_bytes(id.view(), window.id);
    window.start =
        reservation_time(from.text_attribute("start-date"), from.text_attribute("start-time"));
    window.end = reservation_time(from.text_attribute("end-date"), from.text_attribute("end-time"));
    if (window.end < window.start)
        window.end = window.start + (window.start % reserved_day ? reserved_hour : reserved_day);

    std::optional<conference_room_plan> plan = read_static(from, digits);
    if (!plan || !window.start || !window.end)
        return std::nullopt;
    plan->reserved = window;
    return plan;
}

void conference_room_plan::write_xml(xml_body_node parent) const {
    const xml_body_node element = parent.add(reserved ? "reservation" : "static-room");
    if (reserved)
        element.attribute("guid", hex_of_bytes(reserved->id));
    element.attribute("room-number", room_number_text(number, digits))
        .text_if_any("media", conference_media::letters(media));
    if (reserved || channels)
        element.number_attribute("number-of-channels", channels);
    if (reserved) {
        const bool timed = reserved->start % reserved_day || reserved->end % reserved_day;
        element.attribute("start-date", reservation_day_text(reserved->start))
            .text_if_any("start-time", timed ? reservation_clock_text(reserved->start) : "")
            .attribute("end-date", reservation_day_text(reserved->end))
            .text_if_any("end-time", timed ? reservation_clock_text(reserved->end) : "");
    }
    element.attribute("pin", pin);
}

std::string conference_room_plan::dump() const {
    const char* const indent = "        ";
    std::string out = reserved ? "      reservation:\r\n" : "      static room:\r\n";
    if (reserved)
        out += lib_string("%sguid: %s\r\n", indent, hex_of_bytes(reserved->id));
    out += lib_string("%sroom-number: %s\r\n", indent, room_number_text(number, digits));
    out += lib_string("%smedia:%s\r\n", indent, conference_media::words(media));
    out += lib_string("%snumber-of-channels: %i\r\n", indent, channels);
    out += lib_string("%spin: %s\r\n", indent, masked_pin(pin));
    if (reserved)
        out += lib_string("%sstart date/time: %s\r\n%send date/time: %s\r\n", indent,
                          conference_time_text(reserved->start), indent,
                          conference_time_text(reserved->end));
    return out;
}

bool conference_room_plan::overlaps(const conference_room_plan& other) const {
    return number == other.number && other.reserved->end >= reserved->start &&
           reserved->end >= other.reserved->start;
}

} // namespace tarv_os
