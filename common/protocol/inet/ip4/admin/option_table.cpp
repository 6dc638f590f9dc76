#include "common/protocol/inet/ip4/admin/option_table.h"

#include "common/os/config_writer.h"

namespace tarv_os {

// ---- Lines

option_line::option_line(arguments words) {
    for (size_t i = 0; i < words.size(); ++i) {
        const bool has_value = i + 1 < words.size() && words[i + 1][0] != '/';
        if (words[i][0] == '/')
            set(words[i] + 1, has_value ? std::optional<std::string>(words[i + 1]) : std::nullopt);
    }
}

const option_line::option* option_line::find(str::view name) const {
    const auto found = std::ranges::find_if(
        options_, [&](const option& given) { return str::equal_nocase(given.name, name); });
    return found == options_.end() ? nullptr : &*found;
}

std::string option_line::value_of(str::view name) const {
    const option* found = find(name);
    return found ? found->value.value_or("") : "";
}

void option_line::set(std::string name, std::optional<std::string> value) {
    if (const option* known = find(name))
        options_[known - options_.data()].value = std::move(value);
    else
        options_.push_back({std::move(name), std::move(value)});
}

void option_line::remove(str::view name) {
    if (const option* known = find(name))
        options_.erase(options_.begin() + (known - options_.data()));
}

std::vector<std::string> option_line::words() const {
    std::vector<std::string> all;
    for (const auto& [name, value] : options_) {
        all.push_back("/" + name);
        if (value)
            all.push_back(*value);
    }
    return all;
}

// ---- Tables

const option_kind* option_kinds::find(str::view name) const {
    const auto found = std::ranges::find_if(
        kinds_, [&](const option_kind& kind) { return str::equal_nocase(kind.name, name); });
    return found == kinds_.end() ? nullptr : &*found;
}

option_line option_kinds::known(arguments words) const {
    option_line line;
    for (const auto& [name, value] : option_line(words))
        if (const option_kind* kind = find(name); kind && (kind->is_flag || value))
            line.set(kind->name, kind->is_flag ? std::nullopt : value);
    return line;
}

void option_kinds::add_attributes(xml_io& xml, xml_io::index element, const option_record& record,
                                  bool restart_required) const {
    for (const auto& [name, value] : record.line)
        if (const option_kind* kind = find(name); !kind->apart)
            xml.add_attrib(element, kind->name, value.value_or("true"));
    xml.add_flag(element, "reset", restart_required);
    xml.add_attrib(element, "error", record.error);
}

std::string option_kinds::merge(const option_line& line, const option_line& posted) const {
    option_line merged = line;
    for (const auto& [name, value] : posted) {
        const option_kind* kind = find(name);
        if (!kind)
            continue;
        const std::string word = config_line_value(value.value_or(""));
        if (kind->is_flag ? !str::is_true(word) : word.empty())
            merged.remove(name);
        else
            merged.set(kind->name, kind->is_flag ? std::nullopt : std::optional(word));
    }
    std::string options;
    for (const std::string& word : merged.words())
        options += " " + word;
    return options;
}

// ---- Values. A malformed one is read as 0.

void read_option(bool& field, const std::string&) {
    field = true;
}

void read_option(uint32_t& field, const std::string& value) {
    field = str::to_unsigned(value);
}

void read_option(ip4_addr& field, const std::string& value) {
    field = ip4_addr::parse(value);
}

void read_option(mac_addr& field, const std::string& value) {
    field = str::parse_mac(value).value_or(mac_addr{});
}

void read_option(text& field, const std::string& value) {
    field = value;
}

} // namespace tarv_os
