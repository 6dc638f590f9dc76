#include "common/pbx/record/user_parts.h"

#include "common/pbx/record/record_xml.h"

namespace tarv_os {

// ---- Attributes that several elements have

bool bool_condition::layout(record_io& io) {
    return io.unless_default("bool", name) && (name.empty() || io.flag("bool-not", inverted));
}

bool party_record::layout(record_io& io) {
    return io.unless_default("e164", e164) && io.unless_default("h323", h323);
}

party_record party_record::of(const sig_party& party) {
    const bool international = party.number.type() == party_number::international_type;
    const std::string digits(party.number.digits());
    return {international && !digits.empty() ? '+' + digits : digits, party.name.utf8()};
}

sig_party party_record::party() const {
    constexpr size_t longest_number = 255;
    return {party_number::from_text(e164, longest_number).if_digits(), ucs2_text::from_utf8(h323)};
}

// ---- Groups

bool membership_record::layout(record_io& io) {
    text mode = active ? "active" : nullptr;
    const bool complete = io.always("name", name) && io.given("mode", mode) &&
                          io.word_unless_default("dyn", {nullptr, "in", "out"}, dyn);
    active = mode == "active";
    return complete;
}

// ---- Diversions

bool diversion_record::source::names(const sig_party& who) const {
    const sig_party named = party.party();
    return (named.number && who.number.digits().starts_with(named.number.digits())) ||
           (named.name && !str::utf8_casecmp(party.h323, who.name.utf8()));
}

bool diversion_record::exempts(const sig_party& who) const {
    return callers == source_rule::all_but &&
           std::ranges::any_of(sources, [&](const source& each) { return each.names(who); });
}

bool diversion_record::applies_to(const sig_party& caller, bool is_external) const {
    const auto names_caller = [&](const source& each) {
        return (!each.external || *each.external == is_external) &&
               (each.party.empty() || each.names(caller));
    };
    return callers == source_rule::any ||
           std::ranges::any_of(sources, names_caller) == (callers == source_rule::only);
}

bool diversion_record::source::layout(record_io& io) {
    return party.layout(io) && io.given("ext", external);
}

bool diversion_record::layout(record_io& io) {
    const auto rule = [&](record_io& src) {
        return src.word_unless_default("type", {nullptr, "do", "dont"}, callers) &&
               src.list("ep", sources);
    };
    return io.word_unless_default("type", {"cfu", "cfb", "cfnr", nullptr}, type, kind::unknown) &&
           condition.layout(io) && io.child("ep", target) &&
           io.child("src", callers != source_rule::any, rule);
}

// ---- Forks

bool fork_record::layout(record_io& io) {
    return target.layout(io) && io.unless_default("mobility", mobility) && condition.layout(io) &&
           io.count_unless_default("delay", delay) && io.unless_default("hw", hw) &&
           io.flag("off", off) && io.flag("cw", cw) && io.count_unless_default("min", min) &&
           io.count_unless_default("max", max) && io.flag("gsm", gsm);
}

// ---- Devices

bool device_record::registration::layout(record_io& io) {
    const bool complete = io.unless_default("voip", voip) && io.unless_default("prim", prim) &&
                          io.unless_default("alt", alt) && io.flag("mr", media_relay) &&
                          io.unless_default("coder", coder) && io.unless_default("gk-id", gk_id);
    if (coder != "-" && coder != "G711A" && coder != "G711u" && coder != "G729")
        coder.clear();
    return complete;
}

bool device_record::layout(record_io& io) {
    return io.always("hw", hw) && io.unless_default("text", text) && io.flag("admin", admin) &&
           io.flag("tls", tls) && io.flag("no-mob", no_mob) && io.flag("no-filter", no_filter) &&
           io.child("reg", reg);
}

// ---- Profiles

bool contact_record::layout(record_io& io) {
    return io.count("id", id) && io.unless_default("name", name) && io.unless_default("num", num) &&
           io.unless_default("dsp", dsp) &&
           io.word_unless_default("ext", {nullptr, "tel", "sip"}, ext, external::sip) &&
           io.flag("pr", presence) && io.flag("di", dialog);
}

bool profile_record::layout(record_io& io) {
    return io.count("id", id) && io.unless_default("name", name) && io.list("c", contacts);
}

// ---- Rights

// "_online" means that the right is missing, so an entry without it grants the right.
static constexpr std::pair<uint32_t, const char*> right_names[] = {
    {pbx_right::activity, "act"},   {pbx_right::dialog, "dialog"},    {pbx_right::ids, "ids"},
    {pbx_right::online, "_online"}, {pbx_right::on_the_phone, "otf"}, {pbx_right::note, "note"},
};

bool allow_record::layout(record_io& io) {
    io.always("name", name);
    io.flag("grp", group);
    uint32_t stored = rights ^ pbx_right::online;
    for (const auto& [right, attribute] : right_names)
        io.flag(attribute, stored, right);
    rights = stored ^ pbx_right::online;
    return true;
}

void allow_record::write_listing(xml_body_node parent) const {
    const xml_body_node allow = parent.add("allow").attribute("name", name).flag("grp", group);
    for (const auto& [right, attribute] : right_names)
        allow.flag(right == pbx_right::online ? "online" : attribute, rights & right);
}

// ---- Presence

static const char* name_of_activity(presence::activity activity) {
    return activity ? presence_activity_name(activity) : nullptr;
}

bool presence_record::layout(record_io& io) {
    return io.unless_default("c", contact) &&
           io.converted("s", status, presence_status_name, presence_status_from_name) &&
           io.converted("a", activity, name_of_activity, presence_activity_from_name) &&
           io.unless_default("n", note);
}

// ---- Wake-up calls

uint32_t wakeup_record::time_key() const {
    return (hour.value_or(0) * 60 + minute.value_or(0)) * 60 + second.value_or(0);
}

bool wakeup_record::layout(record_io& io) {
    const auto time = [&](const char* name, std::optional<uint8_t>& part) {
        constexpr int32_t unset = 255;
        text number = part ? text(std::to_string(*part)) : text();
        io.given(name, number);
        const int32_t value = number ? str::to_int(number, 10) : unset;
        part = value >= 0 && value < unset ? std::optional<uint8_t>(value) : std::nullopt;
        return true;
    };
    return time("h", hour) && time("m", minute) && time("s", second) &&
           io.unless_default("name", target.h323) && io.unless_default("num", target.e164) &&
           io.count_unless_default("retry", retry) && io.flag("mult", mult) && condition.layout(io);
}

} // namespace tarv_os
