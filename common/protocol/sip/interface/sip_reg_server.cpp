#include "common/protocol/sip/interface/sip_reg_server.h"

#include "common/protocol/sip/message/sip_headers.h"

#include <algorithm>

namespace tarv_os {

void sip_reg_server::configure(const sip_socket_addr& addr, const text& name) {
    configured_ = addr;
    configured_name_ = name;
    redirections_.clear();
}

bool sip_reg_server::use(const sip_socket_addr& addr, const text& name) {
    name_ = name;
    return std::exchange(addr_, addr) != addr;
}

bool sip_reg_server::use_next(uint16_t default_port) {
    redirected_ = !redirections_.empty();
    if (!redirected_)
        return use(configured_, configured_name_);
    const sip_target_uri next = std::move(redirections_.front());
    redirections_.pop_front();
    return use({next.addr, next.port ? next.port : default_port}, next.host);
}

static sip_target_uri redirection_to(const SIP_Contact& contact) {
    sip_target_uri target = sip_parse_target_uri(contact.address);
    const sip_host_cache::entry* known = sip_host_cache::instance().find_addr(target.host);
    if (ip_addr_is_any(target.addr) && known) {
        target.addr = known->addr;
        target.port = target.port ? target.port : known->port;
    }
    return target;
}

bool sip_reg_server::redirect(const SIPMessage& response) {
    constexpr size_t most_redirections = 2;
    std::vector<SIP_Contact> contacts = SIP_Contact::all(response);
    std::ranges::stable_sort(contacts, std::greater(), &SIP_Contact::get_q);

    redirections_.clear();
    for (size_t n = 0; n < std::min(contacts.size(), most_redirections); ++n)
        if (sip_target_uri target = redirection_to(contacts[n]); !ip_addr_is_any(target.addr))
            redirections_.push_back(std::move(target));
    return !contacts.empty();
}

} // namespace tarv_os
