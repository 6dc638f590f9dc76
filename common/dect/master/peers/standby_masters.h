// The standby masters that are registered here, and what they learn from this master.
#pragma once

#include "common/dect/master/radios/dectmaster_reg.h"
#include "common/dect/protocol/master_messages.h"
#include "common/dect/protocol/users_message.h"

#include <memory>

namespace tarv_os {

class dectendpoint;
class dectmaster_standby_info_timer;
struct master_context;

class standby_masters {
public:
    explicit standby_masters(master_context& master);
    ~standby_masters();

    void load(); // the stored address of the last one

    const std::vector<std::unique_ptr<dectmaster_reg>>& all() const { return standbys_; }
    dectmaster_reg* find(std::string_view name) const;
    dectmaster_reg* find_handle(context_t handle) const;
    const ip_addr& address() const { return address_; } // of the last one that registered
    void forget_address();
    ip_addr alternate_master() const; // for radios; unspecified for none

    // After its confirm: the radios and the anonymous handsets go to it.
    void admit(std::unique_ptr<dectmaster_reg> standby);
    void leave(dectmaster_reg& standby);

    // ---- To all of them, and to the mirror, while this master acts

    enum class radio_change : uint8_t { update, removal };
    void radio_changed(const dectmaster_reg& radio, radio_change what);
    enum class handset_change : uint8_t { added, removed };
    void anonymous_handset(const dectendpoint& handset, handset_change what);

    // ---- The list of radios, as it goes to a standby or a mirror and is taken there

    std::vector<standby_radio> radio_list() const;
    void take_radio(const standby_radio& message); // nothing while this master acts

    std::string document() const; // "standbys", for the mobility master
    void closed(serial* object);  // has sent SERIAL_CLOSE

private:
    void remember(const ip_addr& address);
    void remove_unlisted(std::string_view before);
    template <class Message>
    void send_to_all(const Message& message);

    master_context& master_;
    std::vector<std::unique_ptr<dectmaster_reg>> standbys_;
    std::vector<std::unique_ptr<dectmaster_standby_info_timer>> transfers_;
    ip_addr address_;
    std::string last_radio_; // of the list that comes in
};

} // namespace tarv_os
