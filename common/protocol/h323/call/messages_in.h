// Messages received by a call, and the call layer events made from them.
#pragma once

#include "common/protocol/h323/call/call_data.h"

namespace tarv_os {

class received_message {
public:
    explicit received_message(const q931_message& message) : message_(message) {}

    // Decodes the user-user element, and stores its values about the call in `call`. Returns false
    // if the element is missing or doesn't fit the type of the message; only the other elements are
    // then available.
    bool decode(call_data& call, generic_layout layout, bool trace);
    user_user& element() { return element_; }
    bool is_decoded() const { return decoded_; }

    q931_type type() const { return message_.type; }
    bool is_voice_setup() const;
    std::string proof(byte_view key) const { return message_.proof(element_.tokens, key); }
    bool is_from_same_vendor() const { return is_same_vendor(element_.endpoint.vendor.maker); }

    call_media media; // media that the channel returned for this message

    sig_event_setup setup() const; // leaves out the addresses and the reference
    sig_event_setup_ack setup_ack() const;
    sig_event_call_proc call_proc() const;
    sig_event_progress progress() const;
    sig_event_alert alert() const;
    sig_event_conn conn() const;
    sig_event_info info() const;
    sig_event_user_info user_info() const;
    sig_event_facility facility() const;
    sig_event_disc disc() const;
    sig_event_rel rel() const;

private:
    bool body_fits() const;
    const q931_message& carrier_of(q931_ie id) const;
    packet progress_indicators() const;
    packet_list facilities() const;
    packet_list notifications() const;
    call_media answer_media() const;
    octets octets_of(q931_ie id) const;
    party_number number_of(q931_ie id, std::string_view alias = {}) const;

    const q931_message& message_;
    bool decoded_ = false;
    user_user element_;
    std::optional<q931_message> qsig_;
    std::optional<call_identifier> new_conference_;
};

sig_event_facility call_independent_facility(const q931_message& message);

} // namespace tarv_os
