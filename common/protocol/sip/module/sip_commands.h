// The text commands of a SIP module, and its configuration form.
#pragma once

#include "common/lib/command_line.h"
#include "common/os/config_writer.h"
#include "common/os/module.h"
#include "common/protocol/sip/sip_forward.h"

namespace tarv_os {

class sip_commands {
public:
    explicit sip_commands(sip& provider) : provider_(provider) {}

    void on_command(const module_event_cmd& e, serial* sender);
    void on_config_result(); // call this for each result of storing the form

private:
    packet answer(arguments words, serial* sender); // returns none if the answer comes later
    packet store_form(arguments words, serial* sender);
    packet xml_info(const text& user_level) const;

    sip& provider_;
    config_writer form_writer_;
    text form_user_level_;
};

} // namespace tarv_os
