#include "common/pbx/admin/listings.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/record/record_xml.h"
#include "common/pbx/users/number_plan.h"
#include "common/pbx/users/pbx_location_user.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_registrations.h"
#include "common/pbx/users/user_table.h"

namespace tarv_os {

void xml_users(packet& out, pbx_api& pbx, std::string_view cn, user_view view,
               with_secrets secrets) {
    if (cn.size() < 2 || cn.starts_with('*')) {
        for (const pbx_user& user : pbx.users().all())
            write_user_xml(out, user, {.view = view, .secrets = secrets});
    } else if (const pbx_user* user = pbx.users().find_user_by_cn(cn)) {
        write_user_xml(out, *user, {.view = view, .single = true, .secrets = secrets});
    }
}

void xml_user_by_guid(packet& out, pbx_api& pbx, const guid& id, std::string_view hw_id,
                      with_secrets secrets) {
    if (const pbx_user* user = pbx.users().find_user_by_guid(id))
        write_user_xml(out, *user, {.single = true, .secrets = secrets, .hw_id = hw_id});
}

// ---- By location and node

static bool belongs_to(const pbx_user& user, std::string_view location, std::string_view group) {
    return user.location().name() == location &&
           (group.empty() ||
            std::ranges::count(user.record().groups, group, &membership_record::name));
}

void xml_location_users(packet& out, pbx_api& pbx, std::string_view location,
                        std::string_view group, with_secrets secrets) {
    for (const pbx_user& user : pbx.users().all())
        if (belongs_to(user, location, group))
            write_user_xml(out, user, {.single = true, .secrets = secrets});
}

void xml_node_users(packet& out, pbx_api& pbx, std::string_view node, with_secrets secrets) {
    for (const pbx_user& user : pbx.users().all())
        if (user.node().name() == node)
            write_user_xml(out, user, {.secrets = secrets});
}

// ---- Searching

using user_visitor = std::function<void(const pbx_user&)>;

// Visits objects whose number starts with the digits or is a prefix of them. Each node is followed
// by the objects inside it.
static void visit_by_number(const pbx_location& node, std::string_view digits,
                            const user_visitor& visit) {
    const auto visit_with_inner = [&](const std::string_view number, const pbx_user& object) {
        visit(object);
        // Each location has only one object, so the recursion can't loop.
        const pbx_location_user* inner = pbx_location_user::of(object);
        if (inner && inner->location() && inner->location()->object() == &object)
            visit_by_number(*inner->location(),
                            digits.substr(std::min(number.size(), digits.size())), visit);
    };
    for (size_t length = 1; length < digits.size(); ++length)
        if (const pbx_user* object = node.find_number(digits.substr(0, length)))
            visit_with_inner(digits.substr(0, length), *object);
    for (auto at = node.numbers().lower_bound(digits);
         at != node.numbers().end() && at->first.starts_with(digits); ++at)
        visit_with_inner(at->first, *at->second);
}

static void visit_by_name(const user_table& users, std::string_view beginning,
                          const user_visitor& visit) {
    for (const pbx_user* user = users.first_user_from(beginning);
         user && !str::n_utf8_casecmp(user->cn(), beginning, beginning.size());
         user = users.next_user_by_cn(user->cn()))
        visit(*user);
}

void xml_search(packet& out, pbx_api& pbx, const user_search& search, with_secrets secrets) {
    const user_visitor write = [&](const pbx_user& user) {
        if (search.location.empty() || belongs_to(user, search.location, search.group))
            write_user_xml(out, user, {.secrets = secrets, .sort = search.sort});
    };
    if (search.text.find_first_of("0123456789*#") != 0)
        return visit_by_name(pbx.users(), search.text, write);

    const pbx_location* root = pbx.numbers().locations().find("root");
    if (!root) // the PBX isn't running
        return;
    const party_number number = party_number::from_text(search.text);
    visit_by_number(*root, number.digits(), write);
    // The local location holds the users without a node. Their numbers are dialled from the root,
    // too, even if no object leads there.
    const pbx_location& local = pbx.numbers().local();
    if (&local != root && !local.above())
        visit_by_number(local, number.digits(), write);
}

// ---- Registrations and diversions

void xml_regs(packet& out, pbx_api& pbx, std::string_view cn, std::string_view sort,
              with_secrets secrets) {
    if (cn.empty() || cn.starts_with('*')) {
        for (const pbx_user& user : pbx.users().all())
            write_registrations_xml(out, user, {.secrets = secrets, .sort = sort});
    } else if (const pbx_user* user = pbx.users().find_user_by_cn(cn)) {
        write_registrations_xml(out, *user, {.single = true, .secrets = secrets, .sort = sort});
    }
}

void xml_unknown(packet& out, pbx_api& pbx) {
    if (const pbx_user* catch_all = pbx.users().find(built_in::unknown))
        for (const pbx_registration* registration : catch_all->registrations().all())
            out.put_tail("<unknown>" + registration->ep_xml() + "</unknown>");
}

void xml_user_diversions(packet& out, pbx_api& pbx, const guid& id) {
    if (const pbx_user* user = pbx.users().find_user_by_guid(id))
        for (const diversion_record& rule : user->record().diversions)
            out.put_tail(xml_text_of(rule));
}

} // namespace tarv_os
