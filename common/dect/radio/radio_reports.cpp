#include "common/dect/radio/radio_reports.h"

#include "common/dect/radio/radio_parts.h"
#include "common/dect/radio/registration/master_table.h"
#include "common/os/log_events.h"

namespace tarv_os {

radio_reports::radio_reports(radio_parts& parts)
    : parts_(parts), timer_(parts.radio.self, [this] { send_status(); }) {}

// ---- State changes

// The text for the log, or null if nothing has changed.
const char* radio_reports::update_state(uint16_t state) {
    enum { sync_lost = 4, sync_gained, sync_gained_alternate, radio_busy, radio_not_busy };
    switch (state) {
    case sync_lost:
        return std::exchange(sync_, sync::lost) != sync::lost ? "Sync-Lost" : nullptr;
    case sync_gained:
        return std::exchange(sync_, sync::primary) != sync::primary ? "Sync-Gained" : nullptr;
    case sync_gained_alternate:
        return std::exchange(sync_, sync::alternate) != sync::alternate ? "Sync-Gained-Alternate"
                                                                        : nullptr;
    case radio_busy:
        return std::exchange(busy_, true) ? nullptr : "Radio-Busy";
    case radio_not_busy:
        return std::exchange(busy_, false) ? "Radio-Not-Busy" : nullptr;
    }
    return nullptr;
}

void radio_reports::on_link(const sig_event_link_info& e) {
    constexpr uint16_t with_text = 9;
    const text news = e.state == with_text ? e.info : text(update_state(e.state));
    if (e.state == with_text)
        info_ = e.info;
    send_to_all();
    serial* const log = parts_.users.log();
    const radio_context& radio = parts_.radio;
    if (radio.options.log && news && log)
        radio.self.send(*log,
                        log_event_packet_printf(radio.full_name, radio.self.level(), "%s", news));
}

void radio_reports::on_version(const vars_notify& e) {
    if (e.record && !e.record->str().empty())
        version_ = e.record->str();
    send_to_all();
}

// ---- To the masters

radio_status radio_reports::status() const {
    const radio_options& options = parts_.radio.options;
    radio_status status{.info = info_, .busy = busy_, .sync = radio_sync{}};
    if (options.follows_radios()) {
        status.sync->primary = std::to_string(options.sync_master);
        status.sync->alternate = std::to_string(options.alt_sync_master);
        status.sync->state = static_cast<int32_t>(sync_);
    } else {
        status.sync->master = true;
    }
    if (parts_.radio.knows_all_handsets())
        status.dect_version = version_;
    return status;
}

void radio_reports::send_status() {
    constexpr uint32_t least = 60, spread = 60; // seconds
    radio_status full = status();
    const radio_statistics& counted = parts_.radio.statistics;
    full.stats = radio_counters{.calls_in = counted.calls_in,
                                .calls_out = counted.calls_out,
                                .handovers = counted.handovers,
                                .failed_handovers = counted.handovers_cancelled};
    parts_.masters.send_to_primary(std::move(full));
    timer_.start((kernel::get_random() % spread + least) * ticks_per_second);
}

packet radio_reports::short_status() const {
    radio_status brief = status();
    const dectradio_reg* const primary = parts_.masters.primary();
    brief.region_code = primary ? primary->settings().region_code.view() : std::string_view();
    return write_dect_message(std::move(brief));
}

void radio_reports::send_to_others() {
    parts_.masters.send_to_others(short_status());
}

void radio_reports::send_to_all() {
    send_status();
    send_to_others();
}

// ---- To the administration

const char* radio_reports::sync_text() const {
    switch (sync_) {
    case sync::lost:
        return "down";
    case sync::primary:
        return "up";
    case sync::alternate:
        return "up-alt";
    }
    return "";
}

void radio_reports::reset_statistics() {
    parts_.radio.statistics = {.since = kernel::get_uptime()};
}

std::string radio_reports::statistics_xml() const {
    const radio_statistics& counted = parts_.radio.statistics;
    xml_body_writer document(xml_declaration::none, "radio-stats");
    document.root().number_attribute("time", kernel::get_uptime() - counted.since);
    const auto add = [&](const char* title, const char* name, uint32_t value) {
        document.root()
            .add("count")
            .attribute("text", title)
            .attribute("name", name)
            .number_attribute("value", value);
    };
    add("Calls In", "calls-in", counted.calls_in);
    add("Calls Out", "calls-out", counted.calls_out);
    add("Handover", "handovers", counted.handovers);
    add("Handover Canceled", "handovers-cancel", counted.handovers_cancelled);
    return document.str();
}

std::string radio_reports::call_counter_xml() const {
    xml_body_writer document(xml_declaration::none, "call-counter");
    document.root()
        .attribute("type", parts_.users.settings().uses_srtp() ? "srtp" : "rtp")
        .number_attribute("current", parts_.radio.streams.in_use())
        .number_attribute("max", parts_.radio.streams.limit());
    return document.str();
}

} // namespace tarv_os
