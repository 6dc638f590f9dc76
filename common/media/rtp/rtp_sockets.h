// The sockets of an RTP channel.
#pragma once

#include "common/media/ice/ice_user.h"

namespace tarv_os {

// Owns the sockets of a media channel: for RTP, RTCP and perhaps T.38 one socket each over IPv4 and
// IPv6, and two for multicast. Those of the primary address family carry the media. The others are
// used if ICE selects them.
class rtp_sockets final : public ice_sockets {
public:
    static ip_family primary_for(const ip_addr& own, const media_services& services);
    rtp_sockets(serial& channel, const media_services& services, ip_family primary, bool t38);

    // These functions create and bind the first socket. The others follow when the provider has
    // answered.
    void create_first();
    void bind_first();
    bool all_bound() const { return stage_ == stage::bound; }

    // Handles the bind and shutdown events of the sockets. For a datagram, returns its addresses
    // and the socket that has received it.
    std::optional<media_arrival> socket_event(const serial* sender, const event& e);

    ip_family primary() const { return primary_; }
    void set_primary(ip_family family) { primary_ = family; }
    std::optional<ip_addr> local_address(ip_family family, socket_addr_type scope,
                                         int n) const override;
    socket* of(ip_family family, media_flow flow) const override;
    socket* of(media_flow flow) const { return of(primary_, flow); }
    uint16_t port_of(media_flow flow) const { return of(flow) ? of(flow)->local_port : 0; }
    bool has_t38() const { return t38_; }

    // These functions bind the sockets to the address at which the call receives media.
    void receive_fax(const media_port& local);
    void receive_multicast(const media_port& group);
    void receive_rtp(const media_port& local);

    void send(socket& via, event e) override; // drops the event after shutdown()
    void send_to(media_flow flow, const media_port& to, packet datagram);

    void shutdown();
    bool empty() const;

private:
    enum class stage : uint8_t { first, second, others, bound, shut_down };
    struct slot {
        socket* made = nullptr;
        socket_provider* provider = nullptr;
        media_flow flow = media_flow::rtp;
        bool binding = false;
    };
    static constexpr size_t flows = 3;
    static constexpr size_t multicast = 2 * flows; // index of the first multicast slot

    static size_t index(ip_family family) { return static_cast<size_t>(family); }
    static size_t index(ip_family family, media_flow flow) {
        return index(family) * flows + static_cast<size_t>(flow);
    }
    socket_provider* provider(ip_family family) const { return providers_[index(family)]; }
    ip_family secondary() const {
        return primary_ == ip_family::v4 ? ip_family::v6 : ip_family::v4;
    }
    void create(slot& into, ip_family family, media_flow flow, const char* name,
                uint32_t more_options = 0);
    void open(ip_family family, media_flow flow, const char* name);
    void start(slot& fresh, uint16_t port);
    void continue_setup();
    void bind_pair(size_t first, const media_port& rtp);
    void bind(const slot& which, const media_port& local);

    serial& channel_;
    const std::array<socket_provider*, 2> providers_;
    const uint32_t options_;
    const bool t38_;
    ip_family primary_;
    stage stage_ = stage::first;
    std::array<slot, multicast + 2> slots_;
};

} // namespace tarv_os
