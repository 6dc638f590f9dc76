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

// A registered endpoint.
struct pbx_phone {
    fake_signaling* on = nullptr;
    context_t reference = 0; // 0: it was refused

    // A complete setup with an offer, to a number or a name.
    static sig_event_setup setup_to(std::string_view target, std::vector<event> facilities = {});
    fake_call_ptr dial(sig_event_setup setup) const; // null if the PBX refuses it
    fake_call_ptr dial(std::string_view target) const { return dial(setup_to(target)); }
    fake_call_ptr call() const { return on->take_call(reference); } // the next one, or null
};

// A PBX with its directory, stack and source of tones, named after it: "PBX0", "PBX0-DIR" and so
// on.
class started_pbx {
public:
    // `network` is a socket provider, for a directory that other PBXs connect to.
    explicit started_pbx(const std::string& name, const std::string& options,
                         const std::string& network = {}, const std::string& voip = {});
    ~started_pbx();

    pbx_api& pbx() const { return *modular_to_api(module_.get()); }
    pbx_user& user(std::string_view cn) const; // ends the run when there is none
    fake_stack& stack() const { return *stack_; }
    fake_signaling& phones() const { return *stack_->signalings.front(); }
    fake_signaling& tones() const { return *tones_; }
    event_recorder<>& log() const { return *log_; } // also receives call records

    // Writes the given attributes of an entry, as another user of the directory would.
    void put_entry(const std::string& cn, const std::vector<ldap_attribute>& attributes);
    void delete_entry(const std::string& cn);
    // Adds a user whose cn is also the H.323 name, with those values of `pbx`: "<user
    // busy-out='1'/>".
    void put_user(const std::string& name, const std::string& number,
                  const std::vector<std::string>& pbx_values = {});

    pbx_phone register_phone(std::string_view alias);
    pbx_phone add_phone(const std::string& name, const std::string& number,
                        const std::vector<std::string>& pbx_values = {}); // both of the above

private:
    const std::unique_ptr<module_entity> directory_;
    const std::unique_ptr<fake_stack> stack_;
    const std::unique_ptr<fake_signaling> tones_;
    const std::unique_ptr<event_recorder<>> log_;
    std::unique_ptr<modular> module_;
    event_recorder<> writer_;
};

// Surroundings shared by all PBXs of a test.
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
