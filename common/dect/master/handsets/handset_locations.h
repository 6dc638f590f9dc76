// At which radios the handsets are, as the radios report it.
#pragma once

#include "common/dect/master/handsets/dectmaster_ep.h"
#include "common/dect/protocol/radio_messages.h"

namespace tarv_os {

class dectmaster_location_upd;
class dectmaster_reg;

class handset_locations {
public:
    explicit handset_locations(master_context& master);
    ~handset_locations();

    // ---- Messages of a radio; the answers go to it

    void reported(dectmaster_reg& radio, const handset_location& where); // "lu", "lr", "lp"
    void given_up(dectmaster_reg& radio, const std::string& ipei);
    void cancel_confirmed(dectmaster_reg& radio, const std::string& ipei);

    // A call of the handset counts as an update. In trunk mode it is one that repeats another.
    void called(dectmaster_reg& radio, const std::string& ipei);

    // ---- What the parts of the master ask for

    void refresh(dectmaster_ep& endpoint, dectmaster_reg& radio);      // a handover has led there
    void cancel(const std::string& ipei, const char* error = nullptr); // "lc" to all its radios
    void radio_gone(context_t handle);
    void move(dectmaster_ep& from, dectmaster_ep& to); // which follows it
    bool pending(const dectmaster_ep& endpoint) const; // an update waits for the old radio

private:
    master_context& master_;
    std::map<std::string, std::unique_ptr<dectmaster_location_upd>, std::less<>>
        pending_; // by IPEI
};

} // namespace tarv_os
