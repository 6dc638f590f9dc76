#include "common/lib/document/json.h"

#include "common/os/debug.h"
#include "test/test.h"
#include "test/values.h"

#include <optional>

namespace tarv_os {

// Reads, writes and escapes JSON as the script asks.
static class test_json final : public test_object {
public:
    test_json() : test_object("test_json") {}

    void exe(const script_element& step) override {
        const script_element command = step.first_child();
        const std::string_view name = command.name();
        if (name == "escape")
            check_text(command, json_escape);
        else if (name == "unescape")
            check_text(command, unescaped);
        else if (name == "decode-check")
            check_decoding(command);
        else if (name == "decode-encode")
            check_encoding(command);
        else {
            remark(lib_string("no command %s", name));
            fail("unknown command");
        }
    }

private:
    static std::string unescaped(std::string_view text) {
        std::string made(text);
        made.resize(json_unescape(made.data(), made.c_str()));
        return made;
    }

    static std::optional<std::string> text_of(const script_element& command, const char* name) {
        if (const char* value = command.attribute(name))
            return value;
        if (const packet content = test_read_packet(command.child(name)))
            return content.str();
        return {};
    }

    static void check_text(const script_element& command, std::string (*change)(std::string_view)) {
        const std::optional<std::string> in = text_of(command, "in"), out = text_of(command, "out");
        if (!in || !out)
            fail(lib_string("<%s in=\"...\" out=\"...\" />", command.name()).c_str());
        const std::string made = change(*in);
        if (made == *out)
            return;
        remark_first_difference(*out, made);
        fail("escape mismatch");
    }

    static std::string content_of(const script_element& command, const char* name) {
        const packet content = test_read_packet(command.child(name));
        if (!content)
            fail(lib_string("no %s data", name).c_str());
        return content.str();
    }

    static void check_decoding(const script_element& command) {
        bool valid = false;
        test_read_attr_bool(valid, command, "valid");
        json_io document(content_of(command, "in"));
        const bool decoded = document.decode();
        if (decoded)
            document.dump();
        if (decoded != valid)
            fail("return value mismatch");
    }

    static void check_encoding(const script_element& command) {
        json_io document(content_of(command, "in"));
        const std::string expected = content_of(command, "out");
        if (!document.decode())
            fail("decode error");
        document.dump();
        const std::string encoded = document.encode().str();
        if (encoded == expected)
            return;
        debug::print("out: " + encoded);
        debug::print("chk: " + expected);
        remark_first_difference(expected, encoded);
        fail("unexpected result");
    }
} test_json;

} // namespace tarv_os
