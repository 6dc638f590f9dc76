// The features that the endpoint keeps itself, as codes and its form change them.
#include "common/feature_codes/dtmffty_ep.h"
#include "common/lib/str.h"

namespace tarv_os {

constexpr forwarding all_forwardings[] = {forwarding::unconditional, forwarding::busy,
                                          forwarding::no_reply};
constexpr const char* form_switches[] = {"dnd-int", "dnd-ext", "cw", "clir"};

bool dtmffty_ep::forward_locally(forwarding when, const std::string& number) {
    constexpr size_t max_number = 31;
    const std::string_view own = own_.number.digits();
    const bool to_himself = !own.empty() && (own.starts_with(number) || number.starts_with(own));
    if (to_himself || number.size() > max_number || str::contains(number, ",") ||
        !set_feature(item_of(when), number))
        return false;
    set_forwarded(when, true);
    if (when == forwarding::unconditional)
        show_forwarding({party_number::unknown, number});
    return true;
}

bool dtmffty_ep::end_forwarding(forwarding when) {
    remove_feature(item_of(when));
    set_forwarded(when, false);
    if (when == forwarding::unconditional)
        clear_indication(indication::forwarding);
    return true;
}

bool dtmffty_ep::switch_item(const char* item, bool on) {
    if (on)
        return set_feature(item);
    remove_feature(item);
    return true;
}

bool dtmffty_ep::switch_dnd(const char* item, bool on) {
    if (!switch_item(item, on))
        return false;
    if (on)
        indicate(indication::do_not_disturb, 0);
    else if (!has_feature(str::view(item) == "dnd-int" ? "dnd-ext" : "dnd-int"))
        clear_indication(indication::do_not_disturb);
    return true;
}

bool dtmffty_ep::local_feature(const feature_match& code) {
    using enum feature;
    const feature which = code.which;
    const std::string first = code.parameter(0);
    switch (which) {
    case cfu:
        return forward_locally(forwarding::unconditional, first);
    case cfb:
        return forward_locally(forwarding::busy, first);
    case cfnr:
        return forward_locally(forwarding::no_reply, first);
    case cfu0:
        return end_forwarding(forwarding::unconditional);
    case cfb0:
        return end_forwarding(forwarding::busy);
    case cfnr0:
        return end_forwarding(forwarding::no_reply);
    case pin:
        if (code.parameter(1) != code.parameter(2) || !check_pin(first))
            return false;
        set_pin(code.parameter(1));
        return true;
    case lock:
    case lock0:
        return check_pin(first) && switch_item("lock", which == lock);
    case dnd:
        return switch_item("dnd-int", true) && switch_dnd("dnd-ext", true);
    case dnd0:
        remove_feature("dnd-int");
        remove_feature("dnd-ext");
        clear_indication(indication::do_not_disturb);
        return true;
    case dnd_int:
    case dnd_int0:
        return switch_dnd("dnd-int", which == dnd_int);
    case dnd_ext:
    case dnd_ext0:
        return switch_dnd("dnd-ext", which == dnd_ext);
    case cw:
    case cw0:
        return switch_item("cw", which == cw);
    case clir:
    case clir0:
        return switch_item("clir", which == clir);
    case clr:
        write_state("");
        forwarded_ = {};
        clear_indication(indication::forwarding);
        clear_indication(indication::do_not_disturb);
        return true;
    case feature::logout:
        return (!cfg_.logout_pin() || check_pin(first)) && this->logout();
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
            str::view(item).starts_with("dnd") ? switch_dnd(item, on) : switch_item(item, on);
    };
    std::array<bool, std::size(form_switches)> posted{};
    for (size_t at = 0;
         auto field = str::args_next(form, at, fields, str::args_form::url_decoded);) {
        if (field->keyword >= first_switch) {
            posted[field->keyword - first_switch] = true;
            change(fields[field->keyword], true);
        } else if (field->keyword >= 0 && local_forwarding_) {
            const forwarding when = all_forwardings[field->keyword];
            const std::string number = field->value.value_or("");
            if (number != get_feature(item_of(when)).value_or(""))
                number.empty() ? end_forwarding(when) : forward_locally(when, number);
        }
    }
    for (size_t i = 0; i < posted.size(); ++i)
        if (!posted[i])
            change(form_switches[i], false);
    return done;
}

void dtmffty_ep::write_xml(xml_io& xml, xml_io::index parent) {
    const auto element = xml.add_tag(parent, "fty");
    xml.add_flag(element, "local-cf", local_forwarding_);
    for (const forwarding when : all_forwardings) {
        if (!forwarded(when))
            continue;
        const std::string number =
            local_forwarding_ ? get_feature(item_of(when)).value_or("") : "!";
        if (!number.empty())
            xml.add_attrib(element, item_of(when), number);
    }
    for (const char* item : form_switches)
        xml.add_flag(element, item, has_feature(item));
}

} // namespace tarv_os
