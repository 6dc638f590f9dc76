#include "common/voip/ras_event.h"

#include "common/lib/str.h"
#include "test/doubles/test_signal.h"
#include "test/events/voip_values.h"

#include <cstring>

namespace tarv_os {

// Checks of these events compare only the type, except for messages between a DECT master and its
// radios.

static const plain_forms<
    ras_event_start, ras_event_stop, ras_event_stop_complete, ras_event_set_gk_id,
    ras_event_discovery, ras_event_discovery_confirm, ras_event_discovery_reject,
    ras_event_registration_reject, ras_event_registration_verify, ras_event_update,
    ras_event_registration_down, ras_event_unregister, ras_event_unregister_confirm,
    ras_event_registration_update, ras_event_non_standard_info>
    ras_forms;

static std::u16string widened(byte_view bytes) {
    return {bytes.begin(), bytes.end()};
}

// Each child "alias" is one entry of the list. Entries of an unknown type are skipped.
static void read_alias(script_fields& f, packet& list) {
    for (auto at = f.element().child("alias"); at; at = at.next_sibling("alias")) {
        const char* type = at.attribute("type");
        const std::string value = test_read_data(at).substr(0, 256);
        if (str::view(type) == "e164")
            alias_list_put(list, {alias_type::e164, value});
        else if (str::view(type) == "h323") // one character per byte, whatever the text's encoding
            alias_list_put(list, alias_entry::of_name(widened(value)));
        else
            remark(lib_string("no type of alias: %s", str::view(type)));
    }
}

static const script_form ras_registration([](ras_event_registration& e, script_fields& f) {
    f("context", e.context, as::not_compared);
    f("addr", e.addr, as::not_compared);
    f("port", e.port, as::not_compared);
    f("authenticated", e.authenticated, as::not_compared);
    if (const char* parameter = f.element().attribute("tarv-parameter"))
        e.parameter = octets(parameter, std::strlen(parameter));
    f("v6", e.v6, as::not_compared);
    f("flags", e.flags, as::flags | as::not_compared);
    read_alias(f, e.alias);
});

static const script_form ras_registration_confirm([](ras_event_registration_confirm& e,
                                                     script_fields& f) {
    f("context", e.context, as::not_compared);
    f("reference", e.reference, as::not_compared);
    if (const char* user = f.element().attribute("sig"))
        e.sig = object_of_user<signaling>(user);
    read_alias(f, e.alias);
    f("verify", e.verify, as::not_compared);
});

static const script_form ras_unregistration([](ras_event_unregistration& e, script_fields& f) {
    f("reference", e.reference, as::not_compared);
});

static const script_form ras_registration_up([](ras_event_registration_up& e, script_fields& f) {
    f("addr", e.addr, as::not_compared);
});

static const script_form ras_tarvelonics_data([](ras_event_tarvelonics_data& e, script_fields& f) {
    f("reference", e.reference, as::not_compared);
    f("cmd", e.cmd);
    const packet sent = e.data;
    if (const std::string message = sent.str(); message.find('\0') == message.npos)
        f.write("data", message);
    if (const char* message = f.element().attribute("data"))
        e.data = packet(std::string_view(message));
    f.compare("data", test_same_bytes(sent, e.data));
});

} // namespace tarv_os
