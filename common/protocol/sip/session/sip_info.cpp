// Handles a peer's INFO requests (RFC 2976).
#include "common/lib/document/xml.h"
#include "common/protocol/sip/call/sip_call_user.h"
#include "common/protocol/sip/message/sip_uri.h"
#include "common/protocol/sip/negotiation/sip_channel.h"
#include "common/protocol/sip/session/sip_incoming.h"
#include "common/protocol/sip/session/sip_qsig.h"
#include "common/voip/ph_event.h"

namespace tarv_os {

namespace {

// The number of bytes that are read of each kind of body.
constexpr int info_lines_limit = 127, typing_notice_limit = 511;
constexpr int qsig_message_limit = 1024, isdn_digits_limit = 1023;

// A short body of lines like "Signal=5".
class info_lines {
public:
    explicit info_lines(const SIPMessage& info)
        : text_(info.get_body().copy_head(info_lines_limit).str()) {}

    // Returns the value in the last line that begins with this name, ignoring case. Empty if there
    // is none.
    std::string_view value(std::string_view name) const {
        std::string_view found, rest = up_to_zero(text_);
        while (const auto line = sip_next_line(rest))
            found = str::after_prefix(*line, name).value_or(found);
        return found;
    }

private:
    const std::string text_;
};

// The key in a line like "Signal=5". Some phones send * and # by their numbers in RFC 4733.
char pressed_key(std::string_view signal) {
    if (signal == "10")
        return '*';
    if (signal == "11")
        return '#';
    return signal.empty() ? '\0' : signal.front();
}

class received_info {
public:
    received_info(sip_client& client, sip_call& call, sip_tas& tas, const SIPMessage& info)
        : client_(client), call_(call), tas_(tas), info_(info) {}

    void handle();

private:
    void on_dtmf_relay();
    void on_dtmf();
    void on_typing();
    void on_transfer_complete();
    void on_mcid();
    void on_qsig();
    void on_isdn_facility();

    bool expects_dtmf() const { return call_.channel() && call_.call_user()->digits.by_info(); }
    void report_digit(char digit);
    std::string body(int limit) const { return info_.get_body().copy_head(limit).str(); }
    void answer(unsigned code, const text& contact = {}) {
        tas_.xmit_response(code, {.contact = contact});
    }

    sip_client& client_;
    sip_call& call_;
    sip_tas& tas_;
    const SIPMessage& info_;
};

void received_info::handle() {
    using enum sip_content_type;
    static constexpr std::pair<sip_content_type, void (received_info::*)()> readers[] = {
        {dtmf_relay, &received_info::on_dtmf_relay},
        {dtmf, &received_info::on_dtmf},
        {xml, &received_info::on_typing},
        {own_ct_complete, &received_info::on_transfer_complete},
        {own_mcid, &received_info::on_mcid},
        {qsig, &received_info::on_qsig},
        {vnd_cirpack_isdn_ext, &received_info::on_isdn_facility},
    };
    if (!SIP_Content_Length(info_).value)
        return answer(200, call_.dialog.contact());
    const sip_content_type type = SIP_Content_Type(info_).type;
    for (const auto& [known, reader] : readers)
        if (type == known)
            return (this->*reader)();
    answer(488, type == media_control ? client_.registration.contact() : call_.dialog.contact());
}

void received_info::on_dtmf_relay() {
    if (!expects_dtmf())
        return answer(488);
    const info_lines lines(info_);
    std::string_view signal = lines.value("Signal=");
    if (signal.starts_with(' '))
        signal.remove_prefix(1);
    const char digit = pressed_key(signal);
    client_.note_function("recv_info", "DTMF: %c/%u", digit,
                          str::to_unsigned(lines.value("Duration="), 10));
    report_digit(digit);
    // From now on we also send digits by INFO, and ignore the peer's digits in RTP: they would be
    // duplicates.
    call_.call_user()->digits.only_by_info();
    answer(200, call_.dialog.contact());
}

void received_info::on_dtmf() {
    if (!expects_dtmf())
        return answer(488);
    const char digit = body(1)[0];
    client_.note_function("recv_info", "DTMF: %c", digit);
    report_digit(digit);
    answer(200);
}

void received_info::report_digit(char digit) {
    call_.channel()->send_bound(ph_event_dtmf_start{.digit = digit});
    call_.channel()->send_bound(ph_event_dtmf{.digit = dtmf_digit(digit)});
}

void received_info::on_typing() {
    xml_io document(body(typing_notice_limit));
    if (const xml_io::result result = document.read(); result != xml_io::result::complete) {
        client_.note_function("recv_info", "Failed to decode XML: %u",
                              static_cast<unsigned>(result));
        return answer(200);
    }
    const char* unused = nullptr;
    const xml_io::index element =
        document.find_path(xml_io::none, "KeyboardActivity/status", unused);
    if (element != xml_io::none)
        if (const char* status = document.get_attrib(element, "status"))
            call_.report_facility(
                fty_event_im_message{.sender = SIP_URI(info_.header(sip_header::from)).user,
                                     .typing = str::equal_nocase(status, "type")});
    answer(200);
}

void received_info::on_transfer_complete() {
    constexpr size_t name_limit = 63;
    const info_lines lines(info_);
    const std::u16string name = sip_unescape_to_ucs2(lines.value("Name="), name_limit);
    call_.report_facility(fty_event_ct_complete{
        .end_designation = str::to_unsigned(lines.value("End="), 16),
        .redirection = {party_number::from_text(lines.value("Number=")), ucs2_text(name)},
        .call_status = str::to_unsigned(lines.value("Status="), 16)});
    answer(200);
}

void received_info::on_mcid() {
    const info_lines lines(info_);
    const std::string_view operation = lines.value("Operation=");
    if (str::equal_nocase(operation, "Request"))
        call_.report_facility(fty_event_mcid_request{});
    else if (str::equal_nocase(operation, "Result"))
        call_.report_facility(fty_event_mcid_result{
            .error = static_cast<uint16_t>(str::to_unsigned(lines.value("Error="), 10))});
    else
        call_.process_net_event(sig_event_facility{});
    answer(200);
}

void received_info::on_qsig() {
    if (std::optional<sig_event_disc> disc = sip_qsig_read_disconnect(body(qsig_message_limit)))
        call_.process_net_event(std::move(*disc));
    answer(200);
}

void received_info::on_isdn_facility() {
    const std::string digits = body(isdn_digits_limit);
    std::array<uint8_t, (isdn_digits_limit + 1) / 2> bytes;
    const size_t length = str::hex_to_bytes(digits, bytes);
    client_.trace("Appl_vnd_cirpack_isdn_ext: msg=%s", digits);
    client_.trace("Appl_vnd_cirpack_isdn_ext: len=%u", length);
    sig_event_facility raw;
    raw.facilities.add(packet(byte_view(bytes.data(), length)));
    call_.process_net_event(std::move(raw));
    answer(200);
}

} // namespace

void sip_client::recv_info(sip_tas& tas, SIPMessage& request) {
    note_function("recv_info");
    if (sip_call* call = sip_admit_to_call(*this, tas, request))
        received_info(*this, *call, tas, request).handle();
}

} // namespace tarv_os
