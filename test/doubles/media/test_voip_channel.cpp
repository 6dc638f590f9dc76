#include "common/media/medialib.h"
#include "test/doubles/double.h"
#include "test/doubles/media/close_result.h"
#include "test/events/voip_values.h"

namespace tarv_os {

// The signalling side of a media channel. The script calls its operations and checks its callbacks.
// Events sent to this double, including those about lent channels, are only checked.
class test_voip_channel final : public module_double<>, medialib {
public:
    explicit test_voip_channel(arguments args)
        : module_double(args, "SERIAL"), medialib(static_cast<serial&>(*this)) {}

    void exe(const script_element& step) override {
        if (const script_element asked = step.child("media_initialize"))
            initialize(asked);
        if (const script_element asked = step.child("media_close"))
            check_close_result(asked, media_close());
        if (step.child("media_send_initialized"))
            media_initialized();
        if (step.child("media_reject"))
            media_bind_cancel();
        if (const script_element asked = step.child("media_bind"))
            lending(source_of_step(asked), channel_event_media_bind{});
        if (const script_element asked = step.child("media_unbind"))
            lending(source_of_step(asked), channel_event_media_unbind{});
        if (step.child("media_unbind_complete"))
            lending(*this, channel_event_media_unbind_complete{});
        if (const script_element asked = step.child("set_media_config"))
            configure_peer(asked);
        if (const script_element asked = step.child("set_local_config"))
            bearer().local_config({}, section_of(asked, "audio-ice"), section_of(asked, "t38-ice"));
        serial_queue_run();
    }

private:
    void lending(serial& from, event e) { lending_event(from, e); }

    static candidate_section section_of(const script_element& element, const char* name) {
        candidate_section section;
        test_read_attr(section, element, name);
        return section;
    }

    static serial& source_of_step(const script_element& asked) {
        serial* source = modman::find_serial(asked.attribute("src"));
        if (!source)
            fail(lib_string("<%s src=\"\"/>", asked.name()).c_str());
        return *source;
    }

    void initialize(const script_element& asked) {
        rtp_channel_config config{.user = this};
        // A channel always sends from the port that it receives on.
        asked.accept_unused("fixed_rtp_send_port");
        test_read_attr_flags(config.flags, asked, "flags");
        test_read_attr_unless_false(config.t38_trace, asked, "t38_trace");
        test_read_attr_unless_false(config.ice_trace, asked, "ice_trace");
        test_read_attr_unless_false(config.dtls_trace, asked, "dtls_trace");
        test_read_attr_addr(config.addr, asked, "addr");
        test_read_attr_unless_false(config.t38, asked, "fax");
        media_initialize(config);
    }

    void configure_peer(const script_element& asked) {
        struct media_config remote {
            .media_type = static_cast<uint8_t>(test_read_flags(asked.attribute("media-type"))),
            .keep_alive = 1
        };
        test_read_attr_addr(remote.addr, asked, "media-addr");
        test_read_attr_u16(remote.rtp_port, asked, "media-port");
        test_read_attr_u16(remote.rtcp_port, asked, "media-control-port");
        test_read_attr_addr(remote.local_addr, asked, "local-addr");
        test_read_attr_unless_false(remote.ice_controlling, asked, "controlling");
        if (asked.child("ice"))
            remote.peer_ice = section_of(asked, "ice");
        bearer().media_config(remote);
    }

    void initialized(const media_transport& own) override {
        const script_element step = expect_call("initialized");
        if (step.has("addr")) {
            media_transport expected;
            test_read_attr_addr(expected.addr, step, "addr");
            test_read_attr_u16(expected.rtp_port, step, "rtp-port");
            test_read_attr_u16(expected.rtcp_port, step, "rtcp-port");
            test_read_attr_u16(expected.t38_port, step, "t38udp-port");
            const auto differs = [&](const char* error) {
                remark(lib_string(
                    "came: addr=\"%a\" rtp-port=\"%u\" rtcp-port=\"%u\" t38udp-port=\"%u\"",
                    own.addr, own.rtp_port, own.rtcp_port, own.t38_port));
                fail(error);
            };
            if (expected.addr != own.addr)
                differs("chk failed - media address");
            if (expected.rtp_port != own.rtp_port || expected.rtcp_port != own.rtcp_port ||
                expected.t38_port != own.t38_port)
                differs("chk failed - media ports");
        }
        check_section(step, "audio-ice", own.audio, "AUDIO", "chk failed - audio candidates");
        check_section(step, "t38-ice", own.t38, "T38", "chk failed - T.38 candidates");
    }

    static void check_section(const script_element& step, const char* name,
                              const candidate_section& given, const char* label,
                              const char* error) {
        if (!step.child(name) || section_of(step, name) == given)
            return;
        trace_text dump(SIZE_MAX);
        given.trace(dump, label);
        debug::print(dump.str());
        remark("came: " + script_child(name, given));
        fail(error);
    }

    text get_stun_server() override {
        const script_element step = expect_call("get_stun_server");
        if (step.has("server"))
            return step.attribute("server");
        const auto server = [&](const char* addr_name, const char* port_name, const char* before) {
            ip_addr addr;
            uint16_t port = 0;
            test_read_attr_addr(addr, step, addr_name);
            test_read_attr_u16(port, step, port_name);
            return (ip_addr_is_any(addr) ? "" : lib_string("%s%a", before, addr)) +
                   (port ? lib_string(":%u", port) : "");
        };
        const std::string both = server("addr", "port", "") + server("alt-addr", "alt-port", ",");
        return text::unless_empty(both);
    }

    void source_changed() override { expect_call("source_changed"); }
    void media_closed() override { expect_call("media_closed"); }

    // Steps can't answer these calls, so each of them fails the run.
    void ph_recv(packet, uint32_t, uint32_t) override { unexpected_call("ph_recv"); }
    void ph_fax_recv(uint16_t, packet) override { unexpected_call("ph_fax_recv"); }
};

static module_of<test_voip_channel> test_voip_channel_kind("test_voip_channel");

} // namespace tarv_os
