// The service that a control call represents. Such a call carries no conversation.
#pragma once

#include "common/protocol/sip/body/sip_gpi_ctx.h"
#include "common/protocol/sip/transaction/sip_tas.h"

#include <deque>
#include <span>

namespace tarv_os {

class sip_call_service {
public:
    // `facility` is the number of the facility event that requests the service. Without one, the
    // call has no service.
    void begin(uint32_t facility) { facility_ = facility; }
    explicit operator bool() const { return facility_ != 0; }
    template <class... Facilities>
    bool is() const {
        return ((facility_ == Facilities::type.number) || ...);
    }
    std::string describe() const;

    // The peer's request is answered when the call ends.
    void answer_later(sip_tas* request) { request_ = request; }
    sip_tas* take_request() { return request_.take(); }

    // ---- Calls indicated to a member of a pickup group. Beyond ten, the oldest is dropped.

    // Returns the indicated call with this id, or creates it.
    sip_gpi_ctx& indicate(const call_identifier& dialog_id);
    void stop_indicating(const call_identifier& dialog_id);
    // Null if no call with this id was indicated.
    const sip_gpi_ctx* find_indicated(const call_identifier& dialog_id) const;
    const sip_gpi_ctx* first_indicated() const; // null if there is none

    // ---- Presence of a list of users. Returns the whole list with the last user, else none.
    packet add_presences(std::span<const event> presences, const char* boundary,
                         const text& resource);

private:
    uint32_t facility_ = 0;
    serial_ptr<sip_tas> request_;
    std::deque<std::unique_ptr<sip_gpi_ctx>> indicated_;
    packet presences_;
};

} // namespace tarv_os
