#include "common/lib/str.h"
#include "common/media/stun.h"
#include "common/os/debug.h"
#include "test/test.h"
#include "test/values.h"

namespace tarv_os {

// Decodes and encodes ICE connectivity checks as the script asks.
static class test_stun final : public test_object {
public:
    test_stun() : test_object("test_stun") {}

    void exe(const script_element& step) override {
        if (const script_element asked = step.child("read-request"))
            read(asked);
        if (const script_element asked = step.child("write-request"))
            write(asked);
    }

private:
    // Parameters of the commands that encode and decode a request.
    struct request {
        explicit request(const script_element& asked)
            : data(test_read_packet(asked.child("data"))), user{asked.attribute("lfrag"),
                                                                asked.attribute("rfrag"),
                                                                asked.attribute("password")},
              flavour(text(asked.attribute("draft2")) == "true" ? stun_flavour::microsoft
                                                                : stun_flavour::standard) {
            if (!data || !user.local_fragment || !user.remote_fragment || !user.password)
                fail(lib_string("<%s lfrag=\"\" rfrag=\"\" password=\"\" version=\"\" ret=\"\"/>",
                                asked.name())
                         .c_str());
        }

        const packet data;
        const stun_credentials user;
        const stun_flavour flavour;
    };

    static void read(const script_element& asked) {
        const request given(asked);
        const auto [error, transaction, check] =
            stun_parse_request(given.data, given.user, given.flavour);
        if (error != test_read_flags(asked.attribute("ret"))) {
            remark(lib_string("came: ret=\"%u\"", error));
            fail("Unexpected parsing result");
        }
        debug::printf("STUN BINDING_REQUEST id=%.*H priority=%u contolling=%i "
                      "tiebreaker=0x%08x%08x nominated=%i implementation-version=%u "
                      "candidate-identifier=%s",
                      transaction.size(), transaction, check.priority, check.controlling,
                      static_cast<uint32_t>(check.tie_breaker >> 32),
                      static_cast<uint32_t>(check.tie_breaker), check.use_candidate,
                      check.implementation_version, check.candidate_identifier);
    }

    static void write(const script_element& asked) {
        const request given(asked);
        stun_transaction transaction{};
        stun_check check;
        uint32_t tie_breaker = 0;
        str::hex_to_bytes(asked.attribute("id"), transaction);
        test_read_attr_u32(check.priority, asked, "priority");
        test_read_attr_bool(check.controlling, asked, "controlling");
        test_read_attr_u32(tie_breaker, asked, "tiebreaker");
        test_read_attr_bool(check.use_candidate, asked, "nominated");
        test_read_attr_text(check.candidate_identifier, asked, "microsoft-candidate-identifier");
        test_read_attr_u32(check.implementation_version, asked, "microsoft-implementation-version");
        check.tie_breaker = tie_breaker;

        const packet built = stun_check_request(transaction, given.user, check, given.flavour);
        if (built.equal(given.data))
            return debug::print("STUN request OK");
        debug::dump_packet(built);
        debug::dump_packet(given.data);
        remark_first_difference(given.data.str(), built.str());
        fail("Unexpected encoding");
    }
} test_stun;

} // namespace tarv_os
