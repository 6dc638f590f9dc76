#include "common/relay/config/interface_writer.h"

#include "common/lib/str.h"
#include "common/os/hidden_password.h"
#include "common/os/vars.h"
#include "common/relay/config/interface_options.h"

#include <cstring>

namespace tarv_os {

form_fields::form_fields(arguments words) {
    for (size_t at = 0; at + 1 < words.size(); ++at)
        if (words[at][0] == '/' && words[at + 1][0] != '/')
            values_[words[at] + 1] = str::as_utf8(str::url_decode(words[at + 1]));
}

const std::string* form_fields::find(const std::string& key) const {
    const auto found = values_.find(key);
    return found == values_.end() ? nullptr : &found->second;
}

std::string form_fields::operator[](const std::string& key) const {
    return find(key) ? *find(key) : "";
}

namespace {

constexpr const char* options_without_field[] = {"early-connect", "annex-m1", "h245-after-conn",
                                                 "no-audio-bc",   "trace",    "setup-ack"};

class line_writer {
public:
    line_writer(const stored_interface& stored, const interface_change& change)
        : stored_(stored), own_(stored.own), change_(change), form_(change.form) {}

    written_interface write() {
        if (own_.kind == interface_kind::voip)
            write_gateway();
        else if (own_.kind == interface_kind::sip)
            write_sip();
        else
            write_port();
        return std::move(line_);
    }

private:
    using names = std::initializer_list<const char*>;

    // ---- Single options

    void put_value(std::string_view name, std::string_view value, std::string_view prefix = {}) {
        const interface_option& option = interface_option::named(name);
        std::string written = option.written(value);
        if (own_.kind == interface_kind::sip && option.takes == interface_option::value::on)
            written += " " + (value.empty() ? "on" : str::value_word(value));
        line_.options += written.empty() ? written : written.insert(strlen(" /"), prefix);
    }
    void put_stored(const char* name, const interface_settings& of, const char* prefix = "") {
        if (const auto value = interface_option::named(name).stored(of))
            put_value(name, *value, prefix);
    }
    void put_field(const char* name, const std::string& key, const char* prefix = "") {
        if (const std::string* value = form_->find(key))
            put_value(name, *value, prefix);
    }
    void put_option(const interface_option& option) {
        if (option.is_for(own_.kind))
            form_ ? put_field(option.name, option.key()) : put_stored(option.name, own_);
    }
    void put(std::span<const interface_option> table) {
        for (const interface_option& option : table)
            put_option(option);
    }
    void put(names all) {
        for (const char* name : all)
            put_option(interface_option::named(name));
    }

    // The form has two fields for the password. If they differ, the old password stays.
    void put_password(const id8& id, bool has_one, const std::string& prefix = {}) {
        if (form_) {
            const std::string first = (*form_)[prefix + "pwd"];
            if (first != (*form_)[prefix + "pwd1"])
                line_.passwords_differ = true;
            else if ((has_one = !first.empty()) && first != hidden_password && the_vars)
                the_vars->create(lib_string("%I", id).c_str(), "AUTH", -1, first,
                                 vars_type::password);
        }
        if (has_one)
            put_value("pwd", hidden_password, prefix);
    }

    void put_coders() {
        if (!form_)
            return put({"coder", "lcoder"});
        for (const std::string name : {"coder", "lcoder"}) {
            const auto mark = [&](const char* field, const char* letter) {
                return form_->find(name + field) ? letter : "";
            };
            const uint32_t frame = str::to_unsigned((*form_)[name + ".frame"]);
            if (const std::string* model = form_->find(name + ".model"))
                put_value(name,
                          lib_string("%s,%u,%s%s%s", str::value_word(*model),
                                     frame ? frame : media_options::default_frame,
                                     mark(".exclusive", "e"), mark(".sc", "s"),
                                     own_.kind == interface_kind::voip ? mark(".cng", "c") : ""));
        }
    }

    void put_aliases(const std::vector<interface_alias>& aliases, const char* prefix = "") {
        put_value("alias", alias_list_text(aliases), prefix);
    }
    static std::vector<interface_alias> one_alias(const std::string& number,
                                                  const std::string& name) {
        if (number.empty() && name.empty())
            return {};
        return {{number, str::utf8_to_ucs2(name)}};
    }
    void put_number_maps() { line_.options += change_.number_maps.value_or(own_.maps.text()); }

    // ---- The three kinds of lines

    void write_gateway() {
        put({"name", "disabled", "generate-time"});
        form_ ? put_peer_of_form() : put_stored_peer();
        put(interface_option::sip);
        put(interface_option::media);
        put({"no-faststart", "no-h245-tunneling", "suppress-hlc", "suppress-fty",
             "suppress-subaddress"});
        put_coders();
        if (!form_ || form_->find("id"))
            for (const char* name : options_without_field)
                put_stored(name, own_);
        if (!form_)
            put({"suffix"});
        put_number_maps();
        put_aliases(change_.aliases.value_or(own_.aliases));
    }

    void put_stored_peer() {
        put_value("prot", str::view(own_.protocol_word(stored_.protocol)));
        put({"type", "addr", "alt-gk", "mask", "port", "gk-id", "auth-name", "pwd", "proxy",
             "stun-srv", "local-domain", "reg-ttl"});
    }

    void put_peer_of_form() {
        put({"prot", "type", "mask", "port"});
        if (str::contains((*form_)["prot"], "SIP")) {
            put({"proxy"});
            put_field("addr", "proxy");
            put_field("gk-id", "domain");
            put({"local-domain"});
        } else {
            put_addr_of_form();
            put({"alt-gk", "gk-id"});
        }
        put({"suffix", "auth-name"});
        put_password(own_.id, own_.has_pwd);
        put({"stun-srv", "reg-ttl"});
    }

    // The form has no field for the port after the address, so keep the port unless the address
    // changes.
    void put_addr_of_form() {
        if (own_.remote_port && (*form_)["addr"] == lib_string("%a", own_.addr))
            put_stored("addr", own_);
        else
            put({"addr"});
    }

    void write_sip() {
        put({"name", "disabled", "addr", "alt-gk", "port", "gk-id", "auth-name"});
        put_password(own_.id, own_.has_pwd);
        put({"local-domain", "proxy", "stun-srv", "reg-ttl", "sip-type"});
        put(interface_option::sip);
        put_aliases(form_ ? one_alias((*form_)["e164"], (*form_)["h323"])
                          : change_.aliases.value_or(own_.aliases));
        put(interface_option::media);
        put_coders();
        put_registration();
        put_number_maps();
    }

    void write_port() {
        put({"name", "disabled", "tones", "generate-time", "set-time", "setup-ack"});
        if (form_ || stored_.registration) {
            put(interface_option::media);
            put_coders();
        } else {
            put_non_default_media();
        }
        put_registration();
        const std::string plan = form_ ? (*form_)["maps"] : "";
        plan == "p2p" || plan == "p2mp" ? put_plan(plan) : put_number_maps();
    }

    void put_non_default_media() {
        interface_settings defaults;
        defaults.srtp = srtp_suite_default(own_.keying, defaults.srtp);
        const auto put_if_not_default = [&](const interface_option& option) {
            if (option.stored(own_) != option.stored(defaults))
                put_option(option);
        };
        std::ranges::for_each(interface_option::media, put_if_not_default);
        put_if_not_default(interface_option::named("coder"));
        put_if_not_default(interface_option::named("lcoder"));
    }

    void put_plan(const std::string& plan) {
        put({"maps"});
        if (plan == "p2p")
            put_field("root", "p2p.root");
        else
            put({"msn1", "msn2", "msn3", "ext1", "ext2", "ext3"});
        for (const char* name : {"area", "ntl", "intl"})
            put_field(name, plan + "." + name);
    }

    // ---- The registration

    void put_registration() {
        if (form_)
            return put_registration_of_form();
        const interface_settings* reg = stored_.registration;
        if (!reg)
            return;
        const char* protocol = reg->protocol_word(stored_.registration_protocol);
        line_.options += lib_string(" /reg %s", protocol ? protocol : protocol_name(reg->protocol));
        put_stored("addr", *reg, "reg.");
        if (reg->alt_gk != ip_addr())
            line_.options += lib_string(" /reg.alt-addr %a", reg->alt_gk);
        for (const char* name : {"gk-id", "auth-name", "pwd", "stun-srv", "fty", "grp", "dd",
                                 "dd-to", "nlock", "alias"})
            put_stored(name, *reg, "reg.");
    }

    // The form contains some fields twice, once for each protocol. Uses those of the selected
    // protocol.
    void put_registration_of_form() {
        const std::string protocol = str::value_word((*form_)["reg"]);
        if (protocol.empty())
            return;
        const auto key = [&](const std::string& name) {
            const std::string own = (str::contains(protocol, "SIP") ? "sip." : "h323.") + name;
            return form_->find(own) ? own : "reg." + name;
        };
        line_.options += " /reg " + protocol;
        put_field("addr", key("addr"), "reg.");
        if (const std::string other = str::value_word((*form_)[key("alt-addr")]); !other.empty())
            line_.options += " /reg.alt-addr " + other;
        for (const char* name : {"gk-id", "auth-name"})
            put_field(name, key(name), "reg.");
        put_password(own_.reg_gw, stored_.registration && stored_.registration->has_pwd, "reg.");
        for (const char* name :
             {"stun-srv", "reg-ttl", "direct-sig", "sending-complete", "to-uri-option",
              "from-uri-option", "fty", "grp", "dd", "dd-to", "nlock"})
            put_field(name, key(name), "reg.");
        const auto alias = one_alias((*form_)[key("e164")], (*form_)[key("h323")]);
        alias.empty() ? put_field("alias", "reg.alias", "reg.") : put_aliases(alias, "reg.");
    }

    const stored_interface& stored_;
    const interface_settings& own_;
    const interface_change& change_;
    const form_fields* const form_;
    written_interface line_;
};

} // namespace

written_interface write_interface(const stored_interface& stored, const interface_change& change) {
    return line_writer(stored, change).write();
}

} // namespace tarv_os
