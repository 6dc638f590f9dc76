// The standby masters registered at this master, and the data that it sends them.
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

    void load(); // reads the stored address of the last standby

    const std::vector<std::unique_ptr<dectmaster_reg>>& all() const { return standbys_; }
    dectmaster_reg* find(std::string_view name) const;
    dectmaster_reg* find_handle(context_t handle) const;
    // Address of the last standby that registered.
    const ip_addr& address() const { return address_; }
    void forget_address();
    // The standby's address for radios; unspecified without a standby.
    ip_addr alternate_master() const;

    // Adds a standby and stores its address. Then confirm its registration.
    const dectmaster_reg& add(std::unique_ptr<dectmaster_reg> registering,
                              dectmaster_reg::registration from);
    // Sends the standby all radios. The anonymous handsets follow.
    void confirmed(const dectmaster_reg& standby);
    void leave(dectmaster_reg& standby);

    // ---- Updates for all standbys and the mirror, sent while this master acts

    enum class radio_change : uint8_t { update, removal };
    void radio_changed(const dectmaster_reg& radio, radio_change what);
    enum class handset_change : uint8_t { added, removed };
    void anonymous_handset(const dectendpoint& handset, handset_change what);

    // ---- The list of radios that standbys and the mirror copy

    std::vector<standby_radio> radio_list() const;
    // Handles one radio of the list that a standby or mirror copies from the acting master. Does
    // nothing while this master is acting.
    void on_listed_radio(const standby_radio& message);

    std::string document() const; // "standbys", for the mobility master
    void closed(serial* object);  // call when the object has sent SERIAL_CLOSE

private:
    void remember(const ip_addr& address);
    void remove_unlisted(std::string_view before);
    template <class Message>
    void send_to_all(const Message& message);

    master_context& master_;
    std::vector<std::unique_ptr<dectmaster_reg>> standbys_;
    std::vector<std::unique_ptr<dectmaster_standby_info_timer>> transfers_;
    ip_addr address_;
    std::string last_radio_; // last radio of the list being received
};

} // namespace tarv_os
