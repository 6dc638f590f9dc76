// Doubles for signalling: a protocol stack whose calls the script plays, and the call layer above a
// real stack.
#pragma once

#include "common/voip/signaling.h"
#include "test/doubles/double.h"

namespace tarv_os {

// The attribute ret="". Errors about a missing step show it in the step that they suggest.
inline const std::string empty_ret = script_attribute("ret", "");

// The protocol number of a stack that the script plays. It is in the start line or in the step that
// answers the first query. Later queries may have such a step, too.
class scripted_protocol {
public:
    explicit scripted_protocol(const char* number) // null if a step will give the number
        : number_(number ? str::to_int(number, 10) : unknown) {}
    uint32_t answer(test_object& stack, const char* call);

private:
    static constexpr int32_t unknown = -1;
    int32_t number_;
};

// A signaling that the script plays. It deletes its calls when they close, and they delete their
// channels. Scripts start one as a module, or test_voip creates it:
//     test_signal NAME /sig_protocol NUMBER
class test_signal final : public module_double<signaling> {
public:
    explicit test_signal(arguments start_line);
    test_signal(const char* name, const char* protocol)
        : module_double(arguments(&name, 1), "SIGNALING"), protocol_(protocol) {}

    voip_protocol get_prot() override;
    call* create_call(serial& user, context_t context, uint32_t options, const char* name,
                      bool trace) override;

    void exe(const script_element& step) override;

private:
    void matched_event(serial& receiver, serial& sender, event& e,
                       const script_element& element) override;

    scripted_protocol protocol_;
};

// Creates a call for a scripted user, as the step describes it.
call* create_call_for(serial& user, signaling& stack, const script_element& asked,
                      const char* name);

// Returns the call or signaling whose scripted user has that name, or null if there is none.
template <class Object>
Object* object_of_user(const char* user_name) {
    auto* user = user_name ? dynamic_cast<serial*>(find_test_object(user_name)) : nullptr;
    if (user_name && !user)
        remark(lib_string("no object %s", user_name));
    return user ? dynamic_cast<Object*>(user->user()) : nullptr;
}

} // namespace tarv_os
