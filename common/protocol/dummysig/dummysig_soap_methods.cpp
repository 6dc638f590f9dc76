#include "common/protocol/dummysig/dummysig_soap.h"
#include "common/protocol/dummysig/dummysig_soap_text.h"

#include "common/os/debug.h"

namespace tarv_os {

// ---- Parameters of requests

// Reads a number, with its type and plan.
static party_number read_number(soap_request& request, const char* name, const char* type) {
    const text given = request.get_string(name);
    const auto digits = given.view().substr(given.view().starts_with('!') ? 1 : 0);
    const party_number number = given ? party_number::from_text(digits) : party_number();
    const uint8_t plan = request.get_hex(type) & 0x7f;
    if (!plan)
        return number;
    std::vector<uint8_t> octets(number.view().begin(), number.view().end());
    if (octets.empty())
        octets.push_back(party_number::unknown);
    octets[0] |= plan;
    return party_number(octets);
}

static party_number read_number(soap_request& request, const char* name) {
    return party_number::from_text(request.get_string(name).or_null());
}

static octets read_user_user(soap_request& request) {
    return user_user_from_text(request.get_string("uui"));
}

static packet_list read_facilities(soap_request& request) {
    return facilities_from_text(request.get_string("fty"));
}

static cause_ie read_cause(soap_request& request) {
    const auto value = static_cast<uint8_t>(request.get_int("cau"));
    return value ? cause_ie::of(value) : cause_ie();
}

static ucs2_text read_h323_id(soap_request& request, const char* name) {
    constexpr size_t most = 128;
    return ucs2_text::from_utf8(request.get_string(name), most);
}

// ---- SigSend

static constexpr struct {
    const char* type;
    void (*run)(dummysig_call& call, soap_request& request);
} call_operations[] = {
    {"x-setup-ack",
     [](dummysig_call& call, soap_request&) {
         call.send(sig_event_setup_ack{.media = call.proposal()});
     }},
    {"x-info",
     [](dummysig_call& call, soap_request& request) {
         call.send(sig_event_info{.cdpn = read_number(request, "cdpn", "cdtp"),
                                  .keypad = keypad_from_text(request.get_string("keypad"))});
     }},
    {"x-user-info", [](dummysig_call& call, soap_request&) { call.send(sig_event_user_info{}); }},
    {"x-call-proc",
     [](dummysig_call& call, soap_request&) {
         call.send(sig_event_call_proc{.media = call.proposal()});
     }},
    {"x-progress",
     [](dummysig_call& call, soap_request& request) {
         sig_event_progress progress{.facilities = read_facilities(request),
                                     .media = call.proposal()};
         progress.media.channel = 0;
         call.send(std::move(progress));
     }},
    {"x-alert",
     [](dummysig_call& call, soap_request& request) {
         call.send(sig_event_alert{.user_user = read_user_user(request),
                                   .facilities = read_facilities(request),
                                   .media = call.proposal()});
     }},
    {"x-conn",
     [](dummysig_call& call, soap_request& request) {
         call.user()->connect_channel();
         call.send(sig_event_conn{.cn = read_number(request, "cn"),
                                  .user_user = read_user_user(request),
                                  .facilities = read_facilities(request),
                                  .media = call.proposal()});
     }},
    {"x-facility",
     [](dummysig_call& call, soap_request& request) {
         call.send(sig_event_facility{.facilities = read_facilities(request)});
     }},
    {"x-disc",
     [](dummysig_call& call, soap_request& request) {
         call.send(sig_event_disc{.cause = read_cause(request),
                                  .user_user = read_user_user(request),
                                  .facilities = read_facilities(request)});
     }},
    {"x-rel",
     [](dummysig_call& call, soap_request& request) { call.hang_up(read_cause(request)); }},
    {"ch-ctrl",
     [](dummysig_call& call, soap_request& request) {
         call.user()->control_channel(read_user_user(request));
     }},
};

static void place_call(dummysig_soap_call& client, soap_request& request) {
    sig& endpoint = client.session.module.endpoint;
    dummysig_call& call = endpoint.new_call();
    client.follow(call);
    client.ipei = request.get_string("ipei");
    const dummysig_endpoint* handset = nullptr;
    if (!client.ipei.empty() && !(handset = client.session.module.dect.find(client.ipei)))
        return debug::printf("no endpoint for ipei=%s found", client.ipei);
    sig_event_setup setup{.cgpn = read_number(request, "cgpn", "cgtp"),
                          .cgps = read_number(request, "cgps"),
                          .cdps = read_number(request, "cdps"),
                          .source_email = read_h323_id(request, "src-h323"),
                          .dest_email = read_h323_id(request, "dst-h323"),
                          .user_user = read_user_user(request),
                          .display = pstring_from_text(request.get_string("dsp").or_null(), 128),
                          .facilities = read_facilities(request),
                          .reference = handset ? handset->reference : 0,
                          .media = {.command = channels_command::select, .channel = any_channel},
                          .hops = 0};
    setup.set_called(read_number(request, "cdpn", "cdtp"));
    call.place(std::move(setup));
}

// Releases the client's call, unless it is still offered to listeners.
static void close_call(dummysig_soap_call& client) {
    dummysig_call* call = client.call;
    if (call && call->is_offered())
        return;
    client.notify({.type = "x-close-ack"});
    if (call && call->user()) {
        call->hang_up({});
        client.leave();
    }
    client.session.remove(client);
}

static void run_operation(dummysig_soap_call& client, soap_request& request) {
    const text type = request.get_string("type");
    if (type == "x-close")
        return close_call(client);
    if (!client.call && type == "x-setup")
        return place_call(client, request);
    if (!client.call || !client.call->user())
        return;
    for (const auto& operation : call_operations)
        if (type == operation.type)
            operation.run(*client.call, request);
}

static dummysig_session* session_of(soap_request& request) {
    return request.session.attach_handle<dummysig_session>(request.get_int("session"));
}

static const soap_method sig_send(dummysig::methods, "SigSend", [](soap_request& request) {
    dummysig_session* session = session_of(request);
    const int32_t wanted = request.get_int("cr");
    dummysig_soap_call* client = !session ? nullptr
                                 : wanted ? session->find_call(wanted)
                                          : session->add_call();
    request.answer().put_int("return", client ? client->handle() : 0);
    if (client)
        run_operation(*client, request);
});

// ---- Requests to the media channel

// Sends an event to the channel of the call that the request names. False if there is no such call.
static bool send_to_channel(soap_request& request, event e) {
    dummysig_session* session = session_of(request);
    const dummysig_soap_call* client =
        session ? session->find_call(request.get_int("cr")) : nullptr;
    if (!client)
        return false;
    dummysig_call_user* user = client->call ? client->call->user() : nullptr;
    if (user && user->channel())
        user->send(*user->channel(), std::move(e));
    return true;
}

static void answer_channel_request(soap_request& request, event e) {
    const int32_t wanted = request.get_int("cr");
    if (!wanted)
        debug::print("no cr given, can't send event to channel");
    request.answer().put_int("return", send_to_channel(request, std::move(e)) ? wanted : 0);
}

static const soap_method coder_change(dummysig::methods, "CoderChange", [](soap_request& request) {
    const uint16_t coder = soap_coder_from_name(request.get_string("type"));
    answer_channel_request(request, channel_event_init{.config = {.coder = coder, .local = true}});
});

static const soap_method fax_send(dummysig::methods, "FaxSend", [](soap_request& request) {
    std::array<uint8_t, 256> bytes;
    const size_t count = str::hex_to_bytes(request.get_string("content"), bytes);
    answer_channel_request(
        request,
        ph_event_fax_recv_result{.control = t38_control_from_name(request.get_string("control")),
                                 .data = packet(bytes.data(), static_cast<int>(count))});
});

// The answer uses the namespace of the request.
static const soap_method send_rtp_dtmf(dummysig::methods, "SendRtpDtmf", [](soap_request& request) {
    if (const text digit = request.get_string("digit"))
        send_to_channel(request, ph_event_rtp_dtmf{.digit = dtmf_digit(digit.c_str()[0])});
    const char* name_space = request.method_namespace();
    soap_writer(request.response, name_space ? name_space : "", "SendRtpDtmfResponse",
                {.style = request.style()});
});

static const soap_method dect_send(dummysig::methods, "DectSend", [](soap_request& request) {
    request.answer();
    if (const dummysig_session* session = session_of(request))
        session->module.dect.handle(request);
});

} // namespace tarv_os
