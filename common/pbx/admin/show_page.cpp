// The web administration's command "show": a page with the listings that its options ask for.
#include "common/pbx/admin/admin_session.h"
#include "common/pbx/admin/dynamic_pbxs.h"
#include "common/pbx/admin/listings.h"
#include "common/pbx/admin/pbx_secrets.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/pbx_pseudo.h"
#include "common/pbx/record/record_xml.h"

namespace tarv_os {

namespace {

// One option of the command, with access to the others.
struct shown_option {
    const admin_line& line;
    std::string value; // decoded

    pbx_api& pbx() const { return line.pbx(); }
    with_secrets secrets() const { return line.session.sees_secrets(); }
    std::string other(const char* option) const { return line.value(option).value_or(""); }
};

} // namespace

// ---- The head

static std::string sort_order(const admin_line& line) {
    const auto order = line.value("/sort-order"), last = line.value("/sort-last");
    if (!order || !last)
        return "up";
    if (line.value("/sort") == last) // the same column was chosen again
        return *order == "up" ? "down" : "up";
    return last == "." ? *order : "up";
}

static std::string hidden_parts(const admin_line& line) {
    const auto value = [&](const char* option) { return line.value(option).value_or(""); };
    std::string hidden = value("/hide") + value("/hide-add");
    const std::string shown = value("/hide-rem");
    if (const size_t at = hidden.find(shown); at != hidden.npos)
        hidden.erase(at, shown.size());
    return hidden;
}

static std::string search_head(const admin_line& line) {
    std::string head = lib_string("<show time=\"%u\"", kernel::get_uptime());
    const auto add = [&](const char* name, const std::string& value) {
        head += lib_string(" %s=\"%s\"", name, xml_escape(value));
    };
    add("search", line.value("/search").value_or(""));
    add("search-loc", line.value("/search-loc").value_or(""));
    add("search-grp", line.value("/search-grp").value_or(""));
    add("sort", line.value("/sort").value_or(""));
    add("sort-order", sort_order(line));
    add("hide", hidden_parts(line));
    add("scroll", line.value("/scroll").value_or("0"));
    return head + rights_attributes(line.session.rights()) + ">";
}

static bool is_search(const admin_line& line) {
    const auto is_given = [&](const char* option) { return str::args_value(line.words, option); };
    return is_given("/sort") || is_given("/search") || is_given("/search-loc") ||
           is_given("/search-grp");
}

// ---- The template of a new object

static void show_new_object(packet& page, const shown_option& option) {
    const auto* handler = pbx_pseudo_handler::find(option.value);
    if (!handler && option.value != "user")
        return;
    const admin_rights& rights = option.line.session.rights();
    append_xml(page, "user", [&](xml_body_node user) {
        user.attribute("type", !handler || handler->common().endpoint ? "ep" : nullptr)
            .text_if_any("node", rights.node)
            .text_if_any("loc", rights.location);
        if (!handler)
            return;
        const xml_body_node pseudo = user.add("pseudo").attribute("type", handler->type());
        handler->limits_xml(pseudo.document(), pseudo.index());
        write_pseudo_common(user, *handler);
    });
}

// ---- The listings

static void show_calls(packet& page, const shown_option& option) {
    uint32_t flags = 0;
    if (str::contains(option.value, "f"))
        flags |= call_listing::ordinary_only;
    if (str::contains(option.value, "m"))
        flags |= call_listing::with_media_only;
    xml_calls(page, option.pbx(), flags);
}

static void show_found_users(packet& page, const shown_option& option) {
    const std::string text = option.other("/search"), location = option.other("/search-loc");
    const std::string group = option.other("/search-grp"), sort = option.other("/sort");
    xml_search(page, option.pbx(), {text, location, group, sort}, option.secrets());
}

static constexpr std::pair<const char*, void (*)(packet&, const shown_option&)> listings[] = {
    {"/user-cn",
     [](packet& page, const shown_option& option) {
         xml_users(page, option.pbx(), option.value, user_view::effective, option.secrets());
     }},
    {"/user-cn-config",
     [](packet& page, const shown_option& option) {
         xml_users(page, option.pbx(), option.value, user_view::stored, option.secrets());
     }},
    {"/user-guid",
     [](packet& page, const shown_option& option) {
         xml_user_by_guid(page, option.pbx(), bytes_of_hex<guid>(option.value),
                          option.other("/hw-id"), option.secrets());
     }},
    {"/user-new", show_new_object},
    {"/user", show_found_users},
    {"/reg",
     [](packet& page, const shown_option& option) {
         xml_regs(page, option.pbx(), option.value, option.other("/sort"), option.secrets());
     }},
    {"/loc", [](packet& page, const shown_option& o) { xml_locs(page, o.pbx(), o.value); }},
    {"/loc-tree", [](packet& page, const shown_option& o) { xml_loc_tree(page, o.pbx()); }},
    {"/admin", [](packet& page, const shown_option& o) { xml_admin(page, o.pbx()); }},
    {"/filter", [](packet& page, const shown_option& o) { xml_filters(page, o.pbx(), o.value); }},
    {"/bool", [](packet& page, const shown_option& o) { xml_bools(page, o.pbx(), o.value); }},
    {"/config", [](packet& page, const shown_option& o) { xml_templates(page, o.pbx(), o.value); }},
    {"/access", [](packet& page, const shown_option& o) { xml_access(page, o.pbx()); }},
    {"/access-pwd", [](packet& page, const shown_option& o) { xml_access_pwd(page, o.pbx()); }},
    {"/call", show_calls},
    {"/unknown", [](packet& page, const shown_option& o) { xml_unknown(page, o.pbx()); }},
    {"/pseudo-type", [](packet& page, const shown_option&) { xml_pseudo_types(page); }},
    {"/group", [](packet& page, const shown_option& o) { xml_loc_groups(page, o.pbx(), o.value); }},
    {"/soap", [](packet& page, const shown_option& o) { xml_ctrl(page, o.pbx()); }},
    {"/client", [](packet& page, const shown_option& o) { xml_session_info(page, o.pbx()); }},
    {"/dyn", [](packet& page, const shown_option& o) { xml_dynamic_pbxs(page, o.pbx()); }},
    {"/activity", [](packet& page, const shown_option&) { xml_activities(page); }},
    {"/presence", [](packet& page, const shown_option&) { xml_presence(page); }},
    {"/voip", [](packet& page, const shown_option& o) { xml_voip(page, o.pbx()); }},
};

static packet show_page(const admin_line& line) {
    const admin_rights& rights = line.session.rights();
    packet page;
    if (is_search(line)) {
        page.put_tail(search_head(line));
    } else {
        const char* missing = !line.pbx().is_started()               ? "down"
                              : !line.pbx().secrets().has_password() ? "init"
                                                                     : nullptr;
        if (missing)
            return packet(lib_string("<show state=\"%s\"%s/>", missing,
                                     rights_attributes({.level = rights.level})));
        page.put_tail(lib_string("<show state=\"up\" time=\"%u\"%s>", kernel::get_uptime(),
                                 rights_attributes(rights)));
    }
    put_local_attributes(page);

    size_t index = 1;
    while (const auto group = str::args_next(line.words, index, {}, str::args_form::url_decoded))
        for (const auto& [option, show] : listings)
            if (str::view(group->first) == option)
                show(page, {line, group->value.value_or("")});
    page.put_tail("</show>");
    return page;
}

static const pbx_admin_command show_command("show", allowed_to::everybody, show_page);

} // namespace tarv_os
