// The module "dns": it answers from its static records, or asks the servers that an IP stack knows.
//
//     dns NAME 0 IP /a-name pbx.example /a-addr 192.0.2.10
#include "common/os/admin_login.h"
#include "common/os/debug.h"
#include "common/protocol/inet/dns/dns_commands.h"
#include "common/protocol/inet/dns/dns_resolver.h"
#include "common/protocol/inet/dns/dns_static.h"
#include "common/protocol/inet/dns_idna.h"

namespace tarv_os {

namespace {

class dns final : public module_entity, public dns_provider {
public:
    MEM_CLASS(dns, "dns")

    explicit dns(arguments start_line)
        : module_entity(start_line[0]), dns_provider("dns", *this),
          resolver_(*this, start_line.size() > 2 ? start_line[2] : "") {
        configure(start_line);
    }

    serial* get_serial() override { return this; }

    void configure(arguments start_line) {
        cache_->remove_static();
        for (packet& record : dns_static_records(start_line))
            cache_->add(std::move(record));
        trace = trace || str::args_value(start_line, "/trace");
        cache_->trace = trace;
        if (!trace)
            return;
        debug::printf("dns(T): config");
        const ip_addr primary = resolver_.address_of(dns_resolver::server::primary);
        debug::printf("%tcurrent primary=%a secondary=%a", 2, primary,
                      resolver_.address_of(dns_resolver::server::secondary));
    }

private:
    void serial_event(serial* sender, event& e) override {
        if (dispatch<&dns::on_gethostbyname, &dns::on_query, &dns::on_datagram, &dns::on_bound>(
                *this, e, sender) ||
            commands_.handle(sender, e))
            return;
        if (serial_is_alive(sender) &&
            (answer(*sender, e) || answer_admin_login(*this, *sender, e)))
            return;
        trace("dns(E): ev=0x%x", e.number());
    }

    void on_bound(socket_event_bind_result&, serial*) { resolver_.on_bound(); }
    void on_datagram(socket_event_recvfrom_result& e, serial*) { resolver_.on_datagram(e); }

    void on_gethostbyname(dns_event_gethostbyname& e, serial* asker) {
        const std::string name = dns_idna_encode(e.name);
        if (const std::optional<ip_addr> literal = dns_ip_literal(name))
            return send(serial_ref(asker),
                        dns_event_gethostbyname_result{.addr = *literal, .context = e.context});
        resolve({.asker = asker,
                 .name = name,
                 .context = e.context,
                 .wants_host = true,
                 .recursion = e.recursion,
                 .timeout_ms = e.timeout});
    }

    void on_query(dns_event_query& e, serial* asker) {
        resolve({.asker = asker,
                 .name = dns_idna_encode(e.name),
                 .context = e.context,
                 .type = e.qtype,
                 .recursion = e.recursion});
    }

    void resolve(dns_question question) {
        dns_sections known;
        known[0] = cache_->lookup(question.name, question.type, &known[2]);
        if (known[0].empty())
            resolver_.ask(std::move(question));
        else
            resolver_.answer(question, dns_result::success, std::move(known));
    }

    dns_resolver resolver_;
    const std::unique_ptr<dns_db> cache_ = std::make_unique<dns_db>(*this);
    dns_commands commands_{*this, *cache_};
};

class module_dns final : public module {
public:
    module_dns() : module("dns") {}

    module_entity* create(arguments args) override {
        if (args.size() >= 2)
            return new dns(args);
        debug::printf("dns(F): bad arg's");
        return nullptr;
    }
    module_entity* update(arguments args, module_entity& running) override {
        static_cast<dns&>(running).configure(args);
        return &running;
    }
} dns_kind;

} // namespace

} // namespace tarv_os
