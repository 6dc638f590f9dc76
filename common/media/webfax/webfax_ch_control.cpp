// Commands from the call layer to a fax channel, and reports back.
#include "common/lib/str.h"
#include "common/media/webfax/fax_url.h"
#include "common/media/webfax/webfax_ch.h"

namespace tarv_os {

void webfax_ch::channel_control(serial& sender, const packet& control) {
    if (state_ >= state::closing)
        return;
    call_control_ = &sender;
    const std::optional<fax_url_part> part = fax_url_part::read(control);
    if (!part)
        return;
    if (!part->more && str::equal_nocase(part->text, "CONNECTED"))
        return connect_timer_.start(6 * ticks_per_second);
    trace("webfax_ch::channel_control() call: 0x%X, data: 0x%X", static_cast<const void*>(&sender),
          static_cast<const void*>(&control));
    partial_url_ += part->text;
    if (!part->more)
        parse_url(std::exchange(partial_url_, {}));
}

// FILE?NAME=VALUE&...
void webfax_ch::parse_url(std::string_view url) {
    trace("webfax_ch::parse_url() url=%s", url);
    const std::string_view name = url.substr(0, url.find('?'));
    if (!name.empty() && name != file_name_ && !file_.exists()) {
        file_name_ = name;
        trace("webfax_ch::parse_url() new filename=%s", name);
    }
    for (url.remove_prefix(name.size()); !url.empty();) {
        const std::string_view argument = url.substr(1, url.find('&', 1) - 1);
        url.remove_prefix(1 + argument.size());
        if (!argument.empty())
            parse_argument(argument);
    }
    start();
}

void webfax_ch::parse_argument(std::string_view argument) {
    constexpr std::pair<const char*, fax_modems> modems[] = {{"modem=V27", fax_modems::v27},
                                                             {"modem=V29", fax_modems::v27_v29},
                                                             {"modem=V17", fax_modems::all}};
    const auto is = [&](const char* known) { return str::equal_nocase(argument, known); };
    trace("webfax_ch::parse_args() %.*s", argument.size(), argument);
    if (is("direction=incoming")) {
        set_direction(fax_direction::incoming);
    } else if (is("direction=outgoing")) {
        set_direction(fax_direction::outgoing);
    } else if (is("trace=true") || is("trace=false")) {
        trace = is("trace=true");
        trace("webfax_ch::parse_args() trace enabled.");
    } else if (is("disable-ECM")) {
        ecm_allowed_ = false;
    } else if (const auto line = str::after_prefix(argument, "header-line=")) {
        header_line_ = *line;
    } else if (const auto id = str::after_prefix(argument, "subscriber-id=")) {
        subscriber_id_ = *id;
        if (t30_)
            t30_->set_subscriber_id(*id);
    } else if (const auto* named =
                   std::ranges::find_if(modems, is, [](auto& m) { return m.first; });
               named != std::end(modems)) {
        modems_ = named->second;
        if (t30_)
            t30_->set_modems(modems_);
    } else {
        trace("webfax_ch::parse_args() unknown argument '%.*s'", argument.size(), argument);
    }
}

void webfax_ch::set_direction(fax_direction direction) {
    if (direction_ != fax_direction::unknown && direction_ != direction)
        return fail(fax_error_url("uui", "illegal direction change"));
    direction_ = direction;
    if (!file_name_.empty() && !file_.exists())
        file_.open(file_name_, direction);
}

// ---- Reports

void webfax_ch::send_text(std::string_view text) {
    for (channel_event_control& message : fax_url_part::write(text))
        send(call_control_, std::move(message));
}

// Failures are reported only after the procedure with the far side has ended.
void webfax_ch::fax_progress(const fax_report& report) {
    if (report.status == fax_status::aborted || report.status == fax_status::error)
        final_url_ = fax_progress_url(report);
    else
        send_text(fax_progress_url(report));
}

void webfax_ch::fax_ended() {
    hang_up();
    t30_.reset();
}

void webfax_ch::fail(std::string url) {
    final_url_ = std::move(url);
    hang_up();
}

void webfax_ch::hang_up() {
    send(std::exchange(call_control_, {}), fax_url_part::disconnect(final_url_));
}

} // namespace tarv_os
