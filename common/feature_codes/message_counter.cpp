#include "common/feature_codes/message_counter.h"

#include "common/lib/str.h"
#include "common/voip/fty_event.h"
#include "common/voip/signaling.h"

namespace tarv_os {

void message_counter::load_mwi() {
    changes_ = acknowledged_ = count_ = 0;
    const std::string stored = user_.phone.get_feature("mwi").value_or("");
    size_t at = 0;
    for (uint8_t* counter : {&changes_, &acknowledged_, &count_}) {
        *counter = static_cast<uint8_t>(str::to_decimal(stored.substr(at)).value_or(0));
        if ((at = stored.find(':', at) + 1) == 0)
            return;
    }
}

void message_counter::store_mwi() {
    constexpr size_t max_digits = 31;
    const mailbox_number mailbox = user_.cfg.notified_mailbox();
    if (mailbox.is == mailbox_number::kind::none)
        return;
    std::string number;
    if (count_)
        number = mailbox.is == mailbox_number::kind::fixed
                     ? mailbox.fixed
                     : str::copy(user_.own.number.digits(), max_digits);
    user_.phone.set_feature("mwi",
                            lib_string("%u:%u:%u:%s", changes_, acknowledged_, count_, number));
}

void message_counter::mwi_set(uint8_t count) {
    changes_ += std::exchange(count_, count) != count;
    store_mwi();
}

void message_counter::update(uint8_t count) {
    if (count != count_)
        mwi_set(count);
}

void message_counter::mwi_acknowledge(uint8_t changes) {
    acknowledged_ = changes;
    store_mwi();
}

static uint8_t sum_of(const std::vector<fty_event_mwi_activate>& mailboxes) {
    size_t waiting = 0;
    for (const fty_event_mwi_activate& box : mailboxes)
        waiting += box.number;
    return static_cast<uint8_t>(std::min<size_t>(waiting, UINT8_MAX));
}

void message_counter::interrogate_mwi() {
    const mailbox_number mailbox = user_.cfg.asked_mailbox();
    if (mailbox.is == mailbox_number::kind::none)
        return;
    const party_number centre = mailbox.is == mailbox_number::kind::fixed
                                    ? party_number::from_text(mailbox.fixed)
                                    : user_.own.number;
    sig_event_setup setup = user_.own_setup();
    setup.cgpn = user_.own.number;
    setup.source_email = user_.own.name;
    setup.cdpn = centre;
    user_.phone.create_call().send_request(
        {.label = "MWI-INTERROGATE",
         .setup = std::move(setup),
         .facilities = event_list(fty_event_mwi_interrogate{user_.own, {centre}}),
         .on_answer = feature_request::on_results(
             [this](dtmffty_call&, const std::vector<event>& results) { mwi_results(results); })});
}

void message_counter::mwi_results(const std::vector<event>& results) {
    for (const event& result : results)
        if (const auto* answer = result.as<fty_event_mwi_interrogate_result>())
            update(sum_of(answer->messages));
}

} // namespace tarv_os
