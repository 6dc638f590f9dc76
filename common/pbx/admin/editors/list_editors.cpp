// Forms that each edit one list of an object. The entries sent replace the whole list.
#include "common/pbx/admin/admin_session.h"
#include "common/pbx/admin/editors/form_options.h"
#include "common/pbx/admin/listings.h"
#include "common/pbx/record/record_xml.h"

namespace tarv_os {

namespace {

// The entries of a form that have been read so far.
struct list_form {
    pbx_object_update update;
    std::string echo; // the entries, repeated in the answer
    const char* error = nullptr;
    form_entry given; // options of the current entry
    std::optional<xml_io> diversion;
    std::vector<contact_record> contacts; // contacts of the current profile
    std::string contact_elements;
    form_entry last_fork;
};

// Adds the element that `fill` completes, and returns its text.
template <class Record, class Fill>
std::string add_entry(list_form& form, std::vector<Record>& list, const char* name, Fill fill) {
    const std::string element = xml_text_of([&](xml_body_node top) { fill(top.add(name)); });
    form.update.elements.add_to(list, element);
    return element;
}

void write_condition(const form_entry& given, xml_body_node element) {
    given.write(element, {"bool"});
    if (!given["bool"].empty())
        given.write_flags(element, {"bool-not"});
}

// Returns the given id, or the first free one if that is invalid or taken.
template <class Record>
uint16_t id_for_new(const std::vector<Record>& others, std::string_view given) {
    const auto is_free = [&](uint32_t id) {
        return id && id <= UINT16_MAX && !std::ranges::count(others, id, &Record::id);
    };
    uint32_t id = str::to_unsigned(given, 10);
    if (!is_free(id))
        for (id = 1; !is_free(id) && id < UINT16_MAX;)
            ++id;
    return static_cast<uint16_t>(id);
}

// ---- Groups

std::string close_group(list_form& form) {
    form_entry& given = form.given;
    std::string element;
    const auto write = [&](xml_body_node grp) {
        grp.attribute("name", given["grp-name"])
            .attribute("mode", given["grp-active"] == "on" ? "active" : nullptr)
            .text_if_any("dyn", given["grp-dyn"]);
    };
    if (!given["grp-name"].empty())
        element = add_entry(form, *form.update.groups, "grp", write);
    given.forget({"grp-name", "grp-active"});
    return element;
}

void close_old_group(list_form& form) {
    form.echo += close_group(form);
}

// Leaves the new group out of the answer, so that the form's row for adding a group is empty again.
void close_new_group(list_form& form) {
    close_group(form);
}

// ---- Diversions

void open_diversion(list_form& form) {
    const form_entry& given = form.given;
    form.diversion.reset();
    if (given["type"].empty() || !given.has_one_of({"e164", "h323"}))
        return;
    const xml_body_node top(form.diversion.emplace(), xml_io::none);
    const xml_body_node cd = top.add("cd").attribute("type", given["type"]);
    write_condition(given, cd);
    given.write(cd.add("ep"), {"e164", "h323"});
}

void add_diversion_source(list_form& form) {
    form_entry& given = form.given;
    if (form.diversion && !given["src-type"].empty() &&
        given.has_one_of({"src-e164", "src-h323", "src-ext"})) {
        const xml_io::index first = form.diversion->get_tag(0, "src");
        const xml_body_node src =
            first != xml_io::none
                ? xml_body_node(*form.diversion, first)
                : xml_body_node(*form.diversion, 0).add("src").attribute("type", given["src-type"]);
        given.write(src.add("ep"), {"e164", "h323", "ext"}, "src-");
    }
    given.forget({"src-e164", "src-h323", "src-ext"});
}

void close_diversion(list_form& form) {
    if (form.diversion) {
        const std::string element = form.diversion->encode().str();
        form.update.elements.add_to(*form.update.diversions, element);
        form.echo += element;
    }
    form.diversion.reset();
    form.given.forget();
}

// ---- Forks

void close_fork(list_form& form) {
    form_entry& given = form.given;
    if (!given.has("bool")) // a fork without this option has the condition of the previous one
        for (const std::string_view name : {"bool", "bool-not"})
            if (!given.has(name) && form.last_fork.has(name))
                given.set({name, std::string(form.last_fork[name])});
    const auto write = [&](xml_body_node fork) {
        given.write(fork, {"e164", "h323"});
        write_condition(given, fork);
        given.write(fork, {"mobility", "delay", "hw"});
        given.write_flags(fork, {"off", "cw", "gsm"});
        given.write(fork, {"min", "max"});
    };
    if (given.has_one_of({"e164", "h323", "mobility"}))
        form.echo += add_entry(form, *form.update.forks, "fork", write);
    form.last_fork = std::exchange(given, {});
}

// ---- Profiles

void close_contact(list_form& form) {
    form_entry& given = form.given;
    const auto write = [&](xml_body_node contact) {
        contact.number_attribute("id", id_for_new(form.contacts, given["contact.id"]));
        given.write(contact, {"name", "num", "dsp", "ext"}, "contact.");
        given.write_flags(contact, {"pr", "di"}, "contact.");
    };
    if (given.has_one_of({"contact.name", "contact.num"}))
        form.contact_elements += add_entry(form, form.contacts, "c", write);
    given.forget_all_but({"id", "name"});
}

void close_profile(list_form& form) {
    std::vector<profile_record>& profiles = *form.update.profiles;
    const auto write = [&](xml_body_node profile) {
        profile.number_attribute("id", id_for_new(profiles, form.given["id"]))
            .attribute("name", form.given["name"])
            .add_xml(form.contact_elements);
    };
    if (!form.given["name"].empty())
        form.echo += add_entry(form, profiles, "profile", write);
    form.contacts.clear();
    form.contact_elements.clear();
    form.given.forget();
}

// ---- Rights of others to see the user's presence and calls

// The page always sends the name of a new entry. It counts only if the checkbox is on.
void name_new_allow(list_form& form) {
    if (form.given.has("allow.add"))
        form.given.set({"allow.name", std::string(form.given["allow.new"])});
}

void close_allow(list_form& form) {
    const form_entry& given = form.given;
    const auto write = [&](xml_body_node allow) {
        given.write_flags(allow, {"grp"}, "allow.");
        given.write(allow, {"name"}, "allow.");
        allow.flag("_online", given["allow.online"].empty());
        given.write_flags(allow, {"presence", "act", "dialog", "ids", "otf", "note"}, "allow.");
    };
    if (!given["allow.name"].empty())
        form.echo += add_entry(form, *form.update.allows, "allow", write);
    form.given.forget();
}

// ---- Administrator rights

void set_rights(list_form& form) { // run for each of the three options
    const form_entry& given = form.given;
    pbx_object_update& update = form.update;
    if (given.has("admin-node"))
        update.admin_node = given["admin-node"];
    if (given.has("admin-pbx"))
        update.admin_pbx = given["admin-pbx"];
    if (!given.has("admin"))
        return;
    update.admin = admin_level_from_name(given["admin"]);
    if (*update.admin <= admin_level::full) // full rights can't be limited to a node or a PBX
        update.admin_node = update.admin_pbx = "";
}

// ---- Presence

void close_presence(list_form& form) {
    constexpr size_t max_entries = 32;
    const form_entry& given = form.given;
    std::vector<presence_record>& entries = *form.update.presence;
    const std::string_view contact = given["contact"];
    const auto write = [&](xml_body_node presence) {
        presence.attribute("c", contact);
        // These two get their status from the user's phones and chats.
        if (contact != "tel:" && contact != "im:")
            presence.text_if_any("s", given["status"]);
        if (given["activity"] != "none")
            presence.text_if_any("a", given["activity"]);
        presence.text_if_any("n", given["note"]);
    };
    if (std::ranges::count(entries, contact, &presence_record::contact))
        form.error = "Duplicate contact";
    else if (!contact.empty() && entries.size() < max_entries)
        form.echo += add_entry(form, entries, "presence", write);
    form.given.forget();
}

// ---- Wake-up calls

void close_wakeup(list_form& form) {
    const auto write = [&](xml_body_node wakeup) {
        form.given.write(wakeup,
                         {"h", "m", "s", "name", "num", "retry", "mult", "bool", "bool-not"});
    };
    if (form.given.has_one_of({"h", "m", "s"}))
        form.echo += add_entry(form, *form.update.wakeups, "wakeup", write);
    form.given.forget();
}

// ---- Choices for the next page

using choices_listing = void (*)(packet& out, pbx_api& pbx, std::string_view location);

void list_nothing(packet&, pbx_api&, std::string_view) {}

void list_groups(packet& out, pbx_api& pbx, std::string_view location) {
    xml_loc_groups(out, pbx, location);
}

void list_activities(packet& out, pbx_api&, std::string_view) {
    xml_activities(out);
}

void list_conditions(packet& out, pbx_api& pbx, std::string_view) {
    xml_bools(out, pbx);
    xml_presence(out);
    xml_activities(out);
}

// ---- The editors

using form_action = void (*)(list_form&);

constexpr std::string_view common_options[] = {"save", "cn", "guid", "loc"};

struct list_editor {
    form_action begin; // creates an empty list
    // Actions to run when an option is read. Most actions store the list entry that the options
    // before this one describe.
    std::vector<std::pair<std::string_view, form_action>> actions;
    choices_listing when_applied = list_conditions;
    choices_listing when_refused = list_nothing;
};

template <auto List>
void begin_list(list_form& form) {
    (form.update.*List).emplace();
}

using changed = pbx_object_update;

const list_editor groups_editor{
    .begin = begin_list<&changed::groups>,
    .actions = {{"grp", close_old_group}, {"grp-add", close_new_group}},
    .when_applied = list_groups,
    .when_refused = list_groups,
};
const list_editor diversions_editor{
    .begin = begin_list<&changed::diversions>,
    .actions = {{"cd-src", open_diversion},
                {"src", add_diversion_source},
                {"cd-end", close_diversion}},
};
const list_editor forks_editor{
    .begin = begin_list<&changed::forks>,
    .actions = {{"fork", close_fork}},
};
const list_editor profiles_editor{
    .begin = begin_list<&changed::profiles>,
    .actions = {{"contact", close_contact}, {"profile", close_profile}},
};
const list_editor allows_editor{
    .begin = begin_list<&changed::allows>,
    .actions = {{"allow.new", name_new_allow}, {"allow", close_allow}},
};
const list_editor presence_editor{
    .begin = begin_list<&changed::presence>,
    .actions = {{"presence", close_presence}},
    .when_refused = list_activities,
};
const list_editor wakeups_editor{
    .begin = begin_list<&changed::wakeups>,
    .actions = {{"wakeup", close_wakeup}},
};
const list_editor rights_editor{
    .begin = [](list_form&) {},
    .actions = {{"admin", set_rights}, {"admin-node", set_rights}, {"admin-pbx", set_rights}},
};

// ---- Submitting a list

// The parts of a form that the answer repeats.
struct list_echo {
    const list_editor& editor;
    std::string guid;
    std::string entries;
    std::string location;

    packet answer(pbx_api& pbx, const char* error) const;
};

packet list_echo::answer(pbx_api& pbx, const char* error) const {
    packet out("<show state=\"up\">");
    append_xml(out, "user", [&](xml_body_node user) {
        user.text_if_any("guid", guid).attribute("error", error).add_xml(entries);
    });
    (error ? editor.when_refused : editor.when_applied)(out, pbx, location);
    out.put_tail("</show>");
    return out;
}

template <const list_editor& editor>
packet submit_list(const admin_line& line) {
    list_form form;
    form_entry common;
    editor.begin(form);
    for (const form_option& option : form_options_of(line.words)) {
        const bool is_common = std::ranges::count(common_options, option.name);
        (is_common ? common : form.given).set(option);
        for (const auto& [name, act] : editor.actions)
            if (name == option.name)
                act(form);
    }
    if (common["save"] == "Cancel")
        return packet(form_is_closed);

    // Select the object by its guid: it may have been renamed meanwhile. These forms neither create
    // nor rename objects.
    const bool by_name = common["guid"].empty() || common["guid"].starts_with('*');
    form.update.guid = by_name ? "*" : common["guid"];
    if (by_name && common.has("cn"))
        form.update.cn = common["cn"];

    pbx_api& pbx = line.pbx();
    const list_echo echo{editor, std::string(common["guid"]), form.echo,
                         std::string(common["loc"])};
    const auto start = [&](object_update_pending& pending) {
        return form.error ? form.error : object_modify(pbx, &pending, form.update);
    };
    const bool stays_open = common["save"] == "Apply";
    const char* error = line.session.change(line, start, [&pbx, echo, stays_open](bool ok) {
        return ok && !stays_open ? packet(form_is_closed)
                                 : echo.answer(pbx, ok ? nullptr : change_has_failed);
    });
    return error ? echo.answer(pbx, error) : packet();
}

const pbx_admin_command list_commands[] = {
    {"submit-groups", allowed_to::list_editors, submit_list<groups_editor>},
    {"submit-cfs", allowed_to::list_editors, submit_list<diversions_editor>},
    {"submit-forks", allowed_to::list_editors, submit_list<forks_editor>},
    {"submit-profiles", allowed_to::list_editors, submit_list<profiles_editor>},
    {"submit-allows", allowed_to::list_editors, submit_list<allows_editor>},
    {"submit-rights", allowed_to::list_editors, submit_list<rights_editor>},
    {"submit-presence", allowed_to::list_editors, submit_list<presence_editor>},
    {"submit-wakeup", allowed_to::list_editors, submit_list<wakeups_editor>},
};

} // namespace

} // namespace tarv_os
