// One handset at a radio: its leg over the air and all its calls at the masters.
#pragma once

#include "common/dect/display/dectdisplay_if.h"
#include "common/dect/radio/context/radio_context.h"
#include "common/dect/radio/interface/dectradio_reg_if.h"
#include "common/dect/radio/interface/leg_factory.h"
#include "common/os/callback_timer.h"

namespace tarv_os {

struct radio_call_parts;

// Owned by the radio, which deletes it at its SERIAL_CLOSE. Ends automatically when its last leg
// has gone.
class dectradio_call final : public radio_call {
public:
    MEM_CLASS_DESCRIBED(dectradio_call, "dectradio_call", describe)

    // The handset of this call. The IPEI "*" in a broadcast means all handsets.
    struct handset {
        std::string ipei;
        displaying_handset display;
        // The handset has no user. The caller may have to dial a master's id first.
        bool dials_anonymously = false;
    };
    // The handset's own calls go to `registration`.
    dectradio_call(radio_context& radio, dectradio_reg_if& registration, handset who);
    ~dectradio_call() override;

    // ---- For the radio, which finds the call for each event

    // Handles the setup of a call that the handset makes.
    void air_setup(sig_event_setup setup, std::unique_ptr<facility_entity> entity);

    // Handles a master's call to the handset. A postponed call waits until the handset has
    // answered, or until its move to this radio is complete.
    enum class turn : uint8_t { now, postponed };
    void offer(dectradio_reg_if& registration, sig_event_setup setup,
               std::unique_ptr<facility_entity> entity, turn when);

    // Replaces the leg that has this transfer identity by the master's call. If there is no such
    // leg, returns false and leaves the arguments unchanged.
    bool replace(dectradio_reg_if& registration, sig_event_setup& setup,
                 std::unique_ptr<facility_entity>& entity, std::string_view identity);
    bool has_identity(std::string_view identity) const;

    // Handles the request of another radio to which the handset has moved. If no call can move,
    // returns false and leaves the arguments unchanged.
    bool handover_request(dectradio_reg_if& registration, sig_event_setup& setup,
                          std::unique_ptr<facility_entity>& entity, const event& handover);

    // The handover by which the handset moves to this radio; at most one. When it ends, postponed
    // calls reach the handset.
    bool attach_handover_out(serial& leg); // false if another handover is attached
    void detach_handover_out(const serial& leg);

    void stop_anonymous_retry(); // call when the handset has been removed

    bool has_air_leg() const;
    bool has_air_connection() const; // the handset is at this radio
    bool has_postponed_legs() const;
    // This object takes no more calls and waits to be deleted.
    bool has_ended() const { return has_ended_; }

    void write_xml(xml_body_node calls) const; // an element "call"

    const std::string& ipei() const override;

private:
    static void describe(const void* object, packet& into);
    void serial_timeout(context_t timer) override { callback_timer::expire(timer); }

    // ---- From the legs
    void from_air(event e, std::vector<event> facilities) override;
    void media_from_air(event e) override;
    radio_master_leg* media_leg() const override;
    uint8_t signal() const override;
    void from_master(radio_master_leg& leg, event e, std::vector<event> facilities) override;
    void media_from_master(radio_master_leg& leg, event e) override;
    text recording_address() const override;
    void leg_joined(radio_master_leg& leg, radio_master_leg* partner, outcome result) override;
    void transfer_result(radio_master_leg& leg, radio_master_leg* partner, uint32_t error) override;
    void conference_leg_ended(radio_master_leg& leg) override;
    void fault(log_event_error fault) override;

    void on_setup(sig_event_setup& setup, std::vector<event>& facilities);
    void on_info(sig_event_info& info);
    void on_disc(const sig_event_disc& disc);
    void on_rel(const sig_event_rel& rel);
    void to_active(event e, std::vector<event> facilities);

    // Handles a master's event that doesn't end the call.
    void follow(radio_master_leg& leg, event& e);
    void follow_conn(radio_master_leg& leg, sig_event_conn& conn);
    // Call this after a leg has left. If the handset's user has no call left, the other legs are
    // released or offered to the handset. After the last leg, the radio call ends.
    void end_check();

    const std::unique_ptr<radio_call_parts> parts_;
    serial_ref handover_out_;
    bool has_ended_ = false;
};

} // namespace tarv_os
