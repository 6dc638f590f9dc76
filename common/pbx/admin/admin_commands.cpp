#include "common/pbx/admin/admin_commands.h"

#include "common/os/log_events.h"
#include "common/pbx/admin/admin_entry.h"
#include "common/pbx/admin/admin_request.h"
#include "common/pbx/admin/listings.h"
#include "common/pbx/admin/pbx_secrets.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/record/pbx_filter.h"
#include "common/pbx/record/record_xml.h"
#include "common/pbx/settings/pbx_links.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_registrations.h"
#include "common/pbx/users/user_table.h"
#include "common/protocol/soap/soap_appl.h"
#include "common/voip/ras_event.h"

namespace tarv_os {

// ---- The directory's answer

static packet reply_for(uint32_t result) {
    if (result == ldap_result::success)
        return packet(admin_reply::ok);
    const char* name = result == ldap_result::entry_already_exists ? "ENTRY_ALREADY_EXISTS" : "?";
    return packet(lib_string("<error title=\"ldap-error(%u),%s\"/>", result, name));
}

const char* admin_request::write(directory_write what) const {
    what.answered = [connection = serial_ref(&session)](uint32_t result) {
        soap_http_session::send_response(connection, reply_for(result));
    };
    pbx.store().write(std::move(what));
    return admin_reply::follows;
}

// ---- The PBX's own entry

static const char* write_admin_entry(const admin_request& request, admin_record record) {
    record.h323 = "admin";
    return request.write(admin_entry_write(std::move(record)));
}

static const char* write_limits(const admin_request& request, const admin_record& record) {
    const char* reply = write_admin_entry(request, record);
    request.pbx.store().set_limits(record);
    return reply;
}

static const char* password_command(const admin_request& request) {
    const text password = request.object.attribute("pwd");
    if (!password)
        return admin_reply::missing_password;
    if (password == hidden_password)
        return admin_reply::ok;

    pbx_secrets& secrets = request.pbx.secrets();
    admin_record record = next_admin_record(request.pbx);
    if (!secrets.has_key() && record.secrets.key)
        return secrets.open(record.secrets, password) ? admin_reply::ok
                                                      : admin_reply::wrong_password;
    if (!secrets.has_key())
        secrets.create(password);
    record.secrets = secrets.seal(record.secrets, password.view());
    return write_admin_entry(request, std::move(record));
}

static const char* filter_command(const admin_request& request) {
    if (!request.pbx.secrets().has_key())
        return admin_reply::unauthorized;
    const filter_record given = read_record<filter_record>(request.object);
    if (given.name.empty() || given.name.size() >= filter_record::max_name)
        return admin_reply::wrong_name;

    // The filters to which it leads are written with it, even if they are new.
    std::vector<filter_table::filter_ref> further;
    for (const filter_record::destination& each : given.destinations)
        if (each.leads_on())
            further.push_back(request.pbx.filters().acquire(each.next));

    admin_record record = next_admin_record(request.pbx);
    auto at = std::ranges::lower_bound(record.filters, given.name, {}, &filter_record::name);
    const bool exists = at != record.filters.end() && at->name == given.name;
    if (request.verb == admin_verb::add)
        request.pbx.filters().add_destinations(
            exists ? *at : *record.filters.insert(at, filter_record{given.name}), given);
    else if (request.verb == admin_verb::del && exists)
        record.filters.erase(at);
    else
        return admin_reply::wrong_name;
    return write_limits(request, record);
}

static const char* access_command(const admin_request& request) {
    if (request.verb == admin_verb::add && !has_valid_networks(request.object))
        return admin_reply::invalid_network;
    admin_record record = next_admin_record(request.pbx);
    if (request.verb == admin_verb::add)
        read_record(request.object, record.access.open);
    else if (request.verb == admin_verb::del)
        record.access.open = {};
    return write_limits(request, record);
}

static const char* incomplete_command(const admin_request& request) {
    if (!request.pbx.secrets().has_key())
        return admin_reply::unauthorized;
    return write_admin_entry(request, next_admin_record(request.pbx));
}

// ---- Changes

static const char* change_command(const admin_request& request) {
    static constexpr std::pair<std::string_view, const char* (*)(const admin_request&)> objects[] =
        {
            {"user", admin_user_command},       {"admin", password_command},
            {"filter", filter_command},         {"access", access_command},
            {"incomplete", incomplete_command},
        };
    if (!request.object)
        return admin_reply::missing_tag;
    for (const auto& [name, handle] : objects) {
        if (name != request.object.name())
            continue;
        if (!request.session.is_admin())
            return admin_reply::unauthorized;
        if (is_open_for_changes(request.pbx))
            return handle(request);
        request.session.send_response(reply_for(ldap_result::unavailable));
        return admin_reply::follows;
    }
    return admin_reply::unknown_tag;
}

// ---- Messages to endpoints

static const char* client_command(pbx_api& pbx, soap_http_session& session,
                                  xml_body_element client) {
    const text cn = client.attribute("cn"), id = client.attribute("guid");
    const text addr = client.attribute("addr"), message = client.content();
    const pbx_user* user = cn   ? pbx.users().find_user_by_cn(cn)
                           : id ? pbx.users().find_user_by_guid(bytes_of_hex<guid>(id))
                                : nullptr;
    if (!session.is_admin() && !(user && session.account().view() == user->cn()))
        return admin_reply::unauthorized; // an account reaches only its own endpoints
    if (!user || message.empty())
        return admin_reply::parameters_missing;

    for (pbx_registration* registration : user->registrations().all()) {
        const bool can_answer = registration->origin() == registration_origin::endpoint;
        if (!can_answer || (addr && str::to_ip(addr).address != registration->endpoint().addr))
            continue;
        registration->await_answer(session);
        registration->send(ras_event_non_standard_info{.context = registration->reference(),
                                                       .data = octets(message.view())});
        return admin_reply::follows;
    }
    return admin_reply::parameters_missing;
}

// ---- All commands

static const char* run_command(pbx_api& pbx, soap_http_session& session, xml_body_element command) {
    static constexpr std::pair<std::string_view, admin_verb> verbs[] = {
        {"add", admin_verb::add},
        {"del", admin_verb::del},
        {"modify", admin_verb::modify},
        {"add-attrib", admin_verb::add_attrib},
        {"del-attrib", admin_verb::del_attrib},
    };
    for (const auto& [name, verb] : verbs)
        if (name == command.name())
            return change_command({pbx, session, verb, command.first_child()});
    return command.is("client") ? client_command(pbx, session, command)
                                : admin_reply::unknown_command;
}

const char* admin_command(pbx_api& pbx, soap_http_session& session, const xml_io& document,
                          packet request) {
    const xml_body_element command(&document, document.get_tag(xml_io::none));
    if (command.is("show")) {
        session.send_response(
            xml_show(pbx, command, session.is_admin() ? with_secrets::yes : with_secrets::no));
        return admin_reply::follows;
    }
    const char* reply = run_command(pbx, session, command);
    std::string line = lib_string("PBX %a ", session.address()) + without_passwords(request.str());
    if (!session.is_admin()) // Any user can send commands, and must not start a new line.
        std::ranges::replace_if(
            line, [](char c) { return c == '\r' || c == '\n'; }, ' ');
    pbx.own_serial().send(pbx.links().log, log_event_packet{packet(line)});
    return reply;
}

} // namespace tarv_os
