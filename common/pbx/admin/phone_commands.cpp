// The web administration's commands for calls and devices of users.
#include "common/pbx/admin/admin_session.h"
#include "common/pbx/admin/listings.h"
#include "common/pbx/legs/pbx_connector_api.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/record/record_xml.h"
#include "common/pbx/routing/automatic/wakeup_clock.h"
#include "common/pbx/routing/pbx_mobility_api.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_forks.h"
#include "common/pbx/users/user_registrations.h"
#include "common/pbx/users/user_table.h"

namespace tarv_os {

static pbx_user* named_user(const admin_line& line) {
    const user_table& users = line.pbx().users();
    if (const auto cn = line.value("/cn"))
        return users.find_user_by_cn(*cn);
    const auto name = line.value("/name");
    return name ? users.find_user_by_h323(*name) : nullptr;
}

// ---- makecall

constexpr const char* call_placed = "15";
constexpr const char* call_refused = "1";

// Makes the user's mobile dial the number when it next calls in. Without a hardware id, all of the
// user's mobiles do so.
static void preset_call(pbx_user& user, const std::optional<std::string>& hw,
                        const party_number& number) {
    for (pbx_fork& fork : user.forks().all())
        if (fork.mobility() && (!hw || fork.record().hw == *hw))
            fork.set_callthru(number);
}

static packet make_call(const admin_line& line) {
    pbx_user* user = named_user(line);
    const char* given = str::args_value(line.words, "/e164"); // not encoded: it may begin with '+'
    if (!user || str::view(given).empty())
        return packet(call_refused);
    const party_number number = party_number::from_text(given);
    const auto hw = line.value("/hw");
    const std::string request = line.value("/req").value_or("callback");
    if (request == "callthru") {
        preset_call(*user, hw, number);
        return packet("<ocprotocol version=\"1\"><response>ok</response>"
                      "<action cmd=\"call\"></action></ocprotocol>");
    }

    const user_registrations& phones = user->registrations();
    const bool is_registered = hw ? phones.find_device(*hw) != nullptr : !phones.empty();
    if (request != "callback" || is_registered) // only a mobile is called back
        return packet(call_refused);
    const pbx_connector_api* leg = device_call(
        *user, hw.value_or(""),
        {.cgpn = user->calling_number(), .cdpn = number, .source_email = user->address().h323});
    return packet(leg && !leg->ended() ? call_placed : call_refused);
}

static const pbx_admin_command makecall_command("makecall", allowed_to::everybody, make_call);

// ---- Others

static const pbx_admin_command
    control_command("control", allowed_to::everybody, [](const admin_line& line) {
        pbx_user* user = named_user(line);
        const bool taken = user && device_cmd(*user, line.value("/hw").value_or(""), line.words);
        if (!str::args_value(line.words, "/oc"))
            return packet("<control/>");
        return packet(lib_string("<ocprotocol version=\"1\"><response>%s</response></ocprotocol>",
                                 taken ? "ok" : "not found"));
    });

static const pbx_admin_command
    execute_command("execute", allowed_to::everybody, [](const admin_line& line) {
        const auto cn = line.value("/cn");
        pbx_user* user = cn ? line.pbx().users().find_user_by_cn(*cn) : nullptr;
        const bool found =
            user && line.pbx().wakeups().run_wakeup(*user, line.value("/wakeup").value_or(""));
        return packet(found ? "<wakeup ret=\"ok\"/>" : "<wakeup/>");
    });

static const pbx_admin_command
    submit_call_command("submit-call", allowed_to::everybody, [](const admin_line& line) {
        const bool clears = str::args_value(line.words, "/clear");
        const auto conference = guid_of_hex(line.value("/conf").value_or(""));
        const bool releases =
            clears && conference && line.session.rights().level != admin_level::view;

        packet page(clears || str::args_value(line.words, "/cancel") ? "<show state=\"ok\">"
                                                                     : "<show>");
        xml_call(page, line.pbx(), str::to_unsigned(line.value("/id").value_or("")),
                 releases ? &*conference : nullptr);
        page.put_tail("</show>");
        return page;
    });

} // namespace tarv_os
