#include "common/dect/radio/handsets/air_relay.h"

#include "common/dect/dect_text.h"
#include "common/dect/display/dectdisplay_if.h"
#include "common/dect/radio/call_dispatch.h"
#include "common/dect/radio/handsets/message_waiting.h"
#include "common/dect/radio/radio_parts.h"
#include "common/dect/radio/registration/air_activation.h"
#include "common/dect/radio/registration/master_table.h"

namespace tarv_os {

void air_relay::send_to_air(event e) {
    if (parts_.radio.air)
        parts_.radio.self.send(*parts_.radio.air, std::move(e));
}

// ---- The settings

constexpr ip_addr own_device{{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1}};

sig_event_dect_config_radio air_relay::settings() const {
    constexpr uint16_t no_mask = 0x100, with_mask = 0x300;
    constexpr uint16_t without_codes = 2;
    const radio_options& options = parts_.radio.options;
    const system_settings& system = parts_.users.settings();
    const uint32_t mask = system.sys_mask.value_or(~0u);
    return {.ac_text = system.ac,
            .ac_mode = parts_.activation.reconfigures() ? without_codes
                                                        : static_cast<uint16_t>(system.ac_mode),
            .sys_id = system.sys_id,
            .mask =
                static_cast<int32_t>(mask) < 0 ? no_mask : static_cast<uint16_t>(mask | with_mask),
            .radio_id = static_cast<uint16_t>(options.radio_id),
            .slave = options.follows_radios(),
            .master = static_cast<uint16_t>(options.sync_master),
            .alt_master = static_cast<uint16_t>(options.alt_sync_master),
            .no_time_display = system.no_time_display,
            .power = static_cast<uint16_t>(options.output_power),
            .oem_list = parts_.users.oem_list(),
            .system_name = system.name};
}

void air_relay::configure() {
    radio_context& radio = parts_.radio;
    if (radio.options.disable)
        return;
    const sig_event_dect_config_radio config = settings();
    if (!radio.air_listener && radio.air)
        listen();
    const dectradio_reg* const primary = parts_.masters.primary();
    if (primary && parts_.users.settings().deployment)
        primary->link().tune({.signaling_address = own_device});
    if (!radio.knows_all_handsets() || (primary && primary->users_complete()))
        send_to_air(config);
}

void air_relay::listen() {
    radio_context& radio = parts_.radio;
    radio.air_listener = radio.air->create_call(radio.self, 0, radio.air_call_options(),
                                                "DECTRADIO-LISTEN-DECT", radio.self.trace);
    if (!radio.air_listener)
        return;
    radio.self.send(*radio.air_listener, sig_event_listen{});
    for (auto* each = parts_.users.next_handset(""); each;
         each = parts_.users.next_handset(each->ipei))
        send_to_air(description(*each));
}

void air_relay::admin_password_changed() {
    const dectradio_reg* const primary = parts_.masters.primary();
    if (parts_.users.admin_password() && primary)
        primary->link().tune({.signaling_address = ip_addr{}});
    parts_.masters.system_password_changed();
}

// ---- Handset data from the masters

text air_relay::mcid_of(const dectlocalendpoint& handset) const {
    const dectradio_reg* const registration = parts_.masters.find(handset.get_reg_ref());
    return registration && !registration->learned() ? handset.get_mcid() : text();
}

sig_event_dect_add air_relay::description(const dectlocalendpoint& handset) const {
    octets display;
    if (parts_.radio.display)
        display = parts_.radio.display->idle_text(handset.display_name, handset.display());
    const dectradio_reg* const registration = parts_.masters.find(handset.get_reg_ref());
    return {.ref = handset.reference,
            .ipei = handset.ipei,
            .anonymous = handset.is_anonymous(),
            .display = byte_view(display).characters(),
            .pin = handset.authentication_code,
            .subscription = byte_view(handset.subscription),
            .cki = handset.cki,
            .cipher_key = byte_view(handset.cipher_key),
            .mcid = mcid_of(handset),
            .e164 = handset.get_number(),
            .dev_mm_support = registration ? registration->profile().dev_mm_support() : uint8_t{},
            .user_assigned = handset.is_user_assigned()};
}

void air_relay::handset_added(dectlocalendpoint& handset) {
    if (const auto waiting = waiting_messages::read(handset.fc))
        handset.mwi_shown(waiting->sequence);
    if (parts_.radio.air_listener)
        send_to_air(description(handset));
    count(handset);
}

void air_relay::handset_changed(dectlocalendpoint& handset, uint16_t changes) {
    using namespace handset_change;
    // Changes that require a new description(). Cipher keys and MCID have updates of their own.
    constexpr uint16_t described = subscription_added | subscription_removed |
                                   subscription_changed | display_set | display_changed | ac_set |
                                   ac_changed | assignment | user_number;
    if (parts_.radio.air_listener) {
        if (changes & described)
            send_to_air(description(handset));
        if (changes & mcid)
            send_to_air(sig_event_dect_mcid_update{handset.reference, mcid_of(handset)});
        const auto waiting = waiting_messages::read(handset.fc);
        if (changes & fc && waiting && waiting->sequence != handset.shown_mwi()) {
            handset.mwi_shown(waiting->shown);
            parts_.waiting.notify(handset);
        } else if (changes & fc && !waiting && handset.shown_mwi()) {
            // The user has logged out. The next user must not see that messages are waiting.
            send_to_air(sig_event_dect_mwi{.ref = handset.reference, .ack = handset.shown_mwi()});
            handset.mwi_shown(0);
        }
        if (changes & master_id)
            send_location(location_step::complete, handset);
        if (changes & cipher_key)
            send_to_air(sig_event_dect_ciph_update{handset.reference, handset.ipei, handset.cki,
                                                   byte_view(handset.cipher_key)});
    }
    count(handset);
}

bool air_relay::handset_removed(dectlocalendpoint& handset, removal how) {
    parts_.calls.stop_anonymous_retry(handset.ipei);
    // Keeps the registration until the end of this function.
    const auto use = located_.extract(handset.ipei);
    leave_registration(handset.get_reg_ref());
    if (how == removal::by_air_side || !parts_.radio.air_listener)
        return false;
    send_to_air(sig_event_dect_del{handset.reference});
    return true;
}

void air_relay::send_to_master(context_t registration, const users_message& message) {
    parts_.masters.send(registration, message);
}

void air_relay::send_to_primary_master(const users_message& message) {
    parts_.masters.send_to_primary(message);
}

// ---- Registrations in use

void air_relay::count(const dectlocalendpoint& handset) {
    dectradio_reg* const registration = parts_.masters.find(handset.get_reg_ref());
    if (parts_.radio.knows_all_handsets() || !registration)
        return;
    const auto [known, is_new] = located_.try_emplace(handset.ipei, *registration);
    if (!is_new && &*known->second != registration)
        known->second = registration_use(*registration);
}

dectradio_reg_if* air_relay::registration_of(const dectlocalendpoint& handset) const {
    const auto located = located_.find(handset.ipei);
    return located == located_.end() ? parts_.masters.primary() : &*located->second;
}

void air_relay::leave_registration(context_t registration) const {
    dectradio_reg* const left = parts_.masters.find(registration);
    // An unused registration ends when it leaves located_, which is empty in this case.
    if (left && parts_.radio.knows_all_handsets())
        left->end_unused();
}

void air_relay::move_handset(dectlocalendpoint& handset, context_t registration) {
    const std::string ipei = handset.ipei;
    const context_t before = handset.get_reg_ref();
    if (!parts_.radio.knows_all_handsets())
        located_.erase(ipei);
    parts_.users.update_subscription({.ipei = ipei,
                                      .subscription = handset.subscription,
                                      .cki = handset.cki,
                                      .cipher_key = handset.cipher_key},
                                     registration);
    if (parts_.radio.knows_all_handsets())
        return leave_registration(before);
    count(handset);
    send_location(location_step::update, handset);
}

void air_relay::remove_handset(dectlocalendpoint& handset) {
    const auto use = located_.extract(handset.ipei); // kept until the handset is removed
    if (!parts_.radio.knows_all_handsets())
        parts_.users.remove_for_air_side(handset);
}

bool air_relay::cancel_location(std::string_view ipei, bool with_error) {
    const dectlocalendpoint* const handset = parts_.users.find_handset(ipei);
    if (handset)
        send_to_air(sig_event_dect_location_cancel{handset->reference, with_error});
    return handset;
}

// ---- Requests

void air_relay::request(const radio_request& wanted, dectradio_reg* master) {
    if (wanted.ipei.empty())
        return;
    const dectlocalendpoint* const handset = wanted.ck_request
                                                 ? parts_.users.find_handset_by_cki(wanted.ipei)
                                                 : parts_.users.find_handset(wanted.ipei);
    const bool knows_all_handsets = parts_.radio.knows_all_handsets();
    const bool is_located = handset && (knows_all_handsets || !handset->get_reg_ref() ||
                                        located_.contains(handset->ipei));
    const auto ask_master = [&] {
        if (!master)
            return;
        master->link().send(wanted);
        master->inc_request();
    };
    if (!is_located)
        return ask_master();

    dectradio_reg* const registration = parts_.masters.find(handset->get_reg_ref());
    const bool admitted =
        wanted.ar_request ? registration && registration->usable() : !handset->subscription.empty();
    if (!admitted)
        return send_to_air(sig_event_dect_req_reject{wanted.ipei});
    if (wanted.ar_request && !knows_all_handsets) // then the master decides on access
        return ask_master();

    if (parts_.users.answer(wanted) || !registration)
        return;
    registration->inc_request();
    registration->link().send(wanted);
}

// ---- To the masters

void air_relay::send(const dectlocalendpoint& handset, dect_message message) {
    parts_.masters.send(handset.get_reg_ref(), std::move(message));
}

void air_relay::send_location(location_step step, const dectlocalendpoint& handset) {
    send(handset, handset_location{.step = step,
                                   .ipei = handset.ipei,
                                   .language = handset.features().language,
                                   .char_coding = handset.features().char_coding,
                                   .product_id = handset.features().product_id,
                                   .sw_version = handset.features().sw_version,
                                   .oem = handset.features().oem});
}

// ---- All handsets of a registration

void air_relay::relocate_handsets(context_t registration) {
    for (auto* each = parts_.users.next_of(registration, ""); each;
         each = parts_.users.next_of(registration, each->ipei))
        send_location(location_step::registration, *each);
}

void air_relay::master_lost(context_t registration) {
    if (!parts_.radio.air_listener)
        return;
    if (parts_.radio.knows_all_handsets())
        return send_to_air(sig_event_dect_any_master_down{});
    for (auto* each = parts_.users.next_of(registration, ""); each;
         each = parts_.users.next_of(registration, each->ipei)) {
        const char* const notice =
            dect_text(each->features().language, dect_text_id::master_out_of_service);
        octets shown;
        if (notice && parts_.radio.display)
            shown = parts_.radio.display->idle_text(notice, each->display());
        if (!shown.empty())
            send_to_air(sig_event_dect_idle_display_update{each->reference, std::move(shown)});
        send_to_air(sig_event_dect_aux_master_down{each->reference});
    }
}

void air_relay::cancel_handsets(context_t registration) {
    for (auto* each = parts_.users.next_of(registration, ""); each;
         each = parts_.users.next_of(registration, each->ipei))
        cancel_location(each->ipei, true);
}

} // namespace tarv_os
