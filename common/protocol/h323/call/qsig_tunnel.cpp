#include "common/protocol/h323/call/qsig_tunnel.h"

#include "common/protocol/h323/call/call_elements.h"

namespace tarv_os {

packet qsig_mirror(call_contents& contents, const call_data& call, q931_reference own) {
    if (!contents.qsig)
        return {};
    q931_reference reference = call.qsig_reference.value_or(own);
    reference.flag = own.flag;
    q931_writer message(*contents.qsig, reference);
    add_facilities(message, contents.facilities);
    add_progress(message, contents.progress);
    message.add_all(q931_ie::notification, contents.notify);
    if (contents.qsig == q931_type::setup)
        message.add(q931_ie::calling_number, call.calling.view())
            .add(q931_ie::called_number, call.called.if_digits().view());

    packet_list others;
    for (packet& facility : contents.facilities)
        if (facility.sort_key() != q931_facility_key)
            others.add(std::move(facility));
    contents.facilities = std::move(others);
    return message.finish();
}

std::optional<q931_message> qsig_unwrap(const user_user& element, call_data& call) {
    if (element.qsig.empty())
        return {};
    std::optional<q931_message> message = q931_message::parse(element.qsig[0]);
    if (message && message->reference.length && !call.qsig_reference)
        call.qsig_reference = message->reference;
    return message;
}

} // namespace tarv_os
