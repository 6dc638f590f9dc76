#include "common/pbx/legs/pbx_connector.h"

#include "common/os/log_events.h"
#include "common/pbx/legs/endpoint_facilities.h"
#include "common/pbx/legs/leg_table.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/settings/pbx_links.h"
#include "common/voip/channel_event.h"
#include "common/voip/ph_event.h"
#include "common/voip/voip_options.h"

namespace tarv_os {

pbx_connector::pbx_connector(pbx_api& pbx)
    : pbx_connector_api(pbx), pbx_receiver(pbx), stack_(pbx.own_serial(), context()) {}

pbx_connector* pbx_connector::create(pbx_api& pbx, shared_signaling on,
                                     const sig_event_setup& setup, const char* name) {
    constexpr uint32_t options = call_option::h245_tunneling | call_option::faststart;
    const bool traced = pbx.own_serial().trace;
    pbx_connector& leg = pbx.legs().make<pbx_connector>(pbx);
    if (!leg.stack_.create_call(std::move(on), options, name, traced)) {
        leg.end();
        return nullptr;
    }
    leg.marks().has_media = setup.media.channel != 0;
    if (leg.marks().has_media)
        leg.stack_.create_channel(channel_kind::audio, "PBX-CH");
    leg.stack_.create_facility_entity("FTY", traced);
    return &leg;
}

std::vector<event> pbx_connector::accept(serial& listener, const sig_event_setup& setup) {
    pbx().own_serial().send(listener, sig_event_accept{.taker = stack_.get_call()});
    return stack_.decode(setup.facilities);
}

void pbx_connector::send(event e) {
    if (release_sent_)
        return;
    release_sent_ = e.is<sig_event_rel>();
    if (packet_list* list = sig_facilities_of(e); list && !list->empty())
        *list = stack_.encode(fty_packets_to_events(*list));
    if (stack_.get_call())
        stack_.send(std::move(e));
    else if (release_sent_) // the stack is gone, and won't reply
        end();
}

void pbx_connector::on_event(serial* sender, event& e) {
    if (e.is<ph_event_deactivate>())
        return stack_.close_channel();
    if (e.is<log_event_error>())
        return pbx().own_serial().send(pbx().links().log, std::move(e));
    if (const auto* info = e.as<sig_event_media_info>())
        return keep_media_info(*info);
    if (sender == stack_.channel() && !e.is<ph_event_dtmf>())
        return on_channel_event(e);
    if (e.is<sig_event_accept_complete, sig_event_setup>())
        return;

    if (packet_list* list = sig_facilities_of(e); list && !list->empty()) {
        std::vector<event> facilities = stack_.decode(*list);
        correct_facilities(*this, *e.type(), facilities);
        *list = event_to_packet(std::move(facilities));
    }
    recv(std::move(e));
}

void pbx_connector::keep_media_info(const sig_event_media_info& info) {
    const auto former = std::exchange(media_info_, std::make_unique<sig_event_media_info>(info));
    if (former && !*info.protocol) { // later statistics name neither
        media_info_->protocol = former->protocol;
        media_info_->mode = former->mode;
    }
}

void pbx_connector::on_channel_event(event& e) {
    const bool for_partner =
        e.is<channel_event_init, channel_event_media_initialized, channel_event_msg,
             channel_event_unpause_ack, channel_event_unpause_start, channel_event_unpause_done,
             channel_event_efc, ph_event_dtmf_start>();
    if (for_partner && !media().pass_on(e) && e.is<channel_event_media_initialized>())
        channel_xmit(channel_event_media_reject{});
}

void pbx_connector::on_end() {
    stop_receiving();
    stack_.close();
}

} // namespace tarv_os
