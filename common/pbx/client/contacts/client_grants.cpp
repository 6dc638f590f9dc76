// Requests that show and change the user's grants: what others may see of the user.
#include "common/lib/document/xml_body.h"
#include "common/pbx/admin/object_change.h"
#include "common/pbx/client/client_options.h"
#include "common/pbx/client/client_session.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/record/record_xml.h"
#include "common/pbx/settings/pbx_settings.h"
#include "common/pbx/users/group_peers.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_templates.h"
#include "common/pbx/users/user_watchers.h"

namespace tarv_os {
namespace {

using grant_list = std::vector<allow_record>;

// By "dialog", a client lets others see that the user is on the phone, but not the individual
// calls.
constexpr std::pair<const char*, uint32_t> grant_rights[] = {
    {"online", pbx_right::online}, {"presence", pbx_right::activity},
    {"note", pbx_right::note},     {"dialog", pbx_right::on_the_phone | pbx_right::dialog},
    {"ids", pbx_right::ids},
};

// ---- Showing grants

enum class grant_source : uint8_t { own, of_template, by_group }; // only `own` can be changed

void add_grant(xml_body_writer& result, const allow_record& grant, grant_source source) {
    const xml_body_node allow = result.root().add("allow");
    allow.flag("grp", grant.group).attribute("name", grant.name);
    for (const auto& [name, right] : grant_rights)
        allow.flag(name, grant.rights & right);
    allow.flag("disabled", source != grant_source::own)
        .flag("implicit", source == grant_source::by_group);
}

void show_grants(pbx_client_session& session, const pbx_client_request&) {
    const pbx_user& user = session.user();
    xml_body_writer result(xml_declaration::none, "allow-result");
    for (const std::string& group : user.peers().group_names())
        add_grant(result, {group, true, session.pbx().settings().default_rights},
                  grant_source::by_group);
    for (const user_record* record : user.templates().records())
        for (const allow_record& grant : record->allows)
            add_grant(result, grant, grant_source::of_template);
    for (const allow_record& grant : user.record().allows)
        add_grant(result, grant, grant_source::own);
    for (const watcher_identity& watcher : user.watchers().unallowed()) {
        const xml_body_node unallowed =
            result.root().add("unallowed").attribute("name", watcher.address.h323.utf8());
        for (const std::string& group : watcher.groups)
            unallowed.add("group").attribute("name", group);
    }
    session.queue_notification(result.to_packet());
}

// ---- Changing grants

bool read_grant_option(allow_record& grant, const client_option& option) {
    if (option.name == "name")
        grant.name = option.value;
    else if (option.name == "grp")
        grant.group = option.is_on();
    else if (const auto right = std::ranges::find(grant_rights, option.name,
                                                  &std::pair<const char*, uint32_t>::first);
             right != std::end(grant_rights))
        grant.rights |= option.is_on() ? right->second & ~pbx_right::dialog : 0;
    else
        return false;
    return true;
}

// Reads "/allow /name anna /online true /allow.end". None if an option is unknown or out of place.
std::optional<grant_list> read_grants(const std::string& list) {
    grant_list grants;
    std::optional<allow_record> open;
    for (const client_option& option : read_client_options(list)) {
        if (option.name == "allow" && !open) {
            open.emplace();
        } else if (option.name == "allow.end" && open) {
            if (!open->name.empty())
                grants.push_back(*open);
            open.reset();
        } else if (!open || !read_grant_option(*open, option)) {
            return std::nullopt;
        }
    }
    return grants;
}

// `switches` has one digit, 0 or 1, for each of: the name is a group, online, activity, note, on
// the phone, parties of calls. Older clients send a single digit for activity and note.
std::optional<allow_record> read_short_grant(const std::string& name, std::string switches) {
    constexpr uint32_t rights[] = {pbx_right::online, pbx_right::activity, pbx_right::note,
                                   pbx_right::on_the_phone, pbx_right::ids};
    constexpr size_t activity = 2;
    if (switches.size() == std::size(rights))
        switches.insert(activity, 1, switches[activity]);
    if (switches.size() != 1 + std::size(rights) || name.empty())
        return std::nullopt;
    allow_record grant{name, switches[0] == '1'};
    for (size_t i = 0; i < std::size(rights); ++i)
        if (switches[i + 1] == '1')
            grant.rights |= rights[i];
    return grant;
}

// Reads "/a anna /f 011111".
std::optional<grant_list> read_short_grants(const std::string& list) {
    grant_list grants;
    std::optional<std::string> name;
    for (const client_option& option : read_client_options(list)) {
        if (option.name == "a")
            name = option.value;
        else if (option.name != "f" || !name)
            return std::nullopt;
        else if (auto grant = read_short_grant(*name, option.value))
            grants.push_back(*std::move(grant));
    }
    return grants;
}

// A client's grant as stored in the directory.
std::string stored_grant(const allow_record& grant) {
    return xml_text_of([&](xml_body_node top) {
        top.add("allow")
            .flag("grp", grant.group)
            .attribute("name", grant.name)
            .flag("_online", !(grant.rights & pbx_right::online))
            .flag("act", grant.rights & pbx_right::activity)
            .flag("note", grant.rights & pbx_right::note)
            .flag("otf", grant.rights & pbx_right::on_the_phone)
            .flag("ids", grant.rights & pbx_right::ids);
    });
}

void replace_grants(pbx_client_session& session, std::optional<grant_list> grants) {
    if (!grants)
        return;
    pbx_object_update update{.guid = "*", .cn = session.user().cn()};
    update.allows.emplace();
    for (const allow_record& grant : *grants)
        update.elements.add_to(*update.allows, stored_grant(grant));
    object_modify(session.pbx(), nullptr, update);
}

void update_grants(pbx_client_session& session, const pbx_client_request& request) {
    replace_grants(session, read_grants(request["allows"]));
}

void update_grants_in_short(pbx_client_session& session, const pbx_client_request& request) {
    replace_grants(session, read_short_grants(request["allows"]));
}

void add_one_grant(pbx_client_session& session, const pbx_client_request& request) {
    allow_record grant;
    for (const client_option& option : read_client_options(request["allows"]))
        read_grant_option(grant, option);
    if (!grant.name.empty())
        session.user().watchers().set_allow(grant.name, grant.group, grant.rights);
}

const pbx_client_method grant_methods[] = {
    {"allow-request", "", show_grants},
    {"allow-update", "[allows]", update_grants},
    {"allow-update2", "[allows]", update_grants_in_short},
    {"allow-add", "allows", add_one_grant},
};

} // namespace
} // namespace tarv_os
