// Features stored by the endpoint itself, not by the network. Codes and the form change them.
#include "common/feature_codes/dtmffty_ep.h"
#include "common/lib/str.h"

namespace tarv_os {

constexpr const char* form_switches[] = {"dnd-int", "dnd-ext", "cw", "clir"};

static bool switch_item(feature_state& state, const char* item, bool on) {
    if (on)
        return state.set_feature(item);
    state.remove_feature(item);
    return true;
}

static bool switch_dnd(feature_phone& phone, const char* item, bool on) {
    if (!switch_item(phone, item, on))
        return false;
    if (on)
        phone.indicate(indication::do_not_disturb, indicated::number_only);
    else if (!phone.has_feature(str::view(item) == "dnd-int" ? "dnd-ext" : "dnd-int"))
        phone.clear_indication(indication::do_not_disturb);
    return true;
}

bool dtmffty_ep::local_feature(const feature_match& code) {
    using enum feature;
    const feature which = code.which;
    const std::string first = code.parameter(0);
    switch (which) {
    case cfu:
        return forwarding_.set(forwarding::unconditional, first);
    case cfb:
        return forwarding_.set(forwarding::busy, first);
    case cfnr:
        return forwarding_.set(forwarding::no_reply, first);
    case cfu0:
        forwarding_.end(forwarding::unconditional);
        return true;
    case cfb0:
        forwarding_.end(forwarding::busy);
        return true;
    case cfnr0:
        forwarding_.end(forwarding::no_reply);
        return true;
    case pin:
        if (code.parameter(1) != code.parameter(2) || !check_pin(first))
            return false;
        set_pin(code.parameter(1));
        return true;
    case lock:
    case lock0:
        return check_pin(first) && switch_item(*this, "lock", which == lock);
    case dnd:
        return switch_item(*this, "dnd-int", true) && switch_dnd(*this, "dnd-ext", true);
    case dnd0:
        remove_feature("dnd-int");
        remove_feature("dnd-ext");
        clear_indication(indication::do_not_disturb);
        return true;
    case dnd_int:
    case dnd_int0:
        return switch_dnd(*this, "dnd-int", which == dnd_int);
    case dnd_ext:
    case dnd_ext0:
        return switch_dnd(*this, "dnd-ext", which == dnd_ext);
    case cw:
    case cw0:
        return switch_item(*this, "cw", which == cw);
    case clir:
    case clir0:
        return switch_item(*this, "clir", which == clir);
    case clr:
        write_state("");
        forwarding_.end_all();
        clear_indication(indication::do_not_disturb);
        return true;
    case feature::logout:
        return (!user_.cfg.logout_pin() || check_pin(first)) && this->logout();
        // clang-format off
    case pick_grp: case pick_dir: case feature::park: case park0: case park_to: case park_to0:
    case grp: case grp0: case cc: case cc0: case mwi0: case nclir: case nclir0: case suri:
    case suria: case ic: case ic0: case softkey:
        // clang-format on
        break;
    }
    return false;
}

// ---- The form

packet dtmffty_ep::form_command(arguments form) {
    static constexpr const char* fields[] = {"cfu",     "cfb", "cfnr", "dnd-int",
                                             "dnd-ext", "cw",  "clir"};
    constexpr int first_switch = std::size(all_forwardings);
    const packet done("<show state=\"ok\"/>");
    if (str::args_value(form, "/cancel"))
        return done;

    const auto change = [&](const char* item, bool on) {
        if (has_feature(item) != on)
            str::view(item).starts_with("dnd") ? switch_dnd(*this, item, on)
                                               : switch_item(*this, item, on);
    };
    std::array<bool, std::size(form_switches)> posted{};
    for (size_t at = 0;
         auto field = str::args_next(form, at, fields, str::args_form::url_decoded);) {
        if (field->keyword >= first_switch) {
            posted[field->keyword - first_switch] = true;
            change(fields[field->keyword], true);
        } else if (field->keyword >= 0 && user_.forwards_locally) {
            const auto when = all_forwardings[field->keyword];
            const std::string number = field->value.value_or("");
            if (number == forwarding_.target(when))
                continue;
            if (number.empty())
                forwarding_.end(when);
            else
                forwarding_.set(when, number);
        }
    }
    for (size_t i = 0; i < posted.size(); ++i)
        if (!posted[i])
            change(form_switches[i], false);
    return done;
}

void dtmffty_ep::write_xml(xml_io& xml, xml_io::index parent) {
    const auto element = xml.add_tag(parent, "fty");
    xml.add_flag(element, "local-cf", user_.forwards_locally);
    forwarding_.write_xml(xml, element);
    for (const char* item : form_switches)
        xml.add_flag(element, item, has_feature(item));
}

} // namespace tarv_os
