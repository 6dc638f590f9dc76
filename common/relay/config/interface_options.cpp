#include "common/relay/config/interface_options.h"

#include "common/lib/enum_words.h"
#include "common/lib/str.h"
#include "common/os/debug.h"
#include "common/os/hidden_password.h"
#include "common/voip/media/coder_setting.h"
#include "common/voip/ph_event.h"

namespace tarv_os {

namespace {

using settings = interface_settings;
using value = interface_option::value;
using stored_value = std::optional<std::string>;

stored_value value_if(bool written, std::string word = {}) {
    return written ? stored_value(std::move(word)) : std::nullopt;
}

// ---- Kinds of rows

template <auto Field>
constexpr interface_option flag_option(const char* name, const char* lines,
                                       value takes = value::none) {
    return {name, lines, takes, [](settings& s, const char*) { s.*Field = true; },
            [](const settings& s) { return value_if(s.*Field); }};
}

// An option that sets a bit or, if `Sets` is false, clears a bit that is set by default.
template <auto Field, uint64_t Bit, bool Sets = true>
constexpr interface_option bit_option(const char* name, const char* lines,
                                      value takes = value::none, const char* key = nullptr) {
    return {name,
            lines,
            takes,
            [](settings& s, const char*) { s.*Field = Sets ? s.*Field | Bit : s.*Field & ~Bit; },
            [](const settings& s) { return value_if(((s.*Field & Bit) != 0) == Sets); },
            key};
}

template <sip_option Option>
constexpr interface_option stack_option(const char* name, const char* lines) {
    return bit_option<&settings::options, option_bits(Option)>(name, lines, value::on);
}

// An option whose value N sets the Nth of these options of the SIP stack.
template <sip_option... Choices>
constexpr interface_option stack_choice(const char* name) {
    return {name, "gs", value::word,
            [](settings& s, const char* word) {
                constexpr uint64_t choices[] = {option_bits(Choices)...};
                if (const uint32_t n = str::to_unsigned(word); n >= 1 && n <= std::size(choices))
                    s.options = (s.options & ~option_bits(Choices...)) | choices[n - 1];
            },
            [](const settings& s) {
                constexpr uint64_t choices[] = {option_bits(Choices)...};
                const auto chosen = std::ranges::find_if(
                    choices, [&](uint64_t choice) { return s.options & choice; });
                return value_if(chosen != std::end(choices),
                                std::to_string(chosen - std::begin(choices) + 1));
            }};
}

template <auto Field>
constexpr interface_option text_option(const char* name, const char* lines, value takes,
                                       const char* key = nullptr) {
    return {name,
            lines,
            takes,
            [](settings& s, const char* word) { s.*Field = word ? text(word) : s.*Field; },
            [](const settings& s) { return value_if(!(s.*Field).empty(), (s.*Field).c_str()); },
            key};
}

template <auto Field>
constexpr interface_option number_option(const char* name) {
    return {
        name, "gs", value::word,
        [](settings& s, const char* word) { s.*Field = word ? str::to_unsigned(word) : s.*Field; },
        [](const settings& s) { return value_if(s.*Field, std::to_string(s.*Field)); }};
}

template <auto Field, uint16_t UsualModel>
constexpr interface_option coder_option(const char* name) {
    return {name, "gis", value::word,
            [](settings& s, const char* word) {
                if (word)
                    s.*Field = coder_spec_parse(word);
                if ((s.*Field).coder == coder::undefined)
                    (s.*Field).coder = UsualModel;
            },
            [](const settings& s) { return stored_value(coder_spec_text(s.*Field)); }};
}

// ---- Options with special values

void read_name(settings& s, const char* word) {
    constexpr size_t max_name = 15;
    if (word)
        s.name = str::copy_utf8(word, max_name);
}

void read_addr(settings& s, const char* word) {
    const str::view given = word;
    const str::ip_text found = str::to_ip(given);
    s.has_addr = true;
    s.addr = found.address;
    const bool has_port = found && given.substr(found.end).starts_with(':');
    s.remote_port = has_port ? str::to_decimal(given.substr(found.end + 1)).value_or(0) : 0;
}

stored_value stored_addr(const settings& s) {
    return value_if(s.has_addr, s.remote_port ? lib_string("%#a:%u", s.addr, s.remote_port)
                                              : lib_string("%a", s.addr));
}

void read_protocol(settings& s, const char* word) {
    using namespace voip_option;
    static constexpr struct {
        const char* word;
        voip_protocol protocol;
        uint32_t transport = 0;
    } protocols[] = {{"H323", voip_protocol::h323},
                     {"TH323", voip_protocol::h323, ras_over_h225},
                     {"SH323", voip_protocol::h323, ras_over_h225 | h225_tls},
                     {"SIP", voip_protocol::sip},
                     {"TSIP", voip_protocol::tsip},
                     {"SIPS", voip_protocol::sips}};
    for (const auto& known : protocols) {
        if (str::equal_nocase(word, known.word)) {
            s.protocol = known.protocol;
            s.options = (s.options & ~(ras_over_h225 | h225_tls)) | known.transport;
        }
    }
}

void read_type(settings& s, const char* word) {
    for (uint32_t type = 0; type < std::size(interface_type_names); ++type)
        if (str::equal_nocase(word, interface_type_names[type]))
            s.type = type;
}

void read_sip_type(settings& s, const char* word) {
    constexpr uint64_t closed = option_bits(sip_option::closed_federation),
                       open = option_bits(sip_option::open_federation);
    s.options &= ~(closed | open);
    if (str::view(word) == "closed-federation")
        s.options |= closed;
    else if (str::view(word) == "open-federation")
        s.options |= open;
}

constexpr interface_option sip_table[] = {
    stack_option<sip_option::local_domain_as_filter>("local-domain-as-filter", "g"),
    stack_option<sip_option::direct_sig>("direct-sig", "gs"),
    stack_option<sip_option::no_early_media>("no-early-media", "g"),
    stack_option<sip_option::take_refer_to_as_remote_target>("take-refer-to-as-remote-target", "g"),
    stack_option<sip_option::no_inband_error>("no-inband-error", "g"),
    stack_option<sip_option::no_inband_disc>("no-inband-disc", "g"),
    stack_option<sip_option::no_remote_hold>("no-remote-hold", "g"),
    stack_option<sip_option::sending_complete>("sending-complete", "gs"),
    stack_option<sip_option::no_video>("no-video", "gs"),
    stack_choice<sip_option::first_called_in_to>("to-uri-option"),
    stack_choice<sip_option::from_number_as_name, sip_option::from_number_as_user>(
        "from-uri-option"),
    stack_choice<sip_option::registered_identity>("identity-option"),
    stack_choice<sip_option::needs_100rel, sip_option::no_100rel>("prack-option"),
    stack_option<sip_option::ms_presence_format>("ms-presence-format", "gs"),
};

constexpr interface_option media_table[] = {
    flag_option<&media_options::t38>("t38", "gis"),
    flag_option<&media_options::audio_fax>("audio-fax", "gis"),
    {"srtp", "gis", value::word,
     [](settings& s, const char* word) { s.srtp = word ? srtp_suite_from_name(word) : s.srtp; },
     [](const settings& s) { return value_if(s.srtp, srtp_suite_name(s.srtp)); }},
    {"keying", "gis", value::word,
     [](settings& s, const char* word) { s.keying = word ? srtp_mode_from_name(word) : s.keying; },
     [](const settings& s) { return value_if(s.keying, srtp_mode_name(s.keying)); }},
    flag_option<&media_options::media_relay>("media-relay", "gis"),
    flag_option<&media_options::video_relay>("video-relay", "gis"),
    flag_option<&media_options::no_dtmf>("no-dtmf", "gis"),
    flag_option<&media_options::pcm>("pcm", "gis"),
    text_option<&media_options::record>("record", "gis", value::word),
    flag_option<&media_options::moh>("moh", "is"),
};

constexpr interface_option other_table[] = {
    {"name", "gis", value::encoded, read_name, text_option<&settings::name>("", "", {}).stored},
    flag_option<&settings::disabled>("disabled", "gis"),
    flag_option<&settings::generate_time>("generate-time", "gi"),
    flag_option<&settings::set_time>("set-time", "i"),
    flag_option<&settings::setup_ack>("setup-ack", "gi"),
    flag_option<&settings::early_connect>("early-connect", "g"),
    flag_option<&settings::no_audio_bc>("no-audio-bc", "g"),
    flag_option<&settings::trace>("trace", "g"),
    {"tones", "i", value::word,
     [](settings& s, const char* word) {
         s.tones = word ? tone_set_valid(str::to_int(word)) : s.tones;
     },
     [](const settings& s) { return value_if(s.tones, std::to_string(s.tones)); }},

    // Options for the peer
    {"prot", "g", value::word, read_protocol,
     [](const settings& s) { return stored_value(s.protocol_word(s.protocol)); }},
    {"type", "g", value::word, read_type,
     [](const settings& s) { return stored_value(interface_type_names[s.type]); }, "voip-type"},
    {"sip-type", "s", value::word, read_sip_type,
     [](const settings& s) {
         return value_if(s.is_federation(), s.options & option_bits(sip_option::open_federation)
                                                ? "open-federation"
                                                : "closed-federation");
     }},
    {"addr", "gs", value::word, read_addr, stored_addr},
    {"alt-gk", "gs", value::word,
     [](settings& s, const char* word) {
         s.has_addr = true;
         s.alt_gk = str::to_ip(word).address;
     },
     [](const settings& s) { return value_if(s.alt_gk != ip_addr(), lib_string("%a", s.alt_gk)); }},
    {"mask", "g", value::word,
     [](settings& s, const char* word) {
         // An empty mask would admit calls from everywhere, so ignore a malformed one such as "24".
         if (const str::ip_text found = str::to_ip(word))
             s.mask = found.address;
     },
     [](const settings& s) {
         return value_if(s.has_addr && s.mask != settings::whole_mask, lib_string("%a", s.mask));
     }},
    number_option<&settings::port>("port"),
    number_option<&settings::reg_ttl>("reg-ttl"),
    text_option<&settings::gk_id>("gk-id", "gs", value::encoded),
    text_option<&settings::gk_id>("gk_id", "g", value::encoded),
    text_option<&settings::auth_name>("auth-name", "gs", value::encoded),
    {"pwd", "gs", value::word, [](settings& s, const char*) { s.has_pwd = true; },
     [](const settings& s) { return value_if(s.has_pwd, std::string(hidden_password)); }},
    text_option<&settings::proxy>("proxy", "gs", value::host),
    text_option<&settings::stun_srv>("stun-srv", "gs", value::host),
    text_option<&settings::local_domain>("local-domain", "gs", value::host),
    text_option<&settings::enum_suffix>("suffix", "g", value::word, "enum-suffix"),
    {"alias", "gs", value::word,
     [](settings& s, const char* word) { s.aliases = parse_alias_list(str::view(word)); },
     [](const settings& s) { return value_if(!s.aliases.empty(), alias_list_text(s.aliases)); }},
    {"prefixes", "g", value::word, [](settings&, const char*) {},
     // This option is read from old configurations, but never written.
     [](const settings&) { return stored_value(); }},

    // H.323
    bit_option<&settings::call_options, call_option::faststart, false>("no-faststart", "g"),
    bit_option<&settings::call_options, call_option::h245_tunneling, false>("no-h245-tunneling",
                                                                            "g"),
    bit_option<&settings::call_options, call_option::annex_m1>("annex-m1", "g"),
    bit_option<&settings::call_options, call_option::h245_after_conn>("h245-after-conn", "g"),
    bit_option<&settings::options, voip_option::send_hlc, false>("suppress-hlc", "g"),
    bit_option<&settings::options, voip_option::send_facilities, false>("suppress-fty", "g"),
    bit_option<&settings::options, voip_option::send_subaddress, false>(
        "suppress-subaddress", "g", value::none, "suppress-sub"),

    coder_option<&settings::coder, coder::g729a>("coder"),
    coder_option<&settings::lcoder, coder::g711a>("lcoder"),

    // The number plan of a port. The letter "I" means that lines accept these options only in lower
    // case.
    text_option<&settings::plan>("maps", "I", value::word),
    text_option<&settings::area>("area", "I", value::word),
    text_option<&settings::root>("root", "I", value::word),
    text_option<&settings::ntl>("ntl", "I", value::word),
    text_option<&settings::intl>("intl", "I", value::word),
    text_option<&settings::msn1>("msn1", "I", value::word),
    text_option<&settings::ext1>("ext1", "I", value::word),
    text_option<&settings::msn2>("msn2", "I", value::word),
    text_option<&settings::ext2>("ext2", "I", value::word),
    text_option<&settings::msn3>("msn3", "I", value::word),
    text_option<&settings::ext3>("ext3", "I", value::word),

    // Options only for registrations, as in "/reg.fty"
    flag_option<&settings::features>("fty", "", value::on),
    text_option<&settings::group>("grp", "", value::encoded),
    text_option<&settings::hotline>("dd", "", value::word),
    text_option<&settings::hotline_delay>("dd-to", "", value::word),
    text_option<&settings::lock_exceptions>("nlock", "", value::word),
};

} // namespace

const std::span<const interface_option> interface_option::sip = sip_table;
const std::span<const interface_option> interface_option::media = media_table;
const std::span<const interface_option> interface_option::others = other_table;

const interface_option* interface_option::find(std::string_view name) {
    for (const interface_option& option : all())
        if (str::equal_nocase(name, option.name))
            return &option;
    return nullptr;
}

const interface_option& interface_option::named(std::string_view name) {
    const interface_option* found = find(name);
    if (!found)
        assertion_failed("interface option");
    return *found;
}

bool interface_option::is_for(interface_kind kind) const {
    return str::contains(str::to_lower(lines),
                         enum_words<interface_kind>{"g", "i", "s", "r"}[kind]);
}

void interface_option::apply(interface_settings& into, const char* word) const {
    if (word && (takes == value::encoded || takes == value::host))
        read(into, str::url_decode(word).c_str());
    else
        read(into, word);
}

std::string interface_option::written(std::string_view its_value) const {
    if (is_switch())
        return lib_string(" /%s", name);
    std::string word = str::value_word(its_value);
    if (takes == value::encoded || (takes == value::host && str::url_decode(word) != its_value))
        word = lib_string("%E", its_value);
    return word.empty() ? "" : lib_string(" /%s %s", name, word);
}

std::vector<interface_alias> parse_alias_list(std::string_view list) {
    std::vector<interface_alias> aliases;
    for (std::string_view name : str::split(list)) {
        const std::string_view number = str::take_until(name, ":");
        aliases.push_back({str::url_decode(number, interface_alias::max_digits),
                           str::utf8_to_ucs2(str::url_decode(name), interface_alias::max_name)});
    }
    return aliases;
}

std::string alias_list_text(const std::vector<interface_alias>& aliases) {
    std::string list;
    for (const interface_alias& alias : aliases)
        list += lib_string("%s%E:%E", list.empty() ? "" : ",", alias.number,
                           str::ucs2_to_utf8(alias.name));
    return list;
}

} // namespace tarv_os
