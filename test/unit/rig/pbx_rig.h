// The whole PBX with the real directory, in running time, and phones on a stack that the test
// plays.
//
//     pbx_rig rig;
//     pbx_phone anna = rig.add_phone("anna", "10"), bob = rig.add_phone("bob", "20");
//     const fake_call_ptr out = anna.dial("20"), in = bob.call();
//     in->answer();
//     EXPECT_EQ(out->received(), "SIG_CONN");
//
// Each call returns after everything it caused has been handled.
#pragma once

#include "common/os/modular.h"
#include "common/pbx/pbx_api.h"
#include "common/protocol/ldap/ldap_event.h"
#include "test/unit/rig/fake_stack.h"
#include "test/unit/rig/memory/memory_vars.h"
#include "test/unit/rig/stack_rig.h"

namespace tarv_os {

class pbx_user;

// An endpoint registered at the PBX.
struct pbx_phone {
    fake_signaling* on = nullptr;
    context_t reference = 0; // 0 if the PBX has refused the registration

    // Returns a complete setup with a media offer, to a number or a name.
    static sig_event_setup setup_to(std::string_view target, std::vector<event> facilities = {});
    fake_call_ptr dial(sig_event_setup setup) const; // null if the PBX refuses it
    fake_call_ptr dial(std::string_view target) const { return dial(setup_to(target)); }
    // Calls with a number of its own. If that begins with "R", the phone withholds it.
    fake_call_ptr dial(std::string_view target, std::string_view own_number) const;
    // Asks for a service, such as a lamp or a pickup, in a call without media.
    fake_call_ptr request(std::string_view target, event service,
                          std::string_view own_number = {}) const;
    // Takes the next call to this phone; null if there is none.
    fake_call_ptr call() const { return on->take_call(reference); }
};

// A PBX with its directory, protocol stack and source of tones. Their module names begin with the
// name of the PBX: "PBX0", "PBX0-DIR" and so on.
class started_pbx {
public:
    // `network` names a socket provider. A directory to which other PBXs connect needs one.
    explicit started_pbx(const std::string& name, const std::string& options,
                         const std::string& network = {}, const std::string& voip = {});
    ~started_pbx();

    pbx_api& pbx() const { return *modular_to_api(module_.get()); }
    pbx_user& user(std::string_view cn) const; // ends the program if there is no such user
    fake_stack& stack() const { return *stack_; }
    fake_signaling& phones() const { return *stack_->signalings.front(); }
    fake_signaling& tones() const { return *tones_; }
    event_recorder<>& log() const { return *log_; } // also receives call records

    // Answers all calls to the source of tones.
    void play_tones() const;

    // Writes the given attributes of a directory entry, as another program with access to the
    // directory would.
    void put_entry(const std::string& cn, const std::vector<ldap_attribute>& attributes);
    void delete_entry(const std::string& cn);
    // Adds a user whose H.323 name is also the entry's cn. `pbx_values` are the values of the
    // attribute "pbx": "<user busy-out='1'/>".
    void put_user(const std::string& name, const std::string& number,
                  const std::vector<std::string>& pbx_values = {});

    pbx_phone register_phone(std::string_view alias);
    // Adds a user and registers a phone for them.
    pbx_phone add_phone(const std::string& name, const std::string& number,
                        const std::vector<std::string>& pbx_values = {});

private:
    const std::unique_ptr<module_entity> directory_;
    const std::unique_ptr<fake_stack> stack_;
    const std::unique_ptr<fake_signaling> tones_;
    const std::unique_ptr<event_recorder<>> log_;
    std::unique_ptr<modular> module_;
    event_recorder<> writer_;
};

// Objects that all PBXs of a test share.
struct pbx_surroundings {
    stack_kernel kernel;
    running_time time;
    memory_vars vars;
};

class pbx_rig : public pbx_surroundings, public started_pbx {
public:
    explicit pbx_rig(const std::string& options = {})
        : started_pbx("PBX0", "/mode master /gk-id pbx.example " + options) {}
};

} // namespace tarv_os
