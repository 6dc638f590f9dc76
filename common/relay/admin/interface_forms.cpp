#include "common/lib/str.h"
#include "common/os/module.h"
#include "common/relay/admin/relay_forms.h"
#include "common/relay/admin/relay_xml.h"

namespace tarv_os {

static packet interfaces_done() {
    return packet(R"(<ifs state="ok"/>)");
}

packet relay_forms::submit(serial& requester, arguments words) {
    const form sent{requester, words.subspan(1), form_fields(words)};
    const std::string_view command = words[0];
    for (const interface_kind kind :
         {interface_kind::phys, interface_kind::sip, interface_kind::voip})
        if (command == lib_string("submit-%s", interface_kind_name(kind)))
            return submit_interface(sent, kind);
    if (command == "submit-maps")
        return submit_maps(sent);
    if (command == "submit-alias")
        return submit_alias(sent);
    if (command == "submit-route")
        return submit_route(sent);
    return command == "submit-cgpn" ? submit_cgpn(sent) : packet::empty_packet();
}

void relay_forms::config_result() {
    if (writer_.count_result())
        answer();
}

void relay_forms::answer() {
    writer_.answer(gk_, changed_.of_route ? changed_route_xml() : changed_interface_xml());
}

// The requester of a form gets its answer when all lines are stored. If a second form arrives
// before that, only the second requester would get an answer. So answer the first requester
// immediately, although the answer doesn't show the new settings yet.
void relay_forms::answer_previous(const serial& next) {
    if (!writer_.busy() || writer_.requester().get() == &next)
        return;
    changed_.shown = changed_.passwords_differ;
    answer();
}

// ---- The forms

// Each row of the form ends with the field "alias". In one of the forms, a field that is missing in
// a row has the value from the row before (`repeating`).
enum class alias_rows { each_alone, repeating };
static std::vector<interface_alias> aliases_of_form(arguments words, alias_rows rows) {
    static constexpr const char* fields[] = {"e164", "h323", "alias"};
    std::vector<interface_alias> aliases;
    interface_alias row;
    for (size_t at = 0;
         const auto field = str::args_next(words, at, fields, str::args_form::url_decoded);) {
        if (field->keyword == 0)
            row.number = field->value.value_or("");
        else if (field->keyword == 1)
            row.name = str::utf8_to_ucs2(field->value.value_or(""));
        else if (field->keyword == 2 && (!row.number.empty() || !row.name.empty()))
            aliases.push_back(rows == alias_rows::repeating ? row : std::exchange(row, {}));
    }
    return aliases;
}

packet relay_forms::submit_interface(const form& sent, interface_kind kind) {
    constexpr size_t max_aliases = 32;
    if (sent.is("Cancel"))
        return interfaces_done();
    const form_fields no_fields;
    interface_change change{&no_fields, "", std::vector<interface_alias>()};
    if (!sent.is("Delete"))
        change = {&sent.fields, std::nullopt, aliases_of_form(sent.words, alias_rows::each_alone)};
    if (kind == interface_kind::voip && change.aliases->size() > max_aliases)
        return packet(R"(<error text="Too many Aliases"/>)");
    const gk_interface* interface = interfaces_.find(str::to_id8(sent.fields["id"]));
    if (!interface || interface->settings().kind != kind)
        return interfaces_done();
    return change_interface(sent, *interface, change);
}

packet relay_forms::submit_alias(const form& sent) {
    const gk_interface* interface = interfaces_.find(str::to_id8(sent.fields["id"]));
    if (sent.is("Cancel") || !interface || interface->is_port())
        return interfaces_done();
    return change_interface(sent, *interface,
                            {.aliases = aliases_of_form(sent.words, alias_rows::repeating)});
}

// The form has several lists of maps. Each row of a list has the fields "ton", "in", "out", "plan"
// and, as its end, "map". The rows are followed by a field with the name of their list.
static std::string number_maps_of_form(arguments words) {
    static constexpr const char* fields[] = {"ton",     "in",      "out",      "plan",    "map",
                                             "cgpn-in", "cdpn-in", "cgpn-out", "cdpn-out"};
    constexpr int end_of_row = 4;
    std::array<std::string, end_of_row> row;
    std::string rows, lists;
    for (size_t at = 0;
         const auto field = str::args_next(words, at, fields, str::args_form::url_decoded);) {
        if (field->keyword > end_of_row && !rows.empty()) {
            lists += lib_string(" /%s%s", fields[field->keyword], std::exchange(rows, {}));
        } else if (field->keyword == end_of_row && row != decltype(row)()) {
            const auto [ton, in, out, plan] = std::exchange(row, {});
            rows += lib_string(" %s%s->%s%s%s", ton, in, out, plan.empty() ? "" : ":::", plan);
        } else if (field->keyword >= 0 && field->keyword < end_of_row && field->value) {
            row[field->keyword] = str::value_word(*field->value);
        }
    }
    return lists;
}

packet relay_forms::submit_maps(const form& sent) {
    const gk_interface* interface = interfaces_.find(str::to_id8(sent.fields["id"]));
    if (sent.is("Cancel") || !interface)
        return interfaces_done();
    return change_interface(sent, *interface, {.number_maps = number_maps_of_form(sent.words)});
}

// ---- Storing a change, and answering

packet relay_forms::change_interface(const form& sent, const gk_interface& interface,
                                     const interface_change& change) {
    // Registrations have no configuration line of their own.
    if (interface.settings().kind == interface_kind::reg)
        return interfaces_done();
    const gk_interface* registration = interface.registration();
    const written_interface line =
        write_interface({interface.settings(), interface.protocol(),
                         registration ? &registration->settings() : nullptr,
                         registration ? registration->protocol() : voip_protocol::none},
                        change);
    answer_previous(sent.requester);
    changed_ = {.shown = sent.is("Apply") || line.passwords_differ,
                .id = interface.id(),
                .passwords_differ = line.passwords_differ};
    writer_.write(
        gk_, &sent.requester,
        {lib_string("change %s %I%s", gk_.owner()->instance_name(), interface.id(), line.options)});
    return {};
}

packet relay_forms::changed_interface_xml() const {
    if (!changed_.shown)
        return interfaces_done();
    packet answer(lib_string(R"(<ifs%s fty="%s">)",
                             changed_.passwords_differ ? R"( error="password mismatch")" : "",
                             has_features_ ? "true" : "false"));
    answer.join(interfaces_xml(interfaces_, registrar_, {.id = changed_.id, .full = true}));
    answer.join(tone_sets_xml());
    answer.put_tail("</ifs>");
    return answer;
}

} // namespace tarv_os
