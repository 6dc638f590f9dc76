// A session of the web administration, and how to add a command:
//
//     static const pbx_admin_command submit_host("submit-host", allowed_to::full_admins,
//                                                [](const admin_line& line) {
//         const char* error = line.session.change(line, start, late_answer);
//         return error ? answer_with(error) : packet();
//     });
//
// A command returns XML, or packet() if its answer comes later. Its option values are URL-encoded:
// str::args_next(line.words, index, keywords, str::args_form::url_decoded).
#pragma once

#include "common/lib/command_line.h"
#include "common/os/deferred_answer.h"
#include "common/os/modular.h"
#include "common/pbx/admin/import_export/admin_import_export.h"
#include "common/pbx/admin/object_change.h"
#include "common/pbx/admin/user_element.h"

namespace tarv_os {

class pbx_admin;
class pbx_admin_session;

// Which sessions may run a command. Other sessions get an empty answer, or "Insufficient Rights" if
// the command needs list_editors or object_editors.
enum class allowed_to : uint8_t {
    everybody,
    list_editors,   // all levels but "view"
    object_editors, // all levels but "view" and "cf-grp"
    global_editors, // "full", and "all-objects" unless restricted to a node or a PBX
    full_admins,
};

struct admin_line {
    pbx_admin_session& session;
    serial& requester;
    arguments words; // words of the command line, starting with the command itself

    pbx_api& pbx() const;
    // The decoded value of an option; none if the option is missing.
    std::optional<std::string> value(const char* option) const;
};

// A static object that registers a command under its name.
class pbx_admin_command {
public:
    using handler = packet (*)(const admin_line& line);

    pbx_admin_command(const char* word, allowed_to who, handler run);
    pbx_admin_command(const pbx_admin_command&) = delete;

    static const pbx_admin_command* find(std::string_view word);

    const allowed_to who;
    const handler run;

private:
    const char* word_;
    const pbx_admin_command* next_; // the command registered before this one
};

constexpr const char* change_is_pending = "LDAP operation pending";
constexpr const char* change_has_failed = "LDAP error";

// One administrator's session. It requests changes with the administrator's rights(), which are
// read again for each command. Commands without a login, from pbx_admin::path_cmd(), run in a
// session with all rights.
class pbx_admin_session final : public modular_session, public object_update_pending {
public:
    MEM_CLASS(pbx_admin_session, "pbx_admin_session")

    explicit pbx_admin_session(pbx_admin& admin) : admin_(admin) {}
    pbx_admin_session(pbx_admin& admin, const modular_login& login);

    // Reads the present rights of the user. Returns false if there are none.
    bool update_rights();

    pbx_admin& admin() const { return admin_; }
    pbx_api& pbx() const;
    // The user's cn; without a user, the login name.
    const text& login_cn() const { return login_cn_; }
    with_secrets sees_secrets() const;
    admin_import_export& import_export() { return import_export_; }

    packet run(serial& requester, arguments words);

    // Starts a change; a session has only one at a time. Returns null if the change has started;
    // when it ends, the requester receives the packet that `answer` makes of the result. Otherwise
    // returns an error text.
    using start_change = std::function<const char*(object_update_pending& pending)>;
    const char* change(const admin_line& line, const start_change& start,
                       deferred_answer::maker answer);
    bool is_changing() const { return change_.is_pending(); }

    // ---- Session interface
    packet cmd(packet command) override;
    void cmd_end() override;
    upload_answer data(serial& requester, packet piece, bool last) override;
    void logout() override;
    void update_done(bool ok) override;

private:
    bool may(allowed_to who) const;

    pbx_admin& admin_;
    const text login_cn_;
    std::optional<guid> user_; // none: an administrator of the device
    const bool only_views_ = false;
    deferred_answer change_;
    bool logged_out_ = false;
    admin_import_export import_export_{*this};
};

// ---- Start of pages that show an object

// Attributes for the <show> element, as in ' admin="all-objects" admin-node="north"'. Empty for a
// session without a user.
std::string rights_attributes(const admin_rights& rights);
void put_local_attributes(packet& page); // the attributes added by directory replication

} // namespace tarv_os
