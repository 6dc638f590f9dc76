#include "common/dect/users/directory_status.h"

#include "common/dect/users/handsets/radio_distribution.h"
#include "common/dect/users/users_context.h"
#include "common/lib/document/xml_body.h"
#include "common/os/debug.h"
#include "common/os/log_events.h"

namespace tarv_os {

constexpr char replicator[] = "LDAPREP0";

static bool is_settled(std::string_view status) {
    return status == "Disabled" || status == "Completed";
}

static bool is_enabled(std::string_view status) {
    return status != "Disabled" && status != "Stopped";
}

directory_status::directory_status(users_context& database) : database_(database) {
    if (!the_vars)
        return;
    const auto watch = [&](const char* variable, users_variable context) {
        the_vars->watch(replicator, variable, -1, database_.self, static_cast<context_t>(context));
        return the_vars->read(replicator, variable);
    };
    if (const auto status = watch("STATUS", users_variable::directory_status)) {
        settled_ = is_settled(status->str());
        enabled_ = is_enabled(status->str());
    }
    read_local_attributes(watch("LOCAL-ATTRS", users_variable::local_attributes));
}

bool directory_status::allows_subscribing() const {
    return settled_ && database_.device.roles.master;
}

void directory_status::on_status(const vars_notify& e) {
    const std::string_view status = e.record ? e.record->str() : std::string_view();
    const bool could_subscribe = allows_subscribing();
    settled_ = is_settled(status);
    enabled_ = e.record && is_enabled(status);
    if (settled_ != could_subscribe) {
        report(!settled_);
        if (database_.start.radios_know_all_handsets())
            database_.radios.send_system_config();
    }
    database_.self.trace("DECTUSERS: LDAPREP0 status: %s, subscribing is %sallowed.", status,
                         settled_ ? "" : "not ");
}

void directory_status::report(bool fault) {
    constexpr uint32_t code = 0x30001;
    serial* log = database_.log.get();
    const text source = lib_string("%s: LDAP replicator", database_.instance_name);
    if (log && fault)
        database_.self.send(
            *log, log_event_alarm{
                      .code = code,
                      .message = "The LDAP replicator is configured, but it is not connected.\n"
                                 "It is not possible to login or logout handsets.",
                      .source = source});
    else if (log)
        database_.self.send(*log, log_event_clear_alarm{.code = code, .source = source});
}

void directory_status::on_local_attributes(const vars_notify& e) {
    read_local_attributes(e.record);
}

void directory_status::read_local_attributes(const std::optional<vars_record>& value) {
    local_attributes_ = value ? value->str() : std::string_view();
    const xml_body_reader document(local_attributes_);
    ipei_is_local_ = std::ranges::any_of(
        document.root("attrs").children("attr"),
        [](const xml_body_element& each) { return each.attribute("name") == "ipei"; });
}

} // namespace tarv_os
