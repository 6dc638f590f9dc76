// The media of one call of a SIP phone: its offers and answers (RFC 3264). Any error in the SDP of
// the PBX ends the story.
#pragma once

#include "test/stories/sdp_description.h"
#include "test/stories/story.h"

namespace tarv_os {

// The media that a phone supports. A phone that lists audio twice, as plain RTP and as SRTP,
// accepts either of them.
struct phone_abilities {
    std::vector<sdp_stream> streams;
    bool always_new_key = false; // a new SRTP key in each SDP, not one key per call
    // How the phone answers a hold: as RFC 3264 says, without wanting to hear music, or as if it
    // weren't held.
    enum class when_held : uint8_t { listens, is_silent, takes_no_notice } held = {};
    bool offers_less_when_held = false; // doesn't offer to send while the peer holds the call
    bool takes_video = false;           // accepts video, too
    bool offers_one_codec = false;      // in a call, offers only the codec of its last answer

    bool has_codec(const std::string& payload_type) const {
        return std::ranges::any_of(streams, [&](const sdp_stream& each) {
            return each.is_audio() && std::ranges::count(each.payload_types(), payload_type);
        });
    }
    // Returns the payload type of the peer's first codec that the phone has. Returns "" if they
    // have none in common.
    std::string codec_for(const sdp_stream& peer) const {
        for (const std::string& each : peer.payload_types())
            if (has_codec(each))
                return each;
        return "";
    }

    bool takes(const sdp_stream& offered) const { // true for video with the phone's profile
        return takes_video && offered.port &&
               std::ranges::any_of(streams, [&](const sdp_stream& each) {
                   return each.is_video() && offered.is_video() &&
                          each.is_secure() == offered.is_secure();
               });
    }

    const sdp_stream* audio(bool secure) const { // null if the phone has none
        const auto found = std::ranges::find_if(streams, [&](const sdp_stream& each) {
            return each.is_audio() && each.is_secure() == secure;
        });
        return found == streams.end() ? nullptr : &*found;
    }
    // Returns the audio stream that the phone accepts, preferring SRTP to plain RTP. Null: it
    // refuses the offer.
    const sdp_stream* choose(const sdp_description& offer) const {
        const sdp_stream* chosen = nullptr;
        for (const sdp_stream& each : offer.streams)
            if (each.is_audio() && audio(each.is_secure()) &&
                each.is_secure() == !each.key.empty() && !codec_for(each).empty() &&
                (!chosen || (each.is_secure() && !chosen->is_secure())))
                chosen = &each;
        return chosen;
    }
};

class phone_media {
public:
    phone_media(const phone_abilities& phone, std::string addr, unsigned number, unsigned port)
        : phone_(phone), addr_(std::move(addr)), number_(number), port_(port),
          streams_(phone.streams) {}

    media_direction wants = {}; // the phone holds the call unless this has both directions

    bool holds_by_address = false; // a holding phone sends "c=IN IP4 0.0.0.0", as in RFC 2543

    // True if the phone holds the call while it is on hold itself, and describes that as
    // "inactive". Some phones also answer a hold so, without holding the call themselves.
    bool hides_hold() const {
        return is_held_ && wants != media_direction{} &&
               (!wants.sends || phone_.offers_less_when_held);
    }

    void move_to(unsigned port) { port_ = port; }

    std::string offer() {
        reopen_streams(!phone_.offers_one_codec);
        const bool sends = wants.sends && !(is_held_ && phone_.offers_less_when_held);
        return describe({sends, wants.receives});
    }
    std::string offer_all() { // the offer that follows an offerless INVITE
        reopen_streams(true);
        return describe(wants);
    }
    std::string answer(const sdp_description& offer) {
        check_offer(offer);
        const sdp_stream* const chosen = phone_.choose(offer);
        if (!chosen)
            wrong("SIP: an offer without audio", offer.text);
        streams_.clear();
        for (const sdp_stream& each : offer.streams) {
            const bool taken = &each == chosen;
            streams_.push_back(
                {each.kind, taken ? each.profile() + " " + phone_.codec_for(each) : each.formats,
                 taken || phone_.takes(each)});
        }
        theirs_ = offer;
        const media_direction peer_wants = chosen->direction;
        if (peer_wants.receives || wants == media_direction{}) // else the phone holds the call
            is_held_ = !peer_wants.receives;
        agreed_ = wants.with(peer_wants);
        return describe(answer_to(peer_wants));
    }
    void take_answer(const sdp_description& answer) {
        const std::string both = described_ + "answered by\n" + answer.text;
        if (answer.streams.size() != streams_.size())
            wrong("SIP: an answer with more or fewer streams", both);
        for (size_t i = 0; i < streams_.size(); ++i) {
            const sdp_stream& said = answer.streams[i];
            sdp_stream& own = streams_[i];
            if (said.kind != own.kind ||
                (said.port && (!own.port || said.profile() != own.profile())))
                wrong("SIP: an answer with another stream", both);
            own.port = said.port; // port 0 allows another stream in this place
        }
        if (std::ranges::count_if(streams_, &sdp_stream::is_audio) != 1)
            wrong("SIP: an answer without audio, or with all of it", both);
        theirs_ = answer;
        const sdp_stream& audio = peer_audio();
        if (audio.direction.with(wants) != audio.direction)
            wrong("SIP: an answer in a direction that wasn't offered", both);
        if (audio.is_secure() && audio.key.empty())
            wrong("SIP: SRTP without a key", both);
        if (phone_.codec_for(audio).empty())
            wrong("SIP: an answer without a common codec", both);
        agreed_ = wants.with(audio.direction);
        is_held_ &= !audio.direction.receives;
    }

    // These functions return the address where the phone sends its audio, such as
    // "192.0.2.61:6100", and the address where it listens. They return "" if there is none.
    std::string sends_to() const {
        return agreed_.sends && !theirs_.text.empty()
                   ? lib_string("%s:%u", peer_audio().addr, peer_audio().port)
                   : "";
    }
    std::string listens_at() const {
        return agreed_.receives ? lib_string("%s:%u", addr_, port_of(audio())) : "";
    }
    // Returns the payload type of the audio that the phone sends.
    std::string sent_codec() const { return phone_.codec_for(peer_audio()); }
    bool has_codec(const std::string& payload_type) const { return phone_.has_codec(payload_type); }
    // These functions return the SRTP keys of both sides, or "" for plain RTP.
    std::string own_key() const { return streams_[audio()].is_secure() ? key_ : ""; }
    std::string peer_key() const { return theirs_.text.empty() ? "" : peer_audio().key; }
    // These functions return the place and key of the peer's video, as this phone knows them, and
    // of its own: "192.0.2.61:6102 inline:...". They return "" if there is none.
    std::string peer_video() const {
        const size_t i = video();
        return i == streams_.size() ? ""
                                    : lib_string("%s:%u %s", theirs_.streams[i].addr,
                                                 theirs_.streams[i].port, theirs_.streams[i].key);
    }
    std::string own_video() const {
        const size_t i = video();
        return i == streams_.size() ? ""
                                    : lib_string("%s:%u %s", addr_, port_of(i),
                                                 streams_[i].is_secure() ? video_key() : "");
    }

private:
    size_t audio() const {
        return static_cast<size_t>(std::ranges::find_if(streams_, &sdp_stream::is_audio) -
                                   streams_.begin());
    }
    const sdp_stream& peer_audio() const { return theirs_.streams[audio()]; }
    size_t video() const { // the place of the video that both sides have accepted
        size_t i = 0;
        while (i < streams_.size() && !(phone_.takes(streams_[i]) && i < theirs_.streams.size() &&
                                        theirs_.streams[i].port))
            ++i;
        return i;
    }
    std::string video_key() const {
        return "inline:" + std::string(36, 'V') + lib_string("%u", 1000 + number_);
    }
    media_direction answer_to(media_direction peer_wants) const {
        using enum phone_abilities::when_held;
        if (peer_wants == media_direction{} || phone_.held == listens)
            return agreed_;
        return phone_.held == is_silent ? media_direction{false, false} : wants;
    }
    unsigned port_of(size_t stream) const { return port_ + 2 * static_cast<unsigned>(stream); }

    bool offers_audio(bool secure) const {
        return std::ranges::any_of(streams_, [&](const sdp_stream& each) {
            return each.is_audio() && each.is_secure() == secure;
        });
    }
    // Offers the streams that were refused last time again, in the same place.
    void reopen_streams(bool all_codecs) {
        for (sdp_stream& each : streams_)
            if (phone_.takes({each.kind, each.formats, 1}))
                each.port = 1;
        for (sdp_stream& each : streams_) {
            const bool opens = each.kind == "audio" && phone_.audio(each.is_secure()) &&
                               !offers_audio(each.is_secure());
            if (opens)
                each.port = 1;
            if (opens || (each.is_audio() && all_codecs))
                each.formats = phone_.audio(each.is_secure())->formats;
        }
    }
    std::string describe(media_direction direction) {
        if (key_.empty() || phone_.always_new_key) {
            const std::string count =
                lib_string("%s%u", addr_.substr(addr_.rfind('.') + 1), ++keys_);
            key_ = "inline:" + std::string(40 - count.size(), 'K') + count;
        }
        std::string media;
        for (size_t i = 0; i < streams_.size(); ++i) {
            const sdp_stream& each = streams_[i];
            media +=
                lib_string("m=%s %u %s\r\n", each.kind, each.port ? port_of(i) : 0, each.formats);
            if ((each.is_audio() || phone_.takes(each)) && each.is_secure())
                media += lib_string("a=crypto:1 %s %s\r\n", srtp_suite_of_phones,
                                    each.is_audio() ? key_ : video_key());
            if (phone_.takes(each))
                media += "a=rtpmap:99 H264/90000\r\n";
            if (each.is_audio())
                media += lib_string("a=%s\r\n", direction.text());
        }
        if (std::exchange(described_, media) != media)
            ++version_;
        const bool no_address = holds_by_address && !direction.receives;
        return lib_string("v=0\r\no=- %u %u IN IP4 %s\r\ns=-\r\nc=IN IP4 %s\r\nt=0 0\r\n%s",
                          number_, version_, addr_, no_address ? "0.0.0.0" : addr_, media);
    }
    void check_offer(const sdp_description& offer) const {
        const sdp_description& before = theirs_;
        if (before.text.empty())
            return;
        const std::string both = before.text + "then\n" + offer.text;
        if (offer.streams.size() < streams_.size())
            wrong("SIP: an offer has lost a stream", both);
        if (offer.owner == before.owner &&
            (offer.version < before.version ||
             (offer.version == before.version && offer.text != before.text)))
            wrong("SIP: new media under an old version", both);
        for (size_t i = 0; i < streams_.size(); ++i)
            if (offer.streams[i].kind != streams_[i].kind && streams_[i].port)
                wrong("SIP: a stream changes its kind", both);
    }

    const phone_abilities& phone_;
    const std::string addr_;
    const unsigned number_;           // number of the SDP session
    unsigned port_;                   // port of the first stream
    std::vector<sdp_stream> streams_; // our streams, as in our last SDP
    media_direction agreed_ = {};
    bool is_held_ = false; // by the peer
    sdp_description theirs_;
    std::string described_; // our last SDP
    std::string key_;
    unsigned version_ = 1, keys_ = 0;
};

} // namespace tarv_os
