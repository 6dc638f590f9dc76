#include "common/os/config_writer.h"

#include "common/lib/str.h"
#include "common/os/module.h"

namespace tarv_os {

void config_writer::write(serial& from, const serial_ref& requester,
                          const std::vector<std::string>& lines, serial* store) {
    for (const std::string& line : lines)
        send_line(from, requester, line, store);
    send_line(from, requester, "write", store);
    send_line(from, requester, "activate", store);
}

void config_writer::send_line(serial& from, const serial_ref& requester, std::string_view line,
                              serial* store) {
    awaited_ = busy() ? awaited_ + 1 : 1;
    requester_ = requester;
    store_ = store ? serial_ref(store) : requester;
    from.send(store_, module_event_config{.data = packet(line)});
}

bool config_writer::busy() const {
    return awaited_ && store_.get();
}

bool config_writer::count_result() {
    return awaited_ && --awaited_ == 0;
}

void config_writer::answer(serial& from, packet data) {
    from.send(requester_, module_event_cmd_result{.data = std::move(data)});
}

// ---- Values

static void append_to_word(std::string& word, unsigned char c) {
    const bool opens = word.empty() && str::contains("/\\[{", std::string(1, c));
    if (c <= ' ' || c == 0x7f || c == '"' || opens)
        word += lib_string("%%%02X", c);
    else
        word += static_cast<char>(c);
}

std::string config_line_word(std::string_view value) {
    std::string word;
    for (const char c : value)
        append_to_word(word, c);
    return word;
}

std::string config_line_value(std::string_view form_value) {
    std::string word;
    for (std::string_view rest = form_value; !rest.empty();) {
        const bool escape = rest.size() > 2 && rest[0] == '%' && str::hex_value(rest[1]) >= 0 &&
                            str::hex_value(rest[2]) >= 0;
        const std::string_view one = rest.substr(0, escape ? 3 : 1);
        // A '+' already stands for a blank, so it is kept.
        for (const char c : escape ? str::url_decode(one) : std::string(one))
            append_to_word(word, c);
        rest.remove_prefix(one.size());
    }
    return word;
}

} // namespace tarv_os
