#include "common/lib/enum_words.h"
#include "common/lib/str.h"
#include "common/relay/admin/relay_xml.h"
#include "common/relay/config/interface_options.h"
#include "common/voip/media/coder_setting.h"
#include "common/voip/ph_event.h"

namespace tarv_os {

namespace {

constexpr const char* sip_choices =
    "<sip-type><option value='provider'>Provider</option>"
    "<option value='open-federation'>Open Federation</option>"
    "<option value='closed-federation'>Closed Federation</option></sip-type>"
    "<to-uri-option><option value=''>Called Party</option>"
    "<option value='1'>Original Called Party</option></to-uri-option>"
    "<from-uri-option><option value=''>Fixed AOR</option>"
    "<option value='1'>AOR with CGPN as display</option>"
    "<option value='2'>CGPN in user part of URI</option></from-uri-option>"
    "<identity-option><option value=''>CGPN in user part of URI</option>"
    "<option value='1'>Fixed AOR</option></identity-option>"
    "<prack-option><option value=''>Supported</option><option value='1'>Required</option>"
    "<option value='2'>Disabled</option></prack-option>";

constexpr const char* type_choices =
    R"(<voip-type title="Gateway without Registration" value="gw"/>)"
    R"(<voip-type title="Register as Endpoint" value="gk-ep"/>)"
    R"(<voip-type title="Register as Gateway" value="gk-gw"/>)"
    R"(<voip-type title="ENUM" value="enum"/>)"
    R"(<voip-type title="Gatekeeper / Registrar" value="ep"/>)";

constexpr enum_words<voip_protocol> protocol_choices{
    R"(<prot title="H.323" value="H323"/><prot title="H323/TCP" value="TH323"/>)"
    R"(<prot title="H.323/TLS" value="SH323"/>)",
    R"(<prot title="SIP"  value="SIP" />)", R"(<prot title="SIP/TCP" value="TSIP"/>)",
    R"(<prot title="SIP/TLS" value="SIPS"/>)"};

constexpr const char* number_choices =
    R"(<ton title="" value=""/><ton title="Unknown" value="u"/><ton title="International" value="i"/>)"
    R"(<ton title="National" value="n"/><ton title="Network specific" value="x"/>)"
    R"(<ton title="Subscriber" value="s"/><ton title="Abbreviated" value="a"/>)"
    R"(<plan title="" value=""/><plan title="Unknown" value="u"/><plan title="ISDN" value="i"/>)"
    R"(<plan title="Private" value="p"/>)";

std::string choices_of(const char* name, std::span<const srtp_term> terms) {
    std::string options;
    for (const srtp_term& term : terms)
        options += lib_string("<option value='%s'>%s</option>", term.name, term.title);
    return lib_string("<%s>%s</%s>", name, options, name);
}

class interface_element {
public:
    interface_element(const gk_interface& interface, const gk_interface_table& table,
                      const gk_registrar& registrar)
        : interface_(interface), own_(interface.settings()), table_(table), registrar_(registrar),
          media_(interface.registration() ? interface.registration()->settings() : own_) {}

    packet write(bool full, bool detail) {
        add_identity();
        if (full) {
            add({"generate-time", "set-time", "setup-ack"});
            interface_.is_port() ? xml_.add_attrib_int(top_, "tones", own_.tones) : add_peer();
            if (detail)
                add_media();
            add({"maps", "area", "root", "ntl", "intl", "msn1", "ext1", "msn2", "ext2", "msn3",
                 "ext3"});
            add_children(detail);
        }
        if (detail && own_.is_wildcard())
            xml_.add_attrib(xml_.add_tag(top_, "alias"), "e164", "*");
        else
            add_aliases(top_, interface_);
        return xml_.encode();
    }

private:
    using names = std::initializer_list<const char*>;

    void add_option(xml_io::index element, const interface_settings& of,
                    const interface_option& option) {
        if (const auto value = option.stored(of))
            xml_.add_attrib(element, option.key(), option.is_switch() ? "true" : *value);
    }
    void add(xml_io::index element, const interface_settings& of, names all) {
        for (const char* name : all)
            add_option(element, of, interface_option::named(name));
    }
    void add(names all) { add(top_, own_, all); }
    void add_text(xml_io::index element, const char* name, std::string_view value) {
        if (!value.empty())
            xml_.add_attrib(element, name, value);
    }

    void add_identity() {
        xml_.add_attrib(top_, "type", interface_kind_name(own_.kind));
        add_text(top_, "flags", own_.flags);
        xml_.add_attrib_id8(top_, "id", own_.id);
        if (own_.reg_gw != id8())
            xml_.add_attrib_id8(top_, "reg-gw", own_.reg_gw);
        add({"disabled"});
        xml_.add_flag(top_, "auto", own_.kind == interface_kind::reg);
        add_text(top_, "state", interface_.is_up() ? "Up" : "");
        add({"name"});
        xml_.add_flag(top_, "unconfigured",
                      !interface_.is_port() && own_.type == voip_type::gateway && !own_.has_addr &&
                          !own_.gk_id && !own_.is_federation());
    }

    void add_peer() {
        const voip_protocol protocol = interface_.protocol();
        xml_.add_attrib(top_, "prot", own_.protocol_word(protocol));
        add({"type", "no-faststart", "no-h245-tunneling", "h245-after-conn", "suppress-hlc",
             "suppress-fty", "suppress-subaddress"});
        if (own_.has_addr)
            xml_.add_attrib_ip(top_, "addr", own_.addr);
        add({"mask", "alt-gk", "gk-id", "auth-name", "pwd", "proxy", "stun-srv", "port"});
        if (own_.remote_port)
            xml_.add_attrib_int(top_, "remote-port", own_.remote_port);
        add({"suffix", "reg-ttl", "local-domain"});
        if (!is_sip(protocol))
            return;
        for (const interface_option& option : interface_option::sip)
            add_option(top_, own_, option);
        xml_.add_attrib(top_, "sip-type",
                        interface_option::named("sip-type").stored(own_).value_or("provider"));
    }

    // Unlike in lines, "record" comes last, and "video-relay" needs "media-relay".
    void add_media() {
        for (const interface_option& option : interface_option::media)
            if (const str::view name = option.name;
                name != "record" && (name != "video-relay" || media_.media_relay))
                add_option(top_, media_, option);
        add(top_, media_, names{"record"});
    }

    void add_children(bool detail) {
        constexpr uint64_t offered = coder_bit(coder::g711a) | coder_bit(coder::g711u) |
                                     coder_bit(coder::g729a) | coder_bit(coder::xparent);
        if (const gk_interface* registration = interface_.registration())
            add_registration(*registration);
        if (!interface_.is_port())
            xml_.add_content(top_, sip_choices);
        if (detail) {
            coder_spec_form(xml_, top_, "coder", media_.coder, offered);
            coder_spec_form(xml_, top_, "lcoder", media_.lcoder, offered);
            xml_.add_content(top_,
                             choices_of("srtp", srtp_suites) + choices_of("keying", srtp_modes));
        }
        add_number_maps();
        if (!detail)
            return;
        xml_.add_content(top_, type_choices);
        for (voip_provider* provider : table_.providers())
            xml_.add_content(top_, protocol_choices[provider->get_protocol()]);
        xml_.add_content(top_, number_choices);
    }

    void add_registration(const gk_interface& registration) {
        const interface_settings& of = registration.settings();
        const auto element = xml_.add_tag(top_, "reg");
        xml_.add_attrib(element, "prot", of.protocol_word(registration.protocol()));
        add(element, of, names{"addr"});
        if (of.alt_gk != ip_addr())
            xml_.add_attrib_ip(element, "alt-addr", of.alt_gk);
        add(element, of, names{"gk-id", "stun-srv", "pwd", "auth-name"});
        if (of.features)
            add(element, of, names{"fty", "grp", "dd", "dd-to", "nlock"});
        add_aliases(element, registration);
    }

    void add_number_maps() {
        for (size_t i = 0; i < own_.maps.lists.size(); ++i) {
            const auto list = xml_.add_tag(top_, interface_maps::list_names[i]);
            for (const auto& map : own_.maps.lists[i]) {
                const auto element = xml_.add_tag(list, "map");
                xml_.add_attrib(element, "in", map->in_text());
                xml_.add_attrib(element, "out", map->out);
                add_text(element, "ton", map->ton_text());
                add_text(element, "plan", map->plan_text());
            }
        }
    }

    void add_aliases(xml_io::index parent, const gk_interface& of) {
        if (of.aliases().all().empty())
            return add_holder(xml_.add_tag(parent, "alias"), of.static_reg(), nullptr);
        for (const auto& alias : of.aliases().all()) {
            const auto element = xml_.add_tag(parent, "alias");
            add_text(element, "e164", alias->number);
            add_text(element, "h323", str::ucs2_to_utf8(alias->name));
            const gk_registration* holder = registration_of(*alias, of, registrar_);
            add_holder(element, holder, holder ? holder->kind_name() : nullptr);
        }
    }

    void add_holder(xml_io::index alias, const gk_registration* holder, const char* type) {
        const auto element = xml_.add_tag(alias, "reg");
        if (!holder)
            return;
        xml_.add_attrib(element, "type", type);
        xml_.add_attrib_ip(element, "addr", holder->addr);
        xml_.add_attrib(element, "proxy", holder->proxy);
        add_text(element, "product", holder->product);
    }

    const gk_interface& interface_;
    const interface_settings& own_;
    const gk_interface_table& table_;
    const gk_registrar& registrar_;
    const interface_settings& media_;
    xml_io xml_;
    const xml_io::index top_ = xml_.add_tag(xml_io::none, "if");
};

} // namespace

packet interfaces_xml(const gk_interface_table& interfaces, const gk_registrar& registrar,
                      const interface_listing& wanted) {
    const bool only_one = wanted.id != id8();
    packet all;
    for (const gk_interface* interface : interfaces.all())
        if ((!only_one || interface->id() == wanted.id) &&
            (!wanted.kind ||
             str::view(wanted.kind) == interface_kind_name(interface->settings().kind)))
            all.join(
                interface_element(*interface, interfaces, registrar).write(wanted.full, only_one));
    if (!wanted.kind)
        all.put_tail(R"(<if id="MAP" type="pseudo"/><if id="DISC" type="pseudo"/>)");
    return all;
}

packet tone_sets_xml() {
    packet all;
    for (const tone_set_name& set : tone_set_names())
        all.put_tail(lib_string(R"(<tone title="%s" num="%i"/>)", set.title, set.number));
    return all;
}

} // namespace tarv_os
