// A registration at a mobility master. The master reports itself and its handsets; the mobility
// master answers radios' requests for handsets that belong to other masters.
#pragma once

#include "common/dect/master/peers/master_registration.h"
#include "common/lib/document/xml.h"
#include "common/os/callback_timer.h"
#include "common/voip/ras_event.h"

namespace tarv_os {

class dectendpoint;
struct master_context;

mobility_handset mobility_entry(const dectendpoint& handset);

// Sends SERIAL_CLOSE to the master at its end.
class dectmaster_mmreg final : public serial {
public:
    MEM_CLASS(dectmaster_mmreg, "dectmaster_mm_reg")

    // Takes the mobility master's address from the present options.
    dectmaster_mmreg(master_context& master, std::string password);

    void start();      // does nothing if a registration exists
    void unregister(); // ends the registration until the next start
    void close();

    bool is_up() const { return state_ == state::registered || state_ == state::refused; }
    void send_message(dect_message message); // does nothing while the registration is down
    void users_complete(); // call when all handsets of the directory have been read

    void write_xml(xml_io& xml, xml_io::index info) const;

private:
    enum class state : uint8_t { registered, refused, idle, closing };

    void serial_event(serial* sender, event& e) override;
    void serial_timeout(context_t timer) override { callback_timer::expire(timer); }
    void on_up(ras_event_registration_up& e);
    void on_down(ras_event_registration_down& e);
    void on_unregistered(ras_event_unregister_confirm&);
    void on_message(ras_event_tarvelonics_data& e);

    void handle(const mobmaster_response& answer);
    void handle(const handset_referral& handset);
    void handle(const mobmaster_registration& received);
    void handle(const mobmaster_delete& moved);
    void handle(const mobmaster_subscriptions& received);
    void handle(const mobmaster_delete_standby& received);
    void send_to_radio(const text& name, dect_message message);

    void send_handsets();
    void stop_transfer();

    master_context& master_;
    dect_registration_target at_;
    const std::string password_;
    master_registration registration_;
    callback_timer transfer_timer_;
    bool transferring_ = false;
    std::string last_sent_; // IPEI of the last handset sent
    ip_addr registered_at_;
    state state_ = state::idle;
    text error_;
    uint16_t reason_ = 0;
};

} // namespace tarv_os
