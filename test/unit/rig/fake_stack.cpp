#include "test/unit/rig/fake_stack.h"

#include "common/voip/channel_event.h"
#include "common/voip/ph_event.h"
#include "test/unit/rig/stack_rig.h"

namespace tarv_os {

static module_of<recording_module<fake_stack>> fake_stack_kind("test_fake_stack");
static module_of<recording_module<fake_signaling>> fake_signaling_kind("test_fake_signaling");

// ---- A call

static uint32_t last_fake_channel_ref = 0;

fake_call::channel::channel(const std::vector<uint16_t>& coders, bool has_media)
    : event_recorder("CHANNEL"), ref(++last_fake_channel_ref), has_media(has_media) {
    if (!coders.empty())
        own_coders.emplace(coders);
}

void* fake_call::channel::get_interface(interface_id wanted) {
    return wanted == channel_ctrl::id && own_coders ? static_cast<channel_ctrl*>(&*own_coders)
                                                    : nullptr;
}

void fake_call::channel::serial_event(serial*, event& e) {
    if (e.is<channel_event_pause, channel_event_unpause>()) {
        paused = e.is<channel_event_pause>();
        partner_ref = 0;
        if (!paused && open)
            send_bound(channel_event_unpause_ack{ref});
    } else if (const auto* ack = e.as<channel_event_unpause_ack>()) {
        partner_ref = ack->ref;
    } else if (e.is<channel_event_unpause_start>() && own_coders) {
        send_bound(channel_event_unpause_done{
            .ref = partner_ref,
            .channels = has_media ? app_media(channels_command::none).channels : packet()});
    } else if (const auto* key = e.as<ph_event_dtmf>()) {
        digits += key->digit;
    } else if (e.is<channel_event_media_initialized>()) {
        // The endpoint has its own media, and the offering channel waits for an answer.
        send_bound(channel_event_media_reject{});
    } else {
        events.push_back(std::move(e));
    }
}

fake_call::fake_call(fake_signaling& on) : event_recorder("CALL"), signaling_(&on) {}

serial* fake_call::create_channel(int, serial& user, context_t context, const char*, uint32_t) {
    if (signaling_ && signaling_->refuses_media)
        return nullptr;
    channel_ = signaling_ ? std::make_unique<channel>(signaling_->coders, signaling_->has_media)
                          : std::make_unique<channel>(std::vector<uint16_t>(), false);
    channel_->bind(user, context);
    return channel_.get();
}

bool fake_call::generates_tones() {
    return signaling_ && signaling_->is_analogue;
}

void fake_call::give_up_waiting() {
    slow = false;
    if (over_)
        return finish_release();
    const bool is_called =
        std::ranges::any_of(events, [](const event& e) { return e.is<sig_event_setup>(); });
    is_called && !answered_ ? hang_up(cause_no_user_responding) : send(sig_event_conn_ack{});
}

void fake_call::send(event e) {
    answered_ |= e.is<sig_event_alert, sig_event_conn>();
    const bool is_second_answer = e.is<sig_event_conn>() && std::exchange(connected_, true);
    if (!releasing_ && !is_second_answer)
        send_bound(std::move(e));
    serial_queue_run();
}

void fake_call::send_facility(event facility) {
    send(sig_event_facility{.facilities = {{event_to_packet(std::move(facility))}}});
}

void fake_call::answer() {
    const bool offered = static_cast<bool>(setup().media.channels);
    send(sig_event_conn{.media = channel_ ? app_media(offered ? channels_command::select
                                                              : channels_command::proposal)
                                          : call_media()});
}

void fake_call::press(char digit) {
    if (channel_ && channel_->open)
        channel_->send_bound(ph_event_dtmf{.digit = digit});
    serial_queue_run();
}

void fake_call::send_from_channel(event e) {
    if (channel_ && channel_->open)
        channel_->send_bound(std::move(e));
    serial_queue_run();
}

void fake_call::hang_up(uint8_t cause) {
    if (!over_)
        own_cause_ = cause_ie::of(cause);
    finish_release();
}

void fake_call::finish_release() {
    release();
    serial_queue_run();
}

void fake_call::release() {
    over_ = true;
    if (std::exchange(releasing_, true))
        return;
    if (channel_ && channel_->open)
        channel_->send_bound(ph_event_deactivate{});
    else
        send_bound(sig_event_rel{.cause = own_cause_});
}

void fake_call::transfer_to(std::string_view number) {
    send_facility(fty_event_ct_initiate{.rerouting = party_number::from_text(number)});
}

void fake_call::transfer_to(fake_call& consultation, std::string_view number) {
    send_facility(fty_event_ct_initiate{.id = consultation.identity(),
                                        .rerouting = party_number::from_text(number)});
}

uint32_t fake_call::identity() {
    send_facility(fty_event_ct_identify{});
    return last<fty_event_ct_identify_result>().id;
}

int fake_call::cause() const {
    for (const event& e : events)
        if (const auto* release = e.as<sig_event_rel>())
            return release->cause.value();
    return -1;
}

bool fake_call::reconnected_with(const fake_call& other) const {
    return channel_ && other.channel_ && channel_->partner_ref == other.channel_->ref &&
           other.channel_->partner_ref == channel_->ref;
}

void fake_call::serial_event(serial*, event& e) {
    if (e.is<serial_event_close>()) {
        channel_->open = false;
        if (releasing_)
            send_bound(sig_event_rel{.cause = own_cause_});
        return;
    }
    if (!signaling_)
        return;
    if (e.is<sig_event_listen>()) {
        signaling_->listener_ = this;
    } else if (e.is<sig_event_listen_cancel>()) {
        signaling_->listener_ = {};
        send_bound(sig_event_listen_cancel_complete{});
    } else if (const auto* accept = e.as<sig_event_accept>()) {
        signaling_->refusal = accept->cause;
        if (accept->taker)
            signaling_->taker_ = signaling_->calls_.at(accept->taker).second;
        return;
    } else if (const auto* setup = e.as<sig_event_setup>()) {
        signaling_->untaken_.emplace(setup->reference, signaling_->calls_.at(this).second);
    } else if (e.is<sig_event_rel, sig_event_disc>()) {
        const auto* disc = e.as<sig_event_disc>();
        over_ |= !disc || !disc->in_band_info;
        if (over_ && !slow)
            release();
    } else if (const auto* asked = e.as<sig_event_channels>(); asked && signaling_->has_media) {
        if (asked->media.command == channels_command::proposal)
            send_bound(sig_event_channels{app_media(channels_command::select)});
        else if (asked->media.command == channels_command::request)
            send_bound(sig_event_channels{app_media(channels_command::proposal)});
    } else if (unreachable) {
        own_cause_ = cause_ie::of(cause_no_route_to_destination);
        release();
    }
    events.push_back(std::move(e));
}

// ---- A signaling

call* fake_signaling::create_call(serial& user, context_t context, uint32_t, const char*, bool) {
    if (full)
        return nullptr;
    const auto made = std::make_shared<fake_call>(*this);
    made->bind(user, context);
    calls_[made.get()] = {++last_number_, made};
    return made.get();
}

fake_call_ptr fake_signaling::offer(sig_event_setup setup) {
    if (listener_)
        listener_->send_bound(std::move(setup));
    serial_queue_run();
    return std::move(taker_);
}

fake_call_ptr fake_signaling::take_call(context_t reference) {
    serial_queue_run();
    const auto oldest = untaken_.lower_bound(reference);
    if (oldest == untaken_.end() || oldest->first != reference)
        return nullptr;
    return std::move(untaken_.extract(oldest).mapped());
}

std::vector<fake_call_ptr> fake_signaling::open_calls() const {
    std::map<uint64_t, fake_call_ptr> by_age;
    for (const auto& [address, numbered] : calls_)
        if (address != listener_)
            by_age.insert(numbered);
    std::vector<fake_call_ptr> open;
    for (const auto& [number, each] : by_age)
        open.push_back(each);
    return open;
}

void fake_signaling::come_up(ras_event_registration_up up) {
    registration_ = std::move(up);
    send_bound(*registration_);
    serial_queue_run();
}

void fake_signaling::serial_event(serial*, event& e) {
    if (e.is<ras_event_unregister>())
        send_bound(ras_event_unregister_confirm{});
    const auto* close = e.as<serial_event_close>();
    if (!close)
        return events.push_back(std::move(e));
    if (const auto closed = calls_.extract(close->closing))
        closed.mapped().second->closed_ = true;
}

// ---- The stack

signaling* fake_stack::create_voip_signaling(const signaling_config& config) {
    if (reuses_signalings && config.existing) {
        auto& old = static_cast<fake_signaling&>(*config.existing);
        if (old.registration_)
            old.send_bound(*old.registration_);
        return &old;
    }
    fake_signaling& made = *signalings.emplace_back(std::make_unique<fake_signaling>(config.name));
    made.config = config;
    made.bind(*config.user, config.context);
    return &made;
}

serial* fake_stack::create_gatekeeper(const char*, serial& user, context_t context, const char*) {
    gatekeeper.unbind();
    gatekeeper.bind(user, context);
    return &gatekeeper;
}

context_t fake_stack::admit(std::string_view alias, ras_event_registration request) {
    if (sig_party::from_text(alias).name)
        alias_list_put_h323(request.alias, alias);
    else
        alias_list_put_e164(request.alias, alias);
    const size_t heard_before = gatekeeper.events.size();
    gatekeeper.send_bound(std::move(request));
    serial_queue_run();
    for (const event& e : std::span(gatekeeper.events).subspan(heard_before))
        if (const auto* confirm = e.as<ras_event_registration_confirm>())
            return confirm->reference;
    return 0;
}

void fake_stack::unregister(context_t reference) {
    gatekeeper.send_bound(ras_event_unregistration{.reference = reference});
    serial_queue_run();
}

void fake_stack::serial_event(serial*, event& e) {
    if (const auto* close = e.as<serial_event_close>())
        std::erase_if(signalings, [&](const auto& each) { return each.get() == close->closing; });
}

} // namespace tarv_os
