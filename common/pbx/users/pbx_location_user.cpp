#include "common/pbx/users/pbx_location_user.h"

#include "common/lib/str.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_identity.h"
#include "common/pbx/users/user_registrations.h"
#include "common/pbx/users/user_table.h"

namespace tarv_os {
namespace {

using location_options = std::map<std::string, std::string, std::less<>>;

struct location_option {
    const char* name;
    const char* child = nullptr; // child element with the attribute; null: `pseudo` itself has it
    bool is_flag = false;

    std::string key() const { return child ? lib_string("%s.%s", child, name) : name; }
};

constexpr size_t max_escape = 6;
constexpr location_option location_option_table[] = {
    {"esc"},
    {.name = "dialtone", .is_flag = true},
    {.name = "no-dial", .is_flag = true},
    {.name = "no-extern", .is_flag = true},
    {.name = "no-alarm", .is_flag = true},
    {"prefix-intl"},
    {"prefix-ntl"},
    {"prefix-subs"},
    {"h323", "incomplete"},
    {"e164", "incomplete"},
    {"h323", "no-resp"},
    {"e164", "no-resp"},
};

void write_location_options(const location_options& options, xml_io& xml, xml_io::index pseudo) {
    for (const location_option& option : location_option_table) {
        const auto given = options.find(option.key());
        if (given == options.end())
            continue;
        xml_io::index element = option.child ? xml.get_tag(pseudo, option.child) : pseudo;
        if (element == xml_io::none)
            element = xml.add_tag(pseudo, option.child);
        xml.add_attrib(element, option.name, given->second);
    }
}

const class pbx_location_handler final : public pbx_pseudo_handler {
public:
    pbx_location_handler() : pbx_pseudo_handler("loc", "PBX", {.endpoint = false}) {}

    std::unique_ptr<pbx_pseudo_user> create(pbx_api&, pbx_user& user, const xml_io& xml,
                                            xml_io::index pseudo) const override {
        return std::make_unique<pbx_location_user>(user, xml, pseudo);
    }

    packet type_xml(arguments words, text&) const override {
        location_options options;
        for (const location_option& option : location_option_table) {
            const char* value = str::args_value(words, ("/" + option.key()).c_str());
            if (value && (*value || option.is_flag || option.child))
                options[option.key()] = option.is_flag ? "true" : str::url_decode(value);
        }
        if (options.contains("esc"))
            options["esc"] = str::copy(options["esc"], max_escape);
        xml_io xml;
        const xml_io::index pseudo = xml.add_tag(xml_io::none, "pseudo");
        xml.add_attrib(pseudo, "type", type());
        write_location_options(options, xml, pseudo);
        return xml.encode();
    }
} location_handler;

} // namespace

pbx_location_user::pbx_location_user(pbx_user& user, const xml_io& xml, xml_io::index pseudo)
    : user_(user) {
    update_config(xml, pseudo);
    user.add_config_info(*this);
    user.registrations().add_info(*this);
}

pbx_location_user::~pbx_location_user() {
    leave_location();
    set_domain({});
}

pbx_location_user* pbx_location_user::of(const pbx_user& user) {
    return dynamic_cast<pbx_location_user*>(user.pseudo());
}

bool pbx_location_user::update_config(const xml_io& xml, xml_io::index pseudo) {
    options_.clear();
    for (const location_option& option : location_option_table) {
        const xml_io::index element = option.child ? xml.get_tag(pseudo, option.child) : pseudo;
        if (const char* value =
                element == xml_io::none ? nullptr : xml.get_attrib(element, option.name))
            options_[option.key()] = value;
    }
    config_changed();
    return true;
}

void pbx_location_user::config_xml(xml_io& xml, xml_io::index pseudo) const {
    write_location_options(options_, xml, pseudo);
}

void pbx_location_user::config_changed() {
    number_plan& numbers = user_.pbx().numbers();
    const std::string& name = user_.identity().h323();
    const named_ref<pbx_location> named = name.empty() ? nullptr : numbers.locations().get(name);
    leave_location();
    if (!named || named.get() == &numbers.root())
        return;
    const auto escape = options_.find("esc");
    location_ = named;
    location_->define(&user_, escape == options_.end() ? std::string() : escape->second);
}

void pbx_location_user::leave_location() {
    if (location_ && location_->object() == &user_)
        location_->define(nullptr, {});
    location_.reset();
}

// A slave PBX describes itself in <slave module gk-id http https/>.
void pbx_location_user::follow_slave() {
    slave_ = {};
    const pbx_registration* registration = user_.registrations().first();
    if (!registration)
        return set_domain({});
    slave_.addr = registration->endpoint().addr;
    xml_io document(registration->endpoint().parameter);
    const xml_io::index slave =
        document.decode() ? document.get_tag(xml_io::none, "slave") : xml_io::none;
    if (slave == xml_io::none)
        return set_domain({});
    const auto port = [&](const char* name, uint16_t usual) { // a slave omits the usual port
        bool present = false;
        const uint32_t given = document.get_attrib_unsigned(slave, name, &present);
        return present ? static_cast<uint16_t>(given) : usual;
    };
    slave_.http_port = port("http", 80);
    slave_.https_port = port("https", 443);
    slave_.path = str::view(document.get_attrib(slave, "module"));
    set_domain(std::string(str::view(document.get_attrib(slave, "gk-id"))));
}

void pbx_location_user::set_domain(std::string domain) {
    user_table& users = user_.pbx().users();
    if (!domain_.empty())
        users.leave(user_table::index::domain, std::exchange(domain_, {}));
    if (!domain.empty() && users.enter(user_table::index::domain, domain, user_))
        domain_ = std::move(domain);
}

} // namespace tarv_os
