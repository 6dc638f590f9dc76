#include "common/dect/dect_registration.h"
#include "common/dect/radio/dectradio.h"
#include "common/dect/setting_options.h"

namespace tarv_os {

void dectradio::form_option_unknown(arguments group, config_lines& lines) {
    if (extra_masters_.form_field(group, lines.add) || str::view(group[0]) != "/master-pwd" ||
        !password_.form_field(group))
        return;
    password_changed_ = reset_required = true;
}

static void address_if_any(xml_body_node element, const char* name, const ip_addr& addr) {
    if (!ip_addr_is_any(addr))
        element.attribute(name, lib_string("%a", addr));
}

static void write_reason(xml_body_node element, uint16_t reason) {
    if (reason)
        element.attribute("reason-code", lib_string("0x%x", reason))
            .attribute("reason", dect_reason_text(reason));
}

packet dectradio::xml_info(arguments words) {
    xml_io document;
    const xml_body_node info = xml_body_node(document, xml_io::none).add("info");
    xml_form(document, info.index(), words);
    const dectradio_reg* const primary = masters_.primary();
    info.attribute("master-pwd", password_.value() ? hidden_password : "")
        .attribute("rfpi", activation_.identity())
        .number_if_any("max-rtp-calls", start_.streams)
        .number_if_any("max-srtp-calls", start_.srtp_streams)
        .attribute("region-code",
                   primary ? primary->settings().region_code.view() : std::string_view());
    write_masters(info);
    info.attribute("sync", reports_.sync_text());
    write_connection(info);
    info.flag("master-id-error", masters_.any_id_conflict());
    for (const auto& each : masters_.discovery().masters()) {
        const master_link& link = each->link();
        const xml_body_node uninit = info.add("uninit");
        address_if_any(uninit, "master-ip", each->master);
        uninit.attribute("state", link.registered() ? "Up" : "Down");
        write_reason(uninit, link.reason());
    }
    parts_.users.write_settings_form(document, info.index());
    if (primary)
        info.attribute("record-url", primary->settings().record);
    if (const auto modes = kernel::get_mode(full_name(), "xml-modes"))
        info.add_xml(*modes);
    return document.encode();
}

void dectradio::write_masters(xml_body_node info) const {
    for (const extra_master& each : extra_masters_.all()) {
        const xml_body_node add = info.add("add").attribute("name", each.name);
        add.text_if_any("pwd", each.password.empty() ? "" : hidden_password);
        address_if_any(add, "ip", each.addr);
        address_if_any(add, "alt-ip", each.alternate);
        const auto is_its = [&](const auto& one) { return one->configured_address() == each.addr; };
        const auto found = std::ranges::find_if(masters_.others(), is_its);
        if (found != masters_.others().end())
            add.text_if_any("master-id", (*found)->profile().id())
                .flag("master-id-error", masters_.id_conflict(**found))
                .flag("connected", (*found)->link().registered());
    }
}

void dectradio::write_connection(xml_body_node info) const {
    const dectradio_reg* const primary = masters_.primary();
    if (options_.disable) {
        info.attribute("status", "Radio is disabled.");
    } else if (ip_addr_is_any(options_.master)) {
        info.attribute("status", "Radio is not configured and in discovery mode.");
    } else if (primary && primary->link().registered()) {
        info.attribute("reg", lib_string("%a", primary->link().address()))
            .attribute("bc-reg", lib_string("%a", primary->broadcast_address()));
    } else if (primary) {
        info.attribute("status", "No connection to the Master.");
        write_reason(info, primary->link().reason());
    }
}

} // namespace tarv_os
