#include "test/unit/rig/relay_rig.h"

#include "common/os/log_events.h"

namespace tarv_os {

started_relay::started_relay(std::vector<std::string> lines, start how)
    : serial("STORE"), stack_(start_module<fake_stack>("test_fake_stack", how.name + "-VOIP")),
      log_(start_module<event_recorder<>>("test_recording_log", how.name + "-LOG")),
      records_(start_module<event_recorder<>>("test_recording_log", how.name + "-CDR")),
      start_line_(lib_string("0 %s 0 %s-LOG %s-CDR - %s %s %s",
                             how.voip.empty() ? how.name + "-VOIP" : how.voip, how.name, how.name,
                             how.dns, how.video, how.options)),
      lines_(std::move(lines)), module_(start_module<modular>("relay", how.name, start_line_)) {
    read_lines();
    serial_queue_run();
}

started_relay::~started_relay() {
    module_.reset();
    serial_queue_run();
}

// ---- The store

void started_relay::read_lines() {
    for (const std::string& line : lines_)
        modman::cmd_cmdline(lib_string("%s %s", module_->instance_name(), line).c_str());
}

void started_relay::update(std::vector<std::string> lines, const std::string& more_options) {
    lines_ = std::move(lines);
    std::string start_line =
        lib_string("%s %s %s", module_->instance_name(), start_line_, more_options);
    module& kind = *module::find("relay");
    kind.update(lib_tokenize(start_line.data(), 100).words, *module_);
    read_lines();
    kind.query(0, *module_);
}

void started_relay::change_line(std::string_view id_and_options) {
    const std::string id(id_and_options.substr(0, id_and_options.find(' ')));
    for (std::string& line : lines_)
        if ((line + ' ').substr(line.find(' ') + 1).starts_with(id + ' '))
            line = line.substr(0, line.find(" /")).append(id_and_options.substr(id.size()));
}

void started_relay::serial_event(serial* sender, event& e) {
    if (const auto* result = e.as<module_event_cmd_result>())
        answer_ = result->data.str();
    const auto* config = e.as<module_event_config>();
    if (!config)
        return;
    const std::string line = config->data.str();
    if (const auto change =
            str::after_prefix(line, lib_string("change %s ", module_->instance_name())))
        change_line(*change);
    else if (line.starts_with("activate"))
        update(lines_);
    send(sender, module_event_config_result{config->context});
}

std::string started_relay::command(const std::string& words) {
    send(*module_, module_event_cmd{.data = packet(" " + words)});
    serial_queue_run();
    return std::exchange(answer_, {});
}

// ---- The peers

fake_signaling& started_relay::line(std::string_view interface) const {
    serial_queue_run();
    // The stack creates one signaling for each line with an interface, in the same order.
    context_t slot = 0;
    for (const std::string& line : lines_) {
        if (!line.starts_with("gateway "))
            continue;
        if (line.starts_with(lib_string("gateway %s ", interface)))
            break;
        ++slot;
    }
    for (auto at = stack_->signalings.rbegin(); at != stack_->signalings.rend(); ++at)
        if ((*at)->config.context == slot)
            return **at;
    fail(lib_string("%s has no signaling", interface).c_str());
}

sig_event_setup started_relay::setup_to(std::string_view target, std::vector<event> facilities) {
    return {.cgpn = party_number::from_text("10"),
            .cdpn = party_number::from_text(target),
            .sending_complete = true,
            .facilities = event_to_packet(std::move(facilities)),
            .media = app_media(channels_command::proposal)};
}

std::string started_relay::calls_with_one_party() {
    packet dump;
    mem_client_dump("relay_entity", dump);
    const std::string text = dump.str();
    std::string found;
    for (size_t at = 0, next; (at = text.find("| state ", at)) != text.npos; at = next) {
        next = text.find("| state ", at + 1);
        const std::string call = text.substr(at, next == text.npos ? next : next - at);
        const bool rings_or_talks = str::is_one_of(call[9], "34");
        const auto lacks = [&](const char* leg) {
            return str::contains(call, lib_string("%s connector: call 0 ", leg)) &&
                   !str::contains(call,
                                  lib_string("%s connector: call 0 | channel 0 | id * ", leg));
        };
        if (rings_or_talks && lacks("call") != lacks("accept"))
            found += call;
    }
    return found;
}

static std::string take_log_lines(event_recorder<>& log) {
    serial_queue_run();
    std::string lines;
    for (const event& e : log.events)
        if (const auto* line = e.as<log_event_packet>())
            lines += line->data.str() + '\n';
    log.forget();
    return lines;
}

std::string started_relay::logged() {
    return take_log_lines(*log_);
}

std::string started_relay::recorded() {
    return take_log_lines(*records_);
}

} // namespace tarv_os
