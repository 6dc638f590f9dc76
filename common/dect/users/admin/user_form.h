// A submitted form with a user and the user's handset.
#pragma once

#include "common/dect/handset_checks.h"
#include "common/dect/users/admin/users_page.h"
#include "common/dect/users/gw_value.h"
#include "common/dect/users/user_writer.h"

namespace tarv_os {

class user_form {
public:
    user_form(const users_context& database, arguments words);

    std::optional<std::string> action; // "OK", "Apply", "Delete", "Cancel"
    submitted_user user;

    const char* error() const { return error_; } // the first error in the fields, or null
    // Also checks the form against the user that it changes; null for a new user.
    const char* error_for(const dectuser* submitted) const;
    // The reply's element "user" shows the submitted values.
    xml_body_node write_xml(xml_body_node page) const;
    void write_handset(xml_body_node user_element) const;

private:
    enum class field : uint8_t;

    void read_field(field which, const std::optional<std::string>& value);
    void read_user_field(field which, const std::optional<std::string>& value);
    void read_handset_field(field which, const std::optional<std::string>& value);
    void read_ipei(const std::string& value);
    void read_cki(const std::string& value);
    void read_code(const std::string& value);
    void end_handset();
    void finish_handset();
    void keep_newer_subscription(const gw_value& present);
    void fail(const char* error) { error_ = error_ ? error_ : error; } // keeps the first error

    const users_context& database_;
    const char* error_ = nullptr;
    std::string repeated_password_;
    std::vector<std::pair<const char*, std::string>> shown_;

    gw_value handset_;
    bool has_handset_ = false; // all fields of a handset were submitted
    bool has_cki_ = false;
    const dectendpoint* by_ipei_ = nullptr; // existing handsets with this IPEI and CKI
    const dectendpoint* by_cki_ = nullptr;
};

} // namespace tarv_os
