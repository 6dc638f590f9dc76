#include "common/media/webfax/webfax_ch.h"

#include "common/media/webfax/fax_url.h"
#include "common/voip/ph_event.h"

namespace tarv_os {

webfax_ch::webfax_ch(module_entity& module, file_provider& files, bool ecm_allowed, bool trace)
    : jitter_buffer("WEBFAX-CH", &module, trace), ecm_allowed_(ecm_allowed),
      audio_timer_(*this, [this] { pace_audio(); }),
      t38_timer_(
          *this, [this] { fail(fax_aborted_url("timeout", "T.38 connection")); },
          120 * ticks_per_second),
      connect_timer_(*this, [this] { on_connect_timer(); }),
      file_(*this, files, [this](std::string url) { fail(std::move(url)); }), dsp_(*this) {}

webfax_ch::~webfax_ch() {
    t30_.reset();
    kernel::free_mips(mips);
}

void* webfax_ch::get_interface(interface_id id) {
    return id == channel_ctrl::id ? static_cast<channel_ctrl*>(this) : nullptr;
}

channel_ctrl::coder_list webfax_ch::get_coders() {
    using namespace coder;
    if (auto* audio = dsp_.in_use() ? tarv_os::get_interface<channel_ctrl>(*dsp_.audio()) : nullptr)
        return {audio->get_coders().coders};
    coder_list own{{g711a, g711u, g723_53, g723_63, g729, g729a, g729b, g729ab, g722, t38udp}};
    trace("webfax_ch::get_caps() %u coders", own.coders.size());
    return own;
}

void webfax_ch::serial_event(serial* sender, event& e) {
    if (file_.file_event(sender, e))
        continue_close();
    else if (sender == dsp_.audio() || sender == dsp_.modem())
        on_dsp_event(*sender, e);
    else if (!dsp_.in_use() || !pass_to_dsp(e))
        jitter_buffer::serial_event(sender, e);
}

// ---- With a signal processor

// While a signal processor is in use, it gets most events of the call. Returns false for the
// others.
bool webfax_ch::pass_to_dsp(event& e) {
    if (auto* init = e.as<channel_event_init>();
        init && coder_bit(init->config.coder) & t38_coders) {
        init->config.coder = coder::t38udp; // the call supports T.38 after all
        t38_requested_ = true;
        dsp_.disconnect();
        set_peer(nullptr);
        return false;
    }
    if (e.is<channel_event_control, channel_event_disconnect>())
        return false;
    if (const auto* connect = e.as<channel_event_connect>()) {
        dsp_.connect(*connect);
        set_peer(dsp_.modem());
        state_ = state::t38;
        start();
    } else {
        send(*dsp_.audio(), std::move(e));
    }
    return true;
}

void webfax_ch::on_dsp_event(serial& sender, event& e) {
    const bool audio = &sender == dsp_.audio();
    if (e.is<ph_event_deactivate>()) {
        const bool replaced = audio && !dsp_.in_use() && state_ < state::closing;
        dsp_.release(&sender);
        if (replaced)
            send_bound(channel_event_unpause_done{.channels = get_channels()});
        continue_close();
    } else if (audio) {
        send_bound(std::move(e));
    } else if (auto* fax = e.as<ph_event_fax_send>(); fax && dsp_.in_use()) {
        ph_fax_recv(fax->control, std::move(fax->data));
    }
}

// ---- From audio to fax

void webfax_ch::channel_init(const coder_config& config) {
    constexpr uint32_t default_packet_ms = 60;
    trace("webfax_ch::channel_init() coder: %u, count: %u", config.coder, config.frame);
    if (state_ >= state::closing)
        return;
    if (config.coder != coder::t38udp) {
        if (state_ != state::idle)
            state_ = state::audio;
    } else if (state_ == state::audio || state_ == state::t38_requested) {
        state_ = state::t38;
        connect_timer_.stop();
        trace("webfax_ch::channel_init() T38UDP reached.");
    }
    configure_audio(config.coder, config.frame ? config.frame : default_packet_ms);
    start();
}

void webfax_ch::channel_connect() {
    if (state_ == state::idle)
        state_ = coder_ == coder::t38udp ? state::t38 : state::audio;
    start();
}

// Starts the fax when the call has T.38 and the direction is known. The called side requests T.38.
// A call without T.38 answers each request with its audio codec, so the requests must end.
void webfax_ch::start() {
    constexpr int max_requests = 5;
    const bool incoming = direction_ == fax_direction::incoming;
    if (state_ == state::audio && incoming && coder_ && t38_requests_ < max_requests) {
        ++t38_requests_;
        request_t38();
    }
    if (state_ != state::t38 || direction_ == fax_direction::unknown ||
        std::exchange(has_started_, true))
        return;
    t30_ = std::make_unique<t30>(static_cast<t30_user&>(*this), static_cast<fax_document&>(*this),
                                 incoming ? "WEBFAX-T30-IN" : "WEBFAX-T30-OUT",
                                 t30::role{incoming, incoming, ecm_allowed_}, trace);
    t30_->set_subscriber_id(subscriber_id_);
    t30_->set_modems(modems_);
    t38_timer_.stop();
}

void webfax_ch::request_t38() {
    t38_requested_ = true;
    if (state_ == state::audio)
        state_ = state::t38_requested;
    send_bound(channel_event_init{{.coder = coder::t38udp}});
}

// The called side should have requested T.38 by now. It hasn't, so we do.
void webfax_ch::on_connect_timer() {
    if (direction_ != fax_direction::outgoing || t38_requested_)
        return;
    if (dsp_.in_use() || state_ == state::audio)
        request_t38();
    else if (state_ == state::idle)
        connect_timer_.start(5);
}

void webfax_ch::ph_fax_recv(uint16_t control, packet data) {
    if (dsp_.in_use() && direction_ == fax_direction::outgoing && !t38_requested_)
        request_t38();
    for (fax_message& message : dsp_.from_modem({fax_control(control), std::move(data)}))
        if (t30_)
            t30_->receive(std::move(message));
}

void webfax_ch::fax_send(fax_message message) {
    message = dsp_.to_modem(std::move(message));
    bearer().ph_fax_send(message.control.word, std::move(message.data));
}

// ---- The end

void webfax_ch::channel_disconnect() {
    if (state_ >= state::closing)
        return;
    t38_timer_.stop();
    send_text(final_url_);
    call_control_ = {};
    state_ = state::closing;
    t30_.reset();
    file_.close();
    if (dsp_.in_use())
        set_peer(nullptr);
    dsp_.disconnect();
    continue_close();
}

void webfax_ch::continue_close() {
    if (state_ != state::closing || file_.exists() || dsp_.exists())
        return;
    state_ = state::closing_media;
    if (close())
        jb_closed();
}

void webfax_ch::jb_closed() {
    send_bound(ph_event_deactivate{});
}

} // namespace tarv_os
