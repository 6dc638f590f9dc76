// Messages sent by a call. Each message contains those values of its event for which H.225.0 has an
// element.
#pragma once

#include "common/protocol/h323/call/call_data.h"
#include "common/protocol/h323/h323_forward.h"

namespace tarv_os {

// Converts the hop count of a SIG_SETUP to that of the SETUP. 0: the call must be refused.
uint8_t hops_left(uint8_t hops);

// Encodes and sends the messages of a call. Sends nothing if the call has no connection or the
// message is too long.
class message_sender {
public:
    explicit message_sender(h323_call& call) : call_(call) {}

    bool setup(const event& e); // functions with a result return false if encoding fails
    void setup_acknowledge(const event& e);
    void call_proceeding(const event& e);
    void progress(const event& e);
    void alerting(const event& e);
    bool connect(const event& e);

    enum class called_digits : bool { omit, send };
    void information(const event& e, called_digits digits);
    void user_information(const event& e);
    void facility(const event& e);
    void media_facility(const event& e); // media of an event that has no message of its own
    void call_independent_facility(const event& e);

    void status_enquiry();
    void status(uint8_t state);
    void disconnect(const event& e);
    void release_complete(const event& e);      // with the cause of the event, or else of the call
    void release_complete(cause_ie cause = {}); // contains only the cause

    // Called by the channel. If a message is being built, H.245 messages are sent in it or right
    // after it.
    void tunnel(packet_list h245);
    void efc(h323_media_message media);

private:
    // A message under construction.
    struct draft {
        q931_writer q931;
        call_contents from;
        std::optional<user_user> element;
    };
    draft begin(q931_type type, const event& e = {}) const;
    user_user& add_element(draft& message, h225_body body) const;
    void add_facility_element(draft& message, uint8_t reason) const;
    void add_release_element(draft& message) const;
    void add_answer_element(draft& message, h225_body body);
    void add_facility(draft& message) const;
    void add_indicators(draft& message) const;
    template <class Ask>
    void add_media(draft& message, Ask ask_channel);
    void fill_setup(user_user& element, const sig_event_setup& setup) const;
    bool send(draft message);
    void transmit(packet message);
    void send_tunnelled(packet_list h245);

    h323_call& call_;
    bool asking_channel_ = false;
    packet_list pending_h245_;       // H.245 for the message under construction
    packet_list following_messages_; // complete messages to send after the one under construction
};

} // namespace tarv_os
