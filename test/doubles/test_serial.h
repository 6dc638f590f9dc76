// The scripted serial: stands for whatever the code under test talks to.
#pragma once

#include "test/doubles/double.h"

namespace tarv_os {

// Every event sent to it must match the script, and the script makes it send events: to "dst", or
// else to its user. Doubles make one for each object that they hand out; it lives until somebody
// deletes it. Scripts start one as a module:
//     test_serial NAME [INSTANCE] [/bind INSTANCE] [/autobind] [/irql-serial] [/trace]
class test_serial final : public module_double<> {
public:
    MEM_CLASS_DESCRIBED(test_serial, "test_serial", describe_double<test_serial>)

    explicit test_serial(const char* name) : test_serial(arguments(&name, 1)) {}
    explicit test_serial(arguments start_line);
    ~test_serial() override;

private:
    void matched_event(serial& receiver, serial& sender, event& e,
                       const script_element& element) override;

    bool autobind_ = false;       // its user is whoever sent to it last
    bool deletes_closed_ = false; // it is the close receiver
};

} // namespace tarv_os
