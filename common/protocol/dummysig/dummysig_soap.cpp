#include "common/protocol/dummysig/dummysig_soap.h"

#include "common/protocol/dummysig/dummysig_soap_text.h"

namespace tarv_os {

// ---- Calls

dummysig_soap_call::dummysig_soap_call(dummysig_session& session)
    : soap_handle(session.module), session(session) {}

void dummysig_soap_call::follow(dummysig_call& followed) {
    call = &followed;
    followed.followers.push_back(this);
}

void dummysig_soap_call::leave() {
    if (call)
        std::erase(std::exchange(call, nullptr)->followers, this);
}

static void put_unless_empty(soap_writer& item, const char* name, std::string_view value) {
    if (!value.empty())
        item.put_string(name, value);
}

static std::string digits(const char* mark, const party_number& number) {
    return mark + std::string(number.digits());
}

void dummysig_soap_call::notify(const dummysig_call_item& reported) {
    xml_io document;
    soap_writer item = soap_writer(document).begin_struct("item");
    item.put_int("cr", handle()).put_string("type", reported.type);
    if (reported.cgpn)
        item.put_hex("cgtp", reported.cgpn.octet3() & 0x7f);
    put_unless_empty(item, "cgpn", digits(reported.cgpn.is_restricted() ? "R" : "", reported.cgpn));
    if (reported.cdpn)
        item.put_hex("cdtp", reported.cdpn.octet3() & 0x7f);
    put_unless_empty(item, "cdpn", digits(reported.sending_complete ? "!" : "", reported.cdpn));
    put_unless_empty(item, "cgps", reported.cgps.digits());
    put_unless_empty(item, "cdps", reported.cdps.digits());
    put_unless_empty(item, "dsp", printable_text(reported.display));
    if (!reported.signal.empty())
        item.put_int("sig", reported.signal.octets[0]);
    put_unless_empty(item, "ipei", ipei);
    put_unless_empty(item, "uui", user_user_text(reported.user_user));
    if (reported.cause)
        item.put_string("cause", reported.cause->text());
    if (reported.source)
        item.put_wstring("src-h323", reported.source);
    if (reported.dest)
        item.put_wstring("dst-h323", reported.dest);
    put_unless_empty(item, "keypad", keypad_text(reported.keypad));
    put_unless_empty(item, "fty", facility_text(reported.facilities));
    session.put(dummysig_session::call_item, document.encode());
}

void dummysig_soap_call::send_channel_item(const char* control, std::string_view content) {
    xml_io document;
    soap_writer(document)
        .begin_struct("item")
        .put_int("cr", handle())
        .put_string("control", control)
        .put_string("content", content);
    session.put(dummysig_session::channel_item, document.encode());
}

void dummysig_soap_call::send_fax(uint16_t control, const packet& data) {
    constexpr int most = 128;
    const std::string bytes = data.copy_head(most).str();
    send_channel_item(t38_control_name(control), lib_string("%H", octets(bytes)));
}

void dummysig_soap_call::send_digit(char digit) {
    send_channel_item(t38_control_name(dtmf_control), {&digit, 1});
}

// ---- Sessions

dummysig_session::dummysig_session(dummysig& module)
    : soap_handle_session(module), module(module) {}

dummysig_session::~dummysig_session() {
    while (dummysig_soap_call* call = calls_.first())
        remove(*call);
}

void dummysig_session::put(item_kind kind, packet item) {
    items_[kind].put_tail(std::move(item));
    poll_response();
}

bool dummysig_session::has_events() const {
    return std::ranges::any_of(items_, [](const queue& items) { return !items.empty(); });
}

void dummysig_session::write_events(soap_writer& out) {
    constexpr int most = 30;
    constexpr struct {
        item_kind kind;
        const char* name;
        const char* item_type;
    } arrays[] = {
        {call_item, "sig", "i:Sig"}, {channel_item, "ch", "i:Ch"}, {dect_item, "dect", "i:Dect"}};
    for (const auto& array : arrays) {
        soap_writer items = out.begin_array(array.name, array.item_type);
        for (int i = 0; i < most && !items_[array.kind].empty(); ++i)
            items.put_packet(items_[array.kind].get());
    }
}

dummysig_soap_call* dummysig_session::add_call() {
    auto made = std::make_unique<dummysig_soap_call>(*this);
    return made->handle() ? &calls_.put_tail(std::move(made)) : nullptr;
}

dummysig_soap_call* dummysig_session::find_call(int32_t handle) const {
    auto* found = appl().find_handle<dummysig_soap_call>(handle);
    return found && &found->session == this ? found : nullptr;
}

void dummysig_session::remove(dummysig_soap_call& call) {
    dummysig_call* followed = call.call;
    calls_.remove(call);
    if (followed)
        followed->end_if_unfollowed();
}

void dummysig_session::offer(dummysig_call& call, const sig_event_setup& setup) {
    dummysig_soap_call* added = add_call();
    if (!added)
        return;
    added->follow(call);
    if (const dummysig_endpoint* handset = module.dect.find(setup.reference))
        added->ipei = handset->ipei;
    added->notify({.type = "r-setup",
                   .cgpn = setup.cgpn,
                   .cdpn = setup.cdpn,
                   .cgps = setup.cgps,
                   .cdps = setup.cdps,
                   .sending_complete = setup.sending_complete,
                   .display = setup.display,
                   .user_user = setup.user_user,
                   .source = setup.source_email,
                   .dest = setup.dest_email,
                   .facilities = setup.facilities});
}

} // namespace tarv_os
