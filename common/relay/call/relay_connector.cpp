#include "common/relay/call/relay_connector.h"

#include "common/relay/call/relay_context.h"
#include "common/relay/call/relayfty.h"

namespace tarv_os {

bool relay_connector::is_incoming() const {
    return this == &entity.incoming;
}

relay_connector& relay_connector::other() const {
    return is_incoming() ? entity.outgoing : entity.incoming;
}

call_link<relay_connector> relay_connector::link() {
    return entity.link_to(*this);
}

// ---- The stack's objects

leg_line& relay_connector::line() {
    if (!line_) {
        line_ = std::make_unique<leg_line>(entity.relay.self, *this);
        entity.relay.calls.add_line(*line_);
    }
    return *line_;
}

bool relay_connector::create_call(const shared_signaling& on, uint32_t options, const char* name) {
    return line().end.create_call(on, options, name);
}

bool relay_connector::create_channel(int kind, const char* name) {
    return line().end.create_channel(kind, name);
}

void relay_connector::create_facility_entity(signaling& of) {
    serial& relay = entity.relay.self;
    if (!facilities())
        line().facilities = of.create_facility_entity(relay, line().context, entity.id, "FTY",
                                                      relay.trace || of.trace);
}

void relay_connector::close_channel() {
    if (line_)
        line_->end.close_channel();
}

void relay_connector::close() {
    if (line_)
        entity.relay.calls.remove_line(*line_);
    line_.reset();
}

bool relay_connector::speaks(voip_protocol protocol) const {
    return line_ && line_->end.stack() && line_->end.stack()->get_prot() == protocol;
}

// ---- The counter

void relay_connector::count_on(const std::string& counter) {
    entity.relay.routes.count_call(counter_ = counter);
}

void relay_connector::release_counter() {
    entity.relay.routes.release_call(std::exchange(counter_, {}));
}

// ---- Events

void relay_connector::send(event e) {
    if (line_)
        line_->end.send(std::move(e));
}

void relay_connector::deliver(event e) {
    if (hook)
        hook->user_event(std::move(e));
    else
        send(std::move(e));
}

void relay_connector::send_to_channel(event e) {
    if (line_)
        line_->end.send_to_channel(std::move(e));
}

void relay_connector::send_coder_settings(const leg_media_settings& settings) {
    send_to_channel(channel_event_init{settings.general});
    send_to_channel(channel_event_init{settings.local});
}

void relay_connector::play(std::optional<tone> which) {
    playing = which;
    if (which)
        send_to_channel(ph_event_tone_on(country_tone(at.tones, *which)));
    else
        send_to_channel(ph_event_tone_off{});
}

packet relay_connector::encode(const event& facility) const {
    return facilities() ? facilities()->encode(facility) : packet();
}

packet_list relay_connector::encode_alone(const event& facility) const {
    packet_list list;
    if (packet encoded = encode(facility))
        list.add(std::move(encoded));
    return list;
}

bool relay_connector::send_facility(const event& facility) {
    packet_list encoded = encode_alone(facility);
    if (encoded.empty())
        return false;
    send(sig_event_facility{std::move(encoded)});
    return true;
}

// ---- Moving

void relay_connector::claim() {
    if (line_)
        line_->leg = this;
    if (hook)
        hook->hook_into(*this);
}

void relay_connector::exchange(relay_connector& with) {
    std::swap<leg_facts>(*this, with);
    std::swap(line_, with.line_);
    std::swap(counter_, with.counter_);
    std::swap(hook, with.hook);
    claim();
    with.claim();
}

void relay_connector::take_line_of(relay_connector& former) {
    close();
    line_ = std::move(former.line_);
    counter_ = std::exchange(former.counter_, {});
    claim();
}

} // namespace tarv_os
