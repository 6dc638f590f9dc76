// A handset that has come from another radio in the middle of a call.
#pragma once

#include "common/dect/call_report.h"
#include "common/dect/radio/context/radio_context.h"
#include "common/dect/radio/interface/dectradio_reg_if.h"

namespace tarv_os {

class dectradio_call;

// Connects the handset's new call with its old call, which is at another radio. The master forwards
// between the two radios. The radio owns it until it sends SERIAL_CLOSE.
class dectradio_handover_out final : public serial {
public:
    MEM_CLASS_DESCRIBED(dectradio_handover_out, "dectradio_ho_out", describe)

    // `entity` has decoded the handset's setup, which contained the facility `handover`. Null if
    // the call was refused because there are no media channels.
    static std::unique_ptr<dectradio_handover_out>
    create(radio_context& radio, dectradio_reg_if& registration, std::string_view ipei,
           std::unique_ptr<facility_entity> entity, sig_event_setup setup, event handover);

    const std::string& ipei() const { return ipei_; }
    void write_xml(xml_body_node parent) const; // the element "call"

    // A call at this radio that waits for the end of this handover. It must be notified when the
    // handover is deleted.
    serial_ptr<dectradio_call> waiting_call;

private:
    dectradio_handover_out(radio_context& radio, dectradio_reg_if& registration,
                           std::string_view ipei);
    bool start(std::unique_ptr<facility_entity> entity, sig_event_setup setup, event handover);

    static void describe(const void* object, packet& into);
    void serial_event(serial* sender, event& e) override;
    void configure_coders();
    void report_fault(log_event_error fault) const;
    void from_channel(call_handle& own, call_handle& other, event e);
    void from_call(call_handle& own, call_handle& other, event e);
    bool filter_for_master(event& e);  // true: pass the event on to the master
    bool filter_for_handset(event& e); // true: pass the event on to the handset
    void play(const sig_event_info& info);

    radio_context& radio_;
    registration_use registration_;
    stream_in_use stream_;
    const std::string ipei_;
    const std::tm start_time_;
    call_report report_;
    call_handle air_;
    call_handle master_;
    uint32_t progress_ = 0x100; // one bit for each event of either side, for debug dumps
    uint16_t coder_ = 0;
    bool connected_ = false; // the handset has answered, and the old radio was notified
    bool accepted_ = false;  // the handset has sent a facility about the handover
};

} // namespace tarv_os
