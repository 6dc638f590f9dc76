// Requests from endpoints to the registrar, which arrive through the gatekeeper of an interface.
#include "common/pbx/directory/user_store.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/registrar/admission.h"
#include "common/pbx/registrar/phone_provisioning.h"
#include "common/pbx/registrar/registrar.h"
#include "common/pbx/registrar/voip_interfaces.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_identity.h"
#include "common/pbx/users/user_profiles.h"

namespace tarv_os {

// Modules of this device register from this address, and need no password.
constexpr ip_addr in_the_device{{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1}};

// A reserved object has no names to assign: its endpoint keeps the ones it asked for.
static packet aliases_for(const pbx_user& user, const packet& asked) {
    if (user.is_reserved())
        return asked;
    packet aliases;
    if (user.address().h323)
        alias_list_put_h323(aliases, user.identity().h323());
    alias_list_put_e164(aliases, user.address().number.digits());
    return aliases;
}

void registrar::on_ras_event(voip_interface& interface, event& e) {
    dispatch<&registrar::on_discovery, &registrar::on_registration, &registrar::on_unregistration,
             &registrar::on_non_standard_info, &registrar::on_data>(*this, e, interface);
}

void registrar::on_discovery(ras_event_discovery& e, voip_interface& interface) {
    const admission found = admission::of(pbx_, e.alias);
    if (!found.user)
        return interface.send_ras(
            ras_event_discovery_reject{.context = e.context, .addr = found.elsewhere});
    interface.send_ras(
        ras_event_discovery_confirm{.context = e.context,
                                    .addr = e.addr,
                                    .port = e.port,
                                    .password = interface.protect_password(found.password),
                                    .id = found.user->record().guid});
}

// A protocol stack remembers that an endpoint has authenticated, but not with which password. So
// after a change of the password the endpoint must authenticate again. Reserved objects are an
// exception: a standby PBX gets the PBX's new password with its copy of the directory.
static bool proof_still_holds(const pbx_registration& known, const admission& found) {
    const std::optional<std::string>& proved = known.proved_password();
    return &known.user() == found.user &&
           (!proved || *proved == found.password || found.user->is_reserved());
}

// A certificate proves only the first name, but another name or a number may have found the user.
static bool proves_user(pbx_api& pbx, const ras_event_registration& e, const admission& found) {
    if (e.authenticated != ras_proof::by_certificate)
        return e.authenticated;
    const std::vector<alias_entry> names = alias_list_entries(e.alias);
    const auto certified = std::ranges::find(names, alias_type::h323, &alias_entry::type);
    packet alone;
    if (certified != names.end())
        alias_list_put(alone, *certified);
    return admission::of(pbx, alone).user == found.user;
}

static void confirm(const ras_event_registration& e, voip_interface& interface,
                    const pbx_registration& registration) {
    interface.send_ras(ras_event_registration_confirm{.context = e.context,
                                                      .reference = registration.reference(),
                                                      .sig = interface.sig().get(),
                                                      .alias = registration.aliases(),
                                                      .verify = e.verify});
}

// A stack forgets the calls of an endpoint that must register again under another name, with
// another password or at another PBX, so the endpoint does this after its calls. But a gateway may
// always have calls, so it must do this at once.
static bool stays_for_calls(const pbx_registration& known, const admission& found,
                            const access_lists& access) {
    if (!ip_addr_is_any(found.elsewhere))
        return known.has_calls() && known.user().kind() == user_kind::user;
    const registered_endpoint& endpoint = known.endpoint();
    return known.user_talks() && access.admits(endpoint.addr, endpoint.authenticated);
}

// Repeats the admission: there may have been no discovery, or its result may be outdated.
void registrar::on_registration(ras_event_registration& e, voip_interface& interface) {
    const admission found = admission::of(pbx_, e.alias);
    pbx_registration* known = e.verify ? find_endpoint(e.refreshed, interface) : nullptr;
    // The sender's address counts, not the one at which the endpoint wants to be called.
    if (known) {
        e.addr = known->endpoint().addr;
        e.port = known->endpoint().port;
    }
    const bool authenticated =
        proves_user(pbx_, e, found) && (!known || proof_still_holds(*known, found));
    const access_lists& access = pbx_.store().admin().access;
    const bool admitted = found.user && interface.sig() &&
                          (known ? known->has_device() : !e.verify) &&
                          (found.password.empty() || authenticated || e.addr == in_the_device) &&
                          access.admits(e.addr, authenticated);
    if (known)
        known->set_takes_new_calls(admitted || !ip_addr_is_any(found.elsewhere));
    if (!admitted && known && stays_for_calls(*known, found, access)) {
        known->verify_after_calls();
        return confirm(e, interface, *known);
    }
    if (!admitted) {
        const auto reject = [&] {
            interface.send_ras(ras_event_registration_reject{
                .context = e.context, .addr = found.elsewhere, .verify = e.verify});
        };
        return known ? turn_away(*known, reject) : reject();
    }
    admit(e, interface, found, known, authenticated);
}

void registrar::admit(const ras_event_registration& e, voip_interface& interface,
                      const admission& found, pbx_registration* known, bool authenticated) {
    registered_endpoint endpoint{.addr = e.addr,
                                 .port = e.port,
                                 .name = found.name,
                                 .hw = found.hw,
                                 .product = std::string(text_in(e.product)),
                                 .version = std::string(text_in(e.version)),
                                 .parameter = std::string(text_in(e.parameter)),
                                 .flags = e.flags,
                                 .authenticated = authenticated};
    const bool is_new = !known || &known->user() != found.user;
    pbx_registration& registration = known ? *known
                                           : make(registration_origin::endpoint, *found.user,
                                                  &interface, interface.sig(), endpoint);
    if (authenticated)
        registration.set_proved_password(found.password);
    const bool has_calls = known && known->has_calls();
    if (packet aliases = aliases_for(*found.user, e.alias);
        aliases.equal(registration.aliases()) || !has_calls)
        registration.set_aliases(std::move(aliases));
    else
        registration.verify_after_calls();
    // Confirm before the observers are notified: they may call the endpoint at once.
    confirm(e, interface, registration);
    if (known)
        refresh(registration, *found.user, std::move(endpoint));
    else
        file(registration);
    if (is_new && !registration.retired())
        provision(registration);
}

void registrar::on_unregistration(ras_event_unregistration& e, voip_interface& interface) {
    if (pbx_registration* registration = find_endpoint(e.reference, interface))
        remove(*registration);
}

void registrar::on_non_standard_info(ras_event_non_standard_info& e, voip_interface& interface) {
    if (pbx_registration* registration = find_endpoint(e.context, interface))
        registration->answer(text_in(e.data));
}

void registrar::on_data(ras_event_tarvelonics_data& e, voip_interface& interface) {
    const pbx_registration* registration = find_endpoint(e.reference, interface);
    if (registration && e.cmd == provisioning_command::contact_change &&
        !registration->user().is_reserved())
        registration->user().profiles().contact_command(e.data);
}

} // namespace tarv_os
