// Handover of a call to another radio: the master connects the new radio with the radio that has
// the call, until both have finished.
#pragma once

#include "common/dect/master/context/master_report.h"
#include "common/voip/call_handle.h"

namespace tarv_os {

class dectmaster_reg_if;

// Lives until both radios have released, then asks the master by SERIAL_CLOSE to delete it.
class dectmaster_handover final : public serial {
public:
    MEM_CLASS(dectmaster_handover, "dectmaster_handover")

    dectmaster_handover(master_context& master, const std::string& ipei, uint16_t number,
                        const dectmaster_reg_if& from, const dectmaster_reg_if& to);
    void start(const dectmaster_reg_if& from, const dectmaster_reg_if& to, serial* offered_by,
               sig_event_setup& setup);

private:
    struct side {
        call_handle handle;
        std::string radio;
        ip_addr addr; // address of the radio's media
        uint16_t port = 0;

        void read_address(const packet& channels);
    };
    enum side_number : context_t { source, destination };

    void serial_event(serial* sender, event& e) override;
    bool open(side& at, signaling* on, const char* call, const char* channel);
    void signalled(side_number from, event& e);
    void log_media(const char* step, const call_media& media);
    void end();
    template <class... Values>
    void line(format_for<Values...> format, const Values&... values) const {
        if (master_.options.log)
            report_.line(format, values...);
    }

    master_context& master_;
    const std::string ipei_;
    const call_report report_;
    side sides_[2];
    bool completed_ = false;
    bool ended_ = false;
};

} // namespace tarv_os
