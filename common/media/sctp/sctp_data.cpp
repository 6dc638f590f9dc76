// The messages of an association: fragments, their order, and retransmissions.
#include "common/media/sctp/sctp_rtc.h"

namespace tarv_os {

// ---- Receiving

bool sctp_rtc::on_data(const sctp_chunk& chunk) {
    byte_reader in(chunk.value);
    uint32_t number = 0;
    if (!in.u32(number) || !in.skip(8)) // skips stream, sequence number and protocol
        return false;
    const byte_view data = in.left();
    if (data.empty())
        return true;

    in_.sack_due = true;
    const int64_t tsn = sctp_tsn_near(in_.cumulative, number);
    if (tsn <= in_.cumulative) {
        trace_("-- old packet!!! %u %u", number, static_cast<uint32_t>(in_.cumulative));
        return true;
    }
    if (const auto known = in_.chunks.find(tsn); known != in_.chunks.end()) {
        known->second->duplicated = true;
        return true;
    }
    if (data.size() > own_window - in_.bytes || tsn - in_.cumulative > UINT16_MAX)
        return true;
    in_.chunks[tsn].reset(new received_chunk{packet(data), chunk.flags});
    in_.bytes += data.size();
    const bool follows_last = std::exchange(in_.last, tsn) == tsn - 1;
    if (!follows_last || chunk.flags & sctp_chunk::last_fragment)
        acknowledge();
    return true;
}

void sctp_rtc::acknowledge() {
    in_.sack_due = false;
    send_sack();
    for (packet& message : take_messages())
        user_.sctp_deliver(std::move(message));
}

void sctp_rtc::send_sack() {
    // The maximum number of gaps, and of duplicates, in a SACK, which must fit into a datagram.
    constexpr size_t max_listed = 128;
    std::vector<std::pair<int64_t, int64_t>> blocks;
    std::vector<int64_t> duplicates;
    for (auto at = in_.chunks.upper_bound(in_.cumulative); at != in_.chunks.end(); ++at) {
        const int64_t tsn = at->first;
        if (tsn == in_.cumulative + 1)
            in_.cumulative = tsn;
        else if (!blocks.empty() && tsn == blocks.back().second + 1)
            blocks.back().second = tsn;
        else if (blocks.size() < max_listed)
            blocks.push_back({tsn, tsn});
        else
            break;
        if (std::exchange(at->second->duplicated, false) && duplicates.size() < max_listed)
            duplicates.push_back(tsn);
    }

    std::vector<uint8_t> value;
    byte_writer out(value);
    out.number(4, in_.cumulative).u32(own_window - in_.bytes);
    out.number(2, blocks.size()).number(2, duplicates.size());
    for (const auto& [first, last] : blocks)
        out.number(2, first - in_.cumulative).number(2, last - in_.cumulative);
    for (const int64_t tsn : duplicates)
        out.number(4, tsn);
    trace_("SCTP Send Ack Message(%i)", sctp_header::size + 4 + value.size());
    answer(sctp_chunk_type::sack, value);
}

std::vector<packet> sctp_rtc::take_messages() {
    std::vector<packet> messages;
    received_chunks& chunks = in_.chunks;
    for (auto at = chunks.begin(); at != chunks.end() && at->first <= in_.cumulative;) {
        const auto here = at++;
        const uint8_t flags = here->second->flags;
        const bool begun = here != chunks.begin(); // the chunks before `here` belong to one message
        if (flags & sctp_chunk::first_fragment && begun) {
            trace_("SCTP: end bit missing!");
            take_fragments(chunks.begin(), here);
        } else if (!(flags & sctp_chunk::first_fragment) && !begun) {
            trace_("SCTP: start bit missing!");
            take_fragments(here, at);
            continue;
        }
        if (!(flags & sctp_chunk::last_fragment))
            continue;
        const auto count = std::distance(chunks.begin(), at);
        const packet& message = messages.emplace_back(take_fragments(chunks.begin(), at));
        if (count == 1)
            trace_("Send to conference interface! %i", message.length());
        else
            trace_("Send to conference interface! %i %i", message.length(), count);
    }
    return messages;
}

packet sctp_rtc::take_fragments(received_chunks::iterator first, received_chunks::iterator end) {
    packet joined;
    for (; first != end; first = in_.chunks.erase(first))
        joined.join(std::move(first->second->data));
    in_.bytes -= joined.length();
    return joined;
}

// ---- Sending

void sctp_rtc::sctp_send_application_data(packet message) {
    constexpr size_t fragment_size = 1024;
    constexpr size_t headers_size = 28;
    constexpr uint32_t binary_message = 53; // RFC 8831
    const std::string bytes = message.str();
    if (out_.window < bytes.size() + headers_size * (bytes.size() / fragment_size + 1))
        return trace_("Rx window is too small");
    if (bytes.empty()) // a DATA chunk must not be empty
        return;

    const uint16_t sequence = out_.sequence++;
    for (size_t at = 0; at < bytes.size(); at += fragment_size) {
        const int64_t tsn = out_.next_tsn++;
        const uint8_t flags = (at == 0 ? sctp_chunk::first_fragment : 0) |
                              (at + fragment_size >= bytes.size() ? sctp_chunk::last_fragment : 0);
        std::vector<uint8_t> value;
        byte_writer out(value);
        out.number(4, tsn).u16(0).u16(sequence).u32(binary_message);
        out.bytes(std::string_view(bytes).substr(at, fragment_size));
        const packet whole = sctp_packet_of(peer_tag_, {.flags = flags, .value = value});
        out_.chunks[tsn].reset(new sent_chunk{whole});
        user_.sctp_send(whole);
    }
}

bool sctp_rtc::on_sack(byte_reader in) {
    uint32_t number = 0, window = 0;
    uint16_t blocks = 0, duplicates = 0;
    if (!in.u32(number) || !in.u32(window) || !in.u16(blocks) || !in.u16(duplicates))
        return false;
    out_.window = window;
    const int64_t cumulative = sctp_tsn_near(out_.acknowledged, number);
    if (cumulative <= out_.acknowledged && !blocks)
        return true;
    trace_("SACK message %u %i %i %i", number, window, blocks, duplicates);
    for (auto at = out_.chunks.begin(); at != out_.chunks.end() && at->first <= cumulative;) {
        out_.acknowledged = at->first;
        at = out_.chunks.erase(at);
    }

    uint16_t before = 0, first = 0, last = 0; // offsets from the cumulative TSN
    for (int i = 0; i < blocks && in.u16(first) && in.u16(last); ++i) {
        trace_("GAP[%i] %u -> (%u - %u) %u", i, number, number + first, number + last,
               number + before);
        resend(cumulative + before + 1, cumulative + first);
        before = std::max(before, last);
    }
    for (int i = 0; i < duplicates && in.u32(number); ++i)
        trace_("Duplicated TSN %u", number);
    return true;
}

void sctp_rtc::resend(int64_t first, int64_t end) {
    constexpr uint32_t hold_off_ticks = 5;
    for (auto at = out_.chunks.lower_bound(first); at != out_.chunks.end() && at->first < end;
         ++at) {
        sent_chunk& chunk = *at->second;
        if (chunk.last_resent && ticks_ - chunk.last_resent->tick < hold_off_ticks)
            continue;
        trace_("Resend %u -> (%u - %u)", static_cast<uint32_t>(at->first),
               static_cast<uint32_t>(first), static_cast<uint32_t>(end - 1));
        chunk.last_resent.reset(new retransmission{ticks_});
        user_.sctp_send(chunk.whole);
    }
}

} // namespace tarv_os
