// A SIP phone that writes its messages as plain text. It follows RFC 3261 and 3264, and retransmits
// unanswered messages. Any error of the PBX ends the story. WIRE=1 in the environment shows all
// messages.
#pragma once

#include "test/stories/phone_media.h"
#include "test/unit/protocol/sip/sip_peer.h"
#include "test/unit/rig/memory/memory_network.h"

#include <list>
#include <map>

namespace tarv_os {

class sip_phone {
public:
    enum class stage : uint8_t { calls, rings, talks, over };
    struct call : phone_media {
        call(phone_media media, stage now, unsigned among_the_calls)
            : phone_media(std::move(media)), at(now), number(among_the_calls) {}

        sip_peer peer;
        stage at;
        const unsigned number;   // distinguishes the calls of this phone
        int transfer_result = 0; // status of the call's REFER, received by NOTIFY

        // Messages that may be sent again: a request until its response arrives, and a 200 response
        // until its ACK arrives.
        struct repeated {
            std::string message = {};
            int due = 0, pause = 0;
        } asked = {}, answered = {};
        bool offers = false; // the INVITE to be answered has an offer
        std::map<std::string, std::string> acks =
            {}; // ACKs by the CSeq of their INVITE, for retransmissions
        sip_sent invite = {};
        int answer_in = 0;
        int ask_again_in = 0; // time until the next attempt after glare

        bool is_settled() const {
            return asked.message.empty() && answered.message.empty() && invite.data.empty() &&
                   !ask_again_in;
        }
    };

    sip_phone(memory_network& net, std::string name, uint8_t host, const ip_addr& pbx,
              phone_abilities can, int slowness)
        : name_(std::move(name)), addr_(ip_addr::v4(192, 0, 2, host)), pbx_{pbx, 5060},
          socket_(net.add_host(lib_string("PHONE%u", host).c_str(), addr_)), can_(std::move(can)),
          slowness_(slowness), next_port_(host * 100) {
        socket_.bind_datagrams(5060);
    }

    void enroll() { // registers; repeated automatically
        since_enrolled_ = 0;
        sip_peer registrar = new_peer("register" + name_, "pbx.example");
        registrar.other = lib_string("<sip:%s@pbx.example>", name_);
        registrar.cseq = ++last_number_;
        send(registrar.request("REGISTER", {.headers = "Expires: 3600\r\n"}));
    }
    call& dial(const std::string& number, bool with_offer = true) {
        call& made = add_call(stage::calls);
        made.peer = new_peer(lib_string("%s%u", name_, made.number), number + "@pbx.example");
        made.peer.cseq = first_cseq(made);
        invite(made, with_offer);
        return made;
    }
    call* ringing() {
        for (call& each : calls_)
            if (each.at == stage::rings)
                return &each;
        return nullptr;
    }

    void offer(call& in) { invite(in, true); }
    void ask_for_offer(call& in) { invite(in, false); }
    void moves(call& in) {
        in.move_to(next_port_ += 10);
        offer(in);
    }
    void refer(call& in, const std::string& target) {
        in.transfer_result = 0;
        ask(in, "REFER", {.headers = lib_string("Refer-To: <%s>\r\n", target)});
    }
    // Returns the Refer-To address of an attended transfer. The new call replaces the call
    // `replaced` at its other party.
    static std::string place_of(const call& replaced) {
        const std::string uri = replaced.peer.other.substr(replaced.peer.other.find('<') + 1);
        return lib_string("%s?Replaces=%s%%3Bto-tag%%3D%s%%3Bfrom-tag%%3D%s",
                          uri.substr(0, uri.find('>')), replaced.peer.call_id,
                          sip_get_tag(replaced.peer.other), sip_get_tag(replaced.peer.own));
    }
    void pick_up(call& ringing) { answer_invite(ringing); }
    void hang_up(call& in) {
        if (in.at == stage::rings)
            respond(in, std::exchange(in.invite, {}), 486);
        else if (in.at != stage::over)
            ask(in, in.at == stage::calls ? "CANCEL" : "BYE");
        in.at = stage::over;
    }

    void take_messages() {
        for (const memory_datagram& each : socket_.take_datagrams())
            receive({each.data.str()});
    }
    void tick(int ticks) {
        if ((since_enrolled_ += ticks) > 20 * static_cast<int>(ticks_per_second))
            enroll();
        for (call& each : calls_) {
            repeat(each.asked, ticks);
            repeat(each.answered, ticks);
            if (!each.invite.data.empty() && each.at == stage::talks &&
                (each.answer_in -= ticks) <= 0)
                answer_invite(each);
            if (each.ask_again_in && (each.ask_again_in -= ticks) <= 0) {
                each.ask_again_in = 0;
                if (each.at == stage::talks)
                    invite(each, each.offers);
            }
        }
    }

private:
    static constexpr char abilities[] =
        "Allow: INVITE,ACK,CANCEL,BYE,REFER,NOTIFY,INFO,OPTIONS,UPDATE\r\n"
        "Supported: timer,replaces\r\n";
    // First interval between retransmissions, in ticks: 500 ms.
    static constexpr int first_pause = 25;

    call& add_call(stage at) {
        const unsigned number = ++last_number_;
        return calls_.emplace_back(
            phone_media(can_, lib_string("%a", addr_), number, next_port_ += 10), at, number);
    }
    // Branches are derived from the CSeq, so no two calls may use the same CSeq.
    static unsigned first_cseq(const call& of) { return of.number * 1000; }
    sip_peer new_peer(const std::string& id, const std::string& to) const {
        return {.addr = {addr_, 5060},
                .call_id = id,
                .own = lib_string("<sip:%s@pbx.example>;tag=p", name_),
                .other = "<sip:" + to + ">",
                .target = "sip:" + to,
                .contact = lib_string("<sip:%s@%a:5060>", name_, addr_)};
    }
    void show(const char* way, const std::string& message) const {
        if (getenv("WIRE"))
            tell(name_ + way + message);
    }
    void send(const std::string& message) {
        show(" > ", message);
        socket_.send_to(pbx_, message);
    }
    void repeat(call::repeated& what, int ticks) {
        if (what.message.empty() || (what.due -= ticks) > 0)
            return;
        if (what.pause > 64 * first_pause)
            wrong("SIP: no answer", name_ + " said " + what.message);
        what.due = what.pause *= 2;
        send(what.message);
    }
    void ask(call& in, const char* method, sip_extra extra = {}) {
        extra.headers += abilities;
        in.asked = {in.peer.request(method, extra), first_pause, first_pause};
        send(in.asked.message);
    }
    void invite(call& in, bool with_offer) {
        in.offers = with_offer;
        ask(in, "INVITE", {.body = with_offer ? in.phone_media::offer() : ""});
    }
    void respond(const call& in, const sip_sent& to, unsigned code, const std::string& sdp = {}) {
        std::string& answer = answers_[to.header("Call-ID") + to.header("CSeq")];
        answer = in.peer.response(to, code, {.headers = abilities, .body = sdp});
        send(answer);
    }

    // ---- Messages

    void receive(const sip_sent& message) {
        show(" < ", message.data);
        const std::string id = message.header("Call-ID");
        const auto found = std::ranges::find(
            calls_, id, [](const call& each) -> const std::string& { return each.peer.call_id; });
        call* in = found == calls_.end() ? nullptr : &*found;
        if (message.data.starts_with("SIP/"))
            return in ? on_response(*in, message, atoi(message.kind().c_str())) : void();
        const auto repeated = answers_.find(id + message.header("CSeq"));
        if (repeated != answers_.end())
            return send(repeated->second);
        if (!in && message.kind() == "INVITE")
            return begins_to_ring(message);
        if (!in || in->at == stage::over)
            return message.kind() == "ACK"
                       ? void()
                       : send(new_peer(id, "").response(message, in || id.empty() ? 481 : 200));
        on_request(*in, message, message.kind());
    }
    bool refuses(const sip_sent& message) const {
        return !message.body().empty() && !can_.choose(sdp_description(message.body()));
    }
    void begins_to_ring(const sip_sent& message) {
        if (refuses(message)) {
            sip_peer caller = new_peer("", "");
            caller.join(message);
            return send(caller.response(message, 488));
        }
        call& in = add_call(stage::rings);
        in.peer = new_peer("", "");
        in.peer.join(message);
        in.peer.target = contact_of(message);
        in.peer.cseq = first_cseq(in);
        in.invite = message;
        respond(in, message, 180);
    }
    static std::string contact_of(const sip_sent& message) {
        const std::string contact = message.header("Contact");
        const size_t begin = contact.find('<') + 1;
        return contact.substr(begin, contact.find('>') - begin);
    }
    void on_request(call& in, const sip_sent& message, const std::string& method) {
        const bool is_busy = in.asked.message.starts_with("INVITE") || !in.answered.message.empty();
        if (method == "INVITE") {
            if (is_busy || refuses(message))
                return respond(in, message, is_busy ? 491 : 488);
            respond(in, message, 100);
            in.invite = message;
            in.answer_in = slowness_;
        } else if (method == "ACK") {
            in.answered = {};
            if (!message.body().empty())
                in.take_answer(sdp_description(message.body()));
        } else if (method == "UPDATE" && !message.body().empty()) {
            if (is_busy || refuses(message))
                return respond(in, message, is_busy ? 491 : 488);
            respond(in, message, 200, in.answer(sdp_description(message.body())));
        } else {
            if (method == "NOTIFY" && message.body().starts_with("SIP/2.0 "))
                in.transfer_result = atoi(message.body().c_str() + 8);
            respond(in, message, 200);
            if (method == "BYE" || method == "CANCEL")
                ends(in);
        }
    }
    void answer_invite(call& in) {
        const sip_sent invite = std::exchange(in.invite, {});
        const std::string offered = invite.body();
        in.at = stage::talks;
        respond(in, invite, 200,
                offered.empty() ? in.offer_all() : in.answer(sdp_description(offered)));
        in.answered = {answers_[in.peer.call_id + invite.header("CSeq")], first_pause, first_pause};
    }
    void ends(call& in) {
        if (!in.invite.data.empty())
            respond(in, std::exchange(in.invite, {}), 487);
        in.at = stage::over;
        in.asked = in.answered = {};
        in.ask_again_in = 0;
    }
    void on_response(call& in, const sip_sent& message, int code) {
        const std::string cseq = message.header("CSeq");
        const bool is_awaited = sip_sent{in.asked.message}.header("CSeq") == cseq;
        if (code < 200) {
            in.asked.due = is_awaited ? INT_MAX : in.asked.due;
            return;
        }
        if (is_awaited)
            in.asked = {};
        if (cseq.ends_with("INVITE"))
            in.acks.contains(cseq) ? send(in.acks[cseq]) : on_answer(in, message, code);
    }
    void on_answer(call& in, const sip_sent& message, int code) {
        in.peer.join(message);
        sip_extra answer;
        if (code == 200) {
            in.peer.target = contact_of(message);
            if (in.offers)
                in.take_answer(sdp_description(message.body()));
            else
                answer.body = in.answer(sdp_description(message.body()));
        }
        send(in.acks[message.header("CSeq")] = in.peer.request("ACK", answer));
        if (in.at == stage::over)
            code == 200 ? ask(in, "BYE") : void();
        else if (code == 200)
            in.at = stage::talks;
        else if (in.at == stage::calls)
            in.at = stage::over;
        else if (code == 491 || code == 504) // glare, or the third party answered too slowly
            in.ask_again_in = 50 + 10 * static_cast<int>(name_.size());
        else
            wrong("SIP: new media are refused", name_ + " gets " + message.line());
    }

    const std::string name_;
    const ip_addr addr_;
    const memory_endpoint pbx_;
    memory_peer socket_;
    const phone_abilities can_;
    const int slowness_; // ticks until the phone answers an offer
    unsigned next_port_, last_number_ = 0;
    int since_enrolled_ = 0;
    std::list<call> calls_;
    std::map<std::string, std::string> answers_; // responses by request, for retransmissions
};

} // namespace tarv_os
