#include "common/dect/users/admin/users_admin.h"

namespace tarv_os {

static constexpr struct {
    std::string_view command;
    packet (*run)(users_admin& admin, const users_page_request& request);
} pages[] = {
    {"xml-info",
     [](users_admin& admin, const users_page_request& r) { return admin.settings.show(r.words); }},
    {"form",
     [](users_admin& admin, const users_page_request& r) { return admin.settings.submit(r); }},
    {"xml-modes", show_page_frame},

    {"show", show_users},
    {"submit-user", submit_user},
    {"submit-rights", submit_user},
    {"submit-fty", submit_feature_form},
    {"export", export_users},

    {"unknown", show_anonymous},
    {"submit-unknown", submit_anonymous},
    {"export-unknown", export_anonymous},

    {"import-file",
     [](users_admin&, const users_page_request& r) {
         return users_page("import", r.rights).finish();
     }},
    {"show-import",
     [](users_admin& admin, const users_page_request& r) { return admin.import.preview(r); }},
    {"clear-import",
     [](users_admin& admin, const users_page_request& r) { return admin.import.clear_users(r); }},
    {"clear-import-unknown",
     [](users_admin& admin, const users_page_request& r) {
         return admin.import.clear_handsets(r);
     }},
    {"do-import",
     [](users_admin& admin, const users_page_request& r) { return admin.import.commit_users(r); }},
    {"do-import-unknown",
     [](users_admin& admin, const users_page_request& r) {
         return admin.import.commit_handsets(r);
     }},
};

packet users_admin::run(const users_page_request& request) {
    const std::string_view command = request.words.empty() ? "" : request.words[0];
    for (const auto& page : pages)
        if (command == page.command)
            return page.run(*this, request);
    return packet("?\r\n");
}

} // namespace tarv_os
