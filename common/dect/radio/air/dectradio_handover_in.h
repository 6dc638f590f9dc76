// The leg to another radio that takes over a handset's call.
#pragma once

#include "common/dect/radio/air/forwarder_channel.h"
#include "common/dect/radio/master_leg/dectradio_reg_call.h"

namespace tarv_os {

class air_media;
class dectradio_handover_in;

// The leg towards the handset, which owns the legs to other radios.
class handover_in_owner {
public:
    // SIG_REL is the last event. The leg may still have to close its channel then.
    virtual void from_radio(dectradio_handover_in& leg, event e, std::vector<event> facilities) = 0;
    virtual void handover_fault(log_event_error fault) = 0;
    virtual void handover_closed(dectradio_handover_in& leg) = 0; // the owner retires the leg

protected:
    ~handover_in_owner() = default;
};

// Sends the other radio all events for the handset, and media from the forwarder of the handset's
// call.
class dectradio_handover_in final : public dectradio_reg_call, public retirable {
public:
    MEM_CLASS_DESCRIBED(dectradio_handover_in, "dectradio_ho_in", describe)

    // Without an `owner`, the leg belongs to the radio until it sends SERIAL_CLOSE.
    dectradio_handover_in(radio_context& radio, dectradio_reg_if& registration,
                          handover_in_owner* owner, std::string_view ipei,
                          std::unique_ptr<facility_entity> entity, const ip_addr& from);

    bool open_media(const air_media& of_handset); // false if a channel is unavailable
    void activate_media(); // the other radio then gets the media instead of the handset

    void send(event e, std::vector<event> facilities = {});
    void send_facility(event facility);
    void send_channels(call_media media);

    void request_handover(event handover); // asks the handset whether it moves to another radio
    bool result_pending() const { return result_pending_; }
    // Call when a handover result has arrived. Returns false if none was pending.
    bool take_result() { return std::exchange(result_pending_, false); }
    void handset_arrived() { completed_ = true; } // the handset has reached the new radio
    bool is_completed() const { return completed_; }

    void write_xml(xml_body_node dect) const; // the element "ho"

private:
    static void describe(const void* object, packet& into);
    void serial_event(serial* sender, event& e) override;
    void on_master_signal(event e, std::vector<event> facilities) override;
    void on_channel_event(event e) override;
    bool answer_unpause(const event& e);
    bool busy() const override { return has_channel() || slave_.exists(); }
    void ended() override;

    handover_in_owner* const owner_;
    const std::string ipei_;
    const ip_addr from_;
    forwarder_channel slave_;
    uint32_t other_ref_ = 0; // reference in the other radio's answer to an unpause
    bool result_pending_ = false;
    bool answers_with_channels_ = false; // the handset has answered at that radio
    bool completed_ = false;
};

// Refuses another radio's request for the call of a handset that has no call at this radio. The
// radio owns the leg until it sends SERIAL_CLOSE.
std::unique_ptr<dectradio_handover_in>
refuse_handover(radio_context& radio, dectradio_reg_if& registration, std::string_view ipei,
                std::unique_ptr<facility_entity> entity, sig_event_setup setup);

} // namespace tarv_os
