// The observers of an application that a script plays inside the PBX. Each is a test object, and
// what the PBX tells it must stand in the next step.
#pragma once

#include "common/pbx/pbx_observers.h"
#include "test/test.h"

#include <optional>

namespace tarv_os {

// Each makes the object that the command names by "info" or "ep", for that user. It lives until the
// script deletes it, or until its leg ends.
void test_create_dialog_monitor(pbx_user& user, const script_element& command);
void test_create_presence_monitor(pbx_user& user, const script_element& command);
void test_create_im_session(pbx_user& user, const script_element& command);
void test_create_pickup_req(pbx_user& user, const script_element& command);
void test_create_sig(pbx_user& user, const script_element& command);
void test_create_connector(const pbx_registration& to, const script_element& command);
void test_register_connector_info(pbx_user& user, const char* name);
void test_register_im_info(pbx_user& user, const char* name);
void test_unregister_im_info(pbx_user& user, const char* name);

// ---- What they share

// Knows the command "delete".
class pbx_observer_double : public test_object {
public:
    using test_object::test_object;
    void exe(const script_element& step) final;

protected:
    virtual void command(std::string_view /*name*/, const script_element& asked) { asked.ignore(); }
    virtual void remove() { delete this; }

    // Each takes the next step, and ends the run with the notification's name when it differs.
    script_element expect(const char* notification, const std::string& attributes = {});
    void expect_flag(const char* notification, const char* attribute, bool delivered);
    void expect_number(const script_element& step, const char* attribute, uint32_t delivered);
    script_element expect_event(const char* notification, const event& delivered);
    [[noreturn]] void unexpected_content(const char* notification, const std::string& came);
    static void compare_event(const char* notification, const script_element& element,
                              const event& delivered);
};

// "num" and "h323"; none when the command has neither.
std::optional<sig_party> test_read_target(const script_element& command);

} // namespace tarv_os
