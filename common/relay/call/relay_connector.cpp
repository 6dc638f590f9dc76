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

const gk_interface* relay_connector::interface() const {
    return entity.relay.interfaces.find(at.id);
}

call_link<relay_connector> relay_connector::link() {
    return entity.link_to(*this);
}

// ---- The stack's objects

leg_connection& relay_connector::connection() {
    if (!connection_) {
        connection_ = std::make_unique<leg_connection>(entity.relay.self, *this);
        entity.relay.calls.add_connection(*connection_);
    }
    return *connection_;
}

bool relay_connector::create_call(const shared_signaling& on, uint32_t options, const char* name) {
    return connection().handle.create_call(on, options, name);
}

bool relay_connector::create_channel(int kind, const char* name) {
    return connection().handle.create_channel(kind, name);
}

void relay_connector::create_facility_entity(signaling& of) {
    serial& relay = entity.relay.self;
    if (!facilities())
        connection().facilities = of.create_facility_entity(relay, connection().context, entity.id,
                                                            "FTY", relay.trace || of.trace);
}

void relay_connector::close_channel() {
    if (connection_)
        connection_->handle.close_channel();
}

void relay_connector::close() {
    if (connection_)
        entity.relay.calls.remove_connection(*connection_);
    connection_.reset();
    stop_counting();
}

bool relay_connector::is_in_use() const {
    return has_call() || hook;
}

bool relay_connector::uses(voip_protocol protocol) const {
    return connection_ && connection_->handle.stack() &&
           connection_->handle.stack()->get_prot() == protocol;
}

// ---- The counter

void relay_connector::count_on(const std::string& counter) {
    entity.relay.routes.count_call(counter_ = counter);
    is_counted_ = true;
}

void relay_connector::stop_counting() {
    if (std::exchange(is_counted_, false))
        entity.relay.routes.release_call(counter_);
}

void relay_connector::release_counter() {
    stop_counting();
    counter_.clear();
}

// ---- Events

void relay_connector::send(event e) {
    if (connection_)
        connection_->handle.send(std::move(e));
}

void relay_connector::deliver(event e) {
    if (hook)
        hook->user_event(std::move(e));
    else
        send(std::move(e));
}

void relay_connector::send_to_channel(event e) {
    if (connection_)
        connection_->handle.send_to_channel(std::move(e));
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

void relay_connector::rebind() {
    if (connection_)
        connection_->leg = this;
    if (hook)
        hook->hook_into(*this);
}

void relay_connector::exchange_party(relay_connector& with) {
    std::swap<leg_properties>(*this, with);
    std::swap(connection_, with.connection_);
    std::swap(counter_, with.counter_);
    std::swap(is_counted_, with.is_counted_);
    std::swap(hook, with.hook);
    rebind();
    with.rebind();
}

void relay_connector::adopt_connection_of(relay_connector& former) {
    close();
    connection_ = std::move(former.connection_);
    counter_ = std::exchange(former.counter_, {});
    is_counted_ = std::exchange(former.is_counted_, false);
    rebind();
}

} // namespace tarv_os
