#include "common/lib/str.h"

#include "common/os/debug.h"
#include "test/test.h"
#include "test/values.h"

namespace tarv_os {

// Parses addresses as the script asks.
static class test_str final : public test_object {
public:
    test_str() : test_object("test_str") {}

    void exe(const script_element& step) override {
        const script_element command = step.first_child();
        if (command.name() == std::string_view("to_ip"))
            check_address(command);
        else
            command.ignore();
    }

private:
    static void check_address(const script_element& command) {
        ip_addr expected;
        test_read_attr_addr(expected, command, "ret");
        uint16_t prefix = 0;
        test_read_attr_u16(prefix, command, "prefix");
        const str::view text = command.attribute("in");
        const str::ip_text found =
            str::to_ip(text, prefix ? str::ip_prefix::read : str::ip_prefix::ignored);
        const char* rest = command.attribute("p");
        if (found.address != expected || (rest && text.substr(found.end) != rest))
            fail("to_ip failed");
    }
} test_str;

} // namespace tarv_os
