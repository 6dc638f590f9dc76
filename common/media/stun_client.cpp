#include "common/media/stun_client.h"

#include "common/os/debug.h"
#include "common/os/timer.h"
#include "common/protocol/inet/socket.h"

#include <algorithm>

namespace tarv_os {

namespace {

constexpr uint32_t stun_retransmit_ticks = 25;
constexpr unsigned stun_transmissions = 5;

struct nat_type_names {
    const char* in_status;
    const char* in_trace;
};

const nat_type_names& names_of_nat_type(stun_nat_type type) {
    static constexpr nat_type_names names[] = {
        {"Unknown", "Unknown"},
        {"Blocked", "Blocked"},
        {"Symmetric firewall", "Symmetric Firewall"},
        {"Open internet", "Open Internet"},
        {"Symmetric NAT", "Symmetric NAT"},
        {"Full cone NAT", "Full Cone NAT"},
        {"Address restricted NAT", "Restricted NAT"},
        {"Port restricted NAT", "Port Restricted NAT"},
    };
    const auto index = static_cast<size_t>(type);
    if (index >= std::size(names))
        assertion_failed("NAT type strings out of date!");
    return names[index];
}

} // namespace

const char* stun_nat_type_name(stun_nat_type type) {
    return names_of_nat_type(type).in_status;
}

void stun_event_discovery_result::trace(trace_text& out) const {
    out.print("STUN_DISCOVERY_RESULT (%s)", names_of_nat_type(nat_type).in_trace);
}

// The tests of a discovery. Their numbers appear in traces.
enum class stun_test : uint8_t {
    mapping = 1,    // which source address does the server see?
    firewall,       // no NAT found: do responses from another address arrive?
    cone,           // NAT found: do responses from another address arrive?
    second_mapping, // does the server's other address see the same source address?
    port_filter,    // do responses from another port arrive?
};

static stun_change change_asked_by(stun_test test) {
    switch (test) {
    case stun_test::firewall:
    case stun_test::cone:
        return stun_change::address_and_port;
    case stun_test::port_filter:
        return stun_change::port;
    case stun_test::mapping:
    case stun_test::second_mapping:
        break;
    }
    return stun_change::nothing;
}

// One discovery of the NAT and the public address.
class stun_query {
public:
    MEM_CLASS(stun_query, "stun_query")

    struct place {
        ip_addr addr;
        uint16_t port = 0;
        friend bool operator==(const place&, const place&) = default;
    };

    stun_query(serial& client, context_t number, serial* requester, const place& server)
        : number(number), requester(requester), server(server), timer(client, number) {}

    const place& destination() const {
        return test == stun_test::second_mapping ? changed : server;
    }

    const context_t number;
    const serial_ref requester;
    const place server;
    place mapped; // `mapped`, `changed` and `translated` are results of the first test
    place changed;
    bool translated = true;

    stun_test test = stun_test::mapping;
    stun_transaction transaction{};
    unsigned transmissions = 0;
    p_timer timer;
};

// Owns the socket for the client. The socket takes time to close, so this object may outlive the
// client.
class stun_shadow final : public serial {
public:
    MEM_CLASS(stun_shadow, "stun_shadow")

    // Returns null if the provider can't create a socket.
    static stun_shadow* create(stun_client& client, socket_provider& provider) {
        std::unique_ptr<stun_shadow> made = std::make_unique<stun_shadow>(client, provider);
        if (!made->socket_.get())
            return nullptr;
        made->to_socket(socket_event_bind{});
        made->to_socket(socket_event_connect{});
        return made.release();
    }

    stun_shadow(stun_client& client, socket_provider& provider)
        : serial("STUN_SHADOW", client.level(), client.trace, client.owner()), client_(&client),
          provider_(&provider),
          socket_(provider.create_socket(socket_type::datagram, socket_option::auto_recv, *this, 0,
                                         "STUN_SOCK", client.trace)) {}

    void to_socket(event e) { send(socket_, std::move(e)); }

    void on_client_gone() {
        client_ = nullptr;
        if (socket_.get())
            to_socket(socket_event_shutdown{});
        else
            end();
    }

    void serial_event(serial* sender, event& e) override {
        if (e.is<socket_event_shutdown>())
            on_shutdown();
        else if (client_)
            client_->serial_event(sender, e);
    }

private:
    void on_shutdown() {
        if (serial* closed = socket_.get())
            send(provider_, serial_event_close{.closing = closed});
        if (client_)
            client_->on_socket_gone();
        end();
    }
    void end() { delete_closed(serial_event_close{.closing = this}); }

    stun_client* client_;
    const serial_ref provider_;
    const serial_ref socket_;
};

stun_client::stun_client(module_entity* owner, const char* name, bool traced,
                         socket_provider* provider)
    : serial(name, 0, traced, owner), provider_(provider) {
    if (provider)
        shadow_ = stun_shadow::create(*this, *provider);
}

stun_client::~stun_client() {
    if (shadow_)
        shadow_->on_client_gone();
}

void stun_client::serial_event(serial* sender, event& e) {
    dispatch<&stun_client::on_discovery, &stun_client::on_bind_result, &stun_client::on_response>(
        *this, e, sender);
}

void stun_client::on_bind_result(socket_event_bind_result& e, serial*) {
    local_port_ = e.local_port;
}

void stun_client::on_socket_gone() {
    shadow_ = nullptr;
    local_port_ = 0;
    while (!queries_.empty())
        finish(*queries_.begin()->second, stun_nat_type::unknown);
}

ip_addr stun_client::local_addr_towards(const ip_addr& server) {
    serial* provider = provider_.get();
    return provider ? ask(*provider, socket_event_get_local_addr{.remote_addr = server}).addr
                    : ip_addr{};
}

void stun_client::on_discovery(stun_event_discovery& e, serial* requester) {
    if (!local_port_ || ip_addr_is_any(local_addr_towards(e.addr))) {
        send(serial_ref(requester), stun_event_discovery_result{.addr = e.addr, .port = e.port});
        return;
    }
    const context_t number = ++last_query_;
    auto& query = queries_[number] =
        std::make_unique<stun_query>(*this, number, requester, stun_query::place{e.addr, e.port});
    start_test(*query, stun_test::mapping);
}

void stun_client::start_test(stun_query& query, stun_test test) {
    query.test = test;
    query.transaction = stun_classic_transaction();
    query.transmissions = 0;
    trace("Send Test.%u to %#a:%u ...", test, query.destination().addr, query.destination().port);
    transmit(query);
}

void stun_client::transmit(stun_query& query) {
    ++query.transmissions;
    query.timer.start(stun_retransmit_ticks);
    shadow_->to_socket(socket_event_sendto{
        .addr = query.destination().addr,
        .port = query.destination().port,
        .data = stun_classic_request(query.transaction, change_asked_by(query.test))});
}

void stun_client::on_response(socket_event_recvfrom_result& e, serial*) {
    const auto response = stun_read_classic_response(e.data);
    if (!response || response->attributes.empty())
        return;
    const auto found = std::ranges::find_if(queries_, [&](const auto& running) {
        return running.second->transaction == response->transaction;
    });
    if (found == queries_.end())
        return;

    stun_query& query = *found->second;
    for (const stun_address_attribute& attribute : response->attributes) {
        trace("Test.%u response: attr_type: %u, attr_len: %u, addr_type: %u, addr: %#a:%u",
              query.test, attribute.type, attribute.length, attribute.ipv4, attribute.address,
              attribute.port);
        if (const auto result = evaluate(query, attribute))
            return finish(query, *result);
    }
    if (query.test == stun_test::mapping)
        start_test(query, query.translated ? stun_test::cone : stun_test::firewall);
    else
        // The NAT uses the same source address for both addresses of the server.
        start_test(query, stun_test::port_filter);
}

// Returns the type of NAT if the attribute determines it.
std::optional<stun_nat_type> stun_client::evaluate(stun_query& query,
                                                   const stun_address_attribute& attribute) {
    const stun_query::place received{attribute.address, attribute.port};
    const bool is_mapping = attribute.type == stun_address_attribute::mapped_address;
    switch (query.test) {
    case stun_test::mapping:
        if (is_mapping) {
            query.mapped = received;
            query.translated =
                received != stun_query::place{local_addr_towards(query.server.addr), local_port_};
        } else if (attribute.type == stun_address_attribute::changed_address) {
            query.changed = received;
        }
        break;
    case stun_test::firewall:
        return stun_nat_type::open_internet;
    case stun_test::cone:
        return stun_nat_type::full_cone_nat;
    case stun_test::second_mapping:
        if (is_mapping && received != query.mapped)
            return stun_nat_type::symmetric_nat;
        break;
    case stun_test::port_filter:
        return stun_nat_type::address_restricted_nat;
    }
    return {};
}

void stun_client::serial_timeout(context_t number) {
    const auto found = queries_.find(number);
    if (found == queries_.end())
        return;
    stun_query& query = *found->second;
    trace("Timeout Test.%u ...", query.test);
    if (query.transmissions >= stun_transmissions)
        return on_no_answer(query);
    trace("Re-Send Test.%u ...", query.test);
    transmit(query);
}

void stun_client::on_no_answer(stun_query& query) {
    switch (query.test) {
    case stun_test::mapping:
        return finish(query, stun_nat_type::blocked);
    case stun_test::firewall:
        return finish(query, stun_nat_type::symmetric_firewall);
    case stun_test::cone:
        return start_test(query, stun_test::second_mapping);
    case stun_test::second_mapping:
        return finish(query, stun_nat_type::symmetric_nat);
    case stun_test::port_filter:
        return finish(query, stun_nat_type::port_restricted_nat);
    }
}

void stun_client::finish(stun_query& query, stun_nat_type result) {
    send(query.requester, stun_event_discovery_result{.nat_type = result,
                                                      .addr = query.server.addr,
                                                      .port = query.server.port});
    queries_.erase(context_t{query.number});
}

} // namespace tarv_os
