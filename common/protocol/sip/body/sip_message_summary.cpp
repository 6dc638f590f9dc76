#include "common/protocol/sip/body/sip_message_summary.h"

#include "common/protocol/sip/message/sip_text.h"

namespace tarv_os {

// Returns the number of new messages from a text such as "2/8 (0/2)". The text lists new and old
// messages, and in parentheses how many of them are urgent.
static std::optional<uint32_t> new_message_count(std::string_view counts) {
    bool urgent = false;
    for (; !counts.empty(); counts.remove_prefix(1)) {
        if (counts.front() == '(' || counts.front() == ')')
            urgent = counts.front() == '(';
        else if (!urgent && str::is_digit(counts.front()))
            return sip_parse_number(counts);
    }
    return {};
}

std::optional<message_summary> message_summary_decode(str::view body) {
    std::optional<bool> waiting;
    std::optional<uint32_t> count;
    std::string_view rest = body.substr(0, 512);
    while (const auto line = sip_next_line(rest)) {
        const auto field = sip_split_pair(*line, ':');
        if (field && str::equal_nocase(field->name, "Messages-Waiting"))
            waiting = str::contains(field->value, "yes") || str::equal_nocase(field->value, "yes");
        else if (field && str::equal_nocase(field->name, "Voice-Message"))
            count = new_message_count(field->value);
    }
    if (!waiting && !count)
        return {};
    return message_summary{.waiting = waiting.value_or(count > 0u), .new_messages = count};
}

std::string message_summary_encode(uint32_t new_messages, str::view account) {
    return lib_string("Messages-Waiting: %s\r\n"
                      "Message-Account: %s\r\n"
                      "Voice-Message: %u/%u (0/0)\r\n"
                      "Text-Message: 0/0\r\n"
                      "Fax-Message: 0/0\r\n",
                      new_messages ? "yes" : "no", account, new_messages, new_messages);
}

} // namespace tarv_os
