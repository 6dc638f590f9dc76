// The module "media", the home of all RTP channels. It finds the services that they use:
//     media MEDIA 0 IPV4 IPV6 [FILES [CERTIFICATES [RSA [DNS]]]] [/options]
#include "common/media/media_channel.h"
#include "common/media/media_module.h"
#include "common/os/config.h"
#include "common/os/module.h"
#include "common/os/vars.h"
#include "common/protocol/inet/socket.h"
#include "common/protocol/tls/certificate_manager.h"

#include <algorithm>

namespace tarv_os {

constinit rtp_channel_factory rtp_channels = make_rtp_channel;

namespace {

class media final : public module_entity, public serial, config_context {
public:
    MEM_CLASS(media, "media")

    explicit media(arguments args)
        : module_entity(args[0]), serial("media", *this), config_context(this) {
        const auto option = std::ranges::find(args, '/', [](const char* word) { return *word; });
        const arguments names(args.begin(), option);
        const auto name = [&](size_t n) { return n < names.size() ? names[n] : nullptr; };
        services_.module = this;
        services_.ipv4 = modman::find_interface<socket_provider>(name(2));
        services_.ipv6 = modman::find_interface<socket_provider>(name(3));
        services_.files = modman::find_interface<file_provider>(name(4));
        services_.certificates = modman::find_interface<certificate_manager>(name(5));
        services_.rsa = modman::find_serial(name(6));
        services_.resolver = modman::find_serial(name(7));
        configure(args);
        newest = this;
    }
    ~media() override {
        if (newest == this)
            newest = nullptr;
    }

    // Returns false if the options of sockets have changed: open sockets keep the old ones.
    bool configure(arguments args) {
        const uint32_t before = services_.socket_options;
        parse(args);
        trace = trace_;
        services_.ice_disabled = ice_disabled_;
        services_.dtls_disabled = dtls_disabled_;
        services_.socket_options = socket_option::local_addr_multiplex | socket_option::auto_recv |
                                   socket_option::priority0;
        if (!rtp_chksum_)
            services_.socket_options |= socket_option::no_chksum;
        const bool changed = before && services_.socket_options != before;
        reset_required |= changed;
        return !changed;
    }

    serial* get_serial() override { return this; }
    void serial_event(serial* sender, event& e) override {
        if (!answer(*sender, e))
            dispatch<&media::on_close, &media::on_cmd, &media::on_config_result,
                     &media::on_get_stun, &media::on_dyn_config>(*this, e, *sender);
    }

    const media_services& services() const { return services_; }

    static constinit media* newest; // the instance that all channels use

private:
    void on_close(serial_event_close& e, serial&) {
        if (alive_as<media_channel>(e.closing))
            delete_closed(e);
    }
    void on_cmd(module_event_cmd& e, serial& requester) {
        constexpr size_t max_words = 1024;
        std::string line = e.data.str();
        const command_words cut =
            lib_tokenize(line.data(), max_words, word_rule::quotes_and_groups);
        const arguments words = cut.words;
        const std::string_view command = words.empty() ? "" : words[0];
        if (command == "form" && mod_form(*this, requester, instance_name(), words.subspan(1)))
            return; // the answer follows when the options are stored
        send(requester,
             module_event_cmd_result{.data = command == "xml-info" ? xml_info(words) : packet()});
    }
    void on_config_result(module_event_config_result&, serial&) { config_result(*this); }
    void on_get_stun(channel_event_media_get_stun& e, serial&) { e.server = stun_.in_force(); }
    void on_dyn_config(vars_notify& e, serial&) { dyn_config(e); }

    packet xml_info(arguments words) override {
        xml_io form;
        xml_form(form, form.add_tag(xml_io::none, "info"), words);
        return form.encode();
    }

    config_bool trace_{this, "trace"};
    config_bool rtp_chksum_{this, "rtp-chksum"};
    config_bool ice_disabled_{this, "ice-disabled"};
    config_bool dtls_disabled_{this, "dtls-disabled"};
    config_text stun_{this, "stun", "", "config/@stun-server"}; // host:port,alternative:port

    media_services services_;
};

constinit media* media::newest = nullptr;

module_of<media> media_kind("media");

} // namespace

serial* media_module() {
    return media::newest;
}

media_channel* create_rtp_channel(media_user& user, const rtp_channel_config& config) {
    return media::newest ? rtp_channels(user, config, media::newest->services()) : nullptr;
}

} // namespace tarv_os
