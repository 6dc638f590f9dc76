// A blind transfer under way: the PBX calls the target for the transferred party.
#pragma once

#include "common/pbx/legs/pbx_connector_api.h"
#include "common/pbx/pbx_timer.h"
#include "common/pbx/users/pbx_user.h"

#include <map>

namespace tarv_os {

// An intercept on the transferred leg, which keeps its peer until the target answers. If the
// transfer fails after that peer has hung up, the transferring user is called back, one call at a
// time.
class pbx_transfering final : public pbx_intercept {
public:
    MEM_CLASS(pbx_transfering, "pbx_transfering")

    static pbx_transfering* of(const pbx_connector_api& leg);
    // The transferring leg must have a user and a peer.
    static void begin(pbx_connector_api& transferring, const sig_party& target, uint32_t identity);
    // For a transfer to a target that already rings.
    static void follow(pbx_connector_api& transferring);
    // For a phone that has hung up before it learnt that its transfer was refused.
    static void return_party(pbx_connector_api& transferring);
    // Call this when a phone or program retrieves the phone's party, before the hold ends. A
    // transfer whose target hasn't answered yet then ends, too.
    static void party_retrieved(const pbx_connector_api& transferring);
    explicit pbx_transfering(pbx_connector_api& transferring);

    // Returns true if the transferring phone repeats its request. The result then answers both.
    bool take_repetition(const pbx_connector_api& by, const sig_party& target);
    void succeeded();
    // `refusing` is the last phone that refused the call, if one was called.
    void failed(const cause_ie& cause, const pbx_connector_api* refusing = nullptr);

private:
    enum class phase : uint8_t { calling_target, waiting, calling_back };

    void leg_ended(pbx_connector_api&) override { end(); }
    std::vector<event> facilities(uint32_t identity) const;
    pbx_connector_api* transferring_leg() const; // null when it has hung up
    bool has_turn() const;
    void call_back();
    void call_back_later();
    void end();

    pbx_connector_api& transferred_;
    const uint32_t transferring_id_;
    const bool is_withheld_; // whether the transferring party's number is withheld
    const user_ref user_;
    sig_party target_;
    unsigned requests_ = 1; // by the transferring phone
    const std::multimap<const pbx_user*, pbx_transfering*>::iterator place_;
    phase phase_ = phase::calling_target;
    bool ended_ = false;
    unsigned refusals_ = 0; // by busy phones of the transferring user
    pbx_timer timer_;
};

} // namespace tarv_os
