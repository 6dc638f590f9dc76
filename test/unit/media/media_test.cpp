#include "common/media/medialib.h"
#include "common/os/module.h"
#include "common/protocol/inet/socket.h"

#include <gtest/gtest.h>

using namespace tarv_os;

namespace {

struct client final : serial {
    client() : serial("client") {}
    void serial_event(serial*, event& e) override { last = std::move(e); }
    std::string command(serial& module, const char* text) {
        send(module, module_event_cmd{.data = packet(text)});
        serial_queue_run();
        const event answer = std::exchange(last, {});
        const auto* result = answer.as<module_event_cmd_result>();
        return result ? result->data.str() : "no answer";
    }
    event last;
};

media_services services_used;

} // namespace

TEST(media_module, finds_the_services_of_its_channels) {
    modman::start_cmdline("test_socket_provider MEDIA-NET");
    const std::unique_ptr<module_entity> net(modman::find("MEDIA-NET"));
    module& kind = *module::find("media");
    const char* const line[] = {"M", "0", "NOBODY", "MEDIA-NET", "/ice-disabled", "/stun", "a:1,b"};
    const std::unique_ptr<module_entity> media(kind.create(line));
    client user;

    const auto initialize = [&] {
        rtp_channels = [](media_user&, const rtp_channel_config&,
                          const media_services& services) -> media_channel* {
            services_used = services;
            return nullptr;
        };
        medialib(user).media_initialize({});
        rtp_channels = make_rtp_channel;
    };
    initialize();
    EXPECT_EQ(services_used.ipv4, nullptr);
    EXPECT_EQ(services_used.ipv6, get_interface<socket_provider>(*net->get_serial()));
    EXPECT_EQ(services_used.socket_options, 0x80181);
    EXPECT_TRUE(services_used.ice_disabled && !services_used.dtls_disabled);

    serial& module = *media->get_serial();
    EXPECT_EQ(user.ask(module, channel_event_media_get_stun{}).server, "a:1,b");
    EXPECT_EQ(user.command(module, "xml-info"), "<info stun=\"a:1,b\" ice-disabled=\"true\"/>");
    EXPECT_EQ(user.command(module, "form /userlevel 1"),
              "<info userlevel=\"1\" stun=\"a:1,b\" ice-disabled=\"true\"/>");
    EXPECT_EQ(user.command(module, "help"), "");

    const char* const checksums[] = {"M", "0", "/rtp-chksum"};
    EXPECT_EQ(kind.update(checksums, *media), nullptr); // open sockets keep the old option
    EXPECT_EQ(kind.update(checksums, *media), media.get());
    EXPECT_EQ(user.command(module, "xml-info"),
              "<info stun=\"\" rtp-chksum=\"true\" reset=\"true\"/>");
    initialize();
    EXPECT_EQ(services_used.socket_options, 0x80081);
}

TEST(rtpch_module, a_second_start_gets_the_running_instance) {
    module& kind = *module::find("rtpch");
    const char *const line[] = {"RTP", "0"}, *const another[] = {"RTP2", "0"};
    const std::unique_ptr<module_entity> first(kind.create(line));
    EXPECT_EQ(kind.create(another), first.get());
}
