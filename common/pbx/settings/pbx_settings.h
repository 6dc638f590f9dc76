// The PBX's options in force. A rejected command line changes none of them.
#pragma once

#include "common/lib/ip_addr.h"
#include "common/voip/element.h"

namespace tarv_os {

enum class pbx_mode : uint8_t { off, master, slave, standby, standby_slave };
enum class pbx_tone : uint8_t { dialling, ringback, busy, off, stop };

// The service for meetings with shared applications, and the application that lists the company's
// calls.
enum class meeting_service : uint8_t { none, livemeeting, webex, fixed };
enum class reporting_server : uint8_t {
    off,
    in_the_device,
    in_the_device_by_tls,
    elsewhere,
    elsewhere_by_tls,
    call_list,
};

struct pbx_settings {
    // Changed only by a restart.
    pbx_mode mode = pbx_mode::off;
    text system_name;
    text location; // name of the local location
    ip_addr master;
    ip_addr alt_master;
    ip_addr standby_for;
    bool static_user_db = false;
    bool is_dyn_instance = false;

    bool has_domain = false; // names are also known with "@" and the System Name
    text master_gk_id;
    uint32_t cfnr = 0;           // no-reply timeout in ticks
    uint32_t incomplete = 0;     // timeout for an incomplete number, in ticks
    uint32_t default_rights = 0; // rights of users to see others in the same group
    bool reg_unknown = false;
    bool reg_unknown_admin = false;
    bool int_no_clir = false; // users see restricted numbers
    bool no_external_transfer = false;
    bool alert_presence = false;
    ucs2_text moh_h323;
    uint32_t tones = 0; // the index of the tone plan

    struct replication {
        bool on = false;
        bool local_only = false; // copies only the users of the local location
        bool tls = false;
        text id;
    };
    replication from_master;
    replication from_active;

    // Options for the user interfaces.
    bool client_enabled = false;
    text logo;
    text audioconf_format; // "%r" stands for the room
    ip_addr ldap_server;   // an external directory
    uint16_t ldap_port = 0;
    struct {
        meeting_service service = meeting_service::none;
        text url, audience_url, site_id, user;
    } appshare;
    struct {
        reporting_server server = reporting_server::off;
        text host, user;
    } reporting;

    bool is_slave() const { return mode == pbx_mode::slave || mode == pbx_mode::standby_slave; }
    bool is_standby() const { return mode == pbx_mode::standby || mode == pbx_mode::standby_slave; }

    // Appends "@" and the System Name if `has_domain` is set. A name that already has a domain is
    // returned unchanged.
    std::string with_domain(std::string_view name) const;
    ucs2_text with_domain(const ucs2_text& name) const;
    std::string_view without_system_name(std::string_view name) const; // also drops the "@"

    octets tone_command(pbx_tone tone) const; // the `user_user` element for the tone source
};

// The variables that keep the passwords for the master and for outside services.
constexpr const char* slave_password_variable = "AUTH";
constexpr const char* appshare_password_variable = "APPSHARE-PWD";
constexpr const char* appshare_meeting_password_variable = "APPSHARE-MEETING-PWD";
constexpr const char* reporting_password_variable = "REPORTING-PWD";

} // namespace tarv_os
