// Finds a master for a radio that has none configured: registers at all masters that answer, until
// one of them configures the radio.
#pragma once

#include "common/dect/radio/registration/master_link.h"

#include <list>

namespace tarv_os {

struct radio_parts;

class dectradio_uninit_reg final : public serial {
public:
    MEM_CLASS(dectradio_uninit_reg, "dectradio_uninit_reg")
    dectradio_uninit_reg(radio_parts& parts, const ip_addr& master);

    const ip_addr master;
    const master_link& link() const { return link_; }

private:
    void serial_event(serial* sender, event& e) override;
    void on_up(ras_event_registration_up& e);
    void on_down(ras_event_registration_down& e);
    void on_message(ras_event_tarvelonics_data& e);

    radio_parts& parts_;
    master_link link_;
};

class master_discovery {
public:
    explicit master_discovery(radio_parts& parts) : parts_(parts) {}

    void start();
    void found(const ras_event_discovery_confirm& e); // from the signaling of the search
    const std::list<std::unique_ptr<dectradio_uninit_reg>>& masters() const { return masters_; }

private:
    radio_parts& parts_;
    std::unique_ptr<master_link> search_;
    std::list<std::unique_ptr<dectradio_uninit_reg>> masters_;
};

} // namespace tarv_os
