#include "common/os/config.h"

#include "common/lib/str.h"
#include "common/os/debug.h"
#include "common/os/module.h"
#include "common/os/vars.h"

#include <algorithm>
#include <cstring>

namespace tarv_os {

constexpr size_t max_form_line = 4000;
constexpr size_t max_dynamic_document = 8191;
constexpr std::array dynamic_sources{"DHCP"};

static bool is_option(const char* word) {
    return word[0] == '/' || word[0] == '\\';
}

// Removes the first option with its values from `words`, and returns them.
static arguments take_group(arguments& words) {
    size_t size = 1;
    while (size < words.size() && !is_option(words[size]))
        ++size;
    const arguments group = words.first(size);
    words = words.subspan(size);
    return group;
}

config_var::config_var(config_context* context, const char* name, const char* dynamic_key)
    : name_(name), dynamic_key_(dynamic_key) {
    if (context)
        context->declare(*this);
}

void config_context::declare(config_var& var) {
    var.next_ = std::exchange(newest_, &var);
}

config_context::config_context(serial* watcher) : watcher_(watcher) {
    if (watcher_ && the_vars)
        for (size_t i = 0; i < dynamic_sources.size(); ++i)
            the_vars->watch("DYN-CONFIG", dynamic_sources[i], -1, *watcher_, i);
}

// ---- Command lines

config_var* config_context::find(const char* name) const {
    config_var* var = newest_;
    while (var && std::strcmp(var->name_, name) != 0)
        var = var->next_;
    return var;
}

void config_context::parse(arguments args) {
    for (config_var* var = newest_; var; var = var->next_)
        var->given_ = false;
    while (!args.empty()) {
        const arguments rest = args;
        const arguments group = take_group(args);
        config_var* var = is_option(group[0]) ? find(group[0] + 1) : nullptr;
        if (var) {
            var->parse(group);
            var->given_ = true;
        } else {
            parse_option_unknown(rest);
        }
    }
    for (config_var* var = newest_; var; var = var->next_)
        if (!var->given_)
            var->reset();
}

// ---- Forms

void config_context::xml_form(xml_io& form, xml_io::index element, arguments words) const {
    form.add_attrib(element, "userlevel", str::args_value(words, "/userlevel"));
    for (const config_var* var = newest_; var; var = var->next_)
        var->xml(form, element);
    form.add_flag(element, "reset", reset_required);
    form.add_attrib(element, "error", error.or_null());
}

bool config_context::mod_form(serial& from, serial& requester, const char* configuration_name,
                              arguments words, serial* store) {
    if (writer_.busy())
        return false;
    if (str::view(str::args_value(words, "/save")) == "Cancel" ||
        str::args_value(words, "/userlevel")) {
        from.send(requester, module_event_cmd_result{.data = xml_info(words)});
        return true;
    }

    config_lines lines{lib_string("rem %s", configuration_name),
                       lib_string("add %s", configuration_name)};
    for (config_var* var = newest_; var; var = var->next_)
        var->prepare();
    prepare_form();
    while (!words.empty()) {
        const arguments group = take_group(words);
        if (is_option(group[0]))
            handle_form_field(group, lines);
    }
    for (config_var* var = newest_; var; var = var->next_)
        var->print_extra(lines);
    print_extra(lines);
    if (lines.rem.size() >= max_form_line || lines.add.size() >= max_form_line)
        return false;

    writer_.write(from, &requester, {lines.rem, lines.add}, store);
    return true;
}

// "/coder.frame" is a field of the option "coder".
static bool is_field_of(const char* field, const char* option) {
    const size_t length = std::strlen(option);
    return std::strncmp(field, option, length) == 0 &&
           (!field[length] || (field[length] == '.' && field[length + 1]));
}

void config_context::handle_form_field(arguments group, config_lines& lines) {
    const char* field = group[0] + 1;
    config_var* var = newest_;
    while (var && !is_field_of(field, var->name_))
        var = var->next_;
    if (var) {
        var->print(group, lines);
        if (std::strcmp(field, var->name_) == 0)
            lines.rem.append(" ").append(group[0]);
    } else if (std::strcmp(field, "del") != 0 || group.size() < 2) {
        form_option_unknown(group, lines);
    } else {
        // A control character would start a new line in the store, so drop it and what follows.
        const std::string deleted = str::url_decode(group[1]);
        const auto end = std::ranges::find_if(deleted, [](unsigned char c) { return c < 0x20; });
        lines.rem.append(" ").append(deleted.begin(), end);
    }
}

bool config_context::config_result(serial& from) {
    if (!writer_.count_result())
        return false;
    writer_.answer(from, xml_info({}));
    return true;
}

// ---- Dynamic configuration

// "config/@stun-server" is an attribute of the element "config", "stun-server" one of the root.
static const char* find_dynamic_value(const xml_io& document, std::string key) {
    const size_t attribute = key.find('@');
    if (attribute == key.npos)
        return document.get_attrib(document.get_tag(xml_io::none), key.c_str());
    if (attribute > 0 && key[attribute - 1] == '/')
        key.erase(attribute - 1, 1);
    const char* name = nullptr;
    const xml_io::index element = document.find_path(xml_io::none, key.c_str(), name);
    return element == xml_io::none ? nullptr : document.get_attrib(element, name);
}

void config_context::dyn_config(const vars_notify& notice) {
    const int source = static_cast<int>(notice.context);
    const std::string_view text = notice.record ? notice.record->str() : "<deleted/>";
    if (text.size() > max_dynamic_document)
        return;
    xml_io document{std::string(text)};
    if (!document.decode() || document.get_tag(xml_io::none) == xml_io::none)
        return;

    bool lost = false;
    for (config_var* var = newest_; var; var = var->next_) {
        if (!var->dynamic_key_ || var->dynamic_source_ > source)
            continue;
        const char* value = find_dynamic_value(document, var->dynamic_key_);
        if (value && *value && var->read_dyn(value)) {
            var->changed_ |= var->dynamic_source_ != source;
            var->dynamic_source_ = source;
        } else if (var->dynamic_source_ >= 0) {
            var->clear_dyn();
            var->dynamic_source_ = -1;
            var->changed_ = lost = true;
        }
    }
    // The deleted value may have overridden a value from an earlier source, so request those values
    // again.
    if (lost && watcher_ && the_vars)
        for (int earlier = source - 1; earlier >= 0; --earlier)
            the_vars->deliver("DYN-CONFIG", dynamic_sources[earlier], -1, *watcher_, earlier);
    dyn_config_changed();
}

} // namespace tarv_os
