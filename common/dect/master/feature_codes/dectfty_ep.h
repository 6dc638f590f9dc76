// The features of one DECT handset.
#pragma once

#include "common/dect/master/handsets/dectmaster_ep.h"
#include "common/feature_codes/dtmffty_ep.h"

namespace tarv_os {

class dectfty;

class dectfty_ep final : public retirable, public dectmaster_ep_monitor, public dtmffty_ep {
public:
    MEM_CLASS(dectfty_ep, "dectfty_ep")

    dectfty_ep(dectfty& module, dectmaster_ep& endpoint);

    dectfty& module() const { return module_; }
    const std::string& ipei() const { return ipei_; }
    dectmaster_ep* endpoint() const { return endpoint_; } // null while the handset has no endpoint

    void show_interception(std::string_view info);
    void clear_interception();

private:
    // ---- dectmaster_ep_monitor
    void endpoint_changed(dectmaster_ep* replacement) override;
    void registration_up(const ras_event_registration_up& up) override { registered(up); }
    void registration_update(const ras_event_registration_update& update) override;
    void mwi_set(uint8_t count) override { messages().mwi_set(count); }
    void mwi_acknowledge(uint8_t changes) override { messages().mwi_acknowledge(changes); }
    void write_xml(xml_io& xml, xml_io::index parent) override {
        dtmffty_ep::write_xml(xml, parent);
    }
    packet form_command(arguments form) override { return dtmffty_ep::form_command(form); }

    // ---- dtmffty_ep
    dtmffty_call& create_call() override;
    bool check_pin(std::string_view digits) override;
    void set_pin(std::string_view digits) override;
    std::string read_state() override;
    void write_state(std::string_view state) override;
    bool logout() override;
    void show_text(indication where, std::string_view shown) override;
    void indicate(indication where, indicated what) override;
    void clear_indication(indication where) override;
    void remote_control(dtmffty_call&, const fty_event_cisco_remotecc_request& request) override;
    void forwarding_on() override;
    void forwarding_off() override;
    void check_interception() override;

    const dectendpoint* handset() const;

    dectfty& module_;
    const std::string ipei_;
    dectmaster_ep* endpoint_;
};

} // namespace tarv_os
