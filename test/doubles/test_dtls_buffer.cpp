#include "common/os/debug.h"
#include "common/protocol/tls/dtls/dtls_buffer.h"
#include "test/test.h"
#include "test/values.h"

namespace tarv_os {

// Reassembles a DTLS message from its fragments.
static class test_dtls_buffer final : public test_object {
public:
    test_dtls_buffer() : test_object("test_dtls_buffer") {}

    void exe(const script_element& step) override {
        if (const script_element e = step.child("put_fragment"))
            put_fragment(e);
        if (step.child("reset"))
            buffer_.clear();
        if (const script_element e = step.child("is_complete")) {
            bool expected = false;
            test_read_attr_bool(expected, e, "ret");
            if (buffer_.is_complete() != expected)
                fail("is_complete failed");
        }
        if (const script_element e = step.child("get_message"))
            check_message(e);
    }

private:
    void put_fragment(const script_element& element) {
        packet data = test_read_packet(element.child("data"));
        if (!data || !element.has("type") || !element.has("length"))
            fail("<put_fragment type=\"...\" length=\"...\" offset=\"...\" complete=\"...\">"
                 "<data/></put_fragment>");
        uint8_t type = 0;
        uint32_t length = 0, offset = 0;
        test_read_attr_u8(type, element, "type");
        test_read_attr_u32(length, element, "length");
        test_read_attr_u32(offset, element, "offset");
        buffer_.put_fragment(type, length, offset, std::move(data));
        buffer_.dump();
    }

    void check_message(const script_element& element) {
        const dtls_buffer before = buffer_;
        uint8_t type = 0, expected_type = 0;
        const packet message = buffer_.get_message(type);
        test_read_attr_u8(expected_type, element, "type");
        const bool same_message =
            test_packet_equal(message, test_read_packet(element.child("data")));
        if (type == expected_type && same_message)
            return;
        before.dump();
        fail(type == expected_type ? "compare failed" : "type mismatch");
    }

    dtls_buffer buffer_;
} the_test_dtls_buffer;

} // namespace tarv_os
