// A media channel in scripts, which the code under test borrows and must return.
#pragma once

#include "common/media/media_channel.h"
#include "common/os/debug.h"
#include "test/test.h"

namespace tarv_os {

// A media channel of which scripts check only that it is returned. Any other call fails the run.
class test_media_channel final : public media_channel, public test_object {
public:
    explicit test_media_channel(const char* name) : test_object(name) {}

    void media_unbind(serial&) override { expect_call("media_unbind", not_implemented); }
    void activate() override {}

    void local_config(const srtp_key&, const candidate_section&,
                      const candidate_section&) override {
        refuse();
    }
    void media_config(const struct media_config&) override { refuse(); }
    void sendrecv() override { refuse(); }
    void recvonly() override { refuse(); }
    void sendonly() override { refuse(); }
    void inactive() override { refuse(); }
    void t38_pass_through(bool) override { refuse(); }
    bool bind(serial&) override { refuse(); }
    void close() override { refuse(); }
    void ph_send(packet, uint32_t, uint32_t) override { refuse(); }
    void ph_fax_send(uint16_t, packet) override { refuse(); }
    void rtp_dtmf(char) override { refuse(); }
    void recording(bool) override { refuse(); }

    void exe(const script_element&) override {}

private:
    static constexpr char not_implemented[] = "not implemented";
    [[noreturn]] static void refuse() { fail(not_implemented); }
};

} // namespace tarv_os
