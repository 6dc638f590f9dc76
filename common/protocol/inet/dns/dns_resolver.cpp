#include "common/protocol/inet/dns/dns_resolver.h"

#include "common/os/debug.h"
#include "common/os/module.h"
#include "common/os/vars.h"

namespace tarv_os {

constexpr uint16_t dns_server_port = 53;
constexpr uint32_t usual_dns_timeout_ms = 5000;

dns_req::dns_req(dns_resolver& resolver, const serial& parent, uint16_t id, dns_question question,
                 const ip_addr& server)
    : serial("DNS_REQ", 0, parent.trace, parent.owner()), id(id), question(std::move(question)),
      server(server), resolver_(resolver) {
    const uint32_t ms =
        this->question.timeout_ms ? this->question.timeout_ms : usual_dns_timeout_ms;
    timer_.start(ms * ticks_per_second / 1000);
}

void dns_req::serial_timeout(context_t) {
    resolver_.on_timeout(*this);
}

// ---- The socket and the servers

dns_resolver::dns_resolver(serial& module, const char* ip_instance)
    : module_(module), ip_instance_(ip_instance) {
    auto* provider = modman::find_interface<socket_provider>(ip_instance);
    if (!provider)
        return;
    provider_ = provider;
    socket_ = provider->create_socket(socket_type::datagram, 0, module_, 0, "DNS_C", false);
    module_.send(socket_, socket_event_bind{});
    module_.send(socket_, socket_event_recv{.count = 1});
}

dns_resolver::~dns_resolver() {
    if (socket_.get())
        module_.send(provider_, serial_event_close{socket_.get()});
}

void dns_resolver::on_bound() {
    module_.send(socket_, socket_event_connect{});
}

ip_addr dns_resolver::address_of(server which) const {
    const auto stored = [&](const char* name) {
        const auto record = the_vars ? the_vars->read(ip_instance_.c_str(), name) : std::nullopt;
        return record ? str::to_ip(record->str().substr(0, 19)).address : ip_addr{};
    };
    const ip_addr secondary = which == server::secondary ? stored("DNS1") : ip_addr{};
    return ip_addr_is_any(secondary) ? stored("DNS0") : secondary;
}

void dns_resolver::change_server() {
    current_ = current_ == server::primary ? server::secondary : server::primary;
}

// ---- Questions

// Returns an unused id for a request. All resolvers share one counter.
std::optional<uint16_t> dns_resolver::free_id() const {
    static uint16_t last = 0;
    if (requests_.size() == UINT16_MAX)
        return {};
    while (!++last || requests_.contains(last)) {
    }
    return last;
}

void dns_resolver::ask(dns_question question) {
    ip_addr address = address_of(current_);
    if (ip_addr_is_any(address)) {
        change_server();
        address = address_of(current_);
    }
    const bool can_ask = socket_.get() && !ip_addr_is_any(address) && !question.name.empty();
    const std::optional<uint16_t> id = can_ask ? free_id() : std::nullopt;
    if (!id)
        return answer(question, dns_result::local_error);
    auto request = std::make_unique<dns_req>(*this, module_, *id, question, address);
    std::optional<packet> query =
        dns_encode_query(*id, question.name, question.type, question.recursion);
    if (!query) {
        request.reset();
        return answer(question, dns_result::local_error);
    }
    request->asks_secondary = current_ == server::secondary;
    requests_.emplace(*id, std::move(request));
    module_.trace("dns(T): tx %u bytes to %#a:%u", query->length(), address, dns_server_port);
    module_.send(socket_, socket_event_sendto{address, dns_server_port, std::move(*query)});
}

static const packet* first_address(const packet_list& records) {
    const auto found = std::ranges::find(records, dns_type::a, dns_rr_get_type);
    return found == records.end() ? nullptr : &*found;
}

void dns_resolver::answer(const dns_question& question, dns_result result, dns_sections sections) {
    auto& [answers, authority, additional] = sections;
    if (!question.wants_host)
        return module_.send(question.asker,
                            dns_event_query_result{std::move(answers), std::move(authority),
                                                   std::move(additional), question.name,
                                                   question.context, result});
    const packet* host = result == dns_result::success ? first_address(answers) : nullptr;
    module_.send(question.asker,
                 dns_event_gethostbyname_result{host ? dns_rr_get_a(*host) : ip_addr{}, result,
                                                question.context});
}

// Of several requests that time out at the same server, only the first changes the server.
void dns_resolver::on_timeout(const dns_req& request) {
    if (request.asks_secondary == (current_ == server::secondary))
        change_server();
    answer(request.question, dns_result::local_timeout);
    requests_.extract(request.id);
}

// ---- Responses

void dns_resolver::on_datagram(const socket_event_recvfrom_result& e) {
    module_.send(socket_, socket_event_recv{.count = 1});
    module_.trace("dns(T): rx %i bytes from %#a:%i", e.data.length(), e.src_addr, e.src_port);
    if (!handle_response(e))
        debug::printf("dns(E): parse failed!");
}

// True if the response comes from the server. Socket providers other than the IP stacks may not
// report the source.
static bool comes_from(const ip_addr& server, const socket_event_recvfrom_result& e) {
    return (e.src_addr == server && e.src_port == dns_server_port) ||
           (e.src_addr == ip_addr{} && !e.src_port);
}

bool dns_resolver::handle_response(const socket_event_recvfrom_result& e) {
    const std::string message = e.data.str();
    byte_reader in(message);
    dns_header header;
    if (message.size() > dns_longest_message || !header.read(in))
        return false;
    const auto found = requests_.find(header.id);
    if (found == requests_.end() || !comes_from(found->second->server, e)) {
        module_.trace("dns(E): no req for answer=%u", header.id);
        return true;
    }
    if (module_.trace)
        debug::printf("dns(T): %s", header.str());
    std::optional<dns_sections> sections = dns_decode_response(message, module_.trace);
    if (!sections)
        return false;
    const dns_question& question = found->second->question;
    if (question.wants_host && header.rcode() == dns_result::success &&
        !first_address((*sections)[0]))
        return true; // let the request time out, so that the next one goes to the other server
    answer(question, header.rcode(), std::move(*sections));
    requests_.erase(found);
    return true;
}

} // namespace tarv_os
