#include "common/protocol/sip/call/sip_transfer.h"

#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/message/sip_headers_dialog.h"

#include <unordered_map>

namespace tarv_os {

namespace {

// An identity is a number of four digits (H.450.2). Ten numbers name the records of blind
// transfers, all others the calls of attended ones.
constexpr unsigned first_record_number = 2000;
constexpr unsigned record_count = 10;
constexpr unsigned last_transfer_number = 9998; // 9999 is what applications use for no call

struct blind_transfer_record {
    uint32_t call_number = 0; // 0: the record is free
    sip_blind_transfer transfer;
};

std::array<blind_transfer_record, record_count> blind_transfers;
std::unordered_map<uint32_t, serial_ptr<sip_call>> identified_calls;

// The first digit stands in the lowest byte.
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

// ---- Blind transfers

uint32_t sip_transfer_register(const sip_call& call, const sip_blind_transfer& transfer) {
    for (unsigned i = 0; i < record_count; ++i) {
        if (blind_transfers[i].call_number)
            continue;
        blind_transfers[i] = {call.call_number, transfer};
        return transfer_identity_of(first_record_number + i);
    }
    return 0;
}

std::optional<sip_blind_transfer> sip_transfer_take(uint32_t identity) {
    for (unsigned i = 0; i < record_count; ++i)
        if (blind_transfers[i].call_number &&
            identity == transfer_identity_of(first_record_number + i))
            return std::exchange(blind_transfers[i], {}).transfer;
    return std::nullopt;
}

void sip_transfer_forget_call(const sip_call& call) {
    for (blind_transfer_record& record : blind_transfers)
        if (record.call_number == call.call_number)
            record = {};
}

// ---- Attended transfers

uint32_t sip_transfer_identify(sip_call& call) {
    call.transfer.identity = transfer_identity_of(next_transfer_number());
    identified_calls[call.transfer.identity] = &call;
    return call.transfer.identity;
}

sip_call* sip_transfer_claim(uint32_t identity, const sip_port& port) {
    const auto entry = identified_calls.find(identity);
    sip_call* call = entry == identified_calls.end() ? nullptr : entry->second.get();
    if (!call || call->transfer.identity != identity || !call->client() ||
        &call->client()->port() != &port)
        return nullptr;
    identified_calls.erase(entry);
    call->transfer.identity = 0;
    return call;
}

void sip_transfer_link(sip_call& a, sip_call& b) {
    sip_transfer_unlink(a);
    sip_transfer_unlink(b);
    a.transfer.partner = &b;
    b.transfer.partner = &a;
}

void sip_transfer_unlink(sip_call& call) {
    if (sip_call* partner = call.transfer.partner.take())
        partner->transfer.partner = {};
}

sip_tas_invite* sip_transfer_take_replacement(sip_call& call) {
    sip_client* replacing = call.transfer.replacing_client.take();
    const sip_tas_invite* invite = replacing ? replacing->transfer_invite.get() : nullptr;
    // After a CANCEL the endpoint may have sent another, for another call.
    if (!invite ||
        call.dialog.call_id() != std::string_view(SIP_Replaces(*invite->request()).call_id))
        return nullptr;
    return replacing->transfer_invite.take();
}

void sip_transfer_refuse_replacement(sip_call& call) {
    sip_client* replacing = call.transfer.replacing_client;
    if (sip_tas_invite* invite = sip_transfer_take_replacement(call)) {
        invite->xmit_reject(481);
        replacing->unregister_if_unused();
    }
}

} // namespace tarv_os
