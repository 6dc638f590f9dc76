#include "common/dect/display/dectdisplay_call.h"

#include "common/dect/dect_text.h"
#include "common/dect/display/handset_code_page.h"
#include "common/lib/str.h"
#include "common/os/vars.h"

namespace tarv_os {

dectdisplay_call::dectdisplay_call(const dectdisplay& owner, const handset_display& display,
                                   uint8_t language, text own_number)
    : owner_(owner), display_(display), language_(language < dect_languages ? language : 0),
      own_number_(std::move(own_number)) {}

octets dectdisplay_call::shown(shown_slot slot) const {
    return slot ? octets(slots_[*slot].shown.data(), slots_[*slot].shown.size()) : octets();
}

// ---- Texts

std::string dectdisplay_call::localised_text(uint8_t id) const {
    return std::string(str::view(dect_text(language_, id)));
}

// Kelto handsets take the texts of calls in single bytes.
std::string dectdisplay_call::to_handset_charset(std::string_view utf8) const {
    return display_.kelto ? latin1_to_handset_page(str::to_latin1(utf8)) : std::string(utf8);
}

dectdisplay_call::shown_slot dectdisplay_call::put_text(unsigned slot, std::string_view text) {
    slots_[slot].show(display_.shows_texts() ? dect_display_format(text, display_) : "");
    return slot;
}

void dectdisplay_call::add_party(std::string& lines, std::string_view name,
                                 const party_number& number, const char* style) const {
    constexpr size_t max_name = 96, max_digits = 24;
    constexpr unsigned lines_for_numbers = 4;
    const auto add_line = [&](const std::string& line) {
        if (!lines.empty())
            lines += '\n';
        lines.append(style).append(line);
    };
    if (!name.empty()) {
        add_line(display_.kelto ? str::copy(name, max_name) : str::copy_utf8(name, max_name));
        if (display_.lines < lines_for_numbers)
            return;
    }
    const bool international = number.type() == party_number::international_type;
    if (number.is_restricted())
        add_line("************");
    else if (number.digit_count())
        add_line(((international ? "+" : "") + std::string(number.digits())).substr(0, max_digits));
}

dectdisplay_call::shown_slot dectdisplay_call::compose(unsigned slot, const call_info& info,
                                                       const char* style) {
    std::string lines;
    add_party(lines, info.name, info.number, style);
    if (const auto& diversion = info.diversion) {
        const auto known = [](const fty_party& party) { return party.number || party.name; };
        const bool original =
            (original_called_ && known(diversion->original_called)) || !known(diversion->diverting);
        const fty_party& party = original ? diversion->original_called : diversion->diverting;
        add_party(lines, to_handset_charset(party.name.utf8()), party.number, ">");
    } else if (const auto& transfer = info.transfer) {
        constexpr size_t max_name = 96;
        std::string name = str::ucs2_to_utf8(transfer->name.view().substr(0, max_name));
        if (!name.empty())
            name += '\n';
        add_party(lines, to_handset_charset(name), transfer->transferring, ">");
    }
    slots_[slot].show(display_.reads_texts()
                          ? dect_display_format_call(lines, display_, slots_[slot].digits)
                          : "");
    return slot;
}

// ---- The handset's side

octets dectdisplay_call::handset_event(unsigned call, const event& e, const event& facility) {
    if (call >= max_calls)
        return {};
    if (const auto* setup = e.as<sig_event_setup>()) {
        slots_[call].digits.clear();
        if (setup->cdpn.digit_count())
            compose(call, {.number = setup->cdpn});
    }
    if (call != current_)
        return {};
    if (e.is<sig_event_setup, sig_event_alert>()) {
        repeats_ = 0;
        return shown(call);
    }
    if (e.is<sig_event_facility>() && facility.is<fty_event_remote_hold>())
        repeats_ = repeat_limit;
    if (e.is<sig_event_facility>() && facility.is<fty_event_remote_retrieve>())
        repeats_ = 0;
    return {};
}

// The first line that the slot shows, in UTF-8, for use in another text.
std::string dectdisplay_call::first_line(const slot& of) const {
    if (of.shown.empty())
        return {};
    if (display_.kelto)
        return std::string(display_.columns, ' ') + '\r';
    std::string line = of.shown.substr(1);
    line.resize(std::max<size_t>(line.size(), display_.columns), ' ');
    line.resize(std::min(line.find('\r'), line.size()));
    return str::as_utf8(line);
}

octets dectdisplay_call::echo_key(unsigned call, uint8_t key) {
    if (call >= max_calls)
        return {};
    slot& line = slots_[call];
    if (key != recall_key) {
        line.digits += static_cast<char>(key);
    } else if (!display_.kelto) {
        line = {.shown = clear_display};
        return shown(call);
    } else if (const auto type = the_vars ? the_vars->read("RADIO", "PBX-TYPE") : std::nullopt) {
        if (type->str() != "ZUK")
            line = {.shown = clear_display};
        line.digits += 'R';
    }

    // When the line is full, "<" replaces the oldest digits.
    constexpr unsigned most = 20;
    const unsigned cells = display_.columns < 3 ? most : std::min<unsigned>(display_.columns, most);
    if (line.digits.size() >= cells - 1)
        line.digits = "<" + line.digits.substr(2);
    const text above = line.above_digits ? line.above_digits : text(first_line(line));
    compose(call, {.name = std::string(above) + "\n" + line.digits});
    line.above_digits = above;
    return shown(call);
}

octets dectdisplay_call::take_display(unsigned call) {
    if (call >= max_calls)
        return {};
    if (call != current_)
        repeats_ = 0;
    current_ = call;
    return repeats_++ < repeat_limit ? shown(call) : octets();
}

octets dectdisplay_call::call_notice(unsigned call) {
    if (call >= max_calls)
        return {};
    return shown(compose(notice, {.name = first_line(slots_[call]) + "\n"}, "!>"));
}

octets dectdisplay_call::mark_call(unsigned call, bool selected) {
    if (call >= max_calls)
        return selected ? octets() : shown(current_);
    slots_[call].digits.clear();
    if (selected) { // the second line is then ">>"
        echo_key(call, '>');
        return echo_key(call, '>');
    }
    echo_key(call, ' ');
    slots_[call].digits.clear();
    return shown(current_);
}

octets dectdisplay_call::conference_result(unsigned call, uint32_t result) {
    constexpr uint32_t failed = 2;
    if (call >= max_calls || result != failed)
        return {};
    return shown(put_text(notice, dect_text_id::conference_failure));
}

octets dectdisplay_call::show_conference(unsigned call) {
    if (call >= max_calls)
        return {};
    conference_ = call;
    put_text(call, dect_text_id::conference);
    return call == current_ ? shown(call) : octets();
}

} // namespace tarv_os
