#include "common/protocol/dummysig/dummysig_soap_text.h"

#include "common/voip/fty_event.h"
#include "common/voip/media/coder.h"

#include <algorithm>

namespace tarv_os {

static std::string characters(const octets& from) {
    return {from.begin(), from.end()};
}

std::string printable_text(const octets& display) {
    std::string text = characters(display);
    std::erase_if(text, [](char c) { return static_cast<uint8_t>(c) < 32 || c == 127; });
    return text;
}

// ---- User-user information: the protocol discriminator, then the data

constexpr char ia5_characters = 3;

std::string user_user_text(const octets& user_user) {
    std::string text = characters(user_user);
    if (!text.empty())
        text[0] = text[0] == ia5_characters || text[0] == '!' ? '!' : '*';
    return text;
}

octets user_user_from_text(str::view text) {
    if (text.empty())
        return {};
    constexpr size_t most = 127;
    std::string made(text.substr(0, 1 + most));
    made[0] = made[0] == '!' ? ia5_characters : 0;
    return {made.data(), made.size()};
}

// ---- Keypad

std::string keypad_text(const octets& keypad) {
    std::string text = characters(keypad);
    std::ranges::replace(text, recall_key, 'R');
    return text;
}

octets keypad_from_text(str::view text) {
    constexpr size_t most = 31;
    std::string made(text.substr(0, most));
    std::ranges::replace(made, 'R', recall_key);
    return made.empty() ? octets() : octets(made);
}

// ---- Facilities

std::string facility_text(const packet_list& facilities) {
    std::string text;
    for (const event& facility : fty_packets_to_events(facilities)) {
        if (facility.is<fty_event_tarvelonics_handover>())
            text += "handover:0";
        else if (facility.is<fty_event_tarvelonics_handover_result>())
            text += "handover-result:0";
        else if (facility.is<fty_event_tarvelonics_handover_complete>())
            text += "handover-complete:0";
    }
    return text;
}

static std::string_view cut_item(std::string_view& group) {
    return str::trim(str::take_until(group, "."));
}

static uint16_t cut_number(std::string_view& groups) {
    std::string_view group = str::take_until(groups, ":");
    return static_cast<uint16_t>(str::to_unsigned(cut_item(group)));
}

static fty_party cut_party(std::string_view& groups) {
    std::string_view group = str::take_until(groups, ":");
    const std::string_view number = cut_item(group);
    const std::string_view name = cut_item(group);
    const std::string_view id = cut_item(group);
    return fty_party::from_text(number, name, text::unless_empty(id));
}

// Initialisers are evaluated in order, so the members below consume the groups in that order.
static event facility_from_text(std::string_view name, std::string_view groups) {
    if (name == "handover")
        return fty_event_tarvelonics_handover{};
    if (name == "handover-result")
        return fty_event_tarvelonics_handover_result{};
    if (name == "handover-complete")
        return fty_event_tarvelonics_handover_complete{};
    if (name == "leg1")
        return fty_event_diverting_leg1{.reason = cut_number(groups),
                                        .subscription_option = cut_number(groups),
                                        .nominated = cut_party(groups),
                                        .redirecting = cut_party(groups)};
    if (name == "reroute") {
        const uint16_t reason = cut_number(groups);
        const uint16_t counter = cut_number(groups);
        return fty_event_diversion_callreroute{.last_rerouting = cut_party(groups),
                                               .called = cut_party(groups),
                                               .calling = cut_party(groups),
                                               .original_called = cut_party(groups),
                                               .reason = reason,
                                               .counter = counter};
    }
    return {};
}

packet_list facilities_from_text(str::view text) {
    packet_list facilities;
    for (std::string_view rest = text; !rest.empty();) {
        std::string_view entry = str::take_until(rest, ",");
        if (entry.find(':') == entry.npos)
            continue;
        const std::string_view name = str::take_until(entry, ":");
        if (event facility = facility_from_text(name, entry))
            facilities.add(event_to_packet(std::move(facility)));
    }
    return facilities;
}

// ---- T.38 control values: data type and speed, or from 128 on an indication

constexpr struct {
    uint16_t control;
    const char* name;
} t38_controls[] = {
    {0, "t38-speed-v21"},
    {1, "t38-speed-v27-2400"},
    {2, "t38-speed-v27-4800"},
    {3, "t38-speed-v29-7200"},
    {4, "t38-speed-v29-9600"},
    {5, "t38-speed-v17-7200"},
    {6, "t38-speed-v17-9600"},
    {7, "t38-speed-v17-12000"},
    {8, "t38-speed-v17-14400"},
    {128, "t38-ind-no-signal"},
    {129, "t38-ind-cng"},
    {130, "t38-ind-ced"},
    {131, "t38-ind-v21"},
    {132, "t38-ind-v27-2400"},
    {133, "t38-ind-v27-4800"},
    {134, "t38-ind-v29-7200"},
    {135, "t38-ind-v29-9600"},
    {136, "t38-ind-v17-7200"},
    {137, "t38-ind-v17-7200-long"},
    {138, "t38-ind-v17-9600"},
    {139, "t38-ind-v17-9600-long"},
    {140, "t38-ind-v17-12000"},
    {141, "t38-ind-v17-12000-long"},
    {142, "t38-ind-v17-14400"},
    {143, "t38-ind-v17-14400-long"},
    {0, "t38-hdlc"}, // accepted in requests, but never reported
    {256, "t38-hdlc-sigend"},
    {512, "t38-hdlc-fcs-ok"},
    {768, "t38-hdlc-fcs-bad"},
    {1024, "t38-hdlc-fcs-ok-sigend"},
    {1280, "t38-hdlc-fcs-bad-sigend"},
    {1536, "t38-t4-non-ecm"},
    {1792, "t38-t4-non-ecm-sigend"},
};

const char* t38_control_name(uint16_t control) {
    if (control == dtmf_control)
        return "r-dtmf";
    for (const auto& row : t38_controls)
        if (row.control == control)
            return row.name;
    return "";
}

uint16_t t38_control_from_name(str::view name) {
    for (const auto& row : t38_controls)
        if (row.name == name)
            return row.control;
    return no_number;
}

// ---- Codecs, by number

constexpr const char* coder_names[] = {
    "coder_undefined", "coder_g711_a",  "coder_g711_u",  "coder_g723_53", "coder_g723_63",
    "coder_g729",      "coder_g729a",   "coder_g729b",   "coder_g729ab",  "coder_g726_40",
    "coder_g726_32",   "coder_g726_24", "coder_g726_16", "coder_t38tcp",  "coder_t38udp",
    "coder_gsm",       "coder_dvi4",    "coder_lpc",     "coder_l16",     "coder_ilbc",
    "coder_speex",     "coder_dtmf",    "coder_cn",
};

uint16_t soap_coder_from_name(str::view name) {
    const auto* found = std::ranges::find(coder_names, name);
    return found == std::end(coder_names) ? no_number : static_cast<uint16_t>(found - coder_names);
}

} // namespace tarv_os
