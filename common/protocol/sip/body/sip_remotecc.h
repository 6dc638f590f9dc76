// The bodies of remote call control: "application/x-cisco-remotecc-request+xml" and
// "application/x-cisco-remotecc-response+xml".
#pragma once

#include "common/lib/packet.h"
#include "common/lib/str.h"
#include "common/os/memory.h"

namespace tarv_os {

class xml_body_element;

enum class remotecc_kind : uint32_t {
    none,
    play_tone,
    initiate_call,
    softkey_event,
    hold_retrieve,
    hold_reversion,
    data_passthrough,
    status_line_update,
    bulk_register,
    bulk_update,
    options_indication,
    cfwd_all_update,
    privacy,
    dnd_update,
    hlog_update,
};

struct remotecc_dialog {
    text call_id;
    text local_tag;
    text remote_tag;
};

struct remotecc_softkey {
    text event;
    uint32_t line_number = 0;
    uint32_t participant_number = 0;
    text state;
    text invocation_type;
    text user_data;
    uint32_t softkey_id = 0;
    uint32_t application_id = 0;
};

// A remote-control request. decode() reads one that we have received. For one that we send, set the
// dialogs, and give the rest to encode_softkeyevent().
class cisco_remotecc_request {
public:
    void decode(str::view body); // leaves the kind at `none` if the request is unknown

    void set_dialog(text call_id, text local_tag, text remote_tag);
    void set_consult_dialog(text call_id, text local_tag, text remote_tag);
    // Returns an empty text if the body would be too long.
    std::string encode_softkeyevent(const remotecc_softkey& key) const;

    remotecc_kind kind = remotecc_kind::none;
    remotecc_dialog dialog;
    remotecc_dialog join_dialog;
    remotecc_dialog consult_dialog;

    // Only the values for the kind of this request are set.
    struct {
        text tone_type;
        text direction;
    } play_tone;
    struct {
        text dial_string;
        text global_call_id;
        uint32_t line_number = 0;
    } initiate_call;
    remotecc_softkey softkey;
    uint32_t revert_interval = 0;
    struct {
        uint32_t request = 0;
        uint32_t transaction_id = 0;
        text station_sequence;
        uint32_t display_priority = 0;
        uint32_t app_instance = 0;
        uint32_t routing_id = 0;
        uint32_t conference_id = 0;
    } data_passthrough;
    struct {
        text action;
        text status_text; // in UTF-8, at most 511 bytes
        uint32_t display_timeout = 0;
        uint32_t priority = 0;
    } status_line;
    struct {
        uint32_t line_number = 0;
        text address;
        bool to_voicemail = false;
    } forward_all;
    text dnd_option;
    bool on = false; // state of a soft key, of DND, of privacy or of HLog

private:
    void decode_values(xml_body_element request);
    void decode_dialogs(xml_body_element request);
    void decode_softkeyeventmsg(xml_body_element request);
};

// Returns 0 if the body has no response code.
uint32_t cisco_remotecc_response_code(const packet& body);

} // namespace tarv_os
