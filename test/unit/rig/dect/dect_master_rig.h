// A DECT master in its user database, with the directory of a PBX, in running time. The test plays
// the radios and the PBX, each of them on its own protocol stack.
//
//     dect_master_rig rig("/mode ACTIVE");
//     rig.add_handset("anna", "10", "000010000011");
//     dect_test_radio kitchen = rig.add_radio("ZB11-01");
//     kitchen.send(handset_location{.step = location_step::registration, .ipei = "000010000011"});
//     EXPECT_EQ(rig.command("xml-calls"), "...");
//
// Each call returns after everything it caused has been handled.
#pragma once

#include "common/dect/dect_registration.h"
#include "common/dect/dectusers_if.h"
#include "common/dect/master/interface/dectmaster_if.h"
#include "common/os/modular.h"
#include "common/protocol/ldap/ldap_event.h"
#include "test/unit/rig/fake_stack.h"
#include "test/unit/rig/h323_rig.h"
#include "test/unit/rig/memory/memory_vars.h"
#include "test/unit/rig/module_command_client.h"
#include "test/unit/rig/stack_rig.h"

namespace tarv_os {

// A stack with several gatekeepers: the module "test_dect_stack".
class dect_stack : public fake_stack {
public:
    using fake_stack::fake_stack;

    // Returns a gatekeeper, even one that the master hasn't created yet. The master has two
    // gatekeepers under one name: "DECT+" selects the second, which is for broadcast calls.
    event_recorder<>& gatekeeper_of(const std::string& id);
    // Returns the newest signaling with that name. Ends the program if there is none.
    fake_signaling& signaling_of(std::string_view name);
    size_t count(std::string_view name) const; // number of signalings with that name

    serial* create_gatekeeper(const char* id, serial& user, context_t context,
                              const char* second_id) override;
    octets protect_password(const char* password) override { // returns the password unchanged
        return octets(byte_view(std::string_view(password)));
    }
    void set_password(signaling& of, const char* password) override {
        media_passwords[&of] = password;
    }
    std::map<const signaling*, std::string> media_passwords; // passwords that protect SRTP keys

private:
    std::map<std::string, event_recorder<>> gatekeepers_;
};

// An endpoint registered at a gatekeeper of the master: a radio, a standby master, or any other
// device.
struct dect_test_radio {
    dect_stack* stack = nullptr;
    std::string gatekeeper;
    context_t reference = 0; // 0 if the registration was refused
    uint16_t reason = 0;     // reason for the refusal

    void send(dect_message message) const;
    void say(dect_message message) const {
        send(std::move(message));
    } // for tests outside this tree
    void say_text(std::string_view xml) const;
    // Returns the messages to this endpoint since the last call, one per line.
    std::string received() const;
    void leave() const;
};

class dect_master_rig {
public:
    // How the test plays the radios and the PBX. With `played` both are fake. With `h323` and
    // `sip`, which are for longer stories, both use real H.323: the test adds further h323_devices
    // to the network, which register with dect_registration() or serve as gatekeepers. With `sip`
    // the master also has the SIP module "SIP", for "/prot SIP".
    enum class stacks : uint8_t { played, h323, sip };

    // `words` are the arguments between the radios' stack and the options in the start line:
    // member, test calls, IP, air synchronisation. `remembered` are stored variables of the module
    // "MASTER".
    explicit dect_master_rig(const std::string& options = "/mode ACTIVE",
                             stacks how = stacks::played,
                             const std::string& words = "0 TEST IP4 AIRSYNC",
                             const std::map<std::string, std::string>& remembered = {});
    ~dect_master_rig();

    // Sends another command line; returns false if it needs a restart.
    bool update(const std::string& options);
    // Stops the device, and starts it again with another command line.
    void stop();
    void start(const std::string& options);
    dectmaster_if& master() const;
    dectusers_if& users() const;
    // Returns the answer of the master, or of another object of the module. `stored` receives the
    // lines that a command writes to the configuration store.
    std::string command(const std::string& words, const std::string& object = "MASTER");
    std::vector<std::string> stored;

    // ---- Peers

    dect_test_radio add_radio(const std::string& name, const std::string& fields = {},
                              const ip_addr& from = ip_addr::v4(192, 0, 2, 20));
    dect_test_radio register_at(const std::string& gatekeeper, const std::string& alias,
                                ras_event_registration request = {});
    dect_stack& radios() const { return *radios_; }
    dect_stack& pbx() const { return *pbx_; }
    // Returns the master's device, which exists only if the protocol stacks are real.
    h323_device& box() const { return *box_; }
    event_recorder<>& airsync() const { return *airsync_; }
    // Returns alarms since the last call: "+30204 source" when raised, "-30204 source" when
    // cleared.
    std::string alarms();

    // ---- The directory

    void put_entry(const std::string& cn, const std::vector<ldap_attribute>& attributes);
    void delete_entry(const std::string& cn);
    // Adds a user with a subscribed handset.
    void add_handset(const std::string& user, const std::string& number, const std::string& ipei);

    stack_kernel kernel;
    running_time time;
    memory_vars vars;
    memory_network net;

private:
    std::unique_ptr<module_entity> start_directory();

    std::unique_ptr<module_entity> directory_;
    std::unique_ptr<event_recorder<>> log_, airsync_;
    std::unique_ptr<dect_stack> radios_, pbx_;
    std::unique_ptr<h323_device> box_;
    std::unique_ptr<module_entity> sip_;
    std::unique_ptr<fake_signaling> test_calls_;
    std::string words_;
    char operation_ = '0'; // start argument of the user database
    std::unique_ptr<modular> module_;
    event_recorder<> writer_;
    std::unique_ptr<module_command_client> client_;
};

} // namespace tarv_os
