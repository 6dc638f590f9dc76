// The module of the HTTP client:
//
//     httpclient_cfg NAME 0 TCP TLS DNS [/proxy HOST /proxy-port N] [/tunnel HOST /tunnel-port N]
#include "common/lib/str.h"
#include "common/os/config.h"
#include "common/os/module.h"
#include "common/protocol/httpclient/httpclient_i.h"
#include "common/protocol/httpclient/httpclient_session.h"
#include "common/protocol/httpclient/httpclient_tables.h"
#include "common/protocol/inet/dns_event.h"

#include <map>

namespace tarv_os {

// The module, which owns the sessions.
class httpclient_cfg final : public module_entity, public httpclient_provider, config_context {
public:
    MEM_CLASS(httpclient_cfg, "httpclient_cfg")

    explicit httpclient_cfg(arguments args)
        : module_entity(args[0]),
          httpclient_provider("HTTPCLIENT_CFG", mem_stamp_of_block(this), false, this),
          services_(args.subspan(std::min<size_t>(2, args.size()))), tables_(args[0]) {
        the_httpclient_provider = this;
        configure(args);
    }

    bool configure(arguments args) {
        parse(args);
        return true;
    }

    serial* get_serial() override { return this; }

    httpclient_ptr create_httpclient(httpclient& user, const char* name) override {
        return httpclient_i::create(*this, services_, user, name);
    }
    serial* create_httpclient_session(serial& user, const char* name) override {
        auto made = std::make_unique<httpclient_session>(*this, user, name, trace_);
        const serial* key = made.get();
        return sessions_.emplace(key, std::move(made)).first->second.get();
    }
    void delete_httpclient_session(serial* session) override {
        if (session)
            send(*this, serial_event_close{session});
    }

private:
    void serial_event(serial* sender, event& e) override {
        if (auto* question = e.as<httpclient_event_get_config>())
            answer_config(*question);
        else if (const auto* close = e.as<serial_event_close>())
            sessions_.erase(close->closing);
        else if (e.is<module_event_config_result>())
            config_result(*this);
        else if (serial_is_alive(sender) && !answer(*sender, e))
            dispatch<&httpclient_cfg::on_cmd>(*this, e, *sender);
    }

    void answer_config(httpclient_event_get_config& question) const {
        tables_.fill_credentials(question);
        question.tls_unchecked = tls_unchecked_;
        const text& proxy = question.https ? tunnel_ : proxy_;
        const uint32_t port = question.https ? tunnel_port_ : proxy_port_;
        if (proxy.empty() || !port || tables_.bypass_proxy(question))
            return;
        question.use_proxy = true;
        question.proxy_port = static_cast<uint16_t>(port);
        if (const auto address = dns_ip_literal(proxy))
            question.proxy_addr = *address;
        else
            question.proxy_name = proxy;
    }

    void on_cmd(module_event_cmd& e, serial& requester) {
        std::string line = e.data.str();
        const auto cut = lib_tokenize(line.data(), 1024, word_rule::quotes_and_groups);
        const arguments words = cut.words;
        const std::string_view command = words.empty() ? "" : words[0];
        if (command == "form" && take_form(requester, words.subspan(1)))
            return;
        send(requester,
             module_event_cmd_result{.data = command == "xml-info" ? xml_info(words)
                                                                   : packet::empty_packet()});
    }

    bool take_form(serial& requester, arguments fields) {
        form_.emplace(instance_name(), tables_);
        const bool taken = mod_form(*this, requester, instance_name(), fields);
        form_.reset();
        if (taken)
            tables_ = httpclient_tables(instance_name());
        return taken;
    }

    void form_option_unknown(arguments field, config_lines&) override { form_->read(field); }

    packet xml_info(arguments words) override {
        xml_io document;
        const xml_io::index info = document.add_tag(xml_io::none, "info");
        xml_form(document, info, words);
        tables_.write(document, info);
        return document.encode();
    }

    config_bool trace_{this, "trace"};
    config_bool xtrace_{this, "xtrace"};
    config_text proxy_{this, "proxy"};
    config_text tunnel_{this, "tunnel"}; // the proxy for HTTPS
    config_unsigned proxy_port_{this, "proxy-port"};
    config_unsigned tunnel_port_{this, "tunnel-port"};
    // Accepts any certificate, for servers with self-signed ones.
    config_bool tls_unchecked_{this, "tls-unchecked"};

    const httpclient_services services_;
    httpclient_tables tables_;
    std::optional<httpclient_form> form_; // the submitted form that is being read
    std::map<const serial*, std::unique_ptr<httpclient_session>> sessions_;
};

static module_of<httpclient_cfg> module_httpclient_cfg("httpclient_cfg");

} // namespace tarv_os
