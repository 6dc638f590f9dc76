#include "common/pbx/admin/admin_session.h"

#include "common/lib/str.h"
#include "common/os/vars.h"
#include "common/pbx/admin/pbx_admin.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_table.h"

namespace tarv_os {

// ---- The commands

static constinit const pbx_admin_command* newest_admin_command = nullptr;

pbx_admin_command::pbx_admin_command(const char* word, allowed_to who, handler run)
    : who(who), run(run), word_(word), next_(std::exchange(newest_admin_command, this)) {}

const pbx_admin_command* pbx_admin_command::find(std::string_view word) {
    const pbx_admin_command* command = newest_admin_command;
    while (command && word != command->word_)
        command = command->next_;
    return command;
}

pbx_api& admin_line::pbx() const {
    return session.pbx();
}

std::optional<std::string> admin_line::value(const char* option) const {
    return str::args_text(words, option);
}

// ---- Rights

pbx_admin_session::pbx_admin_session(pbx_admin& admin, const modular_login& login)
    : object_update_pending({.level = admin_level::view}), admin_(admin),
      login_cn_(login.account ? login.account : login.user), only_views_(login.level != 0) {
    if (login.account) {
        const pbx_user* user = pbx().users().find_user_by_cn(login.account);
        user_ = user ? user->record().guid : guid();
    }
}

pbx_api& pbx_admin_session::pbx() const {
    return admin_.pbx();
}

with_secrets pbx_admin_session::sees_secrets() const {
    return rights().level <= admin_level::full ? with_secrets::yes : with_secrets::no;
}

bool pbx_admin_session::update_rights() {
    const pbx_user* user = user_ ? pbx().users().find_user_by_guid(*user_) : nullptr;
    if (user_ && !user && !pbx().is_started()) // a PBX that is switched off has no users
        return true;
    const bool has_any = !user_ || (user && user->record().admin != admin_level::none);
    admin_rights now = user ? admin_rights::of(user->record()) : admin_rights();
    if (only_views_ || !has_any)
        now.level = admin_level::view;
    if (now != rights())
        import_export_.stop();
    set_rights(std::move(now));
    return has_any;
}

bool pbx_admin_session::may(allowed_to who) const {
    const admin_rights& own = rights();
    switch (who) {
    case allowed_to::everybody:
        return true;
    case allowed_to::list_editors:
        return own.level < admin_level::view;
    case allowed_to::object_editors:
        return own.level < admin_level::cf_grp;
    case allowed_to::global_editors:
        return own.level < admin_level::all_objects ||
               (own.level == admin_level::all_objects && own.node.empty() && own.location.empty());
    case allowed_to::full_admins:
        return own.level <= admin_level::full;
    }
    return false;
}

static packet refusal(allowed_to who) {
    return who == allowed_to::list_editors || who == allowed_to::object_editors
               ? packet("<show state=\"ok\" error=\"Insufficient Rights\"/>")
               : packet::empty_packet();
}

// ---- Running a command

packet pbx_admin_session::run(serial& requester, arguments words) {
    if (words.empty() || !update_rights())
        return packet::empty_packet();
    const std::string_view word = words[0];
    if (const pbx_admin_command* command = pbx_admin_command::find(word))
        return may(command->who) ? command->run({*this, requester, words}) : refusal(command->who);
    return word == "xml-info" || may(allowed_to::full_admins)
               ? pbx().admin_cmd(requester, words, rights().level)
               : packet::empty_packet();
}

packet pbx_admin_session::cmd(packet command) {
    constexpr int max_length = 8191;
    constexpr size_t max_words = 1024;
    serial* requester = client().get();
    if (!requester)
        return {};
    std::string line = command.str();
    const command_words cut = lib_tokenize(line.data(), max_words, word_rule::quotes_and_groups);
    if (command.length() >= max_length || cut.words.size() >= max_words)
        return packet("<error text='too many arguments'/>");
    return run(*requester, cut.words);
}

// The client is ready for the next piece of an export.
void pbx_admin_session::cmd_end() {
    if (!import_export_.is_exporting())
        return;
    update_rights();
    module_event_cmd_result result{.data = packet::empty_packet()};
    result.more = import_export_.next_piece(result.data);
    pbx().own_serial().send(client(), std::move(result));
}

modular_session::upload_answer pbx_admin_session::data(serial&, packet piece, bool last) {
    update_rights();
    return {import_export_.import_piece(std::move(piece), last)};
}

// ---- The change under way

const char* pbx_admin_session::change(const admin_line& line, const start_change& start,
                                      deferred_answer::maker answer) {
    if (is_changing())
        return change_is_pending;
    // Prepare the answer first: the change may end before start() returns.
    change_.defer(&line.requester, std::move(answer));
    const char* error = start(*this);
    if (error)
        change_.drop();
    return error;
}

void pbx_admin_session::update_done(bool ok) {
    change_.send(pbx().own_serial(), ok);
    if (logged_out_)
        end();
}

void pbx_admin_session::logout() {
    if (is_changing())
        logged_out_ = true;
    else
        end();
}

// ---- Start of pages that show an object

std::string rights_attributes(const admin_rights& rights) {
    std::string attributes;
    const auto add = [&](const char* name, str::view value) {
        if (!value.empty())
            attributes += lib_string(" %s=\"%s\"", name, str::xml_escape(value));
    };
    add("admin", admin_level_name(rights.level));
    add("admin-node", rights.node);
    add("admin-pbx", rights.location);
    return attributes;
}

void put_local_attributes(packet& page) {
    if (const auto attributes = the_vars ? the_vars->read("LDAPREP0", "LOCAL-ATTRS") : std::nullopt)
        page.put_tail(attributes->str());
}

} // namespace tarv_os
