// What the interfaces of a PBX for people and applications share: client/, websocket/, devices/ and
// the administration. Each is a sub-object of the module "pbx".
#pragma once

#include "common/os/modular.h"
#include "common/pbx/registrar/peer_systems.h"
#include "common/voip/endpoint_addr.h"

namespace tarv_os {

class pbx_connector_api;
class pbx_user;
enum class call_state : uint8_t;

// ---- The modules

// Notes the words that start a sub-object, for the further instances of its PBX. False when the
// owner is no PBX.
bool note_front_end(modular& owner, arguments args);

// static front_end_handler<pbx_client> client_handler("pbx_client");
template <class Entity>
class front_end_handler final : public modular_handler {
public:
    using modular_handler::modular_handler;
    std::unique_ptr<modular_entity> create(modular& owner, arguments args) override {
        return note_front_end(owner, args) ? std::make_unique<Entity>(owner, args) : nullptr;
    }
};

// ---- Users

// Empty: he has none, or none that this PBX can read, and may not log in.
std::string login_password(const pbx_user& user);

// Which PBX serves a user's clients, as it is when one logs in.
class login_place {
public:
    explicit login_place(const pbx_user& user);

    // Where the client is to go: with address and path, and a port of 0 for the usual one. Null
    // when he is served here.
    const pbx_address* elsewhere() const { return elsewhere_ ? &*elsewhere_ : nullptr; }
    // He was served in the place of another PBX, which is back.
    bool is_over(const pbx_user& user) const;

private:
    std::optional<pbx_address> elsewhere_;
    bool for_active_pbx_ = false;
    bool for_other_location_ = false;
};

// What he dials for a number in any form, by the conventions that his phones are configured with.
std::string number_as_he_dials(const pbx_user& user, std::string_view number);

// The display name, else the cn, else the alias; may be empty.
std::string display_name_of(const endpoint_addr& address);
// How calls name a party: the cn goes first.
std::string party_name_of(const endpoint_addr& address);

// ---- Calls

// "alerting"; null for a call that isn't to be shown yet.
const char* call_state_name(call_state state);
// False while the user may not know who calls him.
bool shows_remote_party(const pbx_connector_api& leg);

// ---- Texts from outside

// The first element with all that is in it, written anew, so that it can't break the document that
// takes it in; empty when it isn't sound.
std::string sound_xml(std::string_view text);

} // namespace tarv_os
