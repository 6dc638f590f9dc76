#include "common/relay/interface/gk_registrar.h"

#include "common/lib/str.h"

namespace tarv_os {

constexpr uint16_t reason_occupied = 260, reason_no_match = 266;
constexpr const char* no_match = "RELAY No Match";

// ---- Matching requests to interfaces

packet gk_registrar::alias_match::confirmed() const {
    packet list;
    if (new_number)
        new_number->put(list);
    for (const gk_alias* alias : aliases)
        alias->put(list);
    return list;
}

gk_registrar::alias_match gk_registrar::match(const packet& alias_list) const {
    const std::vector<alias_entry> entries = alias_list_entries(alias_list);
    if (entries.empty())
        return {};
    const alias_entry& first = entries.front();
    const bool is_number = first.type == alias_type::e164 && !first.value.empty() &&
                           first.value.size() <= interface_alias::max_digits;
    const std::vector<gk_interface*> all = interfaces_.all();
    const auto admitting = std::ranges::find_if(all, [&](const gk_interface* interface) {
        return interface->is_registrar() &&
               (interface->settings().is_wildcard() ? is_number
                                                    : interface->aliases().find(first) != nullptr);
    });
    if (admitting == all.end())
        return {};

    alias_match wanted{*admitting};
    for (const alias_entry& entry : entries) {
        gk_alias* const alias = wanted.interface->aliases().find(entry);
        if (alias && !std::ranges::count(wanted.aliases, alias))
            wanted.aliases.push_back(alias);
        else if (!alias && entry == first)
            wanted.new_number = {entry.value};
        else if (!alias && (entry.type == alias_type::e164 || entry.type == alias_type::h323))
            return {};
    }
    return wanted;
}

bool gk_registrar::may_register(const gk_interface& at, const ras_event_registration& e,
                                const serial* gatekeeper) const {
    const interface_settings& allowed = at.settings();
    ip_addr masked = e.addr;
    std::ranges::transform(masked.bytes, allowed.mask.bytes, masked.bytes.begin(), std::bit_and());
    // IPv4 addresses and masks are both stored as IPv4-mapped addresses, so masking keeps their
    // common prefix. The second comparison refuses IPv6 addresses with the same bytes there.
    const bool from_its_network =
        ip_addr_is_any(allowed.addr) || ip_addr_is_any(e.addr) ||
        (masked == allowed.addr && ip_addr_match_mask(e.addr, allowed.addr, allowed.mask));
    const gk_registration* standing = find(e.refreshed);
    // An endpoint that stays registered has proved the password of its first request, which may
    // have changed since.
    const bool is_known = at.password().empty() || e.addr == str::to_ip("::1").address ||
                          (standing ? standing->password == at.password() : e.authenticated != 0);
    return at.sig() && at.provider() == interfaces_.provider_of_gatekeeper(gatekeeper) &&
           from_its_network && is_known;
}

bool gk_registrar::is_registered_by_another(const alias_match& wanted, context_t own) const {
    return std::ranges::any_of(wanted.aliases, [&](const gk_alias* alias) {
        return alias->holder != own && find(alias->holder);
    });
}

// ---- Requests

void gk_registrar::discovery(ras_event_discovery& e, serial* gatekeeper) {
    const gk_interface* const interface = match(e.alias).interface;
    if (!interface && !e.alias.empty())
        return gk_.send(gatekeeper,
                        ras_event_discovery_reject{.context = e.context, .info = no_match});
    const signaling* sig = interface ? interface->sig().get() : nullptr;
    gk_.send(gatekeeper,
             ras_event_discovery_confirm{.context = e.context,
                                         .addr = e.addr,
                                         .port = e.port,
                                         .password_holder = reinterpret_cast<context_t>(sig)});
}

void gk_registrar::registration(ras_event_registration& e, serial* gatekeeper) {
    const auto reject = [&](uint16_t reason, const char* why) {
        gk_.send(gatekeeper,
                 ras_event_registration_reject{
                     .context = e.context, .verify = e.verify, .reason = reason, .info = why});
    };
    alias_match wanted = match(e.alias);
    const packet confirmed = wanted.confirmed();
    const bool occupied = is_registered_by_another(wanted, e.refreshed);
    if (occupied && !e.refreshed)
        return reject(reason_occupied, "RELAY Account Already Occupied");
    const gk_registration* standing = find(e.refreshed);
    const bool stays = !occupied && standing && standing->aliases.equal(confirmed);
    if (!wanted.interface || !may_register(*wanted.interface, e, gatekeeper) ||
        (e.refreshed && !stays))
        return reject(reason_no_match, no_match);

    const context_t handle = standing ? e.refreshed : ++last_handle_;
    if (!standing)
        registrations_[handle].reset(new gk_registration{
            .is = e.gateway ? gk_registration::kind::gateway : gk_registration::kind::endpoint,
            .addr = e.addr,
            .port = e.port,
            .product = std::string(text_in(e.product)),
            .aliases = confirmed,
            .password = e.authenticated ? wanted.interface->password() : octets()});
    if (wanted.new_number)
        wanted.aliases.push_back(&wanted.interface->aliases().add(*wanted.new_number));
    for (gk_alias* alias : wanted.aliases)
        alias->holder = handle;
    gk_.send(gatekeeper,
             ras_event_registration_confirm{e.context, handle, wanted.interface->sig().get(),
                                            confirmed, e.verify});
}

// ---- Lookups for calls

const gk_registration* gk_registrar::find(context_t handle) const {
    const auto found = registrations_.find(handle);
    return found == registrations_.end() ? nullptr : found->second.get();
}

ucs2_text gk_registrar::name_of(const gk_interface& interface, context_t handle) const {
    const gk_registration* registered = find(handle);
    if (!registered)
        return {};
    const gk_alias* first = nullptr;
    for (const alias_entry& entry : alias_list_entries(registered->aliases)) {
        const gk_alias* alias = interface.aliases().find(entry);
        if (alias && alias->holder == handle && (!first || alias->place < first->place))
            first = alias;
    }
    return first ? ucs2_text(first->name) : ucs2_text();
}

gk_registrar::called_endpoint gk_registrar::find_called(const gk_interface& interface,
                                                        const party_number& number,
                                                        const ucs2_text& name) const {
    if (!interface.is_registrar())
        return {};
    const alias_table::called_alias called =
        name ? alias_table::called_alias{interface.aliases().by_name(name)}
             : interface.aliases().by_prefix(number.digits());
    return {called.alias && find(called.alias->holder) ? called.alias->holder : 0,
            called.incomplete};
}

} // namespace tarv_os
