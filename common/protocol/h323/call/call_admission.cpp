#include "common/protocol/h323/call/call_admission.h"

#include "common/protocol/h323/call/h323_call.h"
#include "common/protocol/h323/provider/h323_signaling.h"
#include "common/protocol/h323/ras/ras_endpoint.h"

namespace tarv_os {

static packet alias_list_of(const party_number& number, const ucs2_text& name) {
    packet aliases;
    alias_list_put_e164(aliases, number.digits());
    if (name)
        alias_list_put(aliases, alias_entry::of_name(name));
    return aliases;
}

static ras::call_names names_of(h323_call& call) {
    return {call.signaling().ras()->link().endpoint_id, call.reference().value,
            call.data().conference_id, call.data().call_id, call.is_incoming()};
}

void call_admission::send_arq() {
    constexpr uint32_t bandwidth = 320; // in 100 bit/s
    ras_endpoint& ras = *call_.signaling().ras();
    call_data& data = call_.data();
    data.digits_added = false;
    drop_ras_request();
    if (!ras.link().is_usable())
        return call_.send(call_, sig_event_arj_not_registered{});
    asked_ = true;
    request_ = ras.admission().request(
        call_, ras::admission_request{names_of(call_), alias_list_of(data.called, data.called_name),
                                      alias_list_of(data.calling, data.calling_name), bandwidth});
}

void call_admission::confirmed() {
    drop_ras_request();
    admitted_ = true;
}

void call_admission::disengage_if_admitted() {
    if (admitted_)
        send_drq();
}

void call_admission::send_drq() {
    drop_ras_request();
    admitted_ = false;
    ras_endpoint* ras = call_.signaling().ras();
    if (!asked_ || !ras->is_registered())
        return call_.send(call_, sig_event_dcf{});
    request_ = ras->admission().request(call_, ras::disengage_request{names_of(call_)});
}

bool call_admission::repeat_ras_request() {
    constexpr int max_requests = 10;
    if (++repetitions_ == max_requests)
        return false;
    if (request_)
        call_.signaling().ras()->admission().repeat(*request_);
    return true;
}

void call_admission::drop_ras_request() {
    repetitions_ = 0;
    if (const auto number = std::exchange(request_, {}))
        call_.signaling().ras()->admission().drop(*number, call_);
}

} // namespace tarv_os
