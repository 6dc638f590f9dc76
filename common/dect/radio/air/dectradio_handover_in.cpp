#include "common/dect/radio/air/dectradio_handover_in.h"

#include "common/dect/radio/air/air_log.h"
#include "common/dect/radio/air/air_media.h"

namespace tarv_os {

dectradio_handover_in::dectradio_handover_in(radio_context& radio, dectradio_reg_if& registration,
                                             handover_in_owner* owner, std::string_view ipei,
                                             std::unique_ptr<facility_entity> entity,
                                             const ip_addr& from)
    : dectradio_reg_call(
          radio,
          {.name = "DECTRADIO-HO-IN", .registration = registration, .entity = std::move(entity)}),
      owner_(owner), ipei_(ipei), from_(from), slave_(*this) {}

std::unique_ptr<dectradio_handover_in>
refuse_handover(radio_context& radio, dectradio_reg_if& registration, std::string_view ipei,
                std::unique_ptr<facility_entity> entity, sig_event_setup setup) {
    constexpr uint8_t invalid_call_reference = 81;
    auto leg = std::make_unique<dectradio_handover_in>(radio, registration, nullptr, ipei,
                                                       std::move(entity), setup.addr);
    leg->handle_setup(std::move(setup));
    leg->send(sig_event_rel{.cause = cause_ie::of(invalid_call_reference)});
    return leg;
}

void dectradio_handover_in::describe(const void* object, packet& into) {
    const auto& leg = *static_cast<const dectradio_handover_in*>(object);
    into.put_tail(lib_string("ipei=%s ho_fty_pend=%u conn_wait_chs=%u ho_comp=%u ", leg.ipei_,
                             leg.result_pending_, leg.answers_with_channels_, leg.completed_));
}

// ---- Media

bool dectradio_handover_in::open_media(const air_media& of_handset) {
    if (!create_channel("DECTRADIO-CHANNEL-HO-IN"))
        return false;
    send_to_channel(channel_event_init{of_handset.coder()});
    if (!slave_.open(forwarder_kind::handover_slave, "FWD-SLAVE-HO-IN"))
        return false;
    slave_.attach_to(of_handset.master());
    return true;
}

void dectradio_handover_in::activate_media() {
    slave_.send(channel_event_fwd_active{});
}

void dectradio_handover_in::on_channel_event(event e) {
    if (auto* fault = e.as<log_event_error>()) {
        if (owner_)
            owner_->handover_fault(std::move(*fault));
    } else if (e.is<channel_event_media_initialized>() && !slave_.usable()) {
        send_to_channel(channel_event_media_reject{});
    } else if (!e.is<ph_event_recv_result>()) {
        slave_.send(std::move(e));
    }
}

// Media to the other radio continue while the handset switches between its calls. If the master
// resumes the media meanwhile, this leg answers as the handset's channel would.
bool dectradio_handover_in::answer_unpause(const event& e) {
    constexpr uint32_t own_ref = 1;
    if (e.is<channel_event_unpause>())
        slave_.send(channel_event_unpause_ack{own_ref});
    else if (const auto* ack = e.as<channel_event_unpause_ack>())
        slave_.send(channel_event_unpause_start{other_ref_ = ack->ref});
    else if (e.is<channel_event_unpause_start>())
        slave_.send(channel_event_unpause_done{.ref = other_ref_});
    else
        return e.is<channel_event_pause, channel_event_unpause_done>();
    return true;
}

void dectradio_handover_in::serial_event(serial* sender, event& e) {
    if (!slave_.is(sender))
        return;
    if (e.is<ph_event_deactivate>()) {
        slave_.close();
        end_check();
    } else if (auto* fault = e.as<log_event_error>()) {
        if (owner_)
            owner_->handover_fault(std::move(*fault));
    } else if (e.is<channel_event_media_initialized>() && !has_channel()) {
        slave_.send(channel_event_media_reject{});
    } else if (!e.is<ph_event_recv_result>() && !answer_unpause(e)) {
        send_to_channel(std::move(e));
    }
}

// ---- The call to the other radio

void dectradio_handover_in::send(event e, std::vector<event> facilities) {
    log_step(report_, ipei_, '>', e);
    if (e.is<sig_event_call_proc>())
        report_.line("%s > CallProc", ipei_);
    else if (e.is<sig_event_user_info>())
        report_.line("%s > UserInfo", ipei_);
    forward_to_master(std::move(e), std::move(facilities));
}

void dectradio_handover_in::send_facility(event facility) {
    forward_to_master(sig_event_facility{}, event_list(std::move(facility)));
}

void dectradio_handover_in::send_channels(call_media media) {
    if (std::exchange(answers_with_channels_, false))
        send(sig_event_conn{.media = std::move(media)});
    else
        send(sig_event_channels{.media = std::move(media)});
}

void dectradio_handover_in::request_handover(event handover) {
    result_pending_ = true;
    send_facility(std::move(handover));
}

static bool says_that_the_handset_answered(const event& e) {
    const auto* info = e.as<sig_event_info>();
    return info && byte_view(info->keypad).characters() == "!";
}

void dectradio_handover_in::on_master_signal(event e, std::vector<event> facilities) {
    if (!owner_ || e.is<sig_event_conn>())
        return; // this radio answers the call, not the master
    if (auto* fault = e.as<log_event_error>())
        return owner_->handover_fault(std::move(*fault));
    const bool answers = says_that_the_handset_answered(e);
    if (answers) {
        answers_with_channels_ = true;
        e = sig_event_conn{};
    }
    if (e.is<sig_event_rel>())
        slave_.disconnect();
    log_step(report_, ipei_, '<', e);
    if (e.is<sig_event_conn, sig_event_info, sig_event_facility, sig_event_user_info,
             sig_event_disc, sig_event_rel>())
        owner_->from_radio(*this, std::move(e), std::move(facilities));
    if (answers)
        activate_media();
}

void dectradio_handover_in::ended() {
    if (owner_)
        owner_->handover_closed(*this);
    else
        dectradio_reg_call::ended();
}

void dectradio_handover_in::write_xml(xml_body_node dect) const {
    dect.add("ho").attribute("addr", lib_string("%a", from_));
}

} // namespace tarv_os
