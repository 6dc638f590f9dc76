// A SIP phone that writes its messages as plain text. It follows RFC 3261 and 3264, and retransmits
// unanswered messages. Any error of the PBX ends the story. WIRE=1 in the environment shows all
// messages.
#pragma once

#include "common/lib/crypto/digest_auth.h"
#include "test/stories/phone_media.h"
#include "test/unit/protocol/sip/sip_peer.h"
#include "test/unit/rig/memory/memory_network.h"

#include <list>
#include <map>

namespace tarv_os {

struct sip_phone_kind {
    int slowness = 0; // ticks until the phone answers an offer
    bool uses_tcp = false;
    std::string password = {};
    bool obeys_talk = false; // answers and retrieves calls when a NOTIFY with "Event: talk" arrives
};

class sip_phone {
public:
    enum class stage : uint8_t { calls, rings, talks, over };
    struct call : phone_media {
        call(phone_media media, stage now, unsigned among_the_calls)
            : phone_media(std::move(media)), at(now), number(among_the_calls) {}

        sip_peer peer;
        stage at;
        const unsigned number;        // distinguishes the calls of this phone
        bool rings_back = false;      // received 180
        bool has_early_media = false; // received SDP before the answer
        int transfer_result = 0;      // status of the call's REFER, received by NOTIFY

        // Messages that may be sent again: a request until its response arrives, and a 200 response
        // until its ACK arrives.
        struct repeated {
            std::string message = {};
            int due = 0, pause = 0;
        } asked = {}, answered = {};
        const char* method = ""; // method of the last request
        sip_extra content = {};
        bool offers = false;      // the phone's open INVITE has an offer
        bool offers_next = false; // the INVITE to be sent after `ask_again_in` has an offer
        std::map<std::string, std::string> acks =
            {}; // ACKs by the CSeq of their INVITE, for retransmissions
        sip_sent invite = {};
        int answer_in = 0;
        int ask_again_in = 0; // time until an INVITE that had to wait

        bool is_settled() const {
            return asked.message.empty() && answered.message.empty() && invite.data.empty() &&
                   !ask_again_in;
        }
    };

    sip_phone(memory_network& net, std::string name, uint8_t host, const ip_addr& pbx,
              phone_abilities can, sip_phone_kind kind = {})
        : name_(std::move(name)), addr_(ip_addr::v4(192, 0, 2, host)), pbx_{pbx, 5060},
          socket_(net.add_host(lib_string("PHONE%u", host).c_str(), addr_)), can_(std::move(can)),
          kind_(kind), next_port_(host * 100) {
        if (kind_.uses_tcp)
            socket_.connect(pbx_);
        else
            socket_.bind_datagrams(5060);
    }

    void enroll() { // registers; repeated automatically
        since_enrolled_ = 0;
        sip_peer registrar = new_peer("register" + name_, "pbx.example");
        registrar.other = lib_string("<sip:%s@pbx.example>", name_);
        registrar.cseq = ++last_number_;
        send(registrar.request("REGISTER", {.headers = "Expires: 3600\r\n" +
                                                       signature("REGISTER", registrar.target)}));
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

    bool plays_to(const std::string& listener) const { // true if a call sends audio there
        return std::ranges::any_of(calls_, [&](const call& each) {
            return each.at == stage::talks && each.sends_to() == listener;
        });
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
        if (kind_.uses_tcp)
            take_stream();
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
                    invite(each, each.offers_next);
            }
        }
    }

private:
    std::string abilities() const {
        return std::string("Allow: INVITE,ACK,CANCEL,BYE,REFER,NOTIFY,INFO,OPTIONS,UPDATE\r\n"
                           "Supported: timer,replaces\r\n") +
               (kind_.obeys_talk ? "Allow-Events: talk\r\n" : "");
    }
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
                .contact = lib_string("<sip:%s@%a:5060%s>", name_, addr_,
                                      kind_.uses_tcp ? ";transport=tcp" : "")};
    }
    void show(const char* way, const std::string& message) const {
        if (getenv("WIRE"))
            tell(name_ + way + message);
    }
    void send(std::string message) {
        if (!kind_.uses_tcp) {
            show(" > ", message);
            return socket_.send_to(pbx_, message);
        }
        static constexpr std::string_view udp = "Via: SIP/2.0/UDP";
        if (const size_t at = message.find(udp); at != message.npos)
            message.replace(at, udp.size(), "Via: SIP/2.0/TCP");
        show(" > ", message);
        socket_.write(message);
    }
    void take_stream() {
        stream_ += socket_.read();
        for (;;) {
            stream_.erase(0, stream_.find_first_not_of("\r\n")); // keepalives
            const size_t headers = stream_.find("\r\n\r\n");
            if (headers == stream_.npos)
                return;
            const size_t body = atoi(sip_sent{stream_}.header("Content-Length").c_str());
            if (stream_.size() < headers + 4 + body)
                return;
            const sip_sent message{stream_.substr(0, headers + 4 + body)};
            stream_.erase(0, message.data.size());
            receive(message);
        }
    }
    void repeat(call::repeated& what, int ticks) {
        if (kind_.uses_tcp || what.message.empty() || (what.due -= ticks) > 0)
            return;
        if (what.pause > 64 * first_pause)
            wrong("SIP: no answer", name_ + " said " + what.message);
        what.due = what.pause *= 2;
        send(what.message);
    }
    // Proves the phone's identity, if the PBX has asked for that.
    std::string signature(const char* method, const std::string& uri) {
        if (challenge_.empty())
            return {};
        const auto value = [this](const std::string& name) {
            const size_t begin = challenge_.find(name + "=\"") + name.size() + 2;
            return challenge_.substr(begin, challenge_.find('"', begin) - begin);
        };
        const std::string realm = value("realm"), nonce = value("nonce"),
                          count = lib_string("%08x", ++signatures_);
        return lib_string("Authorization: Digest username=\"%s\",realm=\"%s\",nonce=\"%s\","
                          "uri=\"%s\",qop=auth,nc=%s,cnonce=\"c\",response=\"%s\"\r\n",
                          name_, realm, nonce, uri, count,
                          digest_response({.user = name_,
                                           .realm = realm,
                                           .password = kind_.password,
                                           .method = method,
                                           .uri = uri,
                                           .nonce = nonce,
                                           .nc = count,
                                           .cnonce = "c",
                                           .qop = "auth"}));
    }
    bool takes_challenge(const sip_sent& response) {
        const std::string challenge =
            response.header("WWW-Authenticate") + response.header("Proxy-Authenticate");
        if (!challenge.empty())
            challenge_ = challenge;
        return !challenge.empty();
    }
    void ask(call& in, const char* method, sip_extra extra = {}) {
        in.method = method;
        in.content = extra;
        extra.headers += abilities() + signature(method, in.peer.target);
        in.asked = {in.peer.request(method, extra), first_pause, first_pause};
        send(in.asked.message);
    }
    // While another INVITE is open in either direction, a new one must wait (RFC 3261, section
    // 14.1).
    void invite(call& in, bool with_offer) {
        if (in.asked.message.starts_with("INVITE") || !in.answered.message.empty() ||
            !in.invite.data.empty())
            return invite_later(in, with_offer, 5);
        in.offers = with_offer;
        ask(in, "INVITE", {.body = with_offer ? in.phone_media::offer() : ""});
    }
    static void invite_later(call& in, bool with_offer, int ticks) {
        in.offers_next = with_offer;
        in.ask_again_in = ticks;
    }
    void respond(const call& in, const sip_sent& to, unsigned code, const std::string& sdp = {}) {
        std::string& answer = answers_[to.header("Call-ID") + to.header("CSeq")];
        answer = in.peer.response(to, code, {.headers = abilities(), .body = sdp});
        send(answer);
    }

    // ---- Messages

    void receive(const sip_sent& message) {
        show(" < ", message.data);
        const std::string id = message.header("Call-ID");
        const auto found = std::ranges::find(
            calls_, id, [](const call& each) -> const std::string& { return each.peer.call_id; });
        call* in = found == calls_.end() ? nullptr : &*found;
        if (message.data.starts_with("SIP/")) {
            if (in)
                on_response(*in, message, atoi(message.kind().c_str()));
            else if (takes_challenge(message))
                enroll();
            return;
        }
        const auto repeated = answers_.find(id + message.header("CSeq"));
        if (repeated != answers_.end())
            return send(repeated->second);
        if (!in && message.kind() == "INVITE")
            return begins_to_ring(message);
        if (!in || in->at == stage::over) {
            if (message.kind() != "ACK")
                send(new_peer(id, "").response(message, in || id.empty() ? 481 : 200));
            return;
        }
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
            in.answer_in = kind_.slowness;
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
            else if (message.header("Event") == "talk")
                talks(in);
        }
    }
    void talks(call& in) {
        if (in.at == stage::rings)
            return pick_up(in);
        in.wants = {};
        offer(in);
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
            if (is_awaited)
                in.asked.due = INT_MAX;
            in.rings_back |= code == 180;
            in.has_early_media |= !message.body().empty();
            return;
        }
        if (is_awaited)
            in.asked = {};
        if (is_awaited && takes_challenge(message))
            return asks_again(in, message);
        if (in.acks.contains(cseq)) // the response was repeated
            send(in.acks[cseq]);
        else if (cseq.ends_with("INVITE"))
            on_answer(in, message, code);
    }
    void asks_again(call& in, const sip_sent& refusal) {
        if (refusal.header("CSeq").ends_with("INVITE")) {
            sip_peer refused = in.peer;
            refused.join(refusal);
            send(in.acks[refusal.header("CSeq")] = refused.request("ACK"));
        }
        ask(in, in.method, in.content);
    }
    // Varies, also between phones. Otherwise two of them could refuse each other's offers for ever.
    int pause_before_retry(const call& in) const {
        return 10 + static_cast<int>((in.peer.cseq * 37 + name_.front() * 31) % 100);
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
        if (in.at == stage::over) {
            if (code == 200)
                ask(in, "BYE");
        } else if (code == 200)
            in.at = stage::talks;
        else if (in.at == stage::calls)
            in.at = stage::over;
        else if (code == 491 || code == 504) // glare, or the third party answered too slowly
            invite_later(in, in.offers, pause_before_retry(in));
        else
            wrong("SIP: new media are refused", name_ + " gets " + message.line());
    }

    const std::string name_;
    const ip_addr addr_;
    const memory_endpoint pbx_;
    memory_peer socket_;
    const phone_abilities can_;
    const sip_phone_kind kind_;
    std::string challenge_; // the last from the PBX
    unsigned signatures_ = 0;
    std::string stream_; // received over TCP, not yet a whole message
    unsigned next_port_, last_number_ = 0;
    int since_enrolled_ = 0;
    std::list<call> calls_;
    std::map<std::string, std::string> answers_; // responses by request, for retransmissions
};

} // namespace tarv_os
