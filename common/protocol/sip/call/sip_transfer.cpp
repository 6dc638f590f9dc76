#include "common/protocol/sip/call/sip_transfer.h"

#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/message/sip_headers_dialog.h"

#include <unordered_map>

namespace tarv_os {

namespace {

// An identity is a number of four digits (H.450.2). Ten of these numbers are reserved for blind
// transfers. All others identify calls for attended transfer.
constexpr unsigned first_record_number = 2000;
constexpr unsigned record_count = 10;
constexpr unsigned last_transfer_number = 9998; // 9999 means "no call" to applications

struct blind_transfer_record {
    uint32_t call_number = 0; // 0: the record is free
    sip_blind_transfer transfer;
};

std::array<blind_transfer_record, record_count> blind_transfers;
std::unordered_map<uint32_t, serial_ptr<sip_call>> identified_calls;

// The identity has its four digits as characters. The first digit is in the lowest byte.
uint32_t transfer_identity_of(unsigned number) {
    uint32_t identity = 0;
    for (int place = 0; place < 4; ++place, number /= 10)
        identity = identity << 8 | ('0' + number % 10);
    return identity;
}

unsigned next_transfer_number() {
    static unsigned number = 0;
    number = number % last_transfer_number + 1;
    if (number == first_record_number)
        number += record_count;
    return number;
}

} // namespace

sip_call_transfer::~sip_call_transfer() {
    for (blind_transfer_record& record : blind_transfers)
        if (record.call_number == call_.call_number)
            record = {};
}

// ---- REFER to the peer

// Waits for three minutes, because some phones report nothing until the other party has answered.
void sip_call_transfer::await_result() {
    constexpr uint32_t ringing_ticks = 180 * ticks_per_second; // as long as calls ring here
    if (pending_)
        result_timer_.emplace(call_, timer_context_, ringing_ticks);
}

bool sip_call_transfer::end_refer() {
    result_timer_.reset();
    return std::exchange(pending_, false);
}

// ---- REFER from the peer

uint32_t sip_call_transfer::keep(const sip_blind_transfer& asked) {
    for (unsigned i = 0; i < record_count; ++i) {
        if (blind_transfers[i].call_number)
            continue;
        blind_transfers[i] = {call_.call_number, asked};
        return transfer_identity_of(first_record_number + i);
    }
    return 0;
}

std::optional<sip_blind_transfer> sip_call_transfer::take(uint32_t identity) {
    for (unsigned i = 0; i < record_count; ++i)
        if (blind_transfers[i].call_number &&
            identity == transfer_identity_of(first_record_number + i))
            return std::exchange(blind_transfers[i], {}).transfer;
    return std::nullopt;
}

// ---- Attended transfer

uint32_t sip_call_transfer::identify() {
    identity_ = transfer_identity_of(next_transfer_number());
    identified_calls[identity_] = &call_;
    return identity_;
}

sip_call* sip_call_transfer::claim(uint32_t identity, const sip_port& port) {
    const auto entry = identified_calls.find(identity);
    sip_call* call = entry == identified_calls.end() ? nullptr : entry->second.get();
    if (!call || call->transfer.identity_ != identity || !call->client() ||
        &call->client()->port() != &port)
        return nullptr;
    identified_calls.erase(entry);
    call->transfer.identity_ = 0;
    return call;
}

void sip_call_transfer::link(sip_call& partner) {
    unlink();
    partner.transfer.unlink();
    partner_ = &partner;
    partner.transfer.partner_ = &call_;
}

void sip_call_transfer::unlink() {
    if (sip_call* partner = partner_.take())
        partner->transfer.partner_ = {};
}

sip_call* sip_call_transfer::partner() const {
    return partner_;
}

// ---- INVITE with Replaces

void sip_call_transfer::await_replacement(sip_client& by) {
    replacing_client_ = &by;
}

sip_client* sip_call_transfer::replacing_client() const {
    return replacing_client_;
}

sip_tas_invite* sip_call_transfer::take_replacement() {
    sip_client* replacing = replacing_client_.take();
    const sip_tas_invite* invite = replacing ? replacing->calls.replacing() : nullptr;
    // After a CANCEL the endpoint may have sent another INVITE, for another call.
    if (!invite ||
        call_.dialog.call_id() != std::string_view(SIP_Replaces(*invite->request()).call_id))
        return nullptr;
    return replacing->calls.take_replacing();
}

void sip_call_transfer::refuse_replacement() {
    sip_client* replacing = replacing_client_;
    if (sip_tas_invite* invite = take_replacement()) {
        invite->xmit_reject(481);
        replacing->unregister_if_unused();
    }
}

} // namespace tarv_os
