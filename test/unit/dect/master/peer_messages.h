// Short forms of the messages that DECT masters exchange.
#pragma once

#include "test/unit/rig/dect/dect_master_rig.h"

namespace tarv_os {

inline void add_anonymous(dect_master_rig& rig, int count, size_t key_length = 2) {
    const std::string key(key_length, 'k');
    for (int i = 1; i <= count; ++i)
        rig.users().subscriptions().update_subscription(
            {.ipei = lib_string("00001000%04u", i),
             .subscription = octets(byte_view(std::string_view(key)))},
            0);
    serial_queue_run();
}

// Counts the handsets without a user whose subscription has two bytes, as add_anonymous() creates
// them.
inline size_t count_anonymous(const dect_master_rig& rig) {
    size_t count = 0;
    for (const dectendpoint* each = rig.users().handsets().next(""); each;
         each = rig.users().handsets().next(each->ipei))
        count += each->is_anonymous() && each->subscription.size() == 2;
    return count;
}

// Shortens each message to one or two words: "init a=1 init" or "add-anon 10".
inline std::string summary(const std::string& messages) {
    std::string all;
    for (std::string_view rest = messages; !rest.empty();) {
        const auto message = read_dect_message(packet(str::take_line(rest)));
        if (const auto* radio = dect_message_as<standby_radio>(message)) {
            static constexpr const char* commands[] = {"init", "update", "delete"};
            all += commands[static_cast<size_t>(radio->command)];
            if (radio->name)
                all += lib_string(" %s=%s", radio->name, radio->value);
        } else if (const auto* users = dect_message_as<users_message>(message)) {
            static constexpr const char* commands[] = {"add", "del", "clear"};
            const auto& message = std::get<users_handsets>(*users);
            all += lib_string("%s %u", commands[static_cast<size_t>(message.command)],
                              message.handsets.size());
        }
        if (const auto* mirror = dect_message_as<mirror_message>(message)) {
            static constexpr const char* commands[] = {"info", "start", "complete"};
            all += commands[static_cast<size_t>(mirror->command)];
            if (mirror->state)
                all += *mirror->state == mirror_state::active ? " active" : " inactive";
        }
        all += "; ";
    }
    return all;
}

} // namespace tarv_os
