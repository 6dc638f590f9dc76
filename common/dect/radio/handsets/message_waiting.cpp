#include "common/dect/radio/handsets/message_waiting.h"

#include "common/dect/radio/handsets/air_relay.h"
#include "common/dect/radio/radio_parts.h"
#include "common/lib/str.h"

namespace tarv_os {

constexpr uint32_t settling_time = 250;

std::optional<waiting_messages> waiting_messages::read(const text& features) {
    constexpr std::string_view key = "mwi=";
    for (const std::string_view feature : str::split(features)) {
        if (!feature.starts_with(key))
            continue;
        std::string_view rest = feature.substr(key.size());
        waiting_messages found;
        for (uint8_t* number : {&found.sequence, &found.shown, &found.count}) {
            const auto value = str::to_decimal(rest);
            if (!value)
                return std::nullopt;
            *number = static_cast<uint8_t>(*value);
            const size_t colon = rest.find(':');
            rest = colon == rest.npos ? "" : rest.substr(colon + 1);
        }
        if (!rest.empty())
            found.number = party_number::from_text(rest);
        return found;
    }
    return std::nullopt;
}

void message_waiting::notify(const dectlocalendpoint& handset) {
    if (const auto state = waiting_messages::read(handset.fc))
        parts_.air.send_to_air(sig_event_dect_mwi{.ref = handset.reference,
                                                  .seq = state->sequence,
                                                  .ack = state->shown,
                                                  .num = state->count,
                                                  .number = state->number});
}

void message_waiting::notify_soon(const dectlocalendpoint& handset) {
    pending_timer& added = *pending_.emplace_back(std::make_unique<pending_timer>());
    added.ipei = handset.ipei;
    added.timer = std::make_unique<callback_timer>(
        parts_.radio.self, [this, &added] { expired(added); }, settling_time);
}

void message_waiting::expired(const pending_timer& pending) {
    if (const dectlocalendpoint* const handset = parts_.users.find_handset(pending.ipei))
        notify(*handset);
    pending_.remove_if([&](const auto& each) { return each.get() == &pending; });
}

} // namespace tarv_os
