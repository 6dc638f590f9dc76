// A scripted serial, which replaces any object that the code under test communicates with.
#pragma once

#include "test/doubles/double.h"

namespace tarv_os {

// Every event sent to this serial must match the script. The script also makes the serial send
// events, to the object named by "dst" or, without "dst", to the serial's user. Other doubles
// create a test_serial for each object that the code under test asks them for, and the script
// deletes it. Scripts can also start one as a module:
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

    bool autobind_ = false;       // the sender of the last event becomes the user
    bool deletes_closed_ = false; // deletes objects that send it SERIAL_CLOSE
};

} // namespace tarv_os
