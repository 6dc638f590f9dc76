#include "common/dect/radio/handsets/air_events.h"

#include "common/dect/radio/handsets/air_relay.h"
#include "common/dect/radio/radio_parts.h"
#include "common/dect/radio/registration/master_table.h"

namespace tarv_os {

bool air_events::handle(event& e) {
    return dispatch<&air_events::on_airsync, &air_events::on_added, &air_events::on_deleted,
                    &air_events::on_all_deleted, &air_events::on_request,
                    &air_events::on_subscription, &air_events::on_location,
                    &air_events::on_location_cancelled, &air_events::on_location_cancel_confirmed,
                    &air_events::on_location_complete, &air_events::on_mwi_shown,
                    &air_events::on_cipher_key, &air_events::on_cipher_key_cancelled>(*this, e);
}

// ---- Events without a known handset

void air_events::on_airsync(sig_event_airsync_data& e) {
    parts_.masters.send_to_primary(airsync_message{std::move(e.data)});
}

void air_events::on_all_deleted(sig_event_dect_del_all_ack&) {
    if (dectradio_reg* const primary = parts_.masters.primary())
        primary->link().send_event(ras_event_start{});
}

void air_events::on_request(sig_event_dect_req& e) {
    parts_.air.request(
        {.ipei = e.ipei.view(), .ar_request = e.ar_request != 0, .ck_request = e.ck_request != 0},
        parts_.masters.primary());
}

// ---- Subscriptions

// Returns null for an empty value.
static octets bytes_of(std::span<const uint8_t> bytes) {
    return bytes.empty() ? octets() : octets(bytes);
}

void air_events::on_subscription(sig_event_dect_subscription& e) {
    dectlocalendpoint* const handset = parts_.users.find_handset(e.ipei);
    const dectradio_reg* const primary = parts_.masters.primary();
    const context_t registration = handset   ? handset->get_reg_ref()
                                   : primary ? primary->reference()
                                             : 0;
    parts_.users.update_subscription({.ipei = std::string(e.ipei),
                                      .subscription = bytes_of(e.subscription.view()),
                                      .cki = std::string(e.cki),
                                      .cipher_key = bytes_of(e.cipher_key.view())},
                                     registration);
    if (!handset)
        return;
    handset->update_features({.product_id = text::unless_empty(e.product_id),
                              .sw_version = text::unless_empty(e.sw_version)});
    parts_.air.send_location(location_step::complete, *handset);
}

void air_events::on_added(sig_event_dect_add_ack& e) {
    if (const dectlocalendpoint* const handset = parts_.users.find_reference(e.ref))
        parts_.air.send(*handset, handset_added_ack{.ipei = handset->ipei,
                                                    .display = std::string(e.display.view())});
}

void air_events::on_deleted(sig_event_dect_del_ack& e) {
    if (dectlocalendpoint* const handset = parts_.users.find_reference(e.ref))
        parts_.users.release(*handset);
}

// ---- Locations

void air_events::on_location(sig_event_dect_location_update& e) {
    dectlocalendpoint* const handset = parts_.users.find_reference(e.ref);
    if (!handset)
        return;
    const auto at_least = [](uint8_t value, uint8_t least) {
        return value >= least && value != dect_unknown;
    };
    const bool shows_texts = at_least(e.dsp_cap, 4) && at_least(e.cntl_codes, 2) && e.esc & 1;
    handset->set_display_size(shows_texts ? e.no_of_lines : 0, shows_texts ? e.char_per_line : 0);
    handset->update_features({.language = e.language});
    parts_.air.send_location(location_step::update, *handset);
}

void air_events::on_location_complete(sig_event_dect_location_complete& e) {
    dectlocalendpoint* const handset = parts_.users.find_reference(e.ref);
    if (!handset)
        return;
    // A handset with a display that has never reported its character coding has the default one.
    const displaying_handset known = handset->display();
    const bool has_default_coding =
        e.char_coding == dect_unknown && known.char_coding == dect_unknown && known.lines;
    handset->update_features({.language = e.language,
                              .char_coding = has_default_coding ? uint8_t{0} : e.char_coding,
                              .product_id = text::unless_empty(e.product_id),
                              .sw_version = text::unless_empty(e.sw_version),
                              .oem = text::unless_empty(e.oem)});
    parts_.air.send_location(location_step::complete, *handset);
}

void air_events::on_location_cancelled(sig_event_dect_location_cancel& e) {
    dectlocalendpoint* const handset = parts_.users.find_reference(e.ref);
    if (!handset)
        return;
    parts_.air.send(*handset, location_cancel{.ipei = handset->ipei});
    parts_.air.remove_handset(*handset);
}

void air_events::on_location_cancel_confirmed(sig_event_dect_location_cancel_cfm& e) {
    dectlocalendpoint* const handset = parts_.users.find_reference(e.ref);
    if (!handset)
        return;
    parts_.air.send(*handset, location_cancel_confirm{.ipei = handset->ipei});
    parts_.air.remove_handset(*handset);
}

// ---- Waiting messages and cipher keys

void air_events::on_mwi_shown(sig_event_dect_mwi_ack& e) {
    dectlocalendpoint* const handset = parts_.users.find_reference(e.ref);
    if (!handset)
        return;
    parts_.air.send(*handset, mwi_shown{.ipei = handset->ipei, .ack = e.ack});
    handset->mwi_shown(e.ack);
}

void air_events::on_cipher_key(sig_event_dect_cipher_key& e) {
    if (const dectlocalendpoint* const handset = parts_.users.find_reference(e.ref))
        parts_.air.send(*handset, cki_request{.ipei = handset->ipei, .test_request = e.test});
}

void air_events::on_cipher_key_cancelled(sig_event_dect_cipher_key_cancel& e) {
    if (const dectlocalendpoint* const handset = parts_.users.find_reference(e.ref))
        parts_.air.send(*handset, cki_cancel{.ipei = handset->ipei, .cki = std::string(e.cki)});
}

} // namespace tarv_os
