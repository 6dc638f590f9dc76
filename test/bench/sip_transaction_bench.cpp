// The cost of a transaction on a transport that has many others open.
#include "common/protocol/sip/transaction/sip_tac.h"
#include "common/protocol/sip/transaction/sip_tas.h"
#include "common/protocol/sip/transaction/sip_transaction_table.h"
#include "common/protocol/sip/transaction/sip_transaction_user.h"
#include "test/bench/ratio.h"
#include "test/unit/no_script.h"
#include "test/unit/protocol/sip/transport/plain_transport.h"

using namespace tarv_os;

namespace {

// A SIP stack without sockets, which sends nothing.
struct lone_stack final : sip_stack {
    serial& stack_serial() override { return own; }
    const char* stack_name() const override { return "SIP"; }
    const sip_transport_settings& transport_settings() const override { return settings; }
    text default_tls_name() const override { return {}; }
    std::string host_alias(std::string_view) const override { return {}; }
    bool is_local_addr(const ip_addr&) override { return false; }
    void retire_transport(sip_transport&) override {}
    void delete_transport(sip_transport&) override {}

    serial own{"SIP"};
    sip_transport_settings settings{.product_id_format = 1};
};

std::unique_ptr<SIPMessage> message_of(const char* start_line, unsigned call) {
    const std::string lines = lib_string("%s\r\nVia: SIP/2.0/UDP h\r\nFrom: f\r\nTo: t\r\n"
                                         "Call-ID: %u@h\r\nCSeq: 1 INVITE\r\n\r\n",
                                         start_line, call);
    auto message = std::make_unique<SIPMessage>(lines.size());
    message->decode(packet(lines));
    return message;
}

// Calls with an open INVITE in each direction.
struct open_calls {
    static constexpr const char* invite = "INVITE sip:a@h SIP/2.0";
    static constexpr sip_destination peer{.addr = ip_addr::v4(10, 0, 0, 9), .port = 5060};

    explicit open_calls(unsigned count) {
        trunk.transport = &transport;
        while (count)
            open(trunk, count--);
    }

    static void open(sip_transaction_user& owner, unsigned call) {
        sip_tac_invite::create(owner, 1, peer)
            .xmit_invite_request({.from = "f", .to = "t", .call_id = lib_string("%u@h", call)});
        sip_tas_invite::create(owner, peer.addr, peer.port).receive(message_of(invite, call), {});
    }

    lone_stack stack;
    plain_transport transport{stack, {}};
    sip_transaction_user trunk;
};

template <class Call>
void compare_with_ten_calls(benchmark::State& state, Call call) {
    open_calls many(10000), few(10);
    compare_costs(
        state, 2, [&] { call(many); }, [&] { call(few); });
}

} // namespace

static void sip_transaction_found_among_many(benchmark::State& state) {
    no_script script;
    const auto response = message_of("SIP/2.0 200 OK", 1);
    const auto repeat = message_of(open_calls::invite, 1);
    compare_with_ten_calls(state, [&](open_calls& calls) {
        const sip_transaction_table& table = calls.transport.transactions();
        if (!table.find(*response) || !table.find(*repeat))
            fail("transaction not found");
    });
}
RATIO_BENCHMARK(sip_transaction_found_among_many);

static void sip_transaction_owner_forgotten_among_many(benchmark::State& state) {
    no_script script;
    compare_with_ten_calls(state, [](open_calls& calls) {
        sip_transaction_user phone;
        phone.transport = &calls.transport;
        open_calls::open(phone, 0);
        calls.transport.forget_user(phone);
    });
}
RATIO_BENCHMARK(sip_transaction_owner_forgotten_among_many);
