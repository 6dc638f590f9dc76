#include "common/protocol/h323/ras/ras_admission.h"

#include "common/protocol/h323/call/h323_call.h"

namespace tarv_os {

uint16_t ras_admission::request(h323_call& call, const ras_body& body) {
    const uint16_t number = link_.next_number();
    pending_[number] = {&call, link_.encode(number, body)};
    repeat(number);
    return number;
}

void ras_admission::repeat(uint16_t number) {
    if (const auto place = pending_.find(number); place != pending_.end())
        link_.send(place->second.message);
}

void ras_admission::drop(uint16_t number, const h323_call& call) {
    if (const auto place = pending_.find(number);
        place != pending_.end() && place->second.call == &call)
        pending_.erase(place);
}

static event admission_event(const ras_body& answer) {
    if (const auto* acf = std::get_if<ras::admission_confirm>(&answer))
        return sig_event_acf{acf->destination};
    const auto* arj = std::get_if<ras::admission_reject>(&answer);
    if (!arj) // like a DCF, a DRJ means that the gatekeeper no longer has the call
        return sig_event_dcf{};
    if (arj->reason == ras::admission_reject::caller_not_registered)
        return sig_event_arj_not_registered{};
    if (arj->reason == ras::admission_reject::incomplete_address)
        return sig_event_arj_incomplete{};
    return sig_event_arj{};
}

void ras_admission::on_answer(const ras_message& answer) {
    const auto place = pending_.find(answer.number);
    if (h323_call* call = place == pending_.end() ? nullptr : place->second.call.get())
        call->handle(admission_event(answer.body));
}

} // namespace tarv_os
