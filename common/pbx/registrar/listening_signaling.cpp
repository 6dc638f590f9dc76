#include "common/pbx/registrar/listening_signaling.h"

#include "common/pbx/pbx_api.h"
#include "common/pbx/routing/call_router.h"
#include "common/voip/voip_options.h"

namespace tarv_os {

listening_signaling::listening_signaling(pbx_api& pbx) : pbx_receiver(pbx), pbx_(pbx) {}

bool listening_signaling::open(voip_provider& provider, signaling_config config) {
    serial& own = pbx_.own_serial();
    config.options |=
        voip_option::send_facilities | voip_option::send_hlc | voip_option::dtmf_no_transit;
    config.user = &own;
    config.context = context();
    config.trace = own.trace;
    if (signaling* made = provider.create_voip_signaling(config))
        sig_ = {own, provider, *made};
    return is_open();
}

void listening_signaling::listen(const char* name) {
    serial& own = pbx_.own_serial();
    if (sig_)
        listener_ = sig_->create_call(
            own, context(), call_option::h245_tunneling | call_option::faststart, name, own.trace);
    own.send(listener_.get(), sig_event_listen{});
}

void listening_signaling::send(event e) const {
    pbx_.own_serial().send(sig_.get(), std::move(e));
}

void listening_signaling::close(std::function<void()> done) {
    closed_ = std::move(done);
    if (listener_)
        pbx_.own_serial().send(*listener_, sig_event_listen_cancel{});
    else
        finish_closing();
}

void listening_signaling::finish_closing() {
    drop();
    std::exchange(closed_, {})();
}

void listening_signaling::drop() {
    if (call* closing = listener_.take())
        send(serial_event_close{.closing = closing});
    sig_ = {};
}

void listening_signaling::on_event(serial* sender, event& e) {
    if (!listener_ || sender != listener_)
        return on_signaling_event(e);
    if (auto* setup = e.as<sig_event_setup>())
        pbx_.router().incoming(sig_, *listener_, *setup, caller(*setup));
    else if (e.is<sig_event_listen_cancel_complete>() && closed_)
        finish_closing();
}

} // namespace tarv_os
