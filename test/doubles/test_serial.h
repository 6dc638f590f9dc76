// A scripted serial, which replaces any object that the code under test communicates with.
#pragma once

#include "test/doubles/double.h"

namespace tarv_os {

// Every event sent to it must match the script. The script also makes it send events, to "dst" or
// else to its user. Doubles create one for each object that they hand out, which lives until it is
// deleted. Scripts start one as a module:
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

    bool autobind_ = false;       // its user is the last sender
    bool deletes_closed_ = false; // it is the close receiver
};

} // namespace tarv_os
