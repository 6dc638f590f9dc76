#include "common/pbx/record/user_parts.h"

#include "common/lib/enum_words.h"
#include "common/pbx/record/record_xml.h"

namespace tarv_os {

static uint32_t count_of(xml_body_element element, const char* name) {
    return std::max(element.number_attribute(name, 0), 0);
}

// ---- Attributes that several elements have

bool_condition bool_condition::read_xml(xml_body_element element) {
    std::string name = element.text_attribute("bool");
    const bool inverted = !name.empty() && element.flag_attribute("bool-not");
    return {std::move(name), inverted};
}

void bool_condition::write_xml(xml_body_node element) const {
    element.text_if_any("bool", name).flag("bool-not", !name.empty() && inverted);
}

party_record party_record::of(const sig_party& party) {
    const bool international = (party.number.octet3() & 0x70) == 0x10;
    const std::string digits(party.number.digits());
    return {international && !digits.empty() ? '+' + digits : digits, party.name.utf8()};
}

sig_party party_record::party() const {
    constexpr size_t longest_number = 255;
    return {party_number::from_text(e164, longest_number).if_digits(), ucs2_text::from_utf8(h323)};
}

party_record party_record::read_xml(xml_body_element element) {
    return {element.text_attribute("e164"), element.text_attribute("h323")};
}

void party_record::write_xml(xml_body_node element) const {
    element.text_if_any("e164", e164).text_if_any("h323", h323);
}

// ---- Groups

constexpr enum_words<membership_record::dynamic> dynamic_words{nullptr, "in", "out"};

membership_record membership_record::read_xml(xml_body_element element) {
    return {.name = element.text_attribute("name"),
            .active = element.attribute("mode") == "active",
            .dyn = dynamic_words.value_of(element.attribute("dyn")).value_or(dynamic::none)};
}

void membership_record::write_xml(xml_body_node parent) const {
    parent.add("grp")
        .attribute("name", name)
        .attribute("mode", active ? "active" : nullptr)
        .attribute("dyn", dynamic_words[dyn]);
}

// ---- Diversions

constexpr enum_words<diversion_record::kind> diversion_words{"cfu", "cfb", "cfnr", nullptr};
constexpr enum_words<diversion_record::source_rule> source_words{nullptr, "do", "dont"};

bool diversion_record::applies_to(const sig_party& caller, bool is_external) const {
    const auto names_caller = [&](const source& each) {
        if (each.external && *each.external != is_external)
            return false;
        const sig_party named = each.party.party();
        return each.party.empty() ||
               (named.number && caller.number.digits().starts_with(named.number.digits())) ||
               (named.name && !str::utf8_casecmp(each.party.h323, caller.name.utf8()));
    };
    return callers == source_rule::any ||
           std::ranges::any_of(sources, names_caller) == (callers == source_rule::only);
}

diversion_record diversion_record::read_xml(xml_body_element element) {
    const xml_body_element src = element.child("src");
    diversion_record rule{
        .type = diversion_words.value_of(element.attribute("type")).value_or(kind::unknown),
        .condition = bool_condition::read_xml(element),
        .target = party_record::read_xml(element.child("ep")),
        .callers = source_words.value_of(src.attribute("type")).value_or(source_rule::any)};
    for (const xml_body_element ep : src.children("ep")) {
        source& added = rule.sources.emplace_back(source{party_record::read_xml(ep)});
        if (ep.attribute("ext"))
            added.external = ep.flag_attribute("ext");
    }
    return rule;
}

void diversion_record::write_xml(xml_body_node parent) const {
    const xml_body_node cd = parent.add("cd").attribute("type", diversion_words[type]);
    condition.write_xml(cd);
    target.write_xml(cd.add("ep"));
    if (callers == source_rule::any)
        return;
    const xml_body_node src = cd.add("src").attribute("type", source_words[callers]);
    for (const source& each : sources) {
        const xml_body_node ep = src.add("ep");
        each.party.write_xml(ep);
        if (each.external)
            ep.attribute("ext", *each.external ? "true" : "false");
    }
}

// ---- Forks

fork_record fork_record::read_xml(xml_body_element element) {
    return {.target = party_record::read_xml(element),
            .mobility = element.text_attribute("mobility"),
            .condition = bool_condition::read_xml(element),
            .delay = count_of(element, "delay"),
            .hw = element.text_attribute("hw"),
            .off = element.flag_attribute("off"),
            .cw = element.flag_attribute("cw"),
            .min = count_of(element, "min"),
            .max = count_of(element, "max"),
            .gsm = element.flag_attribute("gsm")};
}

void fork_record::write_xml(xml_body_node parent) const {
    const xml_body_node element = parent.add("fork");
    target.write_xml(element);
    condition.write_xml(element.text_if_any("mobility", mobility));
    element.number_if_any("delay", delay).text_if_any("hw", hw).flag("off", off).flag("cw", cw);
    element.number_if_any("min", min).number_if_any("max", max).flag("gsm", gsm);
}

// ---- Devices

device_record device_record::read_xml(xml_body_element element) {
    device_record device{.hw = element.text_attribute("hw"),
                         .text = element.text_attribute("text"),
                         .admin = element.flag_attribute("admin"),
                         .tls = element.flag_attribute("tls"),
                         .no_mob = element.flag_attribute("no-mob"),
                         .no_filter = element.flag_attribute("no-filter")};
    if (const xml_body_element reg = element.child("reg")) {
        std::string coder = reg.text_attribute("coder");
        if (coder != "-" && coder != "G711A" && coder != "G711u" && coder != "G729")
            coder.clear();
        device.reg = {.voip = reg.text_attribute("voip"),
                      .prim = str::to_ip(reg.attribute("prim")).address,
                      .alt = str::to_ip(reg.attribute("alt")).address,
                      .media_relay = reg.flag_attribute("mr"),
                      .coder = std::move(coder),
                      .gk_id = reg.text_attribute("gk-id")};
    }
    return device;
}

void device_record::write_xml(xml_body_node parent) const {
    const auto address = [](const ip_addr& addr) {
        return ip_addr_is_unspecified(addr) ? "" : lib_string("%a", addr);
    };
    const xml_body_node device = parent.add("device").attribute("hw", hw).text_if_any("text", text);
    device.flag("admin", admin)
        .flag("tls", tls)
        .flag("no-mob", no_mob)
        .flag("no-filter", no_filter);
    if (!reg)
        return;
    device.add("reg")
        .text_if_any("voip", reg->voip)
        .text_if_any("prim", address(reg->prim))
        .text_if_any("alt", address(reg->alt))
        .flag("mr", reg->media_relay)
        .text_if_any("coder", reg->coder)
        .text_if_any("gk-id", reg->gk_id);
}

// ---- Profiles

constexpr enum_words<contact_record::external> external_words{nullptr, "tel", "sip"};

contact_record contact_record::read_xml(xml_body_element element) {
    return {.id = static_cast<uint16_t>(count_of(element, "id")),
            .name = element.text_attribute("name"),
            .num = element.text_attribute("num"),
            .dsp = element.text_attribute("dsp"),
            .ext = external_words.value_of(element.attribute("ext")).value_or(external::sip),
            .presence = element.flag_attribute("pr"),
            .dialog = element.flag_attribute("di")};
}

void contact_record::write_xml(xml_body_node parent) const {
    const xml_body_node contact = parent.add("c").number_attribute("id", id);
    contact.text_if_any("name", name).text_if_any("num", num).text_if_any("dsp", dsp);
    contact.attribute("ext", external_words[ext]).flag("pr", presence).flag("di", dialog);
}

profile_record profile_record::read_xml(xml_body_element element) {
    profile_record profile{.id = static_cast<uint16_t>(count_of(element, "id")),
                           .name = element.text_attribute("name")};
    for (const xml_body_element contact : element.children("c"))
        profile.contacts.push_back(contact_record::read_xml(contact));
    return profile;
}

void profile_record::write_xml(xml_body_node parent) const {
    const xml_body_node profile =
        parent.add("profile").number_attribute("id", id).text_if_any("name", name);
    for (const contact_record& contact : contacts)
        contact.write_xml(profile);
}

// ---- Rights

// "_online" says that the right is missing, so an entry that says nothing grants it.
static constexpr std::pair<uint32_t, const char*> right_names[] = {
    {pbx_right::activity, "act"},   {pbx_right::dialog, "dialog"},    {pbx_right::ids, "ids"},
    {pbx_right::online, "_online"}, {pbx_right::on_the_phone, "otf"}, {pbx_right::note, "note"},
};

allow_record allow_record::read_xml(xml_body_element element) {
    allow_record allow{element.text_attribute("name"), element.flag_attribute("grp")};
    for (const auto& [right, attribute] : right_names)
        if (element.flag_attribute(attribute))
            allow.rights |= right;
    allow.rights ^= pbx_right::online;
    return allow;
}

void allow_record::write_xml(xml_body_node parent) const {
    const xml_body_node allow = parent.add("allow").attribute("name", name).flag("grp", group);
    for (const auto& [right, attribute] : right_names)
        allow.flag(attribute, (rights ^ pbx_right::online) & right);
}

void allow_record::write_listing(xml_body_node parent) const {
    const xml_body_node allow = parent.add("allow").attribute("name", name).flag("grp", group);
    for (const auto& [right, attribute] : right_names)
        allow.flag(right == pbx_right::online ? "online" : attribute, rights & right);
}

// ---- Presence

presence_record presence_record::read_xml(xml_body_element element) {
    return {.contact = element.text_attribute("c"),
            .status = presence_status_from_name(element.attribute("s").c_str()),
            .activity = presence_activity_from_name(element.attribute("a").c_str()),
            .note = element.text_attribute("n")};
}

void presence_record::write_xml(xml_body_node parent) const {
    parent.add("presence")
        .text_if_any("c", contact)
        .attribute("s", presence_status_name(status))
        .attribute("a", activity ? presence_activity_name(activity) : nullptr)
        .text_if_any("n", note);
}

// ---- Wake-up calls

uint32_t wakeup_record::time_key() const {
    return (hour.value_or(0) * 60 + minute.value_or(0)) * 60 + second.value_or(0);
}

wakeup_record wakeup_record::read_xml(xml_body_element element) {
    const auto time = [&](const char* name) -> std::optional<uint8_t> {
        constexpr int32_t unset = 255;
        const int32_t value = element.number_attribute(name, unset);
        if (value < 0 || value >= unset)
            return std::nullopt;
        return static_cast<uint8_t>(value);
    };
    return {.hour = time("h"),
            .minute = time("m"),
            .second = time("s"),
            .target = {element.text_attribute("num"), element.text_attribute("name")},
            .retry = count_of(element, "retry"),
            .mult = element.flag_attribute("mult"),
            .condition = bool_condition::read_xml(element)};
}

void wakeup_record::write_xml(xml_body_node parent) const {
    const xml_body_node wakeup = parent.add("wakeup");
    for (const auto& [name, time] : {std::pair{"h", hour}, {"m", minute}, {"s", second}})
        if (time)
            wakeup.number_attribute(name, *time);
    wakeup.text_if_any("name", target.h323).text_if_any("num", target.e164);
    condition.write_xml(wakeup.number_if_any("retry", retry).flag("mult", mult));
}

} // namespace tarv_os
