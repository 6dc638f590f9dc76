// Discoveries and registrations that a gatekeeper user has yet to decide.
#pragma once

#include "common/protocol/h323/gatekeeper/client_refusal.h"
#include "common/protocol/h323/h323_forward.h"

#include <set>
#include <unordered_map>

namespace tarv_os {

class user_questions {
public:
    enum class kind : uint8_t { discovery, registration };
    struct question {
        kind of;
        const h323_gk_user* to;
        h323_ras_client* about; // kept until the answer, even if released
        uint16_t number;        // number of the client's request
        client_refusal refusal; // refusals of users asked before
    };

    context_t add(question asked); // returns the question's handle
    std::optional<question> take(kind of, const h323_gk_user& by, context_t handle);

    bool are_too_many(kind of) const;
    bool wait_for(const h323_gk_user& user) const { return parties_.contains(&user); }
    bool concern(const h323_ras_client& client) const { return parties_.contains(&client); }

private:
    context_t last_handle_ = 0;
    std::unordered_map<context_t, question> open_;
    std::array<int, 2> count_{};         // open questions of each kind
    std::multiset<const void*> parties_; // user and client of each question
};

} // namespace tarv_os
