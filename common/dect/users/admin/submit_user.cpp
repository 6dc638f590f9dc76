// Saves or deletes a user. The reply waits until the directory has confirmed.
#include "common/dect/users/admin/user_form.h"
#include "common/dect/users/admin/users_admin.h"
#include "common/dect/users/dectuser_table.h"
#include "common/dect/users/user_listing.h"

namespace tarv_os {

// An administrator's password gives access to their rights. At the PBX, even low rights may reach
// further than the sender's, which may be limited to a node.
static bool gives_rights(const users_page_request& request, const submitted_user& wanted,
                         const dectuser* user) {
    const bool sets_password = !wanted.password.value_or("").empty();
    return wanted.admin || (sets_password && user && user->admin != dect_rights::none &&
                            user->guid != request.account);
}

static bool may_submit(const users_page_request& request, const submitted_user& wanted,
                       const dectuser* user) {
    if (request.is_full_admin())
        return true;
    if (!request.may_edit() || gives_rights(request, wanted, user))
        return false;
    const bool is_critical = !wanted.critical.value_or("").empty() || (user && user->critical);
    return !is_critical || request.rights == dect_rights::all_objects;
}

static const char* error_of(const users_admin& admin, const users_page_request& request,
                            const user_form& form, const dectuser* user) {
    const char* error = nullptr;
    if (form.action != "Delete")
        error = form.error_for(user);
    else if (!form.user.guid)
        error = "GUID missing";
    else if (!user)
        error = "User does not exist";
    if (error)
        return error;
    if (!may_submit(request, form.user, user))
        return insufficient_rights;
    return admin.pending.is_pending() ? operation_pending : nullptr;
}

static packet page_with(const users_context& database, dect_rights rights, const user_form& form,
                        const char* error, std::string_view source) {
    users_page page("show", rights);
    begin_user_page(database, page);
    const xml_body_node user = form.write_xml(page.top());
    user.attribute("error", error).text_if_any("repsrc", source);
    form.write_handset(user);
    return page.finish();
}

// After "Apply" the form stays open and shows the user's new data.
static packet page_of_saved(const users_context& database, dect_rights rights,
                            const dectuser* user) {
    users_page page("show", rights);
    begin_user_page(database, page);
    packet saved = packet::empty_packet();
    if (user)
        write_user_xml(database, *user, nullptr, saved);
    page.add(std::move(saved));
    return page.finish();
}

packet submit_user(users_admin& admin, const users_page_request& request) {
    users_context& database = admin.database;
    const user_form form(database, request.words);
    if (form.action == "Cancel")
        return packet("<show state=\"ok\"/>");
    const dectuser* const user = database.writer.find_user(form.user);
    const char* error = form.action ? error_of(admin, request, form, user) : "Wrong operation";

    const auto ended = [&admin](bool ok) { admin.pending.send(admin.database.self, ok); };
    const auto numbers =
        user && user->hot_desk ? user_writer::number_check::off : user_writer::number_check::on;
    if (!error)
        error = form.action == "Delete" ? database.writer.remove(user->guid, ended)
                                        : database.writer.save(form.user, nullptr, numbers, ended);
    const packet page = page_with(database, request.rights, form, error ? error : "LDAP error",
                                  user ? user->repsrc : "");
    if (error)
        return page;

    const std::string name = form.user.cn.value_or(user ? std::string(user->address.cn) : "");
    const bool stays_open = form.action == "Apply";
    admin.pending.defer(&request.requester, [=, &database, rights = request.rights](bool ok) {
        if (!ok)
            return page;
        return stays_open ? page_of_saved(database, rights, database.users.find_cn(name))
                          : packet("<show state=\"ok\"/>");
    });
    return {};
}

} // namespace tarv_os
