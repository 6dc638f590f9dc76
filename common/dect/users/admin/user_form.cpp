#include "common/dect/users/admin/user_form.h"

#include "common/dect/setting_options.h"
#include "common/dect/users/credentials.h"
#include "common/dect/users/handsets/handset_table.h"

namespace tarv_os {

enum class user_form::field : uint8_t {
    save,
    cmd,
    pwd,
    pwd1,
    gw_dsp,
    gw_ipei,
    gw_ac,
    gw_subs,
    gw_cki,
    gw_ciph,
    gw_fc,
    gw_master_id,
    gw_user_assigned,
    gw_end,
    cn,
    dn,
    guid,
    h323,
    e164,
    auth,
    admin,
    critical,
};
static constexpr const char* field_names[] = {"save",
                                              "cmd",
                                              "pwd",
                                              "pwd1",
                                              "gw.dsp",
                                              "gw.ipei",
                                              "gw.ac",
                                              "gw.subs",
                                              "gw.cki",
                                              "gw.ciph",
                                              "gw.fc",
                                              "gw.master-id",
                                              "gw.user-assigned",
                                              "gw.end",
                                              "cn",
                                              "dn",
                                              "guid",
                                              "h323",
                                              "e164",
                                              "auth",
                                              "admin",
                                              "critical"};

user_form::user_form(const users_context& database, arguments words) : database_(database) {
    constexpr auto form = str::args_form::url_decoded_blanks_collapsed;
    for (size_t at = 1; const auto group = str::args_next(words, at, field_names, form);)
        if (group->keyword >= 0)
            read_field(static_cast<field>(group->keyword), group->value);
    finish_handset();
}

void user_form::read_field(field which, const std::optional<std::string>& value) {
    switch (which) {
    case field::save:
        action = value.value_or("");
        return;
    case field::cmd: // a box that isn't checked isn't sent
        if (value == "submit-user" && !user.critical)
            user.critical = "";
        return;
    case field::pwd:
        if (value == hidden_password)
            user.password.reset();
        else
            user.password = value.value_or("");
        return;
    case field::pwd1:
        repeated_password_ = value.value_or("");
        return;
    case field::gw_dsp:
    case field::gw_ipei:
    case field::gw_ac:
    case field::gw_subs:
    case field::gw_cki:
    case field::gw_ciph:
    case field::gw_fc:
    case field::gw_master_id:
    case field::gw_user_assigned:
    case field::gw_end:
        return read_handset_field(which, value);
    case field::cn:
    case field::dn:
    case field::guid:
    case field::h323:
    case field::e164:
    case field::auth:
    case field::admin:
    case field::critical:
        return read_user_field(which, value);
    }
}

// ---- The user

void user_form::read_user_field(field which, const std::optional<std::string>& value) {
    static constexpr std::optional<std::string> submitted_user::*members[] = {
        &submitted_user::cn,    &submitted_user::dn,      &submitted_user::guid,
        &submitted_user::h323,  &submitted_user::e164,    &submitted_user::auth,
        &submitted_user::admin, &submitted_user::critical};
    const size_t place = static_cast<size_t>(which);
    std::optional<std::string> given = value;
    if (which == field::dn && str::view(kernel::get_manufacturer()) == "Kelto")
        given = std::string(handset_.dsp);
    std::erase_if(shown_, [&](const auto& field) { return field.first == field_names[place]; });
    if (given)
        shown_.emplace_back(field_names[place], *given);
    // An empty long name or GUID is ignored; other empty fields are cleared.
    if (given.value_or("").empty() && (which == field::cn || which == field::guid))
        return;
    user.*members[place - static_cast<size_t>(field::cn)] = given.value_or("");
}

// ---- The handset

void user_form::read_handset_field(field which, const std::optional<std::string>& value) {
    const std::string given = value.value_or("");
    if (which == field::gw_ipei)
        return read_ipei(given);
    if (has_handset_)
        return; // a user has only one handset
    if (which == field::gw_end)
        end_handset();
    else if (which == field::gw_ac)
        read_code(given);
    else if (which == field::gw_cki)
        read_cki(given);
    else if (which == field::gw_dsp)
        handset_.dsp = text::unless_empty(given);
    else if (which == field::gw_subs)
        handset_.subs = text::unless_empty(given);
    else if (which == field::gw_ciph)
        handset_.ciph = text::unless_empty(given);
    else if (which == field::gw_fc)
        handset_.fc = text::unless_empty(given);
    else if (which == field::gw_master_id)
        handset_.master_id = text::unless_empty(given);
    else if (which == field::gw_user_assigned)
        handset_.user_assigned = given == "true";
}

void user_form::read_ipei(const std::string& value) {
    if (value.empty())
        return; // no handset has logged in yet
    std::string ipei = value;
    if (const char* error = ipei_error(dect_ipei_check(ipei))) {
        fail(error);
    } else if (const dectendpoint* known = database_.handsets.find(ipei)) {
        if (!known->get_user())
            error_ = "IPEI exists in anonymous list.";
        else if (by_ipei_ && by_ipei_->get_user() != known->get_user())
            error_ = "Duplicate IPEI";
        else
            by_ipei_ = known;
        handset_.hot_desk |= known->get_user() && known->get_user()->hot_desk;
    }
    if (!has_handset_)
        handset_.ipei = ipei;
}

void user_form::read_code(const std::string& value) {
    if (const dect_check result = dect_ac_check(value); result != dect_check::ok)
        fail(result == dect_check::too_long ? "AC too long" : "Invalid character in AC");
    handset_.ac = text::unless_empty(value);
}

void user_form::read_cki(const std::string& value) {
    handset_.cki = text::unless_empty(value);
    if (value.empty())
        return;
    if (const dect_check result = dect_cki_check(value); result != dect_check::ok) {
        return fail(result == dect_check::too_long    ? "CKI too long"
                    : result == dect_check::too_short ? "CKI is too short."
                                                      : "Invalid character in CKI");
    }
    has_cki_ = true;
    const dectendpoint* const known = database_.handsets.find_cki(value);
    if (known && !known->get_user())
        error_ = "CKI exists in anonymous list.";
    by_cki_ = known;
}

void user_form::end_handset() {
    has_handset_ = true;
    const bool needs_code = !database_.start.radios_know_all_handsets();
    if (needs_code && handset_.ipei && !handset_.ac && !handset_.subs)
        fail("AC missing");
}

// Drops a subscription without IPEI, and a cipher key without subscription or CKI.
void user_form::finish_handset() {
    if (!has_handset_)
        return;
    handset_.name = database_.system_name.value();
    if (user.dn && handset_.dsp.view() == *user.dn)
        handset_.dsp = {};
    if (!handset_.ipei)
        handset_.subs = {};
    if (!handset_.subs || !has_cki_)
        handset_.ciph = {};
    if (const dectuser* known = database_.writer.find_user(user); known && known->handset) {
        const gw_value present = gw_value::of(*known->handset, handset_.name.view(), *known);
        if (present.ipei.view() == handset_.ipei.view()) {
            keep_newer_subscription(present);
            user.handset_attributes = handset_.differences(present);
        }
    }
    user.handsets = {handset_.write(gw_value::in_form)};
}

// The page sends the subscription that it was opened with. The handset may have a newer one.
void user_form::keep_newer_subscription(const gw_value& present) {
    if (present.subs.view().empty() || present.subs.view() == handset_.subs.view())
        return;
    handset_.subs = present.subs;
    handset_.cki = present.cki;
    handset_.ciph = present.ciph;
}

// ---- Validation

const char* user_form::error_for(const dectuser* submitted) const {
    if (error_)
        return error_;
    if (user.password && !user.password->empty() && *user.password != repeated_password_)
        return "Password mismatch";
    if (user.password && user.password->size() > credentials::max_user_password)
        return "Password is too long."; // nobody could log in with it
    if (by_ipei_ && by_ipei_->get_user() != submitted)
        return "Duplicate IPEI";
    if (by_cki_ && by_cki_->get_user() != submitted)
        return "Duplicate CKI";
    return nullptr;
}

xml_body_node user_form::write_xml(xml_body_node page) const {
    const xml_body_node element = page.add("user");
    for (const auto& [name, value] : shown_)
        element.attribute(name, value);
    return element;
}

void user_form::write_handset(xml_body_node user_element) const {
    if (has_handset_)
        user_element.add_xml(user.handsets->front());
}

} // namespace tarv_os
