// Global settings of the PBX: passwords, number filters, access networks and trusted Kerberos
// realms.
#include "common/pbx/admin/admin_entry.h"
#include "common/pbx/admin/admin_session.h"
#include "common/pbx/admin/editors/form_options.h"
#include "common/pbx/admin/listings.h"
#include "common/pbx/admin/pbx_kerberos.h"
#include "common/pbx/record/record_xml.h"
#include "common/protocol/kerberos/kerberos_event.h"

namespace tarv_os {

namespace {

std::string start_of_settings(const char* error) {
    return error ? lib_string("<show error=\"%s\">", error) : "<show>";
}

packet settings_page(const std::string& start, pbx_api& pbx) {
    packet page(start);
    xml_admin(page, pbx);
    page.put_tail("</show>");
    return page;
}

packet settings_page(const admin_line& line, const char* error) {
    return settings_page(start_of_settings(error), line.pbx());
}

// The page after a request to the Kerberos service, which sends no answer. `sent` is false if the
// PBX has no such service.
packet after_kerberos(const admin_line& line, bool sent) {
    return settings_page(line, sent ? nullptr : change_has_failed);
}

// ---- Passwords

class password_form {
public:
    explicit password_form(const admin_line& line) : line_(line) {}
    packet submit();

private:
    std::optional<packet> close_trust(); // an answer if the command ends here
    std::optional<std::string> new_password(std::string_view name, std::string_view repetition);

    const admin_line& line_;
    form_entry given_;
    const char* error_ = nullptr;
};

packet password_form::submit() {
    for (const form_option& option : form_options_of(line_.words)) {
        given_.set(option);
        if (option.name == "trust.end")
            if (auto answer = close_trust())
                return *answer;
    }
    admin_update update{.password = new_password("pwd", "pwd1"),
                        .kerberos_password = new_password("kadmin.pwd", "kadmin.pwd2")};
    if (given_["kadmin.pwd"].empty() && given_["kadmin.pwd.set"] == "true")
        update.kerberos_password = "";
    if (line_.session.is_changing())
        error_ = change_is_pending;
    if (error_ || !(update.password || update.kerberos_password))
        return settings_page(line_, error_);

    pbx_api& pbx = line_.pbx();
    const auto start = [&](object_update_pending& pending) {
        return set_passwords(pbx, &pending, update);
    };
    const char* error = line_.session.change(line_, start, [&pbx](bool ok) {
        return settings_page(ok ? "<show state=\"init\" refresh=\"true\">"
                                : "<show state=\"init\" error=\"LDAP error\">",
                             pbx);
    });
    return error ? settings_page(line_, error) : packet();
}

std::optional<std::string> password_form::new_password(std::string_view name,
                                                       std::string_view repetition) {
    const std::string_view password = given_[name], repeated = given_[repetition];
    if (password == hidden_password ||
        (password.empty() && (repeated.empty() || repeated == hidden_password)))
        return std::nullopt;
    if (password != repeated)
        error_ = "password mismatch";
    return std::string(password);
}

// Handles a Kerberos realm whose users may log in at this PBX. An empty password removes the realm.
std::optional<packet> password_form::close_trust() {
    const std::string realm(given_["trust.realm"]);
    const std::string password(given_["trust.pwd"]);
    const bool repeated = password == given_["trust.pwd2"];
    const auto number = [&](const char* name) { return str::to_unsigned(given_[name], 10); };
    const kerberos_trust trust{number("trust.auth"), number("trust.admin"), number("trust.viewer")};
    const bool same_trust = trust.auth == number("trust.auth.check") &&
                            trust.admin == number("trust.admin.check") &&
                            trust.viewer == number("trust.viewer.check");
    given_.forget({"trust.realm", "trust.pwd", "trust.pwd2", "trust.auth", "trust.auth.check",
                   "trust.admin", "trust.admin.check", "trust.viewer", "trust.viewer.check"});

    if (realm.empty() || line_.session.is_changing())
        return std::nullopt;
    pbx_api& pbx = line_.pbx();
    if (!kerberos_name_valid(realm))
        error_ = "Invalid realm name";
    else if (password.empty())
        return after_kerberos(line_, kerberos_delete_realm(pbx, realm));
    else if (password == hidden_password && same_trust)
        return std::nullopt;
    else if (password == hidden_password)
        return after_kerberos(line_, kerberos_update(pbx, realm, {}, trust));
    else if (!repeated)
        error_ = "Password mismatch";
    else if (!kerberos_name_ascii(password))
        error_ = "Password contains unsupported characters";
    else
        return after_kerberos(line_, kerberos_update(pbx, realm, password, trust));
    return std::nullopt;
}

// ---- Number filters and access networks

class global_form {
public:
    explicit global_form(arguments words);
    const char* error() const;
    admin_update update() const;
    packet answer(const char* error) const; // answers with the values that the form has sent

private:
    void add_destination();
    void close_filter();
    void add_network();

    form_entry given_;
    std::optional<xml_io> filter_; // the current filter
    std::vector<std::string> filters_;
    size_t destinations_ = 0;
    access_lists access_;
    bool invalid_network_ = false;
};

global_form::global_form(arguments words) {
    for (const form_option& option : form_options_of(words)) {
        given_.set(option);
        if (option.name == "dest" || option.name == "dest-last")
            add_destination();
        if (option.name == "dest-last")
            close_filter();
        if (option.name == "net")
            add_network();
    }
}

void global_form::add_destination() {
    const std::string_view name = given_["filt"];
    if (!filter_ && !name.empty())
        xml_body_node(filter_.emplace(), xml_io::none).add("filter").attribute("name", name);
    if (filter_ && !given_["next"].empty()) {
        const xml_body_node destination = xml_body_node(*filter_, 0).add("dest");
        if (!given_["bool"].empty())
            given_.write_flags(destination, {"bool-not"});
        given_.write(destination, {"bool", "e164", "next"});
        ++destinations_;
    }
    given_.forget({"bool", "bool-not", "e164", "next"});
}

void global_form::close_filter() {
    if (filter_)
        filters_.push_back(filter_->encode().str());
    filter_.reset();
    given_.forget({"filt"});
}

void global_form::add_network() {
    if (!given_["addr"].empty()) {
        // A malformed mask would admit all addresses, and so would access lists without a network.
        const str::ip_text addr = str::to_ip(given_["addr"]), mask = str::to_ip(given_["mask"]);
        invalid_network_ |= !addr || !mask;
        access_list& list = given_.has("access-pwd") ? access_.with_password : access_.open;
        list.networks.push_back({addr.address, mask.address});
    }
    given_.forget({"addr", "mask"});
}

const char* global_form::error() const {
    constexpr size_t max_filters = 100, max_destinations = 200;
    if (access_.open.networks.size() > access_list::max_networks)
        return "Too many IP Filters";
    if (destinations_ > max_destinations)
        return "Too many Filters Destinations";
    if (filters_.size() > max_filters)
        return "Too many Filters";
    if (access_.with_password.networks.size() > access_list::max_networks)
        return "Too many IP Filters";
    return invalid_network_ ? pbx_invalid_network : nullptr;
}

admin_update global_form::update() const {
    admin_update update{.filters = std::vector<filter_record>(), .access = access_};
    for (const std::string& filter : filters_)
        update.elements.add_to(*update.filters, filter);
    return update;
}

packet global_form::answer(const char* error) const {
    packet out;
    append_xml(out, "show", [&](xml_body_node show) {
        show.attribute("error", error);
        for (const std::string& filter : filters_)
            show.add_xml(filter);
        if (!access_.open.empty())
            write_record(show.add("access"), access_.open);
        if (!access_.with_password.empty())
            write_record(show.add("access-pwd"), access_.with_password);
    });
    return out;
}

packet submit_global(const admin_line& line) {
    pbx_api& pbx = line.pbx();
    const global_form form(line.words);
    const auto start = [&](object_update_pending& pending) {
        const char* error = form.error();
        return error ? error : set_passwords(pbx, &pending, form.update());
    };
    const packet failed = form.answer(change_has_failed);
    const char* error = line.session.change(line, start, [&pbx, failed](bool ok) {
        if (!ok)
            return failed;
        packet page("<show state=\"up\">");
        xml_filters(page, pbx);
        xml_bools(page, pbx);
        xml_access(page, pbx);
        xml_access_pwd(page, pbx);
        xml_admin(page, pbx);
        page.put_tail("</show>");
        return page;
    });
    return error ? form.answer(error) : packet();
}

// ---- Hosts of the Kerberos service

packet delete_host(const admin_line& line) {
    std::string host;
    for (const form_option& option : form_options_of(line.words))
        if (option.name == "name")
            host = option.value;
    if (host.empty())
        return settings_page(line, "No host name specified");
    if (line.session.is_changing())
        return settings_page(line, change_is_pending);
    return after_kerberos(line, kerberos_delete_host(line.pbx(), host));
}

const pbx_admin_command settings_commands[] = {
    {"submit-password", allowed_to::full_admins,
     [](const admin_line& line) { return password_form(line).submit(); }},
    {"submit-global", allowed_to::global_editors, submit_global},
    {"delete-host", allowed_to::full_admins, delete_host},
};

} // namespace

} // namespace tarv_os
