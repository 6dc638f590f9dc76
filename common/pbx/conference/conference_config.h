// The configuration of a conference object, as stored in its `pseudo` element.
#pragma once

#include "common/lib/command_line.h"
#include "common/lib/document/xml_body.h"
#include "common/os/kernel.h"
#include "common/os/memory.h"
#include "common/voip/endpoint_addr.h"

namespace tarv_os {

namespace conference_media {
enum : uint32_t { audio = 1, video = 2, collaboration = 4, all = 7, fake_audio = 8 };

uint32_t of_letters(std::string_view letters); // reads letters such as "avcf"
std::string letters(uint32_t media);
std::string words(uint32_t media); // names of the media, each after a blank
} // namespace conference_media

constexpr size_t conference_pin_length = 4;
std::string conference_pin(str::view digits); // the last four digits, with leading zeros
inline const char* masked_pin(std::string_view pin, const char* none = "") {
    return pin.empty() ? none : "****";
}
std::string conference_time_text(int64_t date); // "10.05.2024 09:30", UTC

// Lets scripts list the objects of a memory class by their dump().
template <class T>
void describe_by_dump(const void* object, packet& into) {
    into.put_tail(static_cast<const T*>(object)->dump());
}

// An endpoint that mixes the media of rooms.
struct conference_mcu_device {
    static constexpr size_t max_numbers = 10;

    std::string hw;
    bool same_vendor = false;
    uint32_t media = 0;
    uint16_t channels = 0;             // number of participants in all rooms together
    std::vector<party_number> numbers; // each room needs a number of its own

    static conference_mcu_device read_xml(xml_body_element from);
    void write_xml(xml_body_node parent) const;
    std::string dump() const;
};

// A static room or a reservation. The room itself is created for its first caller.
struct conference_room_plan {
    struct reservation {
        guid id{};
        // Start and end of a reservation, both inclusive.
        int64_t start = 0;
        int64_t end = 0;
    };

    uint32_t number = 0;
    uint16_t digits = 0;
    uint32_t media = 0;
    uint16_t channels = 0;
    std::string pin; // empty if none
    std::optional<reservation> reserved;

    // Returns none if the room's number is missing, or if a reservation has a date that doesn't
    // exist.
    static std::optional<conference_room_plan> read_static(xml_body_element from, uint16_t digits);
    static std::optional<conference_room_plan> read_reservation(xml_body_element from,
                                                                uint16_t digits);
    void write_xml(xml_body_node parent) const;
    std::string dump() const;

    // Whether both plans reserve the same room at overlapping times.
    bool overlaps(const conference_room_plan& other) const;
};

std::string room_number_text(uint32_t number, uint16_t digits); // the number with leading zeros

struct pbx_conference_config {
    static constexpr size_t max_devices = 6;
    static constexpr size_t max_static_rooms = 10;
    static constexpr size_t max_reservations = 5;
    static constexpr uint16_t max_room_number_length = 6;

    bool trace = false;
    bool with_reservations = false;
    uint16_t room_number_length = 0; // 0: there is one room, without a number
    std::string announcement_url;
    std::string pin;            // PIN of the only room, if rooms have no numbers
    endpoint_addr ext_announce; // the source of announcements; empty: the PBX's own source
    bool operator_enabled = false;
    party_number operator_number;
    std::string operator_pin;
    uint32_t ad_hoc_media = 0;
    std::vector<conference_mcu_device> devices;
    std::vector<conference_room_plan> static_rooms;
    std::vector<conference_room_plan> reservations;

    static pbx_conference_config read_xml(xml_body_element pseudo);
    // Reads everything except the rooms.
    static pbx_conference_config read_settings(xml_body_element pseudo);
    void write_settings(xml_body_node pseudo) const;
    void write_devices(xml_body_node pseudo, const char* before_each = nullptr) const;
    void write_rooms(xml_body_node pseudo, const char* before_each = nullptr) const;
    static void write_limits(xml_body_node element);
    std::string dump() const;

    std::string prompt_url(const char* name, std::optional<uint32_t> room) const;
    const conference_room_plan* find_static_room(uint32_t number) const;
    const conference_room_plan* find_reservation(uint32_t number,
                                                 std::optional<int64_t> valid_at = {}) const;
};

// The `pseudo` element for an editor's options. It and `error` report rooms that collide.
packet conference_xml_of_options(arguments options, text& error);

} // namespace tarv_os
