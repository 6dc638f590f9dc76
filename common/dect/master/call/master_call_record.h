// Statistics, log lines and fault reports of a call between a handset and the PBX.
#pragma once

#include "common/dect/master/call/master_call_table.h"
#include "common/dect/master/context/master_report.h"
#include "common/voip/endpoint_addr.h"

namespace tarv_os {

class master_call_record {
public:
    using from = master_call_table::from;
    master_call_record(master_context& master, const std::string& ipei, from side, uint16_t id);

    const std::string& ipei() const { return ipei_; }
    bool is_from(from side) const { return from_ == side; }
    const dectuser_if* user() const; // user of the handset, or null

    void attempt();         // counts a call; calls without media are ignored
    void delivered();       // a radio has reached the handset; counts once
    void taken_elsewhere(); // another phone of the user has taken the call
    bool is_delivered() const { return delivered_; }

    void start_duration(); // call when the call begins, rings and is answered
    uint32_t since() const { return since_; }

    template <class... Values>
    void line(format_for<Values...> format, const Values&... values) const {
        if (master_.options.log)
            report_.line(format, values...);
    }
    void fault(log_event_error fault, const endpoint_addr& remote) const;
    void report_abnormal_release(const leg_offer& legs, const dectmaster_radio_call_if& releasing,
                                 const cause_ie& cause, const endpoint_addr& remote) const;

private:
    std::string duration() const;

    master_context& master_;
    const std::string ipei_;
    const from from_;
    const call_report report_;
    bool delivered_ = false;
    uint32_t since_ = 0; // uptime when the duration began
};

} // namespace tarv_os
