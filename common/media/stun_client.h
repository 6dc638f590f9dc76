// Detects the type of NAT between us and a STUN server (RFC 3489, section 10.1).
#pragma once

#include "common/lib/format.h"
#include "common/media/stun_classic.h"

#include <map>

namespace tarv_os {

class socket_provider;
class stun_query;
class stun_shadow;
struct socket_event_bind_result;
struct socket_event_recvfrom_result;
enum class stun_test : uint8_t;

enum class stun_nat_type : uint32_t {
    unknown,
    blocked,
    symmetric_firewall,
    open_internet,
    symmetric_nat,
    full_cone_nat,
    address_restricted_nat,
    port_restricted_nat,
};
const char* stun_nat_type_name(stun_nat_type type);

struct stun_event_discovery {
    static constexpr event_type type{0x2500, "STUN_DISCOVERY"};
    ip_addr addr; // address of the STUN server
    uint16_t port = 0;
};

struct stun_event_discovery_result {
    static constexpr event_type type{0x2501, "STUN_DISCOVERY_RESULT"};
    stun_nat_type nat_type = stun_nat_type::unknown;
    ip_addr addr; // address of the STUN server
    uint16_t port = 0;
    void trace(trace_text& out) const;
};

// Answers each STUN_DISCOVERY with one result. Discoveries that are still running when the client
// is destroyed get none.
class stun_client final : public serial {
public:
    MEM_CLASS(stun_client, "stun_client")

    // Without a provider every result is "Unknown".
    stun_client(module_entity* owner, const char* name, bool traced, socket_provider* provider);
    ~stun_client() override;

    void serial_event(serial* sender, event& e) override;
    void serial_timeout(context_t query) override;

private:
    void on_discovery(stun_event_discovery& e, serial* requester);
    void on_bind_result(socket_event_bind_result& e, serial*);
    void on_response(socket_event_recvfrom_result& e, serial*);

    std::optional<stun_nat_type> evaluate(stun_query& query,
                                          const stun_address_attribute& attribute);
    void start_test(stun_query& query, stun_test test);
    void transmit(stun_query& query);
    void on_no_answer(stun_query& query);
    void finish(stun_query& query, stun_nat_type result);
    void on_socket_gone();
    ip_addr local_addr_towards(const ip_addr& server);

    friend class stun_shadow;
    serial_ref provider_;
    stun_shadow* shadow_ = nullptr; // null once the socket has closed
    uint16_t local_port_ = 0;       // 0 until the socket is bound
    context_t last_query_ = 0;
    std::map<context_t, std::unique_ptr<stun_query>> queries_; // the discoveries in progress
};

} // namespace tarv_os
