#include "common/dect/users/directory_link.h"

#include "common/dect/users/dectuser.h"
#include "common/dect/users/entry_merger.h"
#include "common/dect/users/system_object.h"
#include "common/dect/users/users_context.h"
#include "common/os/module.h"

namespace tarv_os {

// Contexts of the searches. Requests get higher contexts.
enum directory_search : context_t {
    all_entries,
    changes,
    admin_entry,
    system_entry,
    last_reserved = 15
};

directory_link::directory_link(users_context& database)
    : database_(database), next_page_(database.self, [this] { read_page(); }),
      last_context_(last_reserved) {}

directory_link::~directory_link() {
    drop(reader_);
    drop(writer_);
}

// ---- The connections

void directory_link::connect() {
    if (connected())
        return;
    directory_ = modman::find_interface<ldapapi>(database_.start.directory.or_null());
    if (!directory_)
        return;
    const auto create = [this](const char* name) {
        return directory_->create_conn(
            {.user = &database_.self, .name = name, .trace = database_.self.trace});
    };
    reader_ = create("GW-DIR");
    writer_ = create("GW-WRITE");
    const text dn = lib_string("cn=%s", database_.start.pbx);
    for (ldap_conn* connection : {reader_.get(), writer_.get()})
        if (connection)
            database_.self.send(*connection, ldap_event_bind{.dn = dn});
}

void directory_link::drop(serial_ptr<ldap_conn>& connection) {
    if (serial* closing = connection.take(); closing && directory_)
        database_.self.send(*directory_, serial_event_close{.closing = closing});
}

void directory_link::on_disconnected(ldap_event_disconnected&, serial* sender) {
    if (sender != reader_.get() && sender != writer_.get())
        return;
    drop(reader_);
    drop(writer_);
    next_page_.stop();
    has_more_ = false;
    while (!requests_.empty())
        finish(requests_.begin()->first, false);
}

bool directory_link::on_event(serial* sender, event& e) {
    using self = directory_link;
    return dispatch<&self::on_search_result, &self::on_add_replace_result, &self::on_delete_result,
                    &self::on_modify_result, &self::on_bind_complete, &self::on_disconnected>(
        *this, e, sender);
}

// ---- Reading: the secrets first, then the settings of the system, then the users.

void directory_link::read(ldap_event_search search) {
    database_.self.send(reader_.get(), std::move(search));
}

void directory_link::read_entry(std::string_view cn, context_t context) {
    read({.filter = lib_string("(cn=%s)", ldap_filter_escape(cn)), .context = context});
}

void directory_link::read_again(std::string_view cn) {
    if (connected())
        read_entry(cn, changes);
}

void directory_link::on_bind_complete(ldap_event_bind_complete& e, serial* sender) {
    if (sender != reader_.get() || e.result != ldap_result::success)
        return;
    read(ldap_event_search::notification(changes));
    read_entry("_ADMIN_", admin_entry);
}

void directory_link::read_page() {
    read({.base = lib_string("cn=%s", database_.start.pbx),
          .scope = ldap_scope::children,
          .filter = "(cn=*)",
          .context = all_entries,
          .paged = ldap_paged_control{page_size_, std::exchange(cookie_, {})},
          .sort = ldap_sort_control{"usn"}});
}

void directory_link::on_page(const ldap_event_search_result& page) {
    constexpr uint32_t pause = 50;
    has_more_ = page.paged && !page.paged->cookie.empty();
    if (has_more_) {
        cookie_ = page.paged->cookie;
        return next_page_.start(pause);
    }
    has_read_secrets_ |= page.result == ldap_result::success; // "_ADMIN_" is one of the entries
    if (std::exchange(loaded_, true))
        return;
    if (!database_.system.exists())
        database_.system.write();
    database_.monitors.notify(&dectusers_monitor::users_loaded);
}

void directory_link::on_search_result(ldap_event_search_result& e, serial*) {
    for (const ldap_entry& entry : e.entries)
        merge_entry(database_, entry);
    has_read_secrets_ |= e.context == admin_entry && e.result == ldap_result::success;
    if (e.context == all_entries)
        on_page(e);
    else if (e.context == admin_entry)
        read_entry(database_.system_name.value(), system_entry);
    else if (e.context == system_entry)
        read_page();
    else
        finish(e.context, true);
    if (loaded_)
        database_.system.report_changes();
}

// ---- Writing

context_t directory_link::expect(std::string cn, ended then) {
    if (!then)
        return 0;
    requests_[++last_context_] = {std::move(cn), std::move(then)};
    return last_context_;
}

void directory_link::finish(context_t context, bool ok) {
    if (const auto request = requests_.extract(context))
        request.mapped().then(ok);
}

bool directory_link::write(ldap_event_tarv_add_replace request, std::string cn, ended then) {
    if (!connected())
        return false;
    request.context = expect(std::move(cn), std::move(then));
    database_.self.send(writer_.get(), std::move(request));
    return true;
}

bool directory_link::remove(const dectuser& user, ended then) {
    if (!connected())
        return false;
    database_.self.send(writer_.get(),
                        ldap_event_delete{.dn = ldap_dn_of(user.address.cn),
                                          .context = expect({}, std::move(then)),
                                          .guid{user.guid.begin(), user.guid.end()}});
    return true;
}

void directory_link::remove_value(const std::string& cn, const std::string& value) {
    database_.self.send(
        writer_.get(),
        ldap_event_modify{.dn = ldap_dn_of(cn), .mods = {{ldap_mod_op::remove, "pbx", value}}});
}

void directory_link::on_add_replace_result(ldap_event_tarv_add_replace_result& e, serial*) {
    const auto request = requests_.find(e.context);
    if (request != requests_.end() && e.result == ldap_result::success)
        read_entry(request->second.cn, e.context);
    else
        finish(e.context, false);
}

void directory_link::on_delete_result(ldap_event_delete_result& e, serial*) {
    finish(e.context, e.result == ldap_result::success);
}

} // namespace tarv_os
