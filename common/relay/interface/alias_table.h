// The aliases (numbers and names) of an interface, and the registrations that hold them.
#pragma once

#include "common/lib/enum_words.h"
#include "common/relay/config/interface_settings.h"

#include <map>

namespace tarv_os {

// An endpoint that has registered at the relay, or a registration of the relay itself, or a fixed
// peer.
struct gk_registration {
    MEM_CLASS(gk_registration, "gk_registration")
    enum class kind : uint8_t { gatekeeper, endpoint, gateway, interface };

    kind is = kind::gatekeeper;
    ip_addr addr;
    uint16_t port = 0;
    text proxy;
    std::string product;
    packet aliases;  // the aliases that were confirmed
    octets password; // digest of the password that the endpoint has proved to know; may be empty

    // The kind of a fixed peer. A peer without an address is listed as the interface itself.
    static kind kind_of_peer(const ip_addr& addr) {
        return ip_addr_is_any(addr) ? kind::interface : kind::gatekeeper;
    }
    const char* kind_name() const { return enum_words<kind>{"GK", "EP", "GW", "IF"}[is]; }
};

struct gk_alias : interface_alias {
    MEM_CLASS(gk_alias, "gk_alias")
    size_t place = 0;     // position in the interface's list
    context_t holder = 0; // handle of the registration that uses it, which may have ended
};

// The aliases of an interface. If several match, the one added first is used.
class alias_table {
public:
    gk_alias& add(const interface_alias& alias);
    const std::vector<std::unique_ptr<gk_alias>>& all() const { return aliases_; }

    gk_alias* by_number(std::string_view digits) const; // null if there is none
    gk_alias* by_name(std::u16string_view name) const;  // null if there is none
    gk_alias* find(const alias_entry& entry) const;     // null if there is none

    struct called_alias {
        gk_alias* alias = nullptr;
        bool incomplete = false; // more digits may match an alias
    };
    called_alias by_prefix(std::string_view dialled) const;

private:
    using digit_index = std::map<std::string, gk_alias*, std::less<>>;

    std::vector<std::unique_ptr<gk_alias>> aliases_;
    digit_index numbers_;
    digit_index prefixes_; // all beginnings of the numbers, to detect incomplete ones
    std::map<std::u16string, gk_alias*, std::less<>> names_;
};

} // namespace tarv_os
