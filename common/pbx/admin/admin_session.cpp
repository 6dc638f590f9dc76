#include "common/pbx/admin/admin_session.h"

#include "common/lib/str.h"
#include "common/os/vars.h"
#include "common/pbx/admin/pbx_admin.h"
#include "common/pbx/pbx_api.h"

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
    const char* found = str::args_value(words, option);
    return found ? std::optional(str::url_decode(found)) : std::nullopt;
}

// ---- Rights

pbx_admin_session::pbx_admin_session(pbx_admin& admin, admin_rights rights, text login_cn)
    : object_update_pending(std::move(rights)), admin_(admin), login_cn_(std::move(login_cn)) {}

pbx_api& pbx_admin_session::pbx() const {
    return admin_.pbx();
}

with_secrets pbx_admin_session::sees_secrets() const {
    return rights().level <= admin_level::full ? with_secrets::yes : with_secrets::no;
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
    if (words.empty())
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
    module_event_cmd_result result{.data = packet::empty_packet()};
    result.more = import_export_.next_piece(result.data);
    pbx().own_serial().send(client(), std::move(result));
}

modular_session::upload_answer pbx_admin_session::data(serial&, packet piece, bool last) {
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
