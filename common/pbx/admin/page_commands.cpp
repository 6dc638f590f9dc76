// Lookup commands of the web administration.
#include "common/pbx/admin/listings.h"
#include "common/pbx/admin/pbx_admin.h"
#include "common/pbx/admin/pbx_secrets.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/record/record_xml.h"
#include "common/pbx/settings/pbx_settings.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_identity.h"
#include "common/pbx/users/user_table.h"
#include "common/protocol/http/httpfile.h"

namespace tarv_os {

static packet in_element(const char* name, packet content) {
    if (content.empty())
        return packet(lib_string("<%s/>", name));
    content.put_head(lib_string("<%s>", name));
    content.put_tail(lib_string("</%s>", name));
    return content;
}

static const pbx_admin_command
    info_command("info", allowed_to::everybody, [](const admin_line& line) {
        packet found;
        if (const auto node = line.value("/node-users"))
            xml_node_users(found, line.pbx(), *node, line.session.sees_secrets());
        if (line.value("/reg-parms"))
            xml_reg_parms(found, line.pbx());
        return in_element("info", std::move(found));
    });

static const pbx_admin_command
    search_command("search", allowed_to::everybody, [](const admin_line& line) {
        packet found;
        const auto cn = line.value("/cn");
        const user_table& users = line.pbx().users();
        for (const pbx_user* user = cn ? users.first_user_from(*cn) : nullptr;
             user && !str::n_utf8_casecmp(user->cn(), *cn, cn->size());
             user = users.next_user_by_cn(user->cn()))
            append_xml(found, "user", [&](xml_body_node node) {
                node.attribute("guid", hex_of_bytes(user->record().guid))
                    .attribute("cn", user->cn());
            });
        return in_element("search", std::move(found));
    });

static const pbx_admin_command
    show_object_command("show-object", allowed_to::everybody, [](const admin_line& line) {
        const user_table& users = line.pbx().users();
        const auto id = guid_of_hex(line.value("/guid").value_or(""));
        const pbx_user* object = id ? users.find_user_by_guid(*id) : nullptr;
        if (!object)
            object = users.find_user_by_cn(line.value("/cn").value_or(""));
        packet page;
        append_xml(page, "show", [&](xml_body_node show) {
            const xml_body_node user = object ? show.add("user") : show;
            for (const char* word : line.words)
                if (object && str::view(word) == "/devices")
                    for (const device_record& device : object->identity().devices())
                        add_record(user, device);
        });
        return page;
    });

// Contents of the frame around the pages. The menu comes from a file.
static packet page_frame(const admin_line& line) {
    pbx_api& pbx = line.pbx();
    const auto word = [&](const char* option) {
        return str::view(str::args_value(line.words, option));
    };
    packet frame;
    append_xml(frame, "info", [&](xml_body_node info) {
        info.attribute("cn", str::escape_quotes(line.session.login_cn()))
            .attribute("login-ref", line.session.admin().login_page())
            .attribute("sel", str::args_value(line.words, "/sel"))
            .text_if_any("m1", word("/m1"))
            .text_if_any("m2", word("/m2"))
            .text_if_any("m3", word("/m3"))
            .text_if_any("help", word("/help"));
        info.add("modes").attribute("modes",
                                    lib_string("%s%s%s", pbx.is_started() ? "!started" : "",
                                               pbx.secrets().has_password() ? "!pwd" : "",
                                               pbx.settings().is_dyn_instance ? "!dyn" : ""));
        if (const httpfile* menu = httpfile::find(word("/menu")))
            info.add_xml(menu->content);
    });
    return frame;
}

static const pbx_admin_command xml_modes_command("xml-modes", allowed_to::everybody, page_frame);

} // namespace tarv_os
