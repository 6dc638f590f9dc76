#include "common/voip/sig_event.h"

#include "common/lib/str.h"
#include "common/os/debug.h"
#include "test/doubles/test_signal.h"
#include "test/events/voip_values.h"

#include <unordered_map>

namespace tarv_os {

static const plain_forms<
    sig_event_listen, sig_event_listen_cancel, sig_event_listen_cancel_complete,
    sig_event_accept_complete, sig_event_bind, sig_event_progress, sig_event_conn_ack,
    sig_event_hold, sig_event_hold_ack, sig_event_hold_rej, sig_event_retrieve,
    sig_event_retrieve_ack, sig_event_retrieve_rej, sig_event_transfer, sig_event_status_inq,
    sig_event_status, sig_event_register, sig_event_cei_facility, sig_event_cei_disconnect,
    sig_event_cei, sig_event_media_info, sig_event_link_info>
    sig_forms;

// ---- Values of signalling events

// Reads a signal element. An empty attribute means no signal.
static void test_read_attr(element<1>& out, const script_element& element, const char* name) {
    const char* value = element.attribute(name);
    if (value && *value)
        out = {static_cast<uint8_t>(str::to_unsigned(value))};
    else if (value)
        out = {};
}

static std::string script_value(const element<1>& value) {
    return value.empty() ? "" : std::to_string(value.octets[0]);
}

// Reads a text and cuts it off after 31 characters. An empty text equals a missing one.
static octets read_text(const char* value) {
    return pstring_from_text(value, 32);
}

static void test_read_attr(octets& out, const script_element& element, const char* name) {
    if (const char* value = element.attribute(name))
        out = read_text(value);
}

static std::string characters(const octets& value) {
    return {reinterpret_cast<const char*>(value.data()), value.size()};
}

static std::string script_value(const octets& value) {
    const std::string written = characters(value);
    return read_text(written.c_str()) == value ? written : "";
}

static void display_unless_empty(script_fields& f, octets& field) {
    const octets sent = field;
    f("dsp", field, as::compared_apart);
    f.compare("dsp", !field || field == sent);
}

// Compares only the cause value. In a script, 0 matches any value.
static void cause(script_fields& f, cause_ie& field) {
    f.write("cause", field.value());
    const cause_ie sent = field;
    uint8_t value = 0;
    test_read_attr_u8(value, f.element(), "cause");
    if (f.element().has("cause"))
        field = cause_ie::of(value);
    f.compare("cause", field.value() == 0 || field.value() == sent.value());
}

// Without the attributes "pd" and "uui" in the script, the event must have no user-user data.
static void user_user(script_fields& f, octets& field) {
    if (field) {
        f.write("pd", field.data()[0]);
        f.write("uui", characters(field).substr(1));
    }
    const octets sent = std::exchange(field, test_read_user_user(f.element()));
    uint8_t discriminator = 0;
    test_read_attr_u8(discriminator, f.element(), "pd");
    const bool is_empty_text = !field && f.element().has("pd") && sent == octets(&discriminator, 1);
    f.compare("uui", sent == field || is_empty_text);
}

static packet_list read_faststart(const script_fields& f, packet_list otherwise) {
    const script_element list = f.element().child("faststart");
    if (!list)
        return otherwise;
    packet_list proposals;
    for (script_element at = list.first_child(); at; at = at.next_sibling())
        if (packet proposal = test_read_packet(at))
            proposals.add(std::move(proposal));
    return proposals;
}

static void faststart(script_fields& f, packet_list& field, as how = as::plain) {
    if (!field.empty() && !(how & as::not_compared)) {
        script_source list("faststart");
        for (const packet& proposal : field)
            list.child(test_packet_source("proposal", proposal));
        f.write_child(list.str());
    }
    const packet_list sent = std::exchange(field, read_faststart(f, field));
    if (how & as::not_compared)
        return;
    f.compare("faststart", sent.empty() == field.empty());
    for (size_t i = 0; i < std::min(sent.size(), field.size()); ++i)
        f.compare("fastfast", test_packet_equal(sent[i], field[i]));
    f.compare("faststart presence", sent.size() == field.size());
}

static void media(script_fields& f, call_media& media) {
    read_channels(f, "channels", media.channels);
    f("channels_cmd", media.command, as::flags);
    f("channel", media.channel);
}

// Names the differing field in the report, with other words than in the script where needed.
static void report_mismatch(const script_fields& f) {
    static const std::unordered_map<std::string_view, const char*> other_words = {
        {"sending_complete", "sending complete"},
        {"source_email", "source email"},
        {"dest_email", "destination email"},
        {"in_band_info", "in-band info"},
    };
    if (!f.difference())
        return;
    const auto other = other_words.find(f.difference());
    debug::printf("%s mismatch", other == other_words.end() ? f.difference() : other->second);
}

// ---- Calls

static const script_form sig_accept([](sig_event_accept& e, script_fields& f) {
    if (const char* user = f.element().attribute("call-user"))
        e.taker = object_of_user<call>(user);
});

static const script_form sig_setup([](sig_event_setup& e, script_fields& f) {
    read_facilities(f, e.facilities);
    f("cgpn", e.cgpn);
    f("cdpn", e.cdpn);
    f("cgps", e.cgps);
    f("cdps", e.cdps);
    f("sending_complete", e.sending_complete);
    f("source_email", e.source_email);
    f("dest_email", e.dest_email);
    f("channel", e.media.channel);
    read_channels(f, "channels", e.media.channels);
    f("channels_cmd", e.media.command, as::flags | as::not_compared);
    faststart(f, e.media.faststart);
    f("reference", e.reference);
    report_mismatch(f);
});

static const script_form sig_setup_ack([](sig_event_setup_ack& e, script_fields& f) {
    f("in_band_info", e.in_band_info);
    f("sig", e.signal);
    media(f, e.media);
    report_mismatch(f);
});

static const script_form sig_info([](sig_event_info& e, script_fields& f) {
    f("cdpn", e.cdpn);
    f("kp", e.keypad);
    f("sig", e.signal);
    f("dsp", e.display);
    f("cgpn", e.cgpn);
    f("sending_complete", e.sending_complete);
});

static const script_form sig_call_proc([](sig_event_call_proc& e, script_fields& f) {
    media(f, e.media);
    faststart(f, e.media.faststart);
});

static const script_form sig_alert([](sig_event_alert& e, script_fields& f) {
    media(f, e.media);
    faststart(f, e.media.faststart, as::not_compared);
    read_facilities(f, e.facilities, as::not_compared);
});

static const script_form sig_conn([](sig_event_conn& e, script_fields& f) {
    f("cn", e.cn);
    media(f, e.media);
    faststart(f, e.media.faststart);
});

static const script_form sig_channels([](sig_event_channels& e, script_fields& f) {
    media(f, e.media);
    faststart(f, e.media.faststart, as::not_compared);
});

static const script_form sig_disc([](sig_event_disc& e, script_fields& f) {
    user_user(f, e.user_user);
    cause(f, e.cause);
    display_unless_empty(f, e.display);
});

static const script_form sig_rel([](sig_event_rel& e, script_fields& f) {
    cause(f, e.cause);
    f("ect", e.transfer);
    user_user(f, e.user_user);
    read_facilities(f, e.facilities);
    display_unless_empty(f, e.display);
    f("more", e.more);
    if (str::view(f.difference()) == "fty")
        report_mismatch(f);
});

static const script_form sig_facility([](sig_event_facility& e, script_fields& f) {
    read_facilities(f, e.facilities);
});

static const script_form sig_user_info([](sig_event_user_info& e, script_fields& f) {
    user_user(f, e.user_user);
});

static const script_form sig_security_info([](sig_event_security_info& e, script_fields& f) {
    f("st_secure", e.st_secure);
});

} // namespace tarv_os
