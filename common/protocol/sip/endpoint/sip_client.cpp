// Lifetime and address of an endpoint.
#include "common/protocol/sip/endpoint/sip_client.h"

#include "common/lib/enum_words.h"
#include "common/protocol/sip/endpoint/sip_registrar.h"
#include "common/protocol/sip/interface/sip_reg.h"
#include "common/protocol/sip/interface/sip_request_filter.h"
#include "common/protocol/sip/interface/sip_signaling.h"
#include "common/protocol/sip/message/sip_headers.h"
#include "common/protocol/sip/message/sip_uri.h"
#include "common/protocol/sip/provider/sip_name_lookup.h"
#include "common/protocol/sip/provider/sip_options_answer.h"

namespace tarv_os {

static unsigned living_endpoints = 0;
static uint64_t last_endpoint_rank = 0;

// ---- Lifetime

sip_client::sip_client(sip_port& port, const sip_new_client& peer)
    : serial("SIP-CLIENT", port.level(), port.trace, port.owner()), note(port.provider.note),
      provider(port.provider), aor(peer.aor), domain(SIP_URI(aor).host), rank(++last_endpoint_rank),
      source_port(peer.source_port), remote_cert_name(peer.remote_cert_name),
      behind_nat(peer.behind_nat) {
    note("SIP-Client(%s.%u) <%s> ...", name(), level(), aor);
    transport = &port;
    ++living_endpoints;
}

sip_client::~sip_client() {
    if (!std::exchange(ended_, true))
        end_life();
}

unsigned sip_client::count() {
    return living_endpoints;
}

uint32_t sip_client::load_allowance() {
    constexpr uint32_t seconds_per_hundred = 20;
    return seconds_per_hundred * (living_endpoints / 100);
}

void sip_client::serve_at(sip_signaling* interface) {
    sig_app_ = interface;
}

void sip_client::unregister() {
    if (std::exchange(ended_, true))
        return;
    const sip_registrar* registrar = registration.registrar();
    note_function("unregister", "registrar=0x%X ...", registrar ? mem_stamp(registrar) : 0);
    calls.unbind_all();
    if (state_ != state_id::idle) {
        subscriptions.notify_terminated();
        set_state(state_id::idle);
    }
    registration.end();
    end_life();
    port().endpoints.end(*this);
}

void sip_client::end_life() {
    note("SIP-Client(%s.%u) <%s> deleting ...", name(), level(), aor);
    transport->forget_user(*this);
    subscriptions.clear();
    --living_endpoints;
}

void sip_client::unregister_if_unused() {
    if (state_ == state_id::idle && calls.empty() && !calls.replacing())
        unregister();
}

// Limits the lifetime of an endpoint that has no call, because an unauthenticated request can
// create one.
void sip_client::expire_soon() {
    constexpr uint32_t seconds = 32;
    if (state_ == state_id::idle && calls.empty())
        expiry_timer_.start(seconds * ticks_per_second);
}

constexpr enum_words<sip_client::state_id> endpoint_state_names{"Idle", "Registering",
                                                                "Registered"};

void sip_client::set_state(state_id next) {
    if (next != state_)
        trace("SIP-Client(%s.%u) %s->%s", name(), level(), endpoint_state_names[state_],
              endpoint_state_names[next]);
    state_ = next;
}

void sip_client::update() {
    trace = provider.trace;
    note = provider.note;
    calls.update();
}

void sip_client::serial_timeout(context_t timer) {
    if (ended_)
        return;
    if (timer != expiry_timer_id)
        subscriptions.on_timer(timer);
    else if (registered())
        registration.expired();
    else
        unregister_if_unused();
}

// ---- Address

void sip_client::set_addr_port(const sip_socket_addr& to, const text& host) {
    note_function("set_addr_port", "%#a:%u(%s) ...", to.addr, to.port, host);
    remote_ = {to.addr, to.port ? to.port : provider.default_port()};
    host_name_ = host;
    const sip_reg* reg =
        sig_app && sig_app->config.registers() ? sig_app->registrations.current() : nullptr;
    if (reg && !ip_addr_is_any(reg->identity.local.addr))
        local_ = reg->identity.local;
    else
        local_ = {provider.get_local_addr(to.addr).addr, port().local_port()};
    port().endpoints.update_indexes(*this);
}

bool sip_client::matches_addr(const sip_socket_addr& named) const {
    return named.addr == remote_.addr &&
           (!named.port || named.port == remote_.port || named.port == source_port);
}

sip_destination sip_client::destination() const {
    return {.connection = connection_,
            .addr = remote_.addr,
            .port = remote_.port,
            .alt_port = source_port,
            .name = host_name_};
}

sip_tac& sip_client::new_request() {
    return sip_tac::create(*this, next_cseq(), destination());
}

std::string sip_client::get_user_agent() {
    return sig_app ? std::string(sig_app->user_agent().view()) : std::string();
}

std::string sip_client::get_local_addr_text() {
    return lib_string("%#a", local_.addr);
}

// ---- OPTIONS

void sip_client::recv_options(sip_tas& tas, SIPMessage& request) {
    note_function("recv_options");
    if (!sig_app || SIP_Content_Type(request).type != sip_content_type::own_data ||
        !admission.interface_accepts(tas) || sip_bypasses_server(*sig_app, tas.source_addr()))
        return sip_answer_options(tas, request);
    if (!admission.require_address_or_credentials(tas, request))
        return;
    if (std::optional<ras_event_tarvelonics_data> data = sip_read_own_data(request)) {
        data->reference = registration.handle();
        sig_app->send_bound(std::move(*data));
    }
    tas.xmit_response(200);
}

// ---- Names

bool sip_client::look_up(str::view host, sip_server_transaction& waiting, uint16_t port) {
    const sip_dns_query_context query{.owner = this,
                                      .name = std::string(host),
                                      .qtype = dns_type::srv,
                                      .port = port,
                                      .waiting = &waiting};
    return provider.dns().ask(provider.srv_prefix() + query.name, query);
}

void sip_client::dns_result(const dns_event_query_result& answer,
                            const sip_dns_query_context& query) {
    note_function("serial_event", "event.type=0x%X ...", answer.type.number);
    note_function("dns_result", "result=%u request_num=%u ...", answer.result, query.request_num);
    const std::optional<sip_socket_addr> found = sip_continue_lookup(
        provider, answer, query, {.federation = sig_app && sig_app->config.federation});
    if (!found)
        return;
    auto* waiting = static_cast<sip_server_transaction*>(query.waiting.get());
    if (!waiting || waiting->is_final())
        unregister_if_unused();
    else if (waiting->method() == sip_method::register_)
        registration.contact_resolved(*found, query.name);
    else
        admission.sender_looked_up(*waiting, found->addr);
}

} // namespace tarv_os
