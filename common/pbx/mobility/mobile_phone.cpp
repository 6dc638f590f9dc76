#include "common/pbx/mobility/mobile_phone.h"

#include "common/pbx/legs/leg_table.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/routing/call_flow.h"
#include "common/pbx/settings/pbx_settings.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_table.h"
#include "common/voip/ph_event.h"

#include <functional>

namespace tarv_os {

// Calls the mobile, and is the peer of its leg.
class pbx_mobility_out final : public pbx_connector_api {
public:
    MEM_CLASS(pbx_mobility_out, "pbx_mobility_out")
    using receiver = std::function<void(event&)>;

    pbx_mobility_out(pbx_api& pbx, receiver notify)
        : pbx_connector_api(pbx), notify_(std::move(notify)) {}

    void dismiss(const cause_ie& cause) { // ends this leg and its linked legs without notifications
        attached_ = false;
        release_peers(*this, {.cause = cause});
        end();
    }

private:
    void send(event e) override {
        if (e.is<sig_event_rel>())
            end();
        else if (e.is<sig_event_disc>())
            release_peers(*this, {});
        else if (attached_)
            notify_(e);
    }

    void on_end() override {
        if (event release = sig_event_rel{.cause = state().cause()};
            std::exchange(attached_, false))
            notify_(release);
    }

    const receiver notify_;
    bool attached_ = true;
};

class mobile_phone::watcher final : public pbx_intercept {
public:
    explicit watcher(mobile_phone& phone) : phone_(phone) {}

private:
    bool intercept_xmit(event& e) override {
        if (e.is<sig_event_conn>() && !phone_.out_)
            phone_.leave_source();
        return true;
    }

    bool intercept_recv(event& e) override {
        const auto* key = e.as<ph_event_dtmf>();
        if (key)
            phone_.to_.mobile_presses(key->digit);
        return !key;
    }

    void leg_ended(pbx_connector_api& leg) override {
        phone_.watcher_ = nullptr;
        phone_.to_.mobile_hangs_up(leg.state().cause());
    }

    mobile_phone& phone_;
};

// ---- The mobile's leg

pbx_connector_api* mobile_phone::leg() const {
    pbx_connector_api* leg = watcher_ ? watcher_->leg() : nullptr;
    return leg && !leg->released() ? leg : nullptr;
}

void mobile_phone::follow(pbx_connector_api* leg) {
    if (watcher_)
        std::exchange(watcher_, nullptr)->remove();
    if (leg && !leg->ended())
        watcher_ = &leg->intercepts().make<watcher>(*this);
}

pbx_connector_api& mobile_phone::make_caller() {
    pbx_api& pbx = object_.pbx();
    out_ = &pbx.legs().make<pbx_mobility_out>(pbx, [this](event& e) {
        if (e.is<sig_event_rel>())
            out_ = nullptr;
        to_.on_mobile_event(e);
    });
    out_->owner().set(object_);
    out_->marks().has_media = true;
    return *out_;
}

pbx_connector_api* mobile_phone::called_leg() const {
    return out_ ? out_->links().peer() : nullptr;
}

void mobile_phone::release(const cause_ie& cause) {
    if (pbx_connector_api* own = leg())
        own->release(cause);
}

void mobile_phone::drop(const cause_ie& cause) {
    pbx_connector_api* own = leg();
    follow(nullptr);
    if (out_)
        std::exchange(out_, nullptr)->dismiss(cause);
    if (own)
        own->release(cause);
}

// ---- Tones

route_result mobile_phone::connect_to_tones(pbx_connector_api& leg, sig_event_setup setup,
                                            pbx_tone tone) {
    pbx_api& pbx = object_.pbx();
    setup.user_user = pbx.settings().tone_command(tone);
    pbx_user* source = tone_source_.empty() ? nullptr : pbx.users().find_user_by_cn(tone_source_);
    return source ? pbx.router().route_call(object_, leg, std::move(setup), {}, source)
                  : pbx.router().call_tone_source(leg, std::move(setup));
}

// The source of the dial tone has answered. It plays on, but is no longer the mobile's peer.
void mobile_phone::leave_source() {
    pbx_connector_api* own = leg();
    if (!own)
        return;
    if (pbx_connector_api* source = own->links().peer())
        source->marks().plays_tone = true;
    own->links().set_peer(&make_caller());
    to_.mobile_hears_tones();
}

void mobile_phone::play(pbx_tone tone) {
    if (pbx_connector_api* own = leg())
        own->media().unjoin(); // may end the leg
    if (pbx_connector_api* own = leg(); own && own->links().peer()) {
        sig_event_setup setup;
        setup.media.channel = any_channel;
        connect_to_tones(*own, std::move(setup), tone);
    }
}

void mobile_phone::change(pbx_tone tone) {
    if (pbx_connector_api* own = leg())
        own->media_peer_xmit(
            sig_event_user_info{.user_user = object_.pbx().settings().tone_command(tone)});
}

} // namespace tarv_os
