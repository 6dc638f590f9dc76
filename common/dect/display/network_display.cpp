// Texts shown for events from the network.
#include "common/dect/dect_text.h"
#include "common/dect/display/dectdisplay.h"
#include "common/dect/display/dectdisplay_call.h"
#include "common/lib/str.h"

namespace tarv_os {

static uint8_t single_value(const element<1>& signal) {
    return signal.empty() ? 0xff : signal.view()[0];
}

octets dectdisplay_call::network_event(unsigned call, event& e, std::vector<event>& facilities) {
    if (call >= max_calls)
        return {};
    call_info info;
    shown_slot to_show = read_facilities(call, facilities, info);
    const auto show = [&](shown_slot slot) {
        if (slot)
            to_show = slot;
    };
    const auto show_if_current = [&](shown_slot slot) {
        if (call == current_)
            show(slot);
    };

    if (e.is<sig_event_setup, sig_event_progress, sig_event_call_proc, sig_event_alert,
             sig_event_conn, sig_event_disc, sig_event_rel>())
        repeats_ = 0;
    if (const auto* setup = e.as<sig_event_setup>()) {
        show(show_setup(call, *setup, info));
    } else if (const auto* more = e.as<sig_event_info>()) {
        show(show_info(call, *more));
    } else if (e.is<sig_event_alert>()) {
        if (!info.name.empty())
            show_if_current(compose(call, {.name = info.name, .diversion = info.diversion}));
    } else if (const auto* conn = e.as<sig_event_conn>()) {
        slots_[call].digits.clear();
        if (call != conference_)
            compose(call, {.name = info.name, .number = conn->cn, .diversion = info.diversion});
        show_if_current(call);
    } else if (auto* disc = e.as<sig_event_disc>()) {
        show(end_call(call, &disc->display, disc->cause, single_value(disc->signal)));
    } else if (const auto* rel = e.as<sig_event_rel>()) {
        show(end_call(call, nullptr, rel->cause, 0));
        if (call == conference_)
            conference_.reset();
    } else if (e.is<sig_event_facility>() && !to_show) {
        const party_number number = info.transferred_to.value_or(party_number());
        if (!info.name.empty() || number.digit_count() || number.is_restricted())
            show_if_current(
                compose(call, {.name = info.name, .number = number, .diversion = info.diversion}));
    }
    return to_show && repeats_++ < repeat_limit ? shown(to_show) : octets();
}

// ---- Facilities

dectdisplay_call::shown_slot
dectdisplay_call::read_facilities(unsigned call, std::vector<event>& facilities, call_info& info) {
    shown_slot to_show;
    for (event& e : facilities) {
        if (const auto* transfer = e.as<fty_event_ct_setup>()) {
            if (!transfer->id)
                info.transfer = *transfer;
        } else if (const auto* complete = e.as<fty_event_ct_complete>()) {
            const fty_party& party = complete->redirection;
            const bool secret = !party.number && !party.name;
            info.transferred_to = secret ? party_number::from_text("R") : party.number;
        } else if (const auto* diversion = e.as<fty_event_diverting_leg2>()) {
            info.diversion = *diversion;
        } else if (e.is<fty_event_hold_notify, fty_event_remote_hold>()) {
            if (call == current_ && owner_.hold_notices())
                to_show = put_text(notice, dect_text_id::on_hold);
        } else if (e.is<fty_event_retrieve_notify, fty_event_remote_retrieve>()) {
            if (call == current_ && owner_.hold_notices())
                to_show = show_retrieved(call);
        } else if (const auto* park = e.as<fty_event_cp_park_notify>()) {
            if (call == current_)
                to_show = show_parked(park->party);
        } else if (auto* identified = e.as<fty_event_name_identification>()) {
            if (identified->name && !identified->restricted)
                read_name(*identified, info);
        }
    }
    return to_show;
}

dectdisplay_call::shown_slot dectdisplay_call::show_retrieved(unsigned call) {
    slots_[notice].show("");
    if (slots_[call].shown.empty())
        slots_[call].show(clear_display);
    return call;
}

// The name of a parking place is "line@building" or only "line".
dectdisplay_call::shown_slot dectdisplay_call::show_parked(const sig_party& party) {
    const std::string parked = localised_text(dect_text_id::parked), place = party.name.utf8();
    std::string_view second = place;
    const std::string_view first = str::take_until(second, "@");
    repeats_ = repeat_limit - 1; // shows this text only once
    return put_text(notice, place.empty() ? lib_string("%s @%n", parked, party.number)
                                          : lib_string("%s @%s@%s", parked, second, first));
}

void dectdisplay_call::read_name(fty_event_name_identification& identified, call_info& info) {
    constexpr size_t max_name = 256;
    info.name = to_handset_charset(identified.name);
    if (!display_.is_utf8())
        identified.name = str::to_latin1(identified.name, max_name);
}

// ---- Events

dectdisplay_call::shown_slot
dectdisplay_call::show_setup(unsigned call, const sig_event_setup& setup, call_info& info) {
    if (display_.kelto && !display_.columns)
        return {};
    slots_[call].digits.clear();
    if (info.name.empty())
        info.name = text_in(setup.display);
    if (info.diversion && own_number_ && info.diversion->diverting.number.digits() == own_number_)
        info.diversion->diverting = {};
    info.number = setup.cgpn;
    compose(call, info);
    return call == current_ && !info.name.empty() ? shown_slot(call) : shown_slot();
}

dectdisplay_call::shown_slot dectdisplay_call::show_info(unsigned call,
                                                         const sig_event_info& info) {
    constexpr size_t max_text = 49;
    if (display_.kelto && !display_.columns)
        return {};
    if (single_value(info.signal) == call_signal::confirm) {
        repeats_ = 0;
        return put_text(notice, dect_text_id::executed);
    }
    const std::string_view text = text_in(info.display);
    if (text.empty())
        return {};
    repeats_ = 0;
    compose(call,
            {.name = display_.kelto ? str::copy(text, max_text) : str::copy_utf8(text, max_text)});
    return call == current_ || !display_.kelto ? shown_slot(call) : shown_slot();
}

static uint8_t end_text(const cause_ie& cause, uint8_t signal) {
    using namespace dect_text_id;
    switch (cause.empty() ? cause_normal : cause.value()) {
    case cause_user_busy:
        return busy;
    case cause_no_user_responding:
        return not_reachable;
    case cause_destination_out_of_order:
        return destination_out_of_service;
    case cause_normal:
        return signal == call_signal::confirm   ? executed
               : signal == call_signal::reorder ? not_allowed
                                                : hung_up;
    case cause_unallocated_number:
        return vacant;
    case cause_invalid_number:
        return wrong_format;
    case cause_no_circuit:
        return all_lines_busy;
    case cause_temporary_failure:
        return temporary_failure;
    }
    return hung_up;
}

dectdisplay_call::shown_slot dectdisplay_call::end_call(unsigned call, octets* display,
                                                        const cause_ie& cause, uint8_t signal) {
    slots_[call].show("");
    if (call != current_)
        return {};
    if (call == conference_)
        return put_text(notice, dect_text_id::conference_failure);
    if (display && !text_in(*display).empty())
        return put_text(notice, text_in(std::exchange(*display, {})));
    return put_text(notice, end_text(cause, signal));
}

} // namespace tarv_os
