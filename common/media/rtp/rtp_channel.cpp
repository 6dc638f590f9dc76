#include "common/media/rtp/rtp_channel.h"

#include "common/media/rtp/stun_server.h"
#include "common/os/module.h"
#include "common/protocol/inet/dns_event.h"

namespace tarv_os {

namespace {

// A channel that was lent (see media_channel::bind) sends this to itself when it returns. Arrives
// right after the owner has received CHANNEL_MEDIA_UNBIND_COMPLETE.
struct rtp_event_returned {
    static constexpr event_type type{0x8ff};
};

} // namespace

media_channel* make_rtp_channel(media_user& maker, const rtp_channel_config& config,
                                const media_services& services) {
    return rtp_channel::create(maker, config, services);
}

media_channel* rtp_channel::create(media_user& maker, const rtp_channel_config& config,
                                   const media_services& services) {
    const ip_family primary = rtp_sockets::primary_for(config.addr, services);
    if (primary == ip_family::v6 && !services.ipv6)
        return nullptr;
    auto* made = new rtp_channel(maker.media_owner(), config, services, primary);
    made->start(maker, services.resolver);
    return made;
}

rtp_channel::rtp_channel(const serial& owner, const rtp_channel_config& config,
                         const media_services& services, ip_family primary)
    : serial(*services.module, "MEDIA-CH", owner.level()), module_(services.module),
      user_(config.user), sockets_(*this, services, primary, config.t38),
      capture_(*this, services.files, config), ice_(*this, sockets_, *this, config.ice_trace),
      security_(*this, *this, config, services),
      rtcp_(*this, *this, sockets_, peer_, sender_, receiver_), dtmf_(*this, *this, sender_),
      receiver_(*this, *this, peer_), sender_(*this, *this, receiver_),
      t38_(*this, *this, config.t38_trace, config.flags & channels::t38_pass_through),
      sctp_(*this, *this, config.dtls_trace) {
    ice_.settings = {.disabled = services.ice_disabled || config.flags & channels::no_ice,
                     .addr = config.addr,
                     .primary = primary};
}

rtp_channel::~rtp_channel() {
    watch("_rtp_channel");
}

void rtp_channel::start(media_user& maker, serial* resolver) {
    constexpr context_t stun_lookup = 1000;
    sockets_.create_first();
    text setting = maker.get_stun_server();
    if (!setting)
        setting = ask(*module_.get(), channel_event_media_get_stun{}).server;
    const stun_servers stun = stun_servers::parse(setting);
    if (!stun.host_name || resolver) // a server given by name needs a resolver
        ice_.settings.servers = stun.servers;
    resolving_ = stun.host_name && resolver;
    if (resolving_)
        send(*resolver, dns_event_gethostbyname{.name = stun.host_name, .context = stun_lookup});
    sockets_.bind_first();
    rtcp_.start_clock();
}

void rtp_channel::serial_event(serial* sender, event& e) {
    if (const std::optional<media_arrival> arrival = sockets_.socket_event(sender, e)) {
        if (state_ < state::closing)
            on_datagram(*arrival, e);
        return;
    }
    if (const auto* found = e.as<dns_event_gethostbyname_result>())
        on_stun_address(*found);
    else if (e.is<rtp_event_returned>() && !returning_to_.get())
        close();
    else if (!capture_.file_event(sender, e))
        security_.rsa_event(e);
    update_state();
}

void rtp_channel::on_stun_address(const dns_event_gethostbyname_result& e) {
    if (!std::exchange(resolving_, false))
        return;
    media_port& server = ice_.settings.servers[0];
    if (!ip_addr_is_any(e.addr)) {
        server.addr = e.addr;
    } else if (e.result != dns_result::success) {
        server.port = 0;
        alarm(media_alarm::stun_name, "DNS name of STUN server could not be resolved");
    }
}

void rtp_channel::update_state() {
    if (resolving_)
        return;
    if (state_ == state::preparing && sockets_.all_bound()) {
        state_ = state::ready;
        activate();
    } else if (state_ == state::closing && sockets_.empty() && !capture_.has_file() &&
               !security_.awaits_rsa()) {
        state_ = state::closed;
        send(module_.get() ? *module_.get() : close_receiver(), serial_event_close{this});
    }
}

void rtp_channel::activate() {
    if (state_ == state::ready)
        security_.initialize();
}

// ---- Lending

bool rtp_channel::bind(serial& binder) {
    reports_to = nullptr;
    kernel::change_irql();
    send(binder, channel_event_media_bind_complete{this});
    return true;
}

// Returns the channel to its owner. If the owner no longer exists, closes the channel, because no
// other object would.
void rtp_channel::media_unbind(serial& owner) {
    reports_to = nullptr;
    returning_to_ = &owner;
    if (!returning_to_.get())
        return close();
    kernel::change_irql();
    send(owner, channel_event_media_unbind_complete{});
    post(*this, rtp_event_returned{});
}

// ---- The end

void rtp_channel::close() {
    constexpr uint32_t longest_silence = 10 * timestamps_per_second;
    if (state_ >= state::closing)
        return;
    state_ = state::closing;
    if (connected_since_ && direction_.receives &&
        kernel::get_timestamp() - *connected_since_ > longest_silence && !receiver_.packets() &&
        carries_audio())
        alarm(media_alarm::no_media, "No Media Data received");
    reports_to = nullptr;
    user_ = {};
    started_ = false;
    ice_.abort_connect();
    sockets_.shutdown();

    ice_.stop_timer();
    security_.close();
    rtcp_.stop_timer();
    dtmf_.stop_timer();
    receiver_.stop_timer();
    sender_.stop_timer();
    t38_.stop_timers();
    sctp_.stop_timer();

    capture_.end();
    kernel::change_irql();
    update_state();
}

void rtp_channel::alarm(media_alarm code, const char* text) {
    if (reports_to)
        reports_to->media_error(static_cast<uint32_t>(code), text, "RTP");
}

void rtp_channel::describe(const void* object, packet& into) {
    const auto& c = *static_cast<const rtp_channel*>(object);
    const rtp_source& source = c.receiver_.source;
    into.put_tail(lib_string(
        "%s payload=%x,dst=%#a:%u,port=%u,x_seq=%u,r_seq=%u r_total=%i r_lost=%i r_jitter=%i [ms]",
        c.name(), c.payload_types_.coder, c.peer_.ports().addr, c.peer_.ports().rtp,
        c.sockets_.port_of(media_flow::rtp), c.sender_.sequence(), source.highest_sequence,
        c.receiver_.packets(), c.receiver_.lost(), source.jitter / 8));
    into.put_tail(", medialib=" + (c.reports_to ? c.reports_to->media_owner_name() : "0"));
    into.put_tail(c.security_.description());
}

} // namespace tarv_os
