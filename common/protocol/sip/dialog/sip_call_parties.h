// The two parties of a call.
#pragma once

#include "common/lib/str.h"
#include "common/os/memory.h"
#include "common/voip/party.h"

#include <utility>

namespace tarv_os {

struct sip_call_party {
    party_number number;
    ucs2_text name; // display name
    ucs2_text id;   // a user name, a mail address or a URI
    bool restricted = false;
};

class sip_call_parties {
public:
    explicit sip_call_parties(bool outgoing) : outgoing_(outgoing) {}

    const sip_call_party& calling() const { return calling_; }
    // The called party. After the answer, this is the connected party.
    const sip_call_party& called() const { return called_; }
    // The party on our side.
    const sip_call_party& own() const { return outgoing_ ? calling_ : called_; }

    void begin(sip_call_party calling, sip_call_party called);
    void replace_own(sip_call_party by) { own_slot() = std::move(by); }
    void name_own(ucs2_text name) { own_slot().name = std::move(name); }
    void add_uri_scheme(str::view scheme); // changes only ids that are mail addresses

    // ---- The called number

    void dial(std::string_view digits);                // appends the digits to those dialled before
    std::string dial_whole(const party_number& whole); // returns the new digits
    bool connect(const party_number& number);          // returns false if the number hasn't changed
    // Stores the new party of a diverted call, whose caller gets a 181.
    void divert_to(const party_number& number);
    bool take_diversion() { return std::exchange(diversion_due_, false); }

    // ---- Addresses for identity headers

    const text& local_identity() const { return local_identity_; }
    void set_local_identity(const text& address) { local_identity_ = address; }
    bool update_remote_identity(str::view address); // returns false if the identity hasn't changed

private:
    sip_call_party& own_slot() { return outgoing_ ? calling_ : called_; }

    const bool outgoing_;
    sip_call_party calling_, called_;
    bool diversion_due_ = false;
    text local_identity_, remote_identity_;
};

} // namespace tarv_os
