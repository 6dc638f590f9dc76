#include "common/protocol/ntlm/ntlm.h"

#include "common/os/debug.h"
#include "test/test.h"
#include "test/values.h"

#include <algorithm>

namespace tarv_os {

// Takes challenges of NTLM servers from the script, and answers them.
static class test_ntlm final : public test_object {
public:
    test_ntlm() : test_object("test_ntlm") {}

    void exe(const script_element& step) override {
        if (const script_element command = step.child("ntlmv2-response"))
            check_response(command);
    }

private:
    static std::string content(const script_element& command, const char* name) {
        return test_read_packet(command.child(name)).str();
    }

    void check_response(const script_element& command) {
        if (!command.has("usr") || !command.has("pwd") || !command.has("target"))
            fail("<ntlmv2-response usr=\"\" pwd=\"\" target=\"\" current_time=\"\" />");
        uint32_t date = 0;
        test_read_attr_u32(date, command, "current_time");
        ntlm_nonce client_challenge{};
        content(command, "cnonce")
            .copy(reinterpret_cast<char*>(client_challenge.data()), client_challenge.size());
        const std::vector<uint8_t> response =
            ntlm_v2_response({.user = command.attribute("usr"),
                              .password = command.attribute("pwd"),
                              .domain = command.attribute("target")},
                             date, client_challenge, content(command, "challenge"),
                             content(command, "target_information"));
        if (!command.child("response"))
            return;
        const std::string expected = content(command, "response");
        if (std::ranges::equal(byte_view(expected), response)) {
            debug::print("NTLM OK");
            return;
        }
        debug::printf("%s: compare failed, calculate response and expected response:", name());
        for (const byte_view bytes : {byte_view(response), byte_view(expected)})
            debug::print(lib_string("%.*H", bytes.size(), bytes));
        remark_first_difference(expected, response);
        fail("Mismatch of NTLMv2 response");
    }
} test_ntlm;

} // namespace tarv_os
