#include "common/pbx/client/client_poll.h"

#include "common/lib/document/xml.h"
#include "common/os/module.h"
#include "common/pbx/client/client_signature.h"

namespace tarv_os {

constexpr uint32_t client_return_ticks = 750; // 15 s until the next request must arrive
constexpr uint32_t client_hold_ticks = 1500;  // 30 s, then an empty update is sent

client_poll::client_poll(serial& answers_as, const client_signature& signature)
    : answers_as_(answers_as), signature_(signature), timer_(answers_as, signature.session) {}

void client_poll::start() {
    timer_.start(client_return_ticks);
}

void client_poll::queue(packet element) {
    if (element)
        waiting_.join(std::move(element));
    if (waiting_.length() && open_request_.get())
        send();
}

bool client_poll::keep_open(serial& requester, uint32_t number) {
    if (open_request_.get() || number_.value_or(number) != number)
        return false;
    number_ = number;
    open_request_ = &requester;
    timer_.start(client_hold_ticks);
    queue({});
    return true;
}

bool client_poll::on_timeout() {
    if (!open_request_.get())
        return false;
    send();
    return true;
}

std::string client_poll::key() const {
    return signature_.secret(signature_.client_nonce, number_.value_or(0));
}

void client_poll::send() {
    xml_io document;
    const auto update = document.add_tag(xml_io::none, "update");
    document.add_attrib_unsigned(update, "session", signature_.session);
    document.add_attrib_unsigned(update, "seq", *number_);
    document.add_attrib_hexstring(update, "digest", signature_.of_update(*number_, waiting_));
    document.add_packet(update, std::exchange(waiting_, {}));
    answers_as_.send(std::exchange(open_request_, {}),
                     module_event_cmd_result{.data = document.encode()});
    ++*number_;
    timer_.start(client_return_ticks);
}

} // namespace tarv_os
