#include "common/relay/config/interface_reader.h"

#include "common/lib/str.h"
#include "common/relay/config/interface_options.h"

#include <cstring>

namespace tarv_os {

namespace {

constexpr size_t first_option = 2, max_flags_word = 15;

bool is_option_word(const char* word) {
    return word[0] == '/';
}

const char* word_at(arguments words, size_t place) {
    return place < words.size() ? words[place] : nullptr;
}

const char* value_at(arguments words, size_t place) {
    return place < words.size() && !is_option_word(words[place]) ? words[place] : nullptr;
}

const interface_option* option_of(const char* word, interface_kind kind) {
    const interface_option* found =
        is_option_word(word) ? interface_option::find(word + 1) : nullptr;
    if (!found || !found->is_for(kind))
        return nullptr;
    const bool case_counts = kind == interface_kind::sip || str::is_one_of('I', found->lines);
    return !case_counts || str::view(word + 1) == found->name ? found : nullptr;
}

interface_settings begin_settings(arguments words, interface_kind kind) {
    interface_settings made;
    made.kind = kind;
    made.id = str::to_id8(words[1]);
    return made;
}

// Reads "gateway" and "interface" lines. For some options, the next word is the value even if it
// looks like an option.
void read_word_by_word(arguments words, interface_settings& into) {
    for (size_t at = first_option; at < words.size(); ++at) {
        const interface_option* option = option_of(words[at], into.kind);
        if (!option)
            continue;
        const str::view name = option->name;
        const bool keeps_value = name == "srtp" || name == "keying";
        const bool takes_any = into.kind == interface_kind::voip || keeps_value || name == "record";
        const char* value = nullptr;
        if (!option->is_switch())
            value = takes_any ? word_at(words, at + 1) : value_at(words, at + 1);
        option->apply(into, value);
        at += value && !keeps_value;
    }
}

void read_number_maps(arguments words, interface_maps& into) {
    for (size_t at = first_option; at < words.size(); ++at)
        for (size_t list = 0; list < into.lists.size(); ++list)
            if (is_option_word(words[at]) && str::view(words[at] + 1) == into.list_names[list])
                for (size_t next = at + 1; value_at(words, next); ++next)
                    into.lists[list].push_back(gk_map::read(words[next]));
}

void make_plan_maps(interface_settings& port) {
    using enum map_direction;
    const auto add_if = [](const text& needed, gk_map_list& list, const std::string& map) {
        if (needed)
            list.push_back(gk_map::read(map));
    };
    interface_maps& maps = port.maps;
    add_if(port.intl, maps.calling(in), lib_string("i->%s", port.intl));
    add_if(port.ntl, maps.calling(in), lib_string("n->%s", port.ntl));
    if (port.plan == "p2p") {
        if (port.area)
            add_if(port.root, maps.called(in), lib_string("n%s%s->", port.area, port.root));
        add_if(port.root, maps.called(in), lib_string("s%s->", port.root));
        add_if(port.intl, maps.calling(out), lib_string("%s->i:::i", port.intl));
        add_if(port.ntl, maps.calling(out), lib_string("%s->n:::i", port.ntl));
        add_if(port.root, maps.calling(out), lib_string("->s%s:::i", port.root));
        return;
    }
    for (const auto& [msn, extension] :
         {std::pair(port.msn1, port.ext1), {port.msn2, port.ext2}, {port.msn3, port.ext3}}) {
        if (!msn)
            continue;
        add_if(extension, maps.called(in), lib_string("s%s->%s", msn, extension));
        add_if(extension, maps.calling(out), lib_string("%s->s%s:::i", extension, msn));
    }
}

id8 registration_id(const char* word) {
    std::string_view rest = str::view(word);
    if (rest.starts_with('.') || rest.starts_with('/'))
        return {};
    return map_destination::take(rest).id;
}

// Reads the "/reg" options of a line. The registration also gets the name and the media options of
// its owner.
std::optional<interface_settings> read_registration(arguments words,
                                                    const interface_settings& owner) {
    static constexpr const char* names[] = {
        "reg",       "reg.addr",      "reg.alt-addr", "reg.gk-id", "reg.stun-srv",
        "reg.alias", "reg.auth-name", "reg.pwd",      "reg.fty",   "reg.grp",
        "reg.dd",    "reg.dd-to",     "reg.nlock"};
    interface_settings made;
    std::optional<std::string> protocol;
    for (size_t at = first_option; const auto group = str::args_next(words, at, names);) {
        if (group->keyword < 0 || (!group->value && owner.kind == interface_kind::sip))
            continue;
        const std::string value = group->value.value_or("");
        const std::string_view name = names[group->keyword];
        if (name == "reg")
            protocol = value;
        else
            interface_option::named(name == "reg.alt-addr" ? "alt-gk" : name.substr(strlen("reg.")))
                .apply(made, value.empty() ? nullptr : value.c_str());
    }
    if (!protocol || owner.reg_gw == id8())
        return std::nullopt;
    if (*protocol == str::to_upper(*protocol))
        interface_option::named("prot").apply(made, protocol->c_str());
    static_cast<media_options&>(made) = owner;
    made.audio_fax &= owner.kind == interface_kind::phys;
    made.kind = interface_kind::reg;
    made.id = owner.reg_gw;
    made.name = owner.name;
    made.type = voip_type::reg_gateway;
    made.has_addr = made.addr != ip_addr() || made.alt_gk != ip_addr();
    made.remote_port = 0;
    made.features &= str::contains(owner.flags, "!f");
    return made;
}

interface_line finish_line(arguments words, interface_settings own) {
    own.srtp = srtp_suite_default(own.keying, own.srtp);
    if (own.plan == "p2p" || own.plan == "p2mp")
        make_plan_maps(own);
    else
        read_number_maps(words, own.maps);
    auto registration = read_registration(words, own);
    return {std::move(own), std::move(registration)};
}

} // namespace

interface_line read_gateway_line(arguments words) {
    interface_settings gateway = begin_settings(words, interface_kind::voip);
    gateway.flags = str::copy(word_at(words, 2), max_flags_word);
    read_word_by_word(words, gateway);
    // A SIP peer is also found by its proxy or domain.
    gateway.has_addr |= is_sip(gateway.protocol) && (gateway.proxy || gateway.gk_id);
    if (gateway.type != voip_type::enum_gateway)
        gateway.enum_suffix = {};
    else if (!gateway.enum_suffix)
        gateway.enum_suffix = "e164.arpa"; // RFC 6116
    return finish_line(words, std::move(gateway));
}

interface_line read_port_line(arguments words) {
    interface_settings port = begin_settings(words, interface_kind::phys);
    port.reg_gw = registration_id(word_at(words, 3));
    port.flags = str::copy(word_at(words, 4), max_flags_word);
    read_word_by_word(words, port);
    port.generate_time &= !port.set_time;
    return finish_line(words, std::move(port));
}

interface_line read_sip_line(arguments words) {
    interface_settings trunk = begin_settings(words, interface_kind::sip);
    trunk.reg_gw = registration_id(word_at(words, 3));
    for (size_t at = first_option; at < words.size(); ++at) {
        const interface_option* option = option_of(words[at], trunk.kind);
        str::view value = value_at(words, at + 1);
        if (!option || (value.empty() && option->takes != interface_option::value::none))
            continue;
        // For an alias, use only the number of "NUMBER:NAME".
        if (str::view(option->name) == "alias" && value[0] != ':')
            value = value.substr(0, value.find(':'));
        option->apply(trunk, std::string(value).c_str());
    }
    trunk.remote_port = 0;
    trunk.type = trunk.is_federation() ? voip_type::gateway : voip_type::reg_gateway;
    trunk.protocol = trunk.is_federation() ? voip_protocol::sips : voip_protocol::sip;
    return finish_line(words, std::move(trunk));
}

} // namespace tarv_os
