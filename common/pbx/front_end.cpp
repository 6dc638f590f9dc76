#include "common/pbx/front_end.h"

#include "common/lib/document/xml_body.h"
#include "common/lib/enum_words.h"
#include "common/pbx/legs/pbx_connector_api.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/phone/phone_user_config.h"
#include "common/pbx/settings/dyn_instances.h"
#include "common/pbx/settings/pbx_secrets.h"
#include "common/pbx/settings/pbx_settings.h"
#include "common/pbx/users/number_plan.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_templates.h"

namespace tarv_os {

bool note_front_end(modular& owner, arguments args) {
    pbx_api* pbx = modular_to_api(&owner);
    if (pbx && !pbx->settings().is_dyn_instance)
        pbx->instances().cmd(args);
    return pbx;
}

// ---- Users

std::string login_password(const pbx_user& user) {
    const std::optional<stored_password>& stored = user.record().password;
    return stored ? user.pbx().secrets().decipher(*stored).value_or("") : "";
}

static std::optional<pbx_address> usable(pbx_address address) {
    if (ip_addr_is_any(address.addr) || address.path.empty())
        return std::nullopt;
    return address;
}

// The PBX of his location.
static std::optional<pbx_address> home_pbx(const pbx_user& user) {
    const peer_systems& peers = user.pbx().peers();
    const pbx_user* object = peers.resolve_object(user);
    return object ? usable(peers.serving_address(*object)) : std::nullopt;
}

login_place::login_place(const pbx_user& user) : elsewhere_(home_pbx(user)) {
    pbx_api& pbx = user.pbx();
    if (elsewhere_)
        return;
    for_other_location_ = !pbx.numbers().is_local(user.location());
    for_active_pbx_ = !for_other_location_ && pbx.peers().standby_active();
    if (!for_other_location_ && pbx.peers().master_registered())
        elsewhere_ =
            usable({.addr = pbx.peers().master_address(), .path = pbx.module().instance_name()});
}

bool login_place::is_over(const pbx_user& user) const {
    return (for_active_pbx_ && !user.pbx().peers().standby_active()) ||
           (for_other_location_ && home_pbx(user));
}

std::string number_as_he_dials(const pbx_user& user, std::string_view number) {
    phone_user_config phone;
    phone.merge_elements(user.templates().inherited_phone_config() + user.record().phone);
    std::optional<std::string> dialled;
    if (phone.loc != number_settings{})
        dialled = phone.loc.normalize_and_dial(number, own_extensions::recognised);
    return dialled.value_or(std::string(number));
}

static std::string first_name(const text& first, const text& second, const ucs2_text& alias) {
    if (!first.empty())
        return std::string(first);
    return second.empty() ? alias.utf8() : std::string(second);
}

std::string display_name_of(const endpoint_addr& address) {
    return first_name(address.dn, address.cn, address.h323);
}

std::string party_name_of(const endpoint_addr& address) {
    return first_name(address.cn, address.dn, address.h323);
}

// ---- Calls

const char* call_state_name(call_state state) {
    static constexpr enum_words<call_state> names{nullptr,         "calling",      "incomplete",
                                                  "complete",      "alerting",     "connected",
                                                  "disconnecting", "disconnected", "parked"};
    return names[state];
}

bool shows_remote_party(const pbx_connector_api& leg) {
    const bool may_be_withheld = leg.state().to_endpoint() || leg.state().is_parked();
    return !may_be_withheld || !leg.parties().remote.number.is_restricted() ||
           leg.pbx().settings().int_no_clir;
}

// ---- Texts from outside

// The reader takes names and texts that no other would.
static bool is_xml_name(std::string_view name) {
    const auto may_begin = [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_' || c == ':' || c < 0;
    };
    const auto may_follow = [&](char c) {
        return may_begin(c) || (c >= '0' && c <= '9') || c == '-' || c == '.';
    };
    return !name.empty() && may_begin(name[0]) && std::ranges::all_of(name, may_follow);
}

// Appends the element; false when a name in it is none.
static bool write_anew(const xml_io& document, xml_io::index element, std::string& out) {
    using type = xml_io::node_type;
    const std::string name = document.text(element);
    if (!is_xml_name(name))
        return false;
    out += '<' + name;
    std::string inner;
    for (auto i = document.get_first(element); i != xml_io::none; i = document.get_next(element, i))
        if (document.type(i) == type::element) {
            if (!write_anew(document, i, inner))
                return false;
        } else if (document.type(i) == type::content) {
            std::string content = document.text(i); // attributes are decoded already
            content.resize(xml_decode_entities(content.data(), content.data()));
            inner += xml_escape(content);
        } else if (document.type(i) == type::attribute) {
            if (!is_xml_name(document.text(i)))
                return false;
            out.append(" ").append(document.text(i)).append("=\"");
            out.append(xml_escape(document.text(i + 1))).append("\"");
        }
    out += inner.empty() ? "/>" : '>' + inner + "</" + name + '>';
    return true;
}

std::string sound_xml(std::string_view text) {
    xml_io document{std::string(text)};
    std::string written;
    return document.decode() && write_anew(document, 0, written) ? written : "";
}

} // namespace tarv_os
