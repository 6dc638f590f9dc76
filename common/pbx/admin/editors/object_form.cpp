#include "common/pbx/admin/editors/object_form.h"

#include "common/pbx/admin/object_change.h"
#include "common/pbx/admin/user_element.h"
#include "common/pbx/directory/user_store.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/pbx_pseudo.h"
#include "common/pbx/record/record_xml.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_table.h"

namespace tarv_os {

// ---- Fields copied from the form to the record

template <class Visit>
static void for_each_field(pbx_object_update& update, Visit visit) {
    visit("cn", update.cn);
    visit("guid", update.guid);
    visit("dn", update.dn);
    visit("h323", update.h323);
    visit("e164", update.e164);
    visit("email", update.email);
    visit("h323-email", update.h323_email);
    visit("text", update.text);
    visit("obj-url", update.url);
    visit("fake", update.fake);
    visit("loc", update.loc);
    visit("node", update.node);
    visit("hw-id", update.hw_id);
    user_settings::for_each(
        [&](const char* name, auto member, const auto&) { visit(name, update.settings.*member); });
    visit("local", update.local);
    visit("gi", update.gi);
    visit("critical", update.critical);
    visit("hide", update.hide);
    visit("config", update.config);
}

static void set_field(std::optional<std::string>& field, const std::string& value) {
    field = value;
}
static void set_field(std::optional<uint32_t>& field, const std::string& value) {
    field = std::min<uint32_t>(str::to_unsigned(value), UINT16_MAX);
}
static void set_field(std::optional<bool>& field, const std::string& value) {
    field = !value.empty();
}

// Options that the answer only repeats, with the attributes for them.
static constexpr std::pair<std::string_view, const char*> repeated_options[] = {
    {"h-loc", "loc"},         {"h-node", "node"},     {"repsrc", "repsrc"},   {"dev.hw", "dev.hw"},
    {"dev.text", "dev.text"}, {"dev.reg", "dev.reg"}, {"dev.end", "dev.end"},
};

// ---- Reading

object_form::object_form(arguments words) : words_(words) {
    echo_.add_tag(xml_io::none, "user");
    update_.type = "";
    for_each_field(update_, [](const char*, auto& field) {
        if constexpr (std::is_same_v<decltype(field), std::optional<bool>&>)
            field = false;
    });
    for (const form_option& option : form_options_of(words))
        read_option(option);

    if (const std::string_view password = given_["pwd"];
        given_.has("pwd") && password != hidden_password)
        update_.pwd = password;
    user_record addresses; // parses the addresses, where "." stands for the H.323 name
    addresses.set_email_text(update_.email.value_or(""));
    if (addresses.h323_email)
        update_.h323_email = true;
    read_devices();
}

void object_form::read_option(const form_option& option) {
    given_.set(option);
    for_each_field(update_, [&](const char* name, auto& field) {
        if (option.name != name)
            return;
        echo_attribute(name, option.value);
        set_field(field, option.value);
    });
    for (const auto& [name, attribute] : repeated_options)
        if (option.name == name)
            echo_attribute(attribute, option.value);

    if (option.name == "gw" && !option.value.empty()) {
        update_.type = "gw";
        echo_attribute("type", "gw");
    } else if (option.name == "gw.end") {
        close_gateway();
    } else if (option.name == "device") {
        const stored_xml element(option.value);
        if (!element.root("device").attribute("hw").empty())
            update_.elements.add_to(devices_, element.root().source());
    }
}

void object_form::echo_attribute(const char* name, std::string_view value) {
    echo_.remove_attrib(0, name);
    echo().text_if_any(name, value);
}

void object_form::close_gateway() {
    if (!update_.others)
        update_.others.emplace();
    if (!given_["gw.name"].empty()) {
        update_.others->push_back(xml_text_of([&](xml_body_node top) {
            const xml_body_node gateway = top.add("gw");
            given_.write(gateway, {"name", "dsp", "ac"}, "gw.");
            if (!given_["gw.ipei"].empty())
                given_.write(gateway, {"ipei", "subs", "fc", "cki", "ciph"}, "gw.");
        }));
        echo().add_xml(update_.others->back());
    }
    given_.forget(
        {"gw.name", "gw.dsp", "gw.ac", "gw.ipei", "gw.subs", "gw.fc", "gw.cki", "gw.ciph"});
}

static void write_device(const form_entry& given, const std::string& prefix, xml_body_node top) {
    const xml_body_node device = top.add("device");
    given.write(device, {"hw", "text"}, prefix);
    given.write_flags(device, {"admin", "no-filter", "tls", "no-mob"}, prefix);
    const auto option = [&](const char* name) { return given[prefix + name]; };
    if (option("reg").empty())
        return;
    const bool by_h323 = option("voip").empty() || option("voip") == "H323";
    const xml_body_node reg = device.add("reg").flag("mr", !option("mr").empty());
    reg.text_if_any("coder", option("mr").empty() ? "" : option("coder"))
        .text_if_any("voip", option("voip"))
        .text_if_any("gk-id", option(by_h323 ? "reg-gk-id" : "reg-domain"))
        .text_if_any("prim", option(by_h323 ? "reg-prim" : "reg-proxy"))
        .text_if_any("alt", option("reg-alt"));
}

void object_form::read_devices() {
    for (const char* prefix : {"dev1.", "dev2.", "dev3.", "dev4.", "dev5.", "dev6."}) {
        if (given_[std::string(prefix) + "hw"].empty())
            continue;
        const std::string device =
            xml_text_of([&](xml_body_node top) { write_device(given_, prefix, top); });
        echo().add_xml(device);
        update_.elements.add_to(devices_, device);
    }
}

// ---- Completing

const char* object_form::complete(pbx_api& pbx, const admin_rights& rights) {
    const auto default_to = [](std::optional<std::string>& place, const std::string& own) {
        if (place.value_or("").empty() && !own.empty())
            place = own;
    };
    default_to(update_.node, rights.node);
    default_to(update_.loc, rights.location);
    complete_busy_limit();
    complete_devices();
    if (update_.others)
        keep_other_elements(pbx);
    // An object created in the list of a group belongs to that group.
    if (is_new() && !given_["search-grp"].empty())
        update_.groups = {membership_record{.name = std::string(given_["search-grp"])}};
    return given_.has("pseudo") ? complete_special_object() : nullptr;
}

// A limit of 0 means "busy as soon as one phone is" for objects with the option "twin" and most
// special objects, and "no limit" for all others.
void object_form::complete_busy_limit() {
    std::optional<uint32_t>& limit = update_.settings.busy_out;
    const std::string_view type = given_["pseudo"];
    if (!given_["twin"].empty())
        limit = 0;
    else if (limit == 0u && (given_["busy-out"].empty() || type.empty() || type == "executive"))
        limit = user_settings::no_busy_limit;
}

void object_form::complete_devices() {
    const bool may_be_without = !given_["no-devs"].empty();
    if (!is_new() && may_be_without)
        update_.no_dev = devices_.empty();
    if (is_new() || may_be_without || !devices_.empty() || !given_["default-dev"].empty())
        update_.devices = devices_;
}

// A page sends the handset's subscription as it was when the page was opened. A newer one stays.
static void keep_newer_subscription(std::string& submitted, xml_body_element stored) {
    const stored_xml document(submitted);
    const xml_body_element form = document.root();
    const auto is_same = [&](const char* name) {
        return form.text_attribute(name) == stored.text_attribute(name);
    };
    const bool has_newer = !stored.text_attribute("subs").empty() && !is_same("subs");
    if (!is_same("name") || !is_same("ipei") || !has_newer)
        return;
    submitted = xml_text_of([&](xml_body_node top) {
        const xml_body_node gateway = top.add("gw");
        for (const char* name : {"name", "dsp", "ac", "ipei", "fc"})
            gateway.attribute(name, form.attribute(name));
        for (const char* name : {"subs", "cki", "ciph"})
            gateway.attribute(name, stored.attribute(name));
    });
}

void object_form::keep_other_elements(pbx_api& pbx) {
    const auto id = guid_of_hex(update_.guid.value_or(""));
    const pbx_user* object = id ? pbx.users().find_user_by_guid(*id) : nullptr;
    if (!object)
        return;
    const size_t submitted = update_.others->size();
    for (const std::string& other : pbx.store().latest(*object).others) {
        const stored_xml stored(other);
        if (!stored.root().is("gw"))
            update_.others->push_back(other);
        else
            for (size_t i = 0; i < submitted; ++i)
                keep_newer_subscription((*update_.others)[i], stored.root());
    }
}

const char* object_form::complete_special_object() {
    const std::string_view type = given_["pseudo"];
    const pbx_pseudo_handler* handler = pbx_pseudo_handler::find(type);
    if (type.empty())
        update_.pseudo = "";
    if (!handler) // an object of an unknown type keeps its settings
        return nullptr;
    write_pseudo_common(echo(), *handler);
    const char* error = type == "loc" ? check_node() : nullptr;
    update_.pseudo = handler->type_xml(words_, special_error_).str();
    echo().add_xml(*update_.pseudo);
    return special_error_.empty() ? error : special_error_.c_str();
}

const char* object_form::check_node() const {
    const std::string name = update_.h323.value_or("");
    const bool has_number = !update_.e164.value_or("").empty();
    if (name.empty())
        return "Name needed for Node";
    if (name == "root")
        return has_number ? "No Number allowed for Root Node" : nullptr;
    return has_number ? nullptr : "Number needed for Node";
}

} // namespace tarv_os
