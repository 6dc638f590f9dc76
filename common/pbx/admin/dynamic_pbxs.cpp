#include "common/pbx/admin/dynamic_pbxs.h"

#include "common/os/modular.h"
#include "common/os/vars.h"
#include "common/pbx/admin/admin_session.h"
#include "common/pbx/directory/user_store.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/record/record_xml.h"
#include "common/pbx/settings/dyn_instances.h"
#include "common/pbx/settings/pbx_settings.h"

namespace tarv_os {

// ---- The variables

// The first variable after `last` whose full key starts with the prefix.
static std::optional<vars_record> next_variable(const std::string& prefix,
                                                const std::string& last) {
    auto found = the_vars ? the_vars->read_next_left(last.c_str(), nullptr) : std::nullopt;
    return found && str::view(found->name).starts_with(prefix) ? found : std::nullopt;
}

template <class Visit>
static void for_each_variable(const std::string& prefix, Visit visit) {
    for (auto found = next_variable(prefix, prefix); found;) {
        const std::string key(found->name.view());
        visit(*found);
        found = next_variable(prefix, key);
    }
}

struct dynamic_pbx {
    std::string id;
    std::string instance;
    std::string options;
};

// Full key of the variable that holds an instance's options.
static std::string options_key(std::string_view parent, const std::string& instance) {
    return lib_string("%s/%s", parent, instance);
}

template <class Visit>
static void for_each_dynamic_pbx(pbx_api& parent, Visit visit) {
    const std::string name = parent.module().instance_name();
    const std::string prefix = options_key(name, name + "-");
    for_each_variable(prefix, [&](const vars_record& found) {
        const std::string id(found.name.view().substr(prefix.size()));
        visit(dynamic_pbx{id, name + "-" + id, std::string(found.str())});
    });
}

// ---- The instances

constexpr size_t max_option_words = 1024;

static std::string start_line(pbx_api& pbx, const std::string& instance,
                              const std::string& options) {
    return pbx.instances().dyn_start_format(instance) + " " + options;
}

// Runs a configuration line without its leading "start" or "cmd".
template <class Run>
static void run_line(std::string line, Run run) {
    const command_words cut = lib_tokenize(line.data(), max_option_words);
    if (!cut.words.empty())
        run(arguments(cut.words).subspan(1));
}

static void trace_instance(pbx_api& parent, const std::string& instance) {
    if (serial* started = modman::find_serial(instance.c_str()))
        parent.own_serial().send(*started, pbx_event_set_tracing{parent.own_serial().trace});
}

static void start_instance(pbx_api& parent, const dynamic_pbx& added) {
    run_line(start_line(parent, added.instance, added.options), modman::start);
    for (const std::string& line : parent.instances().dyn_extra_cmds(added.instance))
        run_line(line, modman::cmd);
    trace_instance(parent, added.instance);
}

void start_dynamic_pbxs(pbx_api& parent) {
    for_each_dynamic_pbx(parent, [&](const dynamic_pbx& each) { start_instance(parent, each); });
}

void trace_dynamic_pbxs(pbx_api& parent) {
    for_each_dynamic_pbx(parent,
                         [&](const dynamic_pbx& each) { trace_instance(parent, each.instance); });
}

// ---- Adding, deleting, listing

// The id becomes part of module names, of variables and of a distinguished name.
static const char* id_error(std::string_view id) {
    constexpr size_t longest = 16;
    if (id.size() > longest)
        return "Id too long";
    const auto may_stand = [](char c) { return str::is_alnum(c) || str::is_one_of(c, ".@_"); };
    return std::ranges::all_of(id, may_stand) ? nullptr : "Invalid character in Id";
}

static bool is_switched_on(const std::string& instance) {
    const pbx_api* pbx = modular_to_api(dynamic_cast<modular*>(modman::find(instance.c_str())));
    return pbx && pbx->settings().mode != pbx_mode::off;
}

const char* add_dynamic_pbx(pbx_api& parent, std::string_view id, std::string_view system_name) {
    if (id.empty() || system_name.empty())
        return "Id and Name required";
    if (const char* fault = id_error(id))
        return fault;
    const char* name = parent.module().instance_name();
    const std::string instance = lib_string("%s-%s", name, id), key = options_key(name, instance);
    if (is_switched_on(instance)) // adding the PBX again would overwrite its options
        return "Id already in use";
    if (!the_vars)
        return nullptr;
    the_vars->create_text(key.c_str(), nullptr, -1, lib_string("/gk-id %E", system_name));
    if (const auto stored = the_vars->read(key.c_str(), nullptr))
        start_instance(parent, {std::string(id), instance, std::string(stored->str())});
    return nullptr;
}

void delete_dynamic_pbx(pbx_api& parent, std::string_view id) {
    const char* name = parent.module().instance_name();
    const std::string instance = lib_string("%s-%s", name, id);
    if (id.empty() || id_error(id) || !the_vars || the_vars->read(instance.c_str(), "STATE"))
        return; // keep a running PBX, which has the variable "STATE"
    the_vars->remove(options_key(name, instance).c_str(), nullptr);
    for_each_variable(instance, [&](const vars_record& found) {
        if (found.name.view().starts_with(instance + "/")) // not those of "PBX0-10" for "PBX0-1"
            the_vars->remove(found.name.c_str(), nullptr);
    });
    for (const char* context : {"cn=", "cn=K"})
        parent.store().ldap_ctl(text(context + instance));
}

void xml_dynamic_pbxs(packet& out, pbx_api& parent) {
    for_each_dynamic_pbx(parent, [&](dynamic_pbx each) {
        const command_words cut = lib_tokenize(each.options.data(), max_option_words);
        const auto option = [&](const char* name, const char* absent) {
            return str::args_text(cut.words, name).value_or(absent);
        };
        const auto info = the_vars->read(each.instance.c_str(), "INFO");
        append_xml(out, "dyn", [&](xml_body_node dyn) {
            dyn.attribute("mod", each.id)
                .attribute("id", each.id)
                .attribute("name", option("/gk-id", "?"))
                .attribute("pbx", option("/loc", "."))
                .attribute("url",
                           lib_string("/%s/ADMIN/pbx_config.xml?xsl=admin.xsl", each.instance));
            if (info)
                dyn.add_xml(info->str());
        });
    });
}

static packet page_with_dynamic_pbxs(pbx_api& parent, const char* error) {
    packet page(error ? lib_string("<show state=\"up\" error=\"%s\">", error)
                      : "<show state=\"up\">");
    xml_dynamic_pbxs(page, parent);
    page.put_tail("</show>");
    return page;
}

static const pbx_admin_command
    submit_dyn_command("submit-dyn", allowed_to::full_admins, [](const admin_line& line) {
        const char* error = add_dynamic_pbx(line.pbx(), line.value("/new-dyn-id").value_or(""),
                                            line.value("/new-dyn-name").value_or(""));
        return page_with_dynamic_pbxs(line.pbx(), error);
    });

static const pbx_admin_command
    delete_dyn_command("delete-dyn", allowed_to::full_admins, [](const admin_line& line) {
        delete_dynamic_pbx(line.pbx(), line.value("/dyn").value_or(""));
        return page_with_dynamic_pbxs(line.pbx(), nullptr);
    });

// ---- Options

// Splits words into options, each followed by its values.
static std::vector<arguments> option_groups(arguments words) {
    std::vector<arguments> groups;
    while (!words.empty()) {
        const auto next = std::find_if(words.begin() + 1, words.end(),
                                       [](const char* word) { return word[0] == '/'; });
        groups.push_back({words.begin(), next});
        words = {next, words.end()};
    }
    return groups;
}

// Applies "add PBX0-1 /x 1" or "rem PBX0-1 /x" to the stored options.
static std::string changed_options(std::string stored, arguments line) {
    const command_words cut = lib_tokenize(stored.data(), max_option_words);
    const std::vector<arguments> given = option_groups(line.subspan(2));
    const auto is_given = [&](arguments group) {
        return std::ranges::any_of(given,
                                   [&](arguments each) { return str::view(each[0]) == group[0]; });
    };
    std::vector<arguments> groups = option_groups(cut.words);
    std::erase_if(groups, is_given);
    if (str::view(line[0]) == "add")
        groups.insert(groups.end(), given.begin(), given.end());

    std::string options;
    for (const arguments group : groups)
        for (const char* word : group)
            options.append(options.empty() ? "" : " ").append(word);
    return options;
}

void configure_dynamic_pbx(pbx_api& own, serial& admin, serial* sender,
                           const module_event_config& e) {
    const std::string instance = own.module().instance_name();
    const std::string key = options_key(instance.substr(0, instance.rfind('-')), instance);
    const auto stored = the_vars ? the_vars->read(key.c_str(), nullptr) : std::nullopt;
    std::string text = e.data.str();
    const command_words cut = lib_tokenize(text.data(), max_option_words);
    const arguments line = cut.words;
    const str::view verb = line.empty() ? nullptr : line[0];
    if (stored && verb == "activate")
        admin.send(*sender, module_event_update{
                                packet(start_line(own, instance, std::string(stored->str())))});
    else if (stored && line.size() >= 2 && (verb == "add" || verb == "rem"))
        the_vars->create_text(key.c_str(), nullptr, -1,
                              changed_options(std::string(stored->str()), line));
    admin.send(*sender, module_event_config_result{.context = e.context});
}

} // namespace tarv_os
