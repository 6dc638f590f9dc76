// The feature codes that people dial at DECT handsets.
//
//     DECT dectfty FTY 0 DEVICE-TYPE LETTERS MASTER INTERCEPTION [/OPTION ...]
//
// It sits between the handsets and the PBX, and connects each endpoint and each call of the master
// with an endpoint and a call of the feature-code engine (common/feature_codes).
#pragma once

#include "common/dect/master/interface/dectmaster_if.h"
#include "common/feature_codes/dtmffty_cfg.h"
#include "common/lib/list.h"
#include "common/os/config.h"
#include "common/os/modular.h"

#include <map>

namespace tarv_os {

class dectfty_call;
class dectfty_ep;
struct fty_event_interception_activate;
struct fty_event_interception_deactivate;

struct fty_module_call : list_element {}; // links the call into the module's list

class dectfty final : public modular_entity,
                      public serial,
                      public dtmffty_cfg,
                      config_context,
                      dectmaster_eps_monitor,
                      dectmaster_radios_monitor {
public:
    MEM_CLASS(dectfty, "dectfty")

    dectfty(modular& owner, arguments args);
    ~dectfty() override;

    dectmaster_if& master() const { return *master_; } // valid while the master has any endpoint
    const serial_ref& interception() const { return interception_; } // the service; may be null
    void ended(const dectfty_ep& endpoint);
    void add(dectfty_call& call);

    // ---- dtmffty_cfg
    mailbox_number asked_mailbox() const override { return asked_mailbox_; }
    mailbox_number notified_mailbox() const override { return notified_mailbox_; }
    bool display_disabled() const override { return disable_dsp_ || !letters_.display; }
    bool remotecc() const override {
        return master_ && master_->ccm_available() && master_->trunk_is_sip();
    }
    std::string service_uris() const override { return service_uri_.c_str(); }
    std::string softkeys() const override { return softkey_name_.c_str(); }
    bool logout_pin() const override { return letters_.logout_pin; }
    serial& owner() override { return *this; }

private:
    bool cmd(bool is_new, arguments args) override;
    void start(arguments args);
    void apply_mwi_options();
    packet path_cmd(serial& requester, arguments words, const char* path) override;
    packet xml_info(arguments words) override;
    void form_option_unknown(arguments group, config_lines& lines) override;
    void serial_event(serial* sender, event& e) override;

    void endpoint_added(dectmaster_ep& endpoint) override;
    dectmaster_call_if* accept_radio_call(dectmaster_ep&, const sig_event_setup&) override;
    bool accept_pbx_call(dectmaster_ep&, dectmaster_call_if&, const sig_event_setup&) override;
    dectfty_ep* find(const dectmaster_ep& endpoint) const; // null if not found
    dectfty_ep* find_number(std::string_view number) const;

    config_bool enable_{this, "enable"};
    config_bool disable_dsp_{this, "disable-dsp"};
    enum class mwi_mode : uint8_t { off, fixed, asks_users, notifies_users, of_users };
    config_choice<mwi_mode> mwi_mode_{
        this,
        "mwi-mode",
        {{"OFF", "Off"},
         {"INTERROGATE-NOTIFY", "Fixed interrogate and fixed notify number"},
         {"USER-INTERROGATE-NOTIFY", "User dependent interrogate number"},
         {"INTERROGATE-USER-NOTIFY", "User dependent notify number"},
         {"USER-INTERROGATE-USER-NOTIFY", "Both numbers users dependent"}}};
    config_text mwi_interrogate_{this, "mwi-interrogate"};
    config_text mwi_notify_{this, "mwi-notify"};
    // An option of older configurations: the number under which the message count is stored.
    config_text mwi_number_{this, "mwi", nullptr};
    config_text service_uri_{this, "service-uri"};
    config_text softkey_name_{this, "softkey-name"};

    // Each is switched by a letter in the argument LETTERS of the first command line.
    struct {
        bool converts_mwi = false;    // letter A: only the older option "mwi" counts
        bool display = false;         // letter D
        bool only_logout = false;     // letter L
        bool restart_for_mwi = false; // letter M
        bool logout_pin = true;       // letter N switches it off
    } letters_;
    mailbox_number asked_mailbox_, notified_mailbox_; // as set by the options above

    dectmaster_if* master_ = nullptr;
    serial_ref interception_;
    std::map<std::string, std::unique_ptr<dectfty_ep>, std::less<>> endpoints_; // by IPEI
    list<dectfty_call, fty_module_call> calls_;
};

} // namespace tarv_os
