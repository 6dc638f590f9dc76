#include "common/lib/document/xml_body.h"
#include "common/os/debug.h"
#include "common/protocol/ldap/ldap_event.h"
#include "test/script_form.h"

#include <cstring>
#include <set>

namespace tarv_os {

static const plain_forms<ldap_event_bind, ldap_event_bind_complete, ldap_event_unbind,
                         ldap_event_disconnected, ldap_event_abandon, ldap_event_abandon_result,
                         ldap_event_modify, ldap_event_modify_result, ldap_event_modify_rdn,
                         ldap_event_modify_rdn_result, ldap_event_add, ldap_event_add_result,
                         ldap_event_delete_result, ldap_event_ctl, ldap_event_server_map_dn,
                         ldap_event_replication_update>
    ldap_forms_without_fields;

static bool is_binary(const script_element& value) {
    const str::view type = value.attribute("type");
    if (type == "hex") // the word for digits everywhere else
        remark("type=\"hex\" counts as text here; write \"bin\"");
    return type == "bin";
}

// Returns the value in an <attrib> or a <mod>.
static std::string ldap_value_of(const script_element& element) {
    return is_binary(element) ? test_read_hex_data(element) : test_read_text_data(element);
}

// Contexts of all checked requests. Modules silently drop a result with any other context.
static std::set<context_t> requested_contexts;

static void remark_on_unknown_context(const script_fields& f, context_t context) {
    if (!f.checking() && !requested_contexts.contains(context))
        remark("this answers no request: none had this context");
}

static const script_form ldap_delete_form([](ldap_event_delete& e, script_fields& f) {
    if (f.checking())
        requested_contexts.insert(e.context);
});

// ---- Searching

// The firmware silently ignores a stored element that it can't read.
static void remark_on_malformed_xml(const std::string& value) {
    constexpr size_t shown = 60;
    if (value.starts_with('<') && !xml_body_reader(xml_io::unlimited_nodes(), value))
        remark(lib_string("this is no XML: %s", value.substr(0, shown)));
}

static const script_form ldap_search_form([](ldap_event_search& e, script_fields& f) {
    if (f.checking())
        requested_contexts.insert(e.context);
    const text sent = e.filter;
    text attrs;
    f("base", e.base, as::not_compared);
    f("scope", e.scope, as::flags | as::not_compared);
    f("filter", e.filter);
    f("attrs", attrs, as::not_compared);
    f("attrsonly", e.attrsonly, as::not_compared);
    f("context", e.context, as::not_compared);
    f("sizeLimit", e.size_limit, as::not_compared);
    f("flags", e.flags, as::flags | as::not_compared);
    f("notify_search", e.notify_search, as::not_compared);

    if (f.checking() && e.filter != sent)
        debug::printf("ldap_search event filter missmatch: filter=\"%s\"", sent.c_str());
    std::string names(attrs.view());
    for (char* name = strtok(names.data(), ","); name; name = strtok(nullptr, ","))
        e.attributes.emplace_back(name);
});

static const script_form ldap_search_result_form([](ldap_event_search_result& e, script_fields& f) {
    f("context", e.context);
    remark_on_unknown_context(f, e.context);
    f("result", e.result);
    const script_element objs = f.element().child("objs");
    if (!objs)
        return;
    for (script_element obj = objs.child("obj"); obj; obj = obj.next_sibling("obj")) {
        ldap_entry entry{std::string(str::view(obj.attribute("dn")))};
        for (script_element each = obj.child("attrib"); each; each = each.next_sibling("attrib"))
            if (const char* name = each.attribute("name")) {
                entry.attributes.push_back({name, ldap_value_of(each)});
                if (!is_binary(each)) // a GUID may begin with the code of "<"
                    remark_on_malformed_xml(entry.attributes.back().value);
            }
        e.entries.push_back(std::move(entry));
    }
});

// ---- Writing

static const char* ldap_op_name(ldap_mod_op op) {
    switch (op) {
    case ldap_mod_op::add:
        return "LDAP_MOD_ADD";
    case ldap_mod_op::remove:
        return "LDAP_MOD_DELETE";
    case ldap_mod_op::replace:
        return "LDAP_MOD_REPLACE";
    }
    return "?";
}

static const char* or_null_word(const std::string& name) {
    return name.empty() ? "NULL" : name.c_str();
}

static ldap_mods read_ldap_mods(const script_element& mods) {
    ldap_mods all;
    for (script_element mod = mods.child("mod"); mod; mod = mod.next_sibling("mod"))
        all.push_back({static_cast<ldap_mod_op>(test_read_flags(mod.attribute("op"))),
                       std::string(str::view(mod.attribute("name"))), ldap_value_of(mod)});
    return all;
}

static bool is_control_code(char c) {
    return static_cast<uint8_t>(c) < ' ' && c != '\r' && c != '\n';
}

static std::string ldap_mods_source(const ldap_mods& mods) {
    std::string source = "<mods>";
    for (const auto& [op, name, value] : mods) {
        const bool binary = name == "guid" || std::ranges::any_of(value, is_control_code);
        source += lib_string("<mod op=\"%s\" name=\"%s\"%s>%s</mod>", ldap_op_name(op), name,
                             binary ? " type=\"bin\"" : "",
                             binary ? test_hex_source(packet(value)) : test_text_source(value));
    }
    return source + "</mods>";
}

// Compares two lists of modifications. Reports the first difference, unless it is in a value.
static bool are_same_mods(const ldap_mods& expected, const ldap_mods& sent) {
    const auto [a, b] = std::ranges::mismatch(expected, sent);
    if (a == expected.end() && b == sent.end())
        return true;
    if (sent.empty())
        debug::print("no mods");
    else if (a == expected.end() || b == sent.end())
        debug::print("mods length dismatch");
    else if (a->op != b->op)
        debug::printf("mod op dismatch: %i <-> %i", static_cast<int>(a->op),
                      static_cast<int>(b->op));
    else if (a->name != b->name)
        debug::printf("mod type dismatch: %s <-> %s", or_null_word(a->name), or_null_word(b->name));
    return false;
}

static void print_ldap_mods(const char* title, const ldap_mods& mods) {
    constexpr size_t longest = 2047;
    debug::print(title);
    for (const auto& [op, name, value] : mods)
        debug::print(lib_string("<mod op=\"%s\" name=\"%s\">%s</mod>", ldap_op_name(op),
                                or_null_word(name), str::xml_escape(value.substr(0, longest))));
}

static const script_form ldap_add_replace_form([](ldap_event_tarv_add_replace& e,
                                                  script_fields& f) {
    if (f.checking())
        requested_contexts.insert(e.context);
    const ldap_event_tarv_add_replace sent = e;
    f("context", e.context, as::not_compared);
    f("dn", e.dn, as::compared_apart);
    if (e.dn.empty())
        e.dn = sent.dn;
    if (!sent.mods.empty())
        f.write_child(ldap_mods_source(sent.mods));
    if (const script_element mods = f.element().child("mods"); mods && mods.child("mod"))
        e.mods = read_ldap_mods(mods);
    if (!f.checking())
        return;

    if (e.dn != sent.dn) {
        debug::printf("dn dismatch: %s <-> %s", e.dn.c_str(), sent.dn ? sent.dn.c_str() : "NULL");
        f.compare("dn", false);
    } else {
        f.compare("mods", are_same_mods(e.mods, sent.mods));
    }
    if (f.difference()) {
        print_ldap_mods("event 1 mods:", e.mods);
        print_ldap_mods("\r\nevent 2 mods:", sent.mods);
    }
});

static const script_form ldap_add_replace_result_form([](ldap_event_tarv_add_replace_result& e,
                                                         script_fields& f) {
    f("result", e.result);
    f("context", e.context);
    remark_on_unknown_context(f, e.context);
});

} // namespace tarv_os
