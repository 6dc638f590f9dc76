// A transport that has no interfaces and endpoints.
#pragma once

#include "common/protocol/sip/transport/sip_transport.h"

namespace tarv_os {

struct plain_transport final : sip_transport {
    using sip_transport::sip_transport;
    sip_transaction_user* owner = nullptr; // gets all new requests

    sip_transaction_user* find_owner(const sip_new_request&) override { return owner; }
    bool is_follow_up(const SIPMessage&) const override { return false; }
    bool in_use() const override { return true; }
    void drop_endpoints() override {}
    void update_users() override {}
    void connection_lost(tsip_conn_ref) override {}
    std::optional<proxy_domain> domain_of_proxy(std::string_view) const override { return {}; }
};

} // namespace tarv_os
