// The observers of a scripted PBX application. Each is a test object, and the next step must match
// its notification.
#pragma once

#include "common/pbx/pbx_observers.h"
#include "test/test.h"

#include <optional>

namespace tarv_os {

// These functions create an observer with the name that the command gives in "info" or "ep". The
// observer lives until the script deletes it or its leg ends.
void test_create_dialog_monitor(pbx_user& user, const script_element& command);
void test_create_presence_monitor(pbx_user& user, const script_element& command);
void test_create_im_session(pbx_user& user, const script_element& command);
void test_create_pickup_req(pbx_user& user, const script_element& command);
void test_create_sig(pbx_user& user, const script_element& command);
void test_create_connector(const pbx_registration& to, const script_element& command);
void test_register_connector_info(pbx_user& user, const char* name);
void test_register_im_info(pbx_user& user, const char* name);
void test_unregister_im_info(pbx_user& user, const char* name);

// ---- Base class

// Base class of all observers. Handles the command "delete".
class pbx_observer_double : public test_object {
public:
    using test_object::test_object;
    void exe(const script_element& step) final;

protected:
    virtual void command(std::string_view /*name*/, const script_element& asked) { asked.ignore(); }
    virtual void remove() { delete this; }

    // These functions compare a notification with the next step, and fail the run if they differ.
    script_element expect(const char* notification, const std::string& attributes = {});
    void expect_flag(const char* notification, const char* attribute, bool delivered);
    void expect_number(const script_element& step, const char* attribute, uint32_t delivered);
    script_element expect_event(const char* notification, const event& delivered);
    [[noreturn]] void unexpected_content(const char* notification, const std::string& came);
    static void compare_event(const char* notification, const script_element& element,
                              const event& delivered);
};

// Returns the party given by "num" and "h323", or none if the command has neither.
std::optional<sig_party> test_read_target(const script_element& command);

} // namespace tarv_os
