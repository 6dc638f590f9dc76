#include "common/pbx/forms/forms_message.h"

namespace tarv_os {

// Calls `field` for each field that events of this type have, and returns the size of the event. 0
// if the type has no fields.
template <class Record, class Field>
static uint32_t for_fields(Record& e, Field field) {
    switch (e.type) {
    case forms_event_record::app_state:
        field("up", e.up);
        field("idle", e.idle);
        return 10;
    case forms_event_record::app_input:
        field("code", e.code);
        field("flag", e.flag);
        field("bank", e.bank);
        return 11;
    case forms_event_record::pressed:
        field("long_press", e.long_press);
        return 13;
    case forms_event_record::screen_left:
        field("discard", e.discard);
        return 9;
    }
    return 0;
}

packet forms_event_message(const text& object, const forms_event_record& e) {
    return forms_message(object, "forms_event", [&](soap_writer& message) {
        message.put_int("event_type", e.type).put_int("event_size", e.size);
        for_fields(e, [&](const char* name, auto value) {
            if constexpr (std::is_same_v<decltype(value), bool>)
                message.put_bool(name, value);
            else
                message.put_int(name, value);
        });
    });
}

void read_forms_event_fields(const soap_reader& message, forms_event_record& e) {
    e.size = for_fields(e, [&](const char* name, auto& value) {
        if constexpr (std::is_same_v<decltype(value), bool&>)
            value = message.get_bool(name);
        else
            value = static_cast<uint8_t>(message.get_int(name));
    });
}

} // namespace tarv_os
