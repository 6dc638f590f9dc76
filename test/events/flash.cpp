#include "common/os/flash_events.h"

#include "test/script_form.h"

namespace tarv_os {

// Compares only the bytes of the record, so that a missing packet equals an empty one.
static void record(flash_event_create_record& e, script_fields& f) {
    const packet sent = e.data;
    f("data", e.data, as::compared_apart);
    f.compare("data", sent.str() == e.data.str());
    f("context", e.context, as::not_compared);
}

static const script_form<flash_event_collect_records> collect("flash_event_collect_records");
static const script_form<flash_event_collect_records_result>
    collected("flash_event_collect_records_result");
static const script_form<flash_event_create_record> create("flash_event_create_record", record);
static const script_form created("flash_event_create_record_result",
                                 [](flash_event_create_record_result& e, script_fields& f) {
                                     f("data", e.data, as::not_compared);
                                     f("rec_id", e.record, as::not_compared);
                                     f("context", e.context, as::not_compared);
                                 });

} // namespace tarv_os
