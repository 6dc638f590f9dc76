#include "common/os/vars.h"

#include "common/os/debug.h"
#include "test/test.h"
#include "test/values.h"

#include <cstring>

namespace tarv_os {

constexpr size_t max_name_length = 31; // longest name of a variable in the real store

// The store of configuration variables: scripts answer what the code under test reads, and may
// check what it writes.
static class test_vars final : public test_object, public vars_api {
public:
    test_vars() : test_object("test_vars") { the_vars = this; }

    void exe(const script_element&) override {}

    bool create(const char* module, const char* name, int index, byte_view value,
                vars_type) override {
        const script_element call = optional_call("create");
        if (call && !(is_for(call, module, name, index) &&
                      std::ranges::equal(byte_view(test_read_data(call)), value))) {
            remark(lib_string("not this one: %s %s", key(module, name, index),
                              test_packet_source("create", packet(value.data(), value.size()))));
            the_test->put_back();
        }
        return true;
    }
    std::optional<vars_record> read(const char* module, const char* name, int index) override {
        return answer("read", module, name, index);
    }
    std::optional<vars_record> read_next_left(const char* module, const char* name,
                                              int index) override {
        return answer("read_next_left", module, name, index);
    }
    std::optional<vars_record> read_next_right(const char* module, const char* name,
                                               int index) override {
        return answer("read_next_right", module, name, index);
    }

    void remove(const char*, const char*, int) override {}
    void watch(const char*, const char*, int, serial&, context_t) override {}
    void deliver(const char*, const char*, int, serial&, context_t) override {}
    void publish(const char*, const char*, int, byte_view) override {}

private:
    static std::string key(const char* module, const char* name, int index) {
        return script_attribute("mod", module ? module : "") +
               (name ? ' ' + script_attribute("name", name) : "") +
               lib_string(" index=\"%i\"", index);
    }

    static bool is_for(const script_element& call, const char* module, const char* name,
                       int index) {
        int32_t asked_index = 0;
        test_read_attr_i32(asked_index, call, "index");
        return text(call.attribute("mod")) == module && text(call.attribute("name")) == name &&
               asked_index == index;
    }

    std::optional<vars_record> answer(const char* operation, const char* module, const char* name,
                                      int index) {
        const script_element call = optional_call(operation);
        if (!call || !is_for(call, module, name, index))
            unexpected_call(operation, key(module, name, index));
        if (!call.has("ret-name")) {
            if (!test_read_data(call).empty())
                remark("the value counts only with ret-name");
            return {};
        }
        if (strlen(call.attribute("ret-name")) > max_name_length)
            fail("ret-name too long");
        const std::string value = test_read_data(call);
        return vars_record{.name = call.attribute("ret-name"), .value = octets(value)};
    }
} test_vars;

} // namespace tarv_os
