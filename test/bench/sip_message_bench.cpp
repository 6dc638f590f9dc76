// An INVITE of 1,000 bytes, decoded and encoded again.
#include "common/protocol/sip/message/sip_message.h"
#include "test/bench/ratio.h"

using namespace tarv_os;

// Counts every allocation of this program, including those of the standard library and of data
// blocks.
static size_t allocations_made = 0;

#ifndef __SANITIZE_ADDRESS__
extern "C" void* __libc_malloc(size_t size);
extern "C" void* malloc(size_t size) {
    ++allocations_made;
    return __libc_malloc(size);
}
#endif

constexpr std::string_view mandatory_invite_lines =
    "INVITE sip:4711@pbx.example.com;user=phone SIP/2.0\r\n"
    "Via: SIP/2.0/UDP 192.0.2.10:5060;branch=z9hG4bK-74bf9;rport\r\n"
    "From: \"Anna\" <sip:100@pbx.example.com>;tag=9fxced76sl\r\n"
    "To: <sip:4711@pbx.example.com;user=phone>\r\n"
    "Call-ID: 3848276298220188511@192.0.2.10\r\n"
    "CSeq: 1 INVITE\r\n"
    "Content-Length: 200\r\n";

constexpr std::string_view usual_invite_lines =
    "Contact: <sip:100@192.0.2.10:5060>\r\n"
    "Max-Forwards: 70\r\n"
    "Record-Route: <sip:192.0.2.1;lr>\r\n"
    "Record-Route: <sip:192.0.2.2;lr>\r\n"
    "Allow: INVITE,ACK,CANCEL,BYE,OPTIONS,PRACK,REFER,NOTIFY,UPDATE\r\n"
    "Supported: 100rel,replaces,timer\r\n"
    "Accept: application/sdp\r\n"
    "Session-Expires: 1800\r\n"
    "Min-SE: 90\r\n"
    "P-Asserted-Identity: \"Anna\" <sip:100@pbx.example.com>\r\n"
    "Privacy: none\r\n"
    "User-Agent: Desk phone 1.0\r\n"
    "Content-Type: application/sdp\r\n";

// Returns an INVITE with these header lines, padded to 1,000 bytes by a long Subject header.
static packet invite_with(std::string_view lines) {
    std::string text = lib_string("%s%sSubject: ", mandatory_invite_lines, lines);
    text.resize(1000 - 200 - 4, 's');
    return packet(text + "\r\n\r\n" + std::string(200, 'v'));
}

static bool passes_through(const packet& invite) {
    SIPMessage message(invite.length());
    packet sent;
    return message.decode(invite) && message.encode(sent) && sent.length() == invite.length();
}

static size_t allocations_for(const packet& invite) {
    passes_through(invite); // the first run fills the memory pools
    const size_t before = allocations_made;
    passes_through(invite);
    return allocations_made - before;
}

static void sip_message_allocates_nothing_per_header(benchmark::State& state) {
    const packet of_7_headers = invite_with(""), of_20_headers = invite_with(usual_invite_lines);
    bool passed = true;
    for (auto _ : state)
        passed &= passes_through(of_20_headers);
    const size_t few = allocations_for(of_7_headers), many = allocations_for(of_20_headers);
    state.counters["allocations"] = static_cast<double>(many);
    state.counters["limit"] = static_cast<double>(few);
    if (!passed)
        limit_is_broken(state, "the INVITE has changed");
    else if (many > few)
        limit_is_broken(state, lib_string("%u allocations, and %u with few headers", many, few));
}
BENCHMARK(sip_message_allocates_nothing_per_header);
