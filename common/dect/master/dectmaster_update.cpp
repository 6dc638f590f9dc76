#include "common/dect/master/dectmaster.h"
#include "common/lib/str.h"
#include "common/protocol/inet/socket.h"

#include <algorithm>

namespace tarv_os {

// Positions of the arguments before the options.
enum start_word : size_t {
    radio_provider_word,
    member_word,
    test_call_word,
    ip_word,
    airsync_word,
    directory_server_word,
    directory_word
};

constexpr int device_without_mobility = 100;

static const char* word_at(arguments args, size_t place) {
    const size_t words = static_cast<size_t>(
        std::ranges::find_if(args, [](const char* word) { return *word == '/'; }) - args.begin());
    return place < words ? args[place] : nullptr;
}

template <class... Options>
static bool any_changed(const Options&... options) {
    return (options.changed() || ...);
}

template <class... Options>
static void clear_changed(Options&... options) {
    (options.clear_changed(), ...);
}

bool dectmaster::cmd(bool is_new, arguments args) {
    const char* member = word_at(args, member_word);
    role_.member_ |= member && str::to_unsigned(member);
    const bool was_acting = role_.acting();
    trunks_.clear_configuration();
    parse(args);
    if (was_acting && role_.mode() == master_mode::mirror)
        change_.stay_active_as_mirror();
    if (is_new)
        keep_trunk_settings();
    role_.may_join_ = role_.member_ && !context_.trunk_mode() &&
                      kernel::get_device_type() != device_without_mobility;
    log_.set_mask(options_.trace, options_.trace_mask.value());
    apply_call_options();
    options_.users_per_sec.set(std::clamp<uint32_t>(options_.users_per_sec, 1, 500));
    if (options_.response_timeout)
        options_.response_timeout.set(std::clamp<uint32_t>(options_.response_timeout, 3, 10));
    if (is_new)
        start(args);
    else if (restart_is_needed())
        reset_required = true;
    if (options_.prot == pbx_protocol::skinny) {
        options_.enbloc.set(false);
        options_.allow_rtp_dtmf.set(false);
        options_.dtmf_as_keypad.set(true);
    }

    update_database();
    const bool pari_changed = update_pari();
    if (pari_changed && !is_new)
        reset_required = true;
    update_monitors(is_new);
    update_gatekeeper(pari_changed);
    update_mobility();
    update_radios();
    update_mirror(is_new);
    update_endpoints(is_new);
    clear_changed(options_.id, options_.prot, options_.pbx);
    return !reset_required;
}

// The option "/trunks" has a format of its own, which the trunk table reads.
void dectmaster::parse_option_unknown(arguments group) {
    if (group.size() > 1 && str::view(group[0]) == "/trunks")
        trunks_.read_configuration(group[1]);
}

// A call option that was switched off stays off until the master is created again.
void dectmaster::apply_call_options() {
    uint32_t& bits = context_.call_options;
    if (options_.no_h245_tunneling)
        bits &= ~call_option::h245_tunneling;
    if (options_.no_faststart)
        bits &= ~call_option::faststart;
    if (options_.h245_after_conn)
        bits |= call_option::h245_after_conn;
    if (options_.no_efc)
        bits |= call_option::no_efc;
    if (options_.h245_facility_only)
        bits |= call_option::h245_apart;
}

// ---- First configuration

void dectmaster::keep_trunk_settings() {
    role_.started_as_member_ = role_.member_;
    context_.trunk = {.gk = options_.gk,
                      .alt_gk = options_.alt_gk,
                      .gk_id = options_.gk_id,
                      .proxy = options_.proxy,
                      .alt_proxy = options_.alt_proxy,
                      .alt_proxy2 = options_.alt_proxy2,
                      .alt_proxy3 = options_.alt_proxy3,
                      .stun_server = options_.stun_server,
                      .protocol = options_.prot,
                      .reg_ttl = options_.reg_ttl};
}

void dectmaster::start(arguments args) {
    log_.connect();
    context_.neighbours.airsync = modman::find_serial(word_at(args, airsync_word));
    if (serial* airsync = context_.neighbours.airsync)
        airsync->bind(*this, airsync_module);
    context_.users.set_protocol(options_.prot.chosen());
    mobility_.load_password();
    if (role_.mode() == master_mode::off) {
        context_.users.connect();
    } else {
        find_neighbours(args);
        const bool standby = role_.mode() == master_mode::standby;
        context_.users.set_roles(
            {.master = !standby, .standby = standby, .deployment = role_.deploying()});
        context_.users.add_users_monitor(database_);
        context_.users.set_location_provider(&database_);
        context_.users.connect();
        kernel::mode("DECT/MASTER", "started");
        change_.notify_state();
    }
    radios_.load();
}

void dectmaster::find_neighbours(arguments args) {
    master_neighbours& found = context_.neighbours;
    const char* trunks = context_.trunk_mode() ? "H323" : options_.prot.chosen();
    found.trunks = modman::find_interface<voip_provider>(trunks);
    found.radios = modman::find_interface<voip_provider>(word_at(args, radio_provider_word));
    found.test_calls = modman::find_interface<signaling>(word_at(args, test_call_word));
    found.sockets = modman::find_interface<socket_provider>(word_at(args, ip_word));
    if (!found.trunks)
        found.trunks = found.radios;
    mirror_.connect(word_at(args, directory_server_word), word_at(args, directory_word));
}

// ---- Effects of changed options

bool dectmaster::restart_is_needed() const {
    const master_options& o = options_;
    return any_changed(o.mode, o.gk, o.alt_gk, o.gk_id, o.proxy, o.alt_proxy, o.alt_proxy2,
                       o.alt_proxy3, o.prot, o.stun_server, o.sip_hold, o.direct_sig,
                       o.hold_before_xfer, o.auth_name, o.sip_kpml, o.inband_dtmf,
                       o.redir_with_gk_id, o.pbx, o.sip_aor_as_id) ||
           (o.nopwd.changed() && !o.nopwd) || // radios stay registered without the password
           (o.pri_ip.changed() && (primary_.exists() || mirror_.exists()));
}

void dectmaster::update_database() {
    context_.users.set_options({.id = options_.id,
                                .users_per_page = options_.users_per_sec,
                                .inband_dtmf = options_.inband_dtmf,
                                .short_busy_tone = options_.short_busy_tone});
}

// PARI: all radios of a system share one identity, which a master must assign. Returns true if that
// was switched on or off.
bool dectmaster::update_pari() {
    dect_roles roles = context_.users.roles();
    if (role_.deploying() || (role_.member_ && !role_.may_join_))
        options_.pari_active.set(true);
    const bool has_changed = options_.pari_active != roles.pari_active;
    roles.pari_active = options_.pari_active;
    context_.users.set_roles(roles);
    return has_changed;
}

void dectmaster::update_monitors(bool is_new) {
    const master_state_monitor::changes changes{.id = options_.id.changed(),
                                                .protocol = options_.prot.changed(),
                                                .pbx = options_.pbx.changed()};
    if (changes.id || changes.protocol || changes.pbx)
        change_.monitors().notify(&master_state_monitor::configuration_changed, changes);
    if (is_new || changes.pbx) {
        change_.monitors().notify(&master_state_monitor::pbx_type_changed, options_.pbx_kind());
        gatekeeper_.verify_all();
    }
}

void dectmaster::update_gatekeeper(bool pari_changed) {
    gatekeeper_.update_unconfigured(context_.users.roles().master &&
                                        (options_.pari_active || !role_.member_),
                                    pari_changed || options_.mode.changed());
    if (pari_changed) {
        gatekeeper_.verify_all();
        mobility_.send_options();
    }
}

void dectmaster::update_mobility() {
    if (any_changed(options_.mode, options_.mm_name, options_.mm_ip, options_.mm_alt_ip,
                    options_.id))
        mobility_.rebuild();
    else if (role_.mode() == master_mode::mirror && options_.pri_ip.changed())
        mobility_.send_identity();
}

// The radios get their settings once for each group of options that has changed.
void dectmaster::update_radios() {
    const master_options& o = options_;
    if (o.id.changed())
        radios_.send_info();
    if (o.region_code.changed()) {
        radios_.update_region_codes();
        radios_.send_info();
        primary_.send_radio_info();
    }
    if (any_changed(o.search_enable, o.search_server, o.search_user, o.search_pwd, o.search_base,
                    o.search_name_attrs, o.search_num_attrs, o.conf_unit_number, o.record))
        radios_.send_info();
}

void dectmaster::update_mirror(bool is_new) {
    if (!primary_.exists() && !mirror_.exists())
        options_.pri_ip.clear_changed();
    if (role_.mode() != master_mode::mirror)
        mirror_.release();
    else if (!is_new && options_.mode.changed())
        mirror_.activate();
}

void dectmaster::update_endpoints(bool is_new) {
    if (options_.reg_system_password.changed()) {
        endpoints_.update_keys();
        trunks_.update_keys();
    }
    if (is_new || any_changed(options_.em_reg_name, options_.em_reg_number))
        endpoints_.rebuild_emergency();
    if (context_.trunk_mode() && context_.neighbours.trunks && !is_new &&
        !trunks_.apply_configuration())
        reset_required = true;
}

} // namespace tarv_os
