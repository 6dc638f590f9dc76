// Imports users and handsets from files. They wait here until the administrator has reviewed and
// added them.
#pragma once

#include "common/dect/users/admin/users_page.h"
#include "common/dect/users/dectuser_table.h"
#include "common/dect/users/user_listing.h"
#include "common/os/deferred_answer.h"

namespace tarv_os {

class users_import {
public:
    users_import(users_context& database, deferred_answer& pending)
        : database_(database), pending_(pending) {}

    module_event_upload_result on_upload(const module_event_upload& piece);

    packet preview(const users_page_request& request) const;
    packet clear_users(const users_page_request& request);
    packet clear_handsets(const users_page_request& request);
    packet commit_users(const users_page_request& request); // adds one user after the other
    packet commit_handsets(const users_page_request& request);

private:
    enum class file_kind : uint32_t { users = 2, handsets = 4 }; // values in the upload request
    struct line_error {
        unsigned row;
        std::string cause;
    };

    packet end_of_file(file_kind kind);
    void read_file(std::string_view lines, file_kind kind);
    import_result read_user(std::string_view line);
    import_result read_handset(std::string_view line);
    bool commit_next_user(); // returns false if no user is left
    void count(bool ok);

    users_context& database_;
    deferred_answer& pending_;

    std::optional<std::string> file_; // the part received so far; none if the file is too large
    file_kind kind_ = file_kind::users;
    std::vector<line_error> errors_;

    std::map<std::string, std::unique_ptr<dectuser>, long_name_order> users_;
    std::map<std::string, std::unique_ptr<dectendpoint>> handsets_; // by IPEI
    unsigned added_ = 0;
    unsigned failed_ = 0;
};

} // namespace tarv_os
