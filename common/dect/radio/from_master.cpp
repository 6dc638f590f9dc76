#include "common/dect/radio/from_master.h"

#include "common/dect/display/dectdisplay_if.h"
#include "common/dect/radio/handsets/air_relay.h"
#include "common/dect/radio/handsets/message_waiting.h"
#include "common/dect/radio/radio_parts.h"
#include "common/dect/radio/radio_provisioning.h"
#include "common/dect/radio/radio_reports.h"
#include "common/dect/radio/registration/air_activation.h"
#include "common/dect/radio/registration/master_table.h"
#include "common/os/vars.h"

namespace tarv_os {

namespace {

// Handles one message, which came on a registration or while the radio looks for a master.
class message_reader {
public:
    message_reader(radio_parts& parts, dectradio_reg* from) : parts_(parts), from_(from) {}

    void operator()(const users_message& m);
    void operator()(const referral_message& m);
    void operator()(const handset_reject& m);
    void operator()(const radio_info& m);
    void operator()(const location_answer& m);
    void operator()(const location_cancel& m);
    void operator()(const handset_added_ack& m);
    void operator()(const idle_display_message& m);
    void operator()(const radio_setup& m) { provision_radio(parts_, m); }
    void operator()(const airsync_message& m);
    void operator()(const cki_answer& m);
    template <class Other>
    void operator()(const Other&) {} // only masters handle other messages

private:
    dectradio_reg* registration_for(const ip_addr& addr, const ip_addr& alternate, const text& name,
                                    const octets& key);
    void handle(const handset_referral& referral);
    void handle(const master_referral& referral);
    void answered();

    radio_parts& parts_;
    dectradio_reg* const from_;
};

void message_reader::answered() {
    if (from_)
        from_->dec_request();
}

// ---- The handsets of the system

void message_reader::operator()(const users_message& m) {
    parts_.users.handle(m, from_ ? from_->reference() : 0);
    const auto* const received = std::get_if<users_handsets>(&m);
    if (received && received->command == users_command::response)
        answered();
    if (!received || received->command != users_command::overwrite || !received->last)
        return;
    if (from_)
        from_->all_users_told();
    parts_.activation.check_up();
    if (from_ == parts_.masters.primary())
        parts_.air.configure();
}

// ---- Other masters

dectradio_reg* message_reader::registration_for(const ip_addr& addr, const ip_addr& alternate,
                                                const text& name, const octets& key) {
    if (ip_addr_is_any(addr))
        return nullptr;
    if (dectradio_reg* const known = parts_.masters.find_at(addr, alternate))
        return known;
    return &parts_.masters.learn({.addr = addr, .alternate = alternate, .gk_id = name, .key = key});
}

void message_reader::handle(const handset_referral& referral) {
    if (!referral.ipei.empty() && referral.cki && !referral.cipher_key.empty())
        parts_.air.send_to_air(
            sig_event_dect_ciph{referral.ipei, referral.cki, byte_view(referral.cipher_key)});
    const radio_request wanted{.ipei = referral.ipei,
                               .ar_request = referral.ar_request,
                               .ck_request = referral.ck_request};
    if (dectradio_reg* const there =
            registration_for(referral.addr, referral.alternate, referral.name, referral.key))
        parts_.air.request(wanted, there);
    answered();
}

// Ignores referrals to the configured master, which has a registration already.
void message_reader::handle(const master_referral& referral) {
    const radio_options& options = parts_.radio.options;
    const ip_addr& master = options.master;
    const bool is_configured =
        referral.addr == master || referral.alternate == master ||
        (!ip_addr_is_any(referral.addr) && referral.addr == options.alt_master.value());
    if (!is_configured)
        registration_for(referral.addr, referral.alternate, referral.name, referral.key);
}

void message_reader::operator()(const referral_message& m) {
    for (const handset_referral& each : m.handsets)
        handle(each);
    for (const master_referral& each : m.masters)
        handle(each);
}

void message_reader::operator()(const handset_reject& m) {
    for (const std::string& ipei : m.ipeis) {
        parts_.air.send_to_air(sig_event_dect_req_reject{ipei});
        answered();
    }
}

// ---- Settings from the master

// Stores the delay before the radio registers after its next start.
void store_delay(uint32_t seconds) {
    if (!the_vars)
        return;
    if (!seconds)
        return the_vars->remove("RADIO", "REGISTRATION-DELAY");
    const auto stored = the_vars->read("RADIO", "REGISTRATION-DELAY");
    if (!stored || str::to_unsigned(stored->str()) != seconds)
        the_vars->create("RADIO", "REGISTRATION-DELAY", -1, std::to_string(seconds),
                         vars_type::text);
}

void message_reader::operator()(const radio_info& m) {
    if (m.pbx_type && the_vars)
        the_vars->create("RADIO", "PBX-TYPE", -1, m.pbx_type.view(), vars_type::text);
    if (from_)
        from_->apply(m);
    if (parts_.radio.knows_all_handsets())
        parts_.masters.find_conflicts();
    if (!from_ || from_ != parts_.masters.primary())
        return;
    store_delay(m.registration_delay);
    from_->link().tune({.registration_delay = m.registration_delay});
    parts_.reports.send_to_others();
}

// ---- Messages for one handset

void message_reader::operator()(const location_answer& m) {
    enum : uint32_t { located, roaming, unknown_handset, already_pending };
    dectlocalendpoint* const handset = parts_.users.find_handset(m.ipei);
    if (!handset)
        return;
    const uint32_t result = m.error == "unknown_endpoint" ? unknown_handset
                            : m.error == "one_pending"    ? already_pending
                            : !m.error && m.roaming       ? roaming
                                                          : located;
    const auto waiting = waiting_messages::read(handset->fc);
    if (result <= roaming && waiting && waiting->to_be_shown())
        parts_.waiting.notify_soon(*handset);
    handset->update_features({.language = m.language,
                              .char_coding = m.char_coding,
                              .product_id = m.product_id,
                              .sw_version = m.sw_version,
                              .oem = m.oem});
    parts_.air.send_to_air(sig_event_dect_location_update_ack{handset->reference, result});
}

void message_reader::operator()(const location_cancel& m) {
    if (!parts_.air.cancel_location(m.ipei, static_cast<bool>(m.error)) && from_)
        from_->link().send(location_cancel_confirm{.ipei = m.ipei, .error = "unknown-endpoint"});
}

void message_reader::operator()(const handset_added_ack& m) {
    if (const dectlocalendpoint* const handset = parts_.users.find_handset(m.ipei))
        parts_.air.send_to_air(sig_event_dect_add_ack{handset->reference, m.display});
}

void message_reader::operator()(const idle_display_message& m) {
    constexpr size_t longest = 255;
    const dectlocalendpoint* const handset = parts_.users.find_handset(m.ipei);
    if (handset && parts_.radio.display)
        parts_.air.send_to_air(sig_event_dect_idle_display_update{
            handset->reference,
            parts_.radio.display->idle_text(str::copy_utf8(m.shown, longest), handset->display())});
}

void message_reader::operator()(const cki_answer& m) {
    enum : uint32_t { accepted, reused, rejected, none_free };
    const uint32_t error = m.error == "reused_index"   ? reused
                           : m.error == "reject_index" ? rejected
                           : m.error == "no_index"     ? none_free
                                                       : accepted;
    if (const dectlocalendpoint* const handset = parts_.users.find_handset(m.ipei))
        parts_.air.send_to_air(
            sig_event_dect_cipher_key_ack{handset->reference, handset->ipei, error, m.index});
}

void message_reader::operator()(const airsync_message& m) {
    parts_.air.send_to_air(sig_event_airsync_data{.data = m.whole});
}

} // namespace

void handle_master_message(radio_parts& parts, dectradio_reg* from, const packet& message) {
    if (const std::optional<dect_message> read = read_dect_message(message))
        std::visit(message_reader(parts, from), *read);
}

} // namespace tarv_os
