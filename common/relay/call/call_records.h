// Call detail records, log lines and fault records of a relay.
#pragma once

#include "common/relay/call/relay_entity.h"

namespace tarv_os {

class call_table;
struct log_event_error;
struct relay_options;

// Returns the codec with which the leg sends. If that is unknown, returns the one with which the
// other leg receives. Empty if both are unknown.
std::string sending_coder_text(const relay_connector& leg);
std::string call_log_text(const relay_entity& call);
std::string dtmf_event_word(const relay_connector& from, char digit);

class call_records {
public:
    call_records(serial& relay, const relay_options& options, const call_table& calls)
        : relay_(relay), options_(options), calls_(calls) {}
    void start(serial* log, std::vector<serial_ref> cdr_targets);

    // Reports an event of a call or of one of its legs. `cross_leg` is a leg of another call that
    // is also involved.
    void call_event(const std::string& word, relay_entity& call);
    void call_event(const std::string& word, relay_connector& leg,
                    const relay_connector* cross_leg = nullptr);

    struct report {
        std::string record, log_line; // empty if not wanted
    };
    // For an event that changes the parties of a call: describes it before, so that it can be sent
    // afterwards.
    report describe(const std::string& word, const relay_connector& leg,
                    const relay_connector* cross_leg) const {
        return describe(word, leg.entity, &leg, cross_leg);
    }
    void send(relay_entity& call, const report& described);

    // These functions write a log line unless the log filter excludes the call.
    void log(relay_entity& call, const std::string& line);
    void log_enum(const relay_entity& call, const std::string& line);
    route_trace trace_of_routing(serial& from, const relay_entity& call) const;
    void report_fault(const relay_connector& leg, log_event_error fault);

private:
    report describe(const std::string& word, const relay_entity& call, const relay_connector* leg,
                    const relay_connector* cross_leg) const;
    bool wants_record(const std::string& word, const relay_entity& call) const;
    std::string record(const std::string& word, const relay_entity& call,
                       const relay_connector* leg, const relay_connector* cross_leg) const;
    bool passes_filter(relay_entity& call) const;

    serial& relay_;
    const relay_options& options_;
    const call_table& calls_;
    serial_ref log_;
    std::vector<serial_ref> cdr_targets_;
    std::string server_id_;
};

} // namespace tarv_os
