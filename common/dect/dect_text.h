// The fixed texts that the DECT system writes on the displays of handsets.
#pragma once

#include <cstdint>

namespace tarv_os {

namespace dect_text_id {
enum : uint8_t {
    busy,
    hung_up,
    not_reachable,
    on_hold,
    destination_out_of_service,
    executed,
    wrong_format,
    not_allowed,
    vacant,
    master_out_of_service,
    pbx_out_of_service,
    please_login, // empty while the device is being provisioned
    all_lines_busy,
    parked,
    temporary_failure,
    conference,
    conference_failure,
    lunch, // this and the following texts are activities of a user
    out,
    occupied,
    meeting,
    travelling,
    part_time,
    holiday,
    free,
    temporarily_out,
    other,
    voice_mail,
    hunt_group_off,
    count // also used for "no text"
};
}

constexpr uint8_t dect_languages = 18; // 0 is English

const char* dect_text(uint8_t language, uint8_t id); // in UTF-8; null if there is no such text

} // namespace tarv_os
