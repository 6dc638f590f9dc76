#include "common/dect/master/context/master_log.h"

#include "common/os/module.h"

namespace tarv_os {

void master_log::connect() {
    log_ = modman::find_serial("LOG0");
}

void master_log::send(event e) {
    self_.send(log_, std::move(e));
}

static uint32_t trace_bits(char letter) {
    switch (letter) {
    case 'a':
        return 0x3ff5;
    case 'b':
        return 0x8000;
    case 'c':
        return 0x100;
    case 'd':
        return 0xcf5;
    case 'e':
        return 0x200;
    case 'g':
        return 0x4000;
    case 'h':
        return 0x10;
    case 'i':
        return 0x2000;
    case 'l':
        return 0x400;
    case 'o':
        return 0x800;
    case 'q':
        return 0x40;
    case 'r':
        return 0x80;
    case 's':
        return 0x20;
    case 't':
        return 0x1000;
    }
    return 0;
}

uint32_t master_log::set_mask(bool on, std::string_view letters) {
    mask_ = on ? 5 : 1;
    for (char letter : on ? letters : "")
        mask_ |= trace_bits(letter);
    self_.trace = on && letters.find_first_of("ade") != letters.npos;
    return mask_;
}

void master_alarm::raise(master_log& log, text message, text source) {
    if (raised() || !log.connected())
        return;
    log.send(log_event_alarm{.code = code_, .message = std::move(message), .source = source});
    source_ = std::move(source);
}

void master_alarm::clear(master_log& log) {
    if (!raised() || !log.connected())
        return;
    log.send(log_event_clear_alarm{.code = code_, .source = *source_});
    source_.reset();
}

} // namespace tarv_os
