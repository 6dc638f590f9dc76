// Passes notifications and questions of the user database to the parts that handle them.
#pragma once

#include "common/dect/dectusers_if.h"
#include "common/dect/location_provider.h"

namespace tarv_os {

struct master_context;

class users_link final : public dectusers_monitor, public location_provider {
public:
    explicit users_link(master_context& master) : master_(master) {}

private:
    void admin_password_changed() override;
    void system_arguments_changed() override;
    void users_loaded() override;
    void handset_added(const dectendpoint& handset) override;
    void handset_changed(const dectendpoint& handset, uint16_t mask) override;
    void handset_removed(const dectendpoint& handset) override;
    void subscription_progress(std::string_view ipei, bool complete) override;
    void write_handset_extras(const dectendpoint& handset, xml_io& xml, xml_io::index gw) override;
    packet check_handset_edit(const dectendpoint& handset, arguments form) override;
    void send_to_radio(context_t radio, const packet& message) override;
    std::vector<context_t> radios_of(std::string_view ipei) override;
    ip_addr pbx_of(std::string_view ipei) override;
    pbx_type pbx() override;

    master_context& master_;
};

} // namespace tarv_os
