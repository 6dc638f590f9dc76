#include "common/dect/users/admin/settings_page.h"

#include "common/dect/location_provider.h"
#include "common/dect/master_state.h"
#include "common/dect/setting_options.h"
#include "common/dect/users/credentials.h"
#include "common/dect/users/system_object.h"
#include "common/voip/ph_event.h"

namespace tarv_os {

// Shown for a password in the directory that this device doesn't know.
constexpr std::string_view unknown_secret = "-";

// ---- Display

packet settings_page::show(arguments words) const {
    const dect_roles& roles = database_.device.roles;
    const credentials& secrets = database_.secrets;
    xml_io document;
    const xml_body_node info = xml_body_node(document, xml_io::none).add("info");
    if (!secrets.password().empty())
        info.attribute("pwd", hidden_password);
    else if (secrets.are_in_directory())
        info.attribute("pwd", unknown_secret);
    info.flag("sys-obj", database_.system.exists()).text_if_any("prot", database_.device.protocol);
    if (database_.device.master)
        info.attribute("master_type",
                       database_.device.master->pbx() == pbx_type::zuk ? "ZUK" : "WEX");
    info.flag("pari_master", roles.pari_active)
        .flag("master", roles.master)
        .flag("standby_master", roles.standby)
        .attribute("error", error_);
    if (const auto modes = kernel::get_mode("CPU", "ADMIN"))
        info.attribute("modes", *modes);
    options_.xml_form(document, info.index(), words);

    const system_settings& settings = database_.system.settings();
    setting_options options(nullptr, settings);
    if (!database_.start.is_simple())
        options.offer_ac_modes({"With activation", "Allowed", "Disabled"});
    options.set(settings);
    options.write_form(setting_options::part::editable, document, info.index());
    return document.encode();
}

// ---- The password

static bool is_unchanged(std::string_view password) {
    return password.empty() || password == hidden_password || str::trim(password) == unknown_secret;
}

settings_page::password_fields settings_page::read_password(const users_page_request& request) {
    const std::string wanted = request.value("/pwd").value_or("");
    const std::string repeated = request.value("/pwd2").value_or("");
    if (is_unchanged(wanted))
        return {.error = is_unchanged(repeated) ? nullptr : "Password mismatch"};
    if (repeated != wanted)
        return {.error = "Password mismatch"};
    return {.wanted = wanted};
}

// While this device doesn't know the key of the users' passwords, only a password that decrypts the
// directory's secrets is accepted.
const char* settings_page::set_password(const std::string& wanted) {
    credentials& secrets = database_.secrets;
    if (!secrets.set_password(wanted))
        return operation_pending;
    return secrets.has_key() ? nullptr : "Password mismatch";
}

// ---- The settings

static std::optional<std::string> field(arguments words, const std::string& name) {
    const char* const value = str::args_value(words, ("/" + name).c_str());
    return value ? std::optional(str::collapse_blanks(str::url_decode(value))) : std::nullopt;
}

// SRTP suite and keying are the same for both coders.
static coder_config read_coder(arguments words, const std::string& name, const coder_config& before,
                               uint8_t default_keying) {
    const auto flag = [&](const char* part, const char* letter) {
        return field(words, name + part) ? letter : "";
    };
    const auto suite = field(words, "coder.srtp"), keying = field(words, "coder.keying");
    const std::string spec =
        lib_string("%s,%s,%s%s%s%s", field(words, name + ".model").value_or(""),
                   field(words, name + ".frame").value_or(std::to_string(before.frame)),
                   flag(".exclusive", "e"), flag(".sc", "s"), "x" + suite.value_or("").substr(0, 1),
                   "k" + keying.value_or("").substr(0, 1));
    coder_config read = coder_spec_parse(spec.c_str());
    if (!read.coder)
        read.coder = before.coder;
    if (keying.value_or("").empty())
        read.keying = default_keying;
    return read;
}

system_settings settings_page::read_settings(arguments words) const {
    constexpr size_t shortest_code = 4, longest_code = 8;
    const uint8_t keying =
        database_.start.is_simple() ? srtp_keying::no_srtp : srtp_keying::sdes_dtls;
    const system_settings& before = database_.system.settings();
    const auto text_of = [&](const char* name) { return field(words, name).value_or(""); };

    system_settings read(keying);
    read.name = before.name;
    read.rtp_dtmf = before.rtp_dtmf;
    if (const std::string mask = text_of("sys-mask"); !mask.empty())
        read.sys_mask = str::to_unsigned(mask, 16);
    if (const auto code = field(words, "ac"))
        read.ac = code->size() < shortest_code || code->size() > longest_code ? "-" : *code;
    read.ac_mode = dect_ac_mode_from_name(text_of("ac-mode"));
    read.tones = static_cast<uint8_t>(tone_set_valid(str::to_int(text_of("tones"), 10)));
    read.kp = field(words, "kp").has_value();
    read.disc_no_ct = field(words, "disc-no-ct").has_value();
    read.no_time_display = field(words, "no-time-display").has_value();
    read.idle_display_update = field(words, "idle-display-update").has_value();
    read.display_leg_original = field(words, "display-leg-original").has_value();
    for (size_t i = 0; i < read.oem.size(); ++i)
        read.oem[i] = text_of(lib_string("oem%u", i + 1).c_str());
    read.coder = read_coder(words, "coder", before.coder, keying);
    read.lcoder = read_coder(words, "lcoder", before.lcoder, keying);
    return read;
}

// ---- The form

packet settings_page::submit(const users_page_request& request) {
    const arguments words = request.words.subspan(1);
    if (request.value("/save") == "Cancel" || request.rights == dect_rights::cf_grp)
        return show(words);
    const password_fields password = read_password(request);
    error_ = password.error;
    if (!password.wanted.empty() && !request.is_full_admin()) {
        error_ = insufficient_rights;
        return show(words);
    }
    if (!options_.mod_form(database_.self, request.requester, database_.instance_name, words))
        return packet("?\r\n");

    const system_settings wanted = read_settings(words);
    if (database_.device.protocol == "PLENVAR" &&
        wanted.coder.sc != database_.system.settings().coder.sc)
        needs_reset_ = true;
    database_.system.set(wanted);
    if (!password.wanted.empty())
        error_ = set_password(password.wanted);
    return {}; // mod_form() sends the page when the options are stored
}

} // namespace tarv_os
