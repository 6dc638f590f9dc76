// Sends questions to the DNS servers, each only once. After a timeout, the next question goes to
// the other server.
#pragma once

#include "common/os/timer.h"
#include "common/protocol/inet/dns/dns_message.h"
#include "common/protocol/inet/socket.h"

#include <map>

namespace tarv_os {

class dns_resolver;

struct dns_question {
    serial_ref asker;
    text name;
    context_t context = 0;
    dns_type type = dns_type::a;
    bool wants_host = false; // the answer is one address
    bool recursion = true;
    uint32_t timeout_ms = 0; // 0: the default timeout
};

class dns_req final : public serial {
public:
    MEM_CLASS(dns_req, "dns_req")

    dns_req(dns_resolver& resolver, const serial& parent, uint16_t id, dns_question question,
            const ip_addr& server);
    ~dns_req() override { timer_.stop(); } // scripts see that the timer stops

    const uint16_t id;
    const dns_question question;
    const ip_addr server;
    bool asks_secondary = false;

private:
    void serial_timeout(context_t) override;

    dns_resolver& resolver_;
    p_timer timer_{*this};
};

// Sends requests to DNS servers. `module` is the sender of the answers, and the user of the socket.
class dns_resolver {
public:
    dns_resolver(serial& module, const char* ip_instance);
    ~dns_resolver();

    void ask(dns_question question); // the user always gets an answer, even on failure
    void answer(const dns_question& question, dns_result result, dns_sections sections = {});

    void on_bound();
    void on_datagram(const socket_event_recvfrom_result& e);
    void on_timeout(const dns_req& request);

    enum class server : bool { primary, secondary };
    ip_addr address_of(server which) const; // as the IP stack has stored it

private:
    std::optional<uint16_t> free_id() const;
    void change_server();
    // False if the response is malformed.
    bool handle_response(const socket_event_recvfrom_result& e);

    serial& module_;
    const text ip_instance_;
    serial_ref provider_;
    serial_ref socket_;
    server current_ = server::primary;
    std::map<uint16_t, std::unique_ptr<dns_req>> requests_;
};

} // namespace tarv_os
