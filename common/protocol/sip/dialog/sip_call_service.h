// The service that a control call stands for, in place of a conversation.
#pragma once

#include "common/protocol/sip/body/sip_gpi_ctx.h"
#include "common/protocol/sip/transaction/sip_tas.h"

#include <deque>
#include <span>

namespace tarv_os {

class sip_call_service {
public:
    // The number of the facility event that asks for it. None: it is no control call, or has been
    // told of a service that nobody asked for.
    void begin(uint32_t facility) { facility_ = facility; }
    explicit operator bool() const { return facility_ != 0; }
    template <class... Facilities>
    bool is() const {
        return ((facility_ == Facilities::type.number) || ...);
    }
    std::string describe() const;

    // The peer's request gets its answer when the call ends.
    void answer_later(sip_tas* request) { request_ = request; }
    sip_tas* take_request() { return request_.take(); }

    // ---- The calls that a member of a pickup group is told of. Of more than ten the oldest goes.

    sip_gpi_ctx& indicate(const call_identifier& dialog_id); // known or new
    void stop_indicating(const call_identifier& dialog_id);
    const sip_gpi_ctx* find_indicated(const call_identifier& dialog_id) const; // null for none
    const sip_gpi_ctx* first_indicated() const;                                // the same

    // ---- The presence of a list of users. The whole list once the last of them has come, else
    // none.
    packet add_presences(std::span<const event> presences, const char* boundary,
                         const text& resource);

private:
    uint32_t facility_ = 0;
    serial_ptr<sip_tas> request_;
    std::deque<std::unique_ptr<sip_gpi_ctx>> indicated_;
    packet presences_;
};

} // namespace tarv_os
